// What agents and the owner's chat read of operations: the same reading as on his page, of what the account's broker says.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import { turn } from '@corvask/base/turns.ts';
import { sentenceOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import { readingOf, readingWith } from '@corvask/uta-protocol/reading.ts';
import {
  currenciesIn,
  fractionalCloseIds,
  instrumentsToPrice,
  quantityStepOf,
  type AccountReadings,
  type JsonOperation,
} from '@corvask/uta-protocol/account-readings.ts';
import { weighWithPauses, type Weighed } from '@corvask/uta-protocol/weigh.ts';
import { moneyWords, failedReadingWords } from '@corvask/uta-protocol/weighed-words.ts';
import type { UTAAccountSDK } from './uta-account-sdk.ts';

export type WeighingAccount = Pick<
  UTAAccountSDK,
  'getOrders' | 'getPositions' | 'getAccount' | 'getQuote' | 'getContractDetails' | 'getDollarRates' | 'simulated' | 'guards'
>;

/** Prices and worths that take longer count as unread. */
const pricesLimitMs = 3000;

const notRead = { state: 'coming' } as const;

/** Reads only what the operations need: a commit that merely cancels orders doesn't wait for the positions. */
async function readPositionsAndOrders(account: WeighingAccount, operations: readonly JsonOperation[]): Promise<AccountReadings> {
  const orderIds = operations.flatMap((operation) => ('orderId' in operation ? [operation.orderId] : []));
  const trades = operations.some(({ action }) => action !== 'cancelOrder');
  const [namedOrders, positions, openOrders] = await Promise.all([
    orderIds.length === 0 ? readingWith([]) : readingOf(account.getOrders(orderIds)),
    trades ? readingOf(account.getPositions()) : notRead,
    operations.length > 0 ? readingOf(account.getOrders()) : notRead,
  ]);
  const later = { accountInfo: notRead, rates: notRead, quotes: new Map() };
  return { namedOrders, positions, openOrders, ...later, limits: account.guards, isPaper: account.simulated, now: systemClock.now() };
}

/** Other requests go on meanwhile. */
async function weighInTurns(operations: readonly JsonOperation[], readings: AccountReadings): Promise<Weighed> {
  const steps = weighWithPauses(operations, readings);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
    await turn();
  }
}

/** The operations as the owner reads them before he decides. */
export async function weighOperations(
  account: WeighingAccount,
  operations: readonly JsonOperation[],
  clock: Clock = systemClock,
): Promise<Weighed> {
  const inTime = <T>(answer: Promise<T>) => readingOf(resultIfWithin(answer, pricesLimitMs, clock));
  const readings = await readPositionsAndOrders(account, operations);
  const quotes = instrumentsToPrice(operations, readings).map(
    async ({ nerithId = '' }) => [nerithId, await inTime(account.getQuote({ nerithId }))] as const,
  );
  const steps = fractionalCloseIds(operations, readings.positions).map(
    async (nerithId) => [nerithId, await inTime(account.getContractDetails({ nerithId }).then(quantityStepOf))] as const,
  );
  const isPriced = operations.some(({ action }) => action !== 'cancelOrder');
  const [accountInfo, ...priced] = await Promise.all([isPriced ? inTime(account.getAccount()) : notRead, ...quotes]);
  const currencies = currenciesIn(operations, { ...readings, accountInfo });
  const rates = currencies.length === 0 ? readingWith(new Map()) : await inTime(account.getDollarRates(currencies));
  return weighInTurns(operations, {
    ...readings,
    accountInfo,
    rates,
    quotes: new Map(priced),
    quantitySteps: new Map(await Promise.all(steps)),
  });
}

const unclearNote = ' [unclear: the account shows no such order or position, or could not be read]';
const lineOf = (words: OperationWords): string => sentenceOf(words) + (words.isIncomplete ? unclearNote : '');

/** One line for each operation, in words alone. */
export const operationLines = async (account: WeighingAccount, operations: readonly JsonOperation[]): Promise<string[]> =>
  (await weighInTurns(operations, await readPositionsAndOrders(account, operations))).operations.map(({ words }) => lineOf(words));

const closedWarning = 'The market is closed, and the broker may refuse a change. Cancel the order and place the new one, in one commit.';

/** For the agent that prepares them: what the owner will read, a line for each operation, and what all of them come to. */
export async function previewForAgent(
  account: WeighingAccount & Pick<UTAAccountSDK, 'getMarketClock'>,
  operations: readonly JsonOperation[],
) {
  const changes = operations.some(({ action }) => action === 'modifyOrder');
  const [weighed, market] = await Promise.all([
    weighOperations(account, operations),
    changes ? resultIfWithin(account.getMarketClock(), pricesLimitMs, systemClock) : undefined,
  ]);
  const ownerReads = weighed.operations.map(({ operation, words, warnings, isCoin }) => {
    const mayBeRefused = operation.action === 'modifyOrder' && market?.isOpen === false && !isCoin;
    const marks = [...warnings, ...(mayBeRefused ? [closedWarning] : [])].map((warning) => ` [warning: ${warning}]`);
    return lineOf(words) + marks.join('');
  });
  const comesTo = [...moneyWords(weighed), failedReadingWords(weighed)].filter((line) => line !== undefined);
  return { ownerReads, ...(comesTo.length > 0 && { comesTo }) };
}
