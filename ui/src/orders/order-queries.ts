// What an order means for its account, from what the page has read of it.
import type { AccountInfo, OpenOrder, Quote } from '@corvask/uta-protocol/broker.ts';
import { dollarRatesOf } from '@corvask/uta-protocol/currency-worth.ts';
import type { SizedOrder } from '@corvask/uta-protocol/exits.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { withoutNumbers } from '@corvask/uta-protocol/number-formats.ts';
import { sentenceOf } from '@corvask/uta-protocol/order-words.ts';
import { unreadAccount, type JsonOperation, type OperationReadings } from '@corvask/uta-protocol/account-readings.ts';
import { weigh, type Weighed } from '@corvask/uta-protocol/weigh.ts';
import { useQuery } from '@tanstack/preact-query';
import type { FxRateRow } from '../../../src/services/uta-client/uta-manager-sdk.ts';
import { ask, every, get, queryClient, serverTime, SOON } from '../api.ts';
import { wordFormats } from '../format.ts';
import { accountPath, type Account } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';

export type JsonOrder = JsonForm<OpenOrder>;

export const worthQuery = (id: string) => ({
  queryKey: ['trading', 'account', id],
  queryFn: () => get<JsonForm<AccountInfo>>(`${accountPath(id)}/account`),
});
export const useWorth = (id: string) => useQuery(worthQuery(id));

export const workingOrdersQuery = (id: string) => ({
  queryKey: ['trading', 'orders', id],
  queryFn: () => get<{ orders: JsonOrder[] }>(`${accountPath(id)}/orders`),
  refetchInterval: every(SOON),
});
export const useWorkingOrders = (id: string) => useQuery(workingOrdersQuery(id));

/** The exits for more than is there for them, such as those of shares that were sold on the phone, or called away. */
export const oversizedExitsQuery = (id: string) => ({
  queryKey: ['trading', 'oversized exits', id],
  queryFn: async () => (await get<{ exits: SizedOrder<JsonOrder>[] }>(`${accountPath(id)}/oversized-exits`)).exits,
  refetchInterval: every(20_000),
});

export const quoteQuery = (accountId: string, nerithId: string | undefined) => ({
  queryKey: ['quote', accountId, nerithId],
  queryFn: () => ask<JsonForm<Quote>>(`${accountPath(accountId)}/quote`, { nerithId }),
  enabled: nerithId !== undefined,
});

/** Gives the order that an operation cancels or changes, whatever has become of it. */
export function useOrderOf(accountId: string, operations: readonly JsonOperation[]) {
  const ids = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : [])).join();
  const { data } = useGet<{ orders: JsonOrder[] }>(
    ['trading', 'order', accountId, ids],
    `${accountPath(accountId)}/orders?ids=${encodeURIComponent(ids)}`,
    { enabled: ids !== '' },
  );
  return (operation: JsonOperation): JsonOrder | undefined =>
    'orderId' in operation ? data?.orders.find(({ orderId }) => orderId === operation.orderId) : undefined;
}

/** Why the broker would refuse to change an order so, or at all. */
export const changeProblemQuery = (accountId: string, orderId: string, changes: Record<string, string> = {}) => ({
  queryKey: ['trading', 'change problem', accountId, orderId, changes],
  queryFn: () =>
    get<{ problem?: string }>(
      `${accountPath(accountId)}/orders/${encodeURIComponent(orderId)}/change-problem?${new URLSearchParams(changes)}`,
    ),
  refetchInterval: false as const,
});

/** For so long an answer counts while none follows. */
const MAX_AGE_MS = 60_000;

/** What currencies are worth, which are named with commas between them. */
export const ratesQuery = (currencies: string) => ({
  queryKey: ['rates', currencies],
  queryFn: async () => (await get<{ rates: FxRateRow[] }>(`/trading/fx-rates?currencies=${currencies}`)).rates,
  enabled: currencies !== '',
});
export const useRates = (currencies: string) => useQuery({ ...ratesQuery(currencies), select: dollarRatesOf });

/** The operations as the owner reads them before he decides. His word is as old as `readAt`: the page may have been left open. */
export function useWeighed(account: Account, operations: readonly JsonOperation[]): Weighed & { readAt: number } {
  const { data, isError, errorUpdateCount, dataUpdatedAt } = useQuery({
    queryKey: ['trading', 'readings', account.id, JSON.stringify(operations)],
    queryFn: () => ask<OperationReadings>(`${accountPath(account.id)}/operation-readings`, { operations }),
    // What was late is there soon.
    refetchInterval: (query) =>
      query.state.error === null && JSON.stringify(query.state.data)?.includes('"coming"') ? 200 : every(SOON)(query),
    gcTime: SOON, // who opens an order once more reads no prices from when he closed it
  });
  const isThere = data !== undefined && Date.now() - dataUpdatedAt < MAX_AGE_MS;
  // What has never been there counts as failed while it is asked for again: else the card would change with each attempt.
  const hasFailed = data === undefined ? errorUpdateCount > 0 : isError;
  const readings = isThere ? data : unreadAccount(operations, { state: hasFailed ? 'failed' : 'coming' });
  const ordersBefore = queryClient.getQueryData<{ orders: JsonOrder[] }>(workingOrdersQuery(account.id).queryKey)?.orders;
  const own = { limits: account.guards, isPaper: account.simulated === true, ordersBefore, now: serverTime(), formats: wordFormats() };
  return { ...weigh(operations, { ...readings, ...own }), readAt: isThere ? dataUpdatedAt : Date.now() };
}

/** What must stay the same before the owner's click counts. Amounts move with the price, the words and warnings don't. */
export const decisionFingerprint = ({ operations, closedMarket, isLoading, failedReadings }: Weighed): string =>
  JSON.stringify([
    isLoading,
    failedReadings,
    closedMarket !== undefined,
    operations.map(({ words, warnings }) => [sentenceOf(words), withoutNumbers(warnings.join())]),
  ]);
