import { systemClock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import { ordersAfter, ordersLeftBehind, positionOf } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { cashAfter, cashWarning, limitWarning, moneyOf } from '@corvask/uta-protocol/order-money.ts';
import { orderInWords, sentenceOf, wordsOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import type { UTAAccountSDK } from './uta-account-sdk.ts';

type WordedAccount = Pick<UTAAccountSDK, 'getOrders' | 'getPositions' | 'simulated'>;
type WarningAccount = WordedAccount & Pick<UTAAccountSDK, 'getAccount' | 'getMarketClock' | 'getQuote'>;

/** Each operation with the orders and the position that it concerns. */
async function withContext(account: WordedAccount, operations: readonly JsonForm<Operation>[]) {
  const orderIds = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : []));
  const closes = operations.some(({ action }) => action === 'closePosition');
  const changes = operations.some(({ action }) => action === 'modifyOrder');
  const needsPositions =
    closes || changes || operations.some((operation) => 'order' in operation && (operation.order.action === 'SELL' || orderIds.length > 0));
  const needsOpenOrders = needsPositions || operations.some((operation) => 'order' in operation);
  // When the broker doesn't answer, the operations can still be read; the words say what is missing.
  const [namedOrders, positions, openOrders] = await Promise.all([
    orderIds.length === 0 ? [] : account.getOrders(orderIds).catch(() => []),
    needsPositions ? account.getPositions().catch(() => undefined) : undefined,
    needsOpenOrders ? account.getOrders().catch(() => []) : [],
  ]);
  return operations.map((operation, index) => {
    const before = operations.slice(0, index);
    const order = 'orderId' in operation ? namedOrders.find(({ orderId }) => orderId === operation.orderId) : undefined;
    const contract = 'contract' in operation ? operation.contract : order?.contract;
    const position = positions && contract ? (positionOf(positions, contract) ?? null) : undefined;
    return {
      operation,
      before,
      order,
      contract,
      position,
      working: ordersAfter(openOrders, before, positions),
      isPositionKnown: positions !== undefined,
    };
  });
}
type OperationContext = Awaited<ReturnType<typeof withContext>>[number];

function describeOperation(
  { operation, before, order, position, working, isPositionKnown }: OperationContext,
  isPaper: boolean,
): OperationWords {
  if (operation.action !== 'closePosition') {
    const words = wordsOf(operation, { isPaper, order, position, working, before });
    const sized = 'order' in operation ? operation : 'changes' in operation && operation.changes.totalQuantity ? order : undefined;
    const mayOpenShort = sized?.order.action === 'SELL' && sized.contract.secType !== 'CRYPTO';
    return mayOpenShort && !isPositionKnown ? { ...words, isIncomplete: true } : words;
  }
  const words = wordsOf(operation, { isPaper, position });
  const ordersLeft = ordersLeftBehind(working, operation, position ?? undefined);
  if (ordersLeft.length === 0) return words;
  const text = `be refused, or leave behind what could open a new position, unless this is cancelled before: ${ordersLeft.map((other) => orderInWords(other)).join('; ')}`;
  return { ...words, terms: [...words.terms, { name: 'may', text }] };
}

/** Describes operations of an account in words, together with the orders and positions that they concern. */
export const describeOperations = async (account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<OperationWords[]> =>
  (await withContext(account, operations)).map((situation) => describeOperation(situation, account.simulated));

const notFound = ' [unclear: the account shows no such order or position, or could not be read]';
const lineOf = (words: OperationWords): string => sentenceOf(words) + (words.isIncomplete ? notFound : '');

/** The same as one line for each operation, as the owner reads it. */
export const operationLines = async (account: WordedAccount, operations: readonly JsonForm<Operation>[]): Promise<string[]> =>
  (await describeOperations(account, operations)).map(lineOf);

/** Warnings that take longer are left out. */
const warningMs = 3000;
const withinWarningLimit = <T>(reading: Promise<T>): Promise<T | undefined> => resultIfWithin(reading, warningMs, systemClock);
const share = (part: number) => `${(part * 100).toFixed(1)}%`;
const money = (amount: string, currency: string) => `${Number(amount).toFixed(2)} ${currency}`;

const closedWarning = 'The market is closed, and the broker may refuse a change. Cancel the order and place the new one, in one commit.';

/** The same for the agent that prepares them, with what the owner's page warns of, and with what is likely to fail. */
export async function readWithWarnings(account: WarningAccount, operations: readonly JsonForm<Operation>[]): Promise<string[]> {
  const situations = await withContext(account, operations);
  const traded = situations.flatMap(({ operation, contract }) => (operation.action === 'cancelOrder' ? [] : (contract?.nerithId ?? [])));
  const changes = operations.some(({ action }) => action === 'modifyOrder');
  const [market, worth, ...quotes] = await Promise.all([
    changes ? withinWarningLimit(account.getMarketClock()) : undefined,
    traded.length > 0 ? withinWarningLimit(account.getAccount()) : undefined,
    ...Array.from(new Set(traded), async (nerithId) => [nerithId, await withinWarningLimit(account.getQuote({ nerithId }))] as const),
  ]);
  const prices = new Map(quotes.map(([nerithId, quote]) => [nerithId, Number(quote?.last) || undefined]));
  const moneys = situations.map(({ operation, order, contract, position }) =>
    moneyOf(operation, { order, position: position ?? undefined, last: prices.get(contract?.nerithId ?? '') }),
  );
  return situations.map((situation, index) => {
    const own = moneys[index];
    const cash = worth && own?.side === 'BUY' ? cashAfter(moneys.slice(0, index + 1), worth) : undefined;
    const mayBeRefused =
      situation.operation.action === 'modifyOrder' && market?.isOpen === false && situation.contract?.secType !== 'CRYPTO';
    const warnings = [own && limitWarning(own, share), cashWarning(cash, money), mayBeRefused && closedWarning].filter(Boolean);
    return lineOf(describeOperation(situation, account.simulated)) + warnings.map((warning) => ` [warning: ${warning}]`).join('');
  });
}
