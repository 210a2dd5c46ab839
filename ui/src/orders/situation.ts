// What an order means for its account: what it moves, and what is left after it. Whatever is not known stays out.
import type { AccountInfo, OpenOrder, Quote } from '@corvask/uta-protocol/broker.ts';
import { ordersAfter, ordersLeftBehind, positionOf, type WaitingOrder } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { cashAfter, moneyOf, type CashEffect, type OrderMoney } from '@corvask/uta-protocol/order-money.ts';
import { wordsOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import { useQueries, useQuery } from '@tanstack/preact-query';
import { every, get, post, queries, SOON } from '../api.ts';
import { wordFormats } from '../format.ts';
import { accountPath, usePositions, useStoredAccounts, type Account, type ShownPosition } from '../trading-queries.ts';

export type ShownOperation = JsonForm<Operation>;
export type ShownOrder = JsonForm<OpenOrder>;

/** An operation with its words and its part in the money. */
export interface Weighed extends OrderMoney {
  operation: ShownOperation;
  words: OperationWords;
  /** The last price is still asked for. */
  isComing: boolean;
  position?: ShownPosition | undefined;
  /** Orders that would go on without the position that they are to end. */
  outliving: WaitingOrder[];
}

export const worthQuery = (id: string) => ({
  queryKey: ['trading', 'account', id],
  queryFn: () => get<JsonForm<AccountInfo>>(`${accountPath(id)}/account`),
});
export const useWorth = (id: string) => useQuery(worthQuery(id));

export const useWorkingOrders = (id: string) =>
  useQuery({
    queryKey: ['trading', 'orders', id],
    queryFn: () => get<{ orders: ShownOrder[] }>(`${accountPath(id)}/orders`),
    refetchInterval: every(SOON),
  });

export const quoteQuery = (accountId: string, nerithId: string | undefined) => ({
  queryKey: ['quote', accountId, nerithId],
  queryFn: () => post<JsonForm<Quote>>(`${accountPath(accountId)}/quote`, { nerithId }),
  enabled: nerithId !== undefined,
});

/** Gives the order that an operation cancels or changes. */
export function useOrderOf(accountId: string, operations: readonly ShownOperation[]) {
  const ids = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : [])).join();
  const { data } = useQuery({
    queryKey: ['trading', 'order', accountId, ids],
    queryFn: () => get<{ orders: ShownOrder[] }>(`${accountPath(accountId)}/orders?ids=${encodeURIComponent(ids)}`),
    enabled: ids !== '',
  });
  return (operation: ShownOperation): ShownOrder | undefined =>
    'orderId' in operation ? data?.orders.find(({ orderId }) => orderId === operation.orderId) : undefined;
}

/** The operations as the owner reads them before he decides. */
export function useWeighed(account: Account, operations: readonly ShownOperation[]): Weighed[] {
  const orderOf = useOrderOf(account.id, operations);
  const { data: held } = usePositions(account.id);
  const { data: working } = useWorkingOrders(account.id);
  const traded = operations.map((operation) => {
    const order = orderOf(operation);
    return { operation, order, contract: 'contract' in operation ? operation.contract : order?.contract };
  });
  const quotes = useQueries({ queries: traded.map(({ contract }) => quoteQuery(account.id, contract?.nerithId)) });

  return traded.map(({ operation, order, contract }, index) => {
    const position = contract && positionOf(held?.positions ?? [], contract);
    const open = ordersAfter(working?.orders ?? [], operations.slice(0, index), held?.positions);
    const words = wordsOf(operation, {
      order,
      working: open,
      before: operations.slice(0, index),
      formats: wordFormats(),
      isPaper: account.simulated,
      position: held && contract ? (position ?? null) : undefined,
    });
    const last = Number(quotes[index]?.data?.last) || undefined;
    const isComing = contract?.nerithId !== undefined && quotes[index]?.isPending === true;
    const outliving = operation.action === 'closePosition' ? ordersLeftBehind(open, operation, position) : [];
    return { ...moneyOf(operation, { order, position, last }), operation, words, isComing, position, outliving };
  });
}

export interface Effect {
  cash?: CashEffect;
  /** Of the account, after the only operation. */
  share?: { before: number; after: number; limit?: number | undefined };
}

/** What the account looks like once all of it is carried out. */
export function useEffectOf(account: Account, weighed: readonly Weighed[]): Effect {
  const { data: worth } = useWorth(account.id);
  const { data: stored } = useStoredAccounts();
  if (worth === undefined) return {};
  const cash = cashAfter(weighed, worth);
  if (cash === undefined) return {};
  const effect: Effect = { cash };
  const moving = weighed.filter(({ side }) => side !== undefined);
  const [only] = moving;
  const whole = Number(worth.netLiquidation);
  if (moving.length === 1 && only && whole > 0) {
    const held = Number(only.position?.marketValue ?? 0) * (only.position?.side === 'short' ? -1 : 1);
    const then = held + (only.side === 'SELL' ? -1 : 1) * (only.amount ?? 0);
    const guard = stored?.find(({ id }) => id === account.id)?.guards.find(({ type }) => type === 'max-position-size');
    const limit = Number(guard?.options['maxPercentOfEquity']) / 100 || undefined;
    effect.share = { before: Math.abs(held) / whole, after: Math.abs(then) / whole, limit };
  }
  return effect;
}

/** A close takes all that is held by then: the owner has read how much that is. */
export async function assertUnchanged(accountId: string, weighed: readonly Weighed[]): Promise<void> {
  const closes = weighed.flatMap(({ operation, position }) =>
    operation.action === 'closePosition' && operation.quantity === undefined ? [{ contract: operation.contract, position }] : [],
  );
  if (closes.length === 0) return;
  const { positions } = await get<{ positions: ShownPosition[] }>(`${accountPath(accountId)}/positions`);
  const isSame = closes.every(({ contract, position }) => {
    const held = positionOf(positions, contract);
    return held?.quantity === position?.quantity && held?.side === position?.side;
  });
  if (isSame) return;
  queries.setQueryData(['trading', 'positions', accountId], { positions });
  throw new Error('The position has changed meanwhile, and nothing was sent. Read once more what you would send.');
}
