// What agents and the owner's chat read of operations: the same reading as on his page, of what the account's broker says.
import { systemClock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import { turn } from '@corvask/base/turns.ts';
import { unreadAccount, type JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { sentenceOf, type OperationWords } from '@corvask/uta-protocol/order-words.ts';
import { failedReading } from '@corvask/uta-protocol/reading.ts';
import { Weighing, type Weighed } from '@corvask/uta-protocol/weigh.ts';
import { moneyWords, failedReadingWords } from '@corvask/uta-protocol/weighed-words.ts';
import type { UTAAccountSDK } from './uta-account-sdk.ts';

export type WeighingAccount = Pick<UTAAccountSDK, 'getOperationReadings' | 'simulated' | 'guards'>;

/** The operations as the owner reads them before he decides. Other requests go on meanwhile. The first `weighedBefore` were weighed a while ago. */
export async function weighOperations(
  account: WeighingAccount,
  operations: readonly JsonOperation[],
  weighedBefore?: number,
): Promise<Weighed> {
  const readings = await account.getOperationReadings(operations, weighedBefore).catch(() => unreadAccount(operations, failedReading));
  const own = { limits: account.guards, isPaper: account.simulated, now: systemClock.now() };
  const weighing = new Weighing(operations, { ...readings, ...own });
  for (const _ of operations) {
    weighing.weighNext();
    await turn();
  }
  return weighing.result();
}

const unclearNote = ' [unclear: the account shows no such order or position, or could not be read]';
const lineOf = (words: OperationWords): string => sentenceOf(words) + (words.isIncomplete ? unclearNote : '');

/** One line for each operation, in words alone: older prices will do. */
export const operationLines = async (account: WeighingAccount, operations: readonly JsonOperation[]): Promise<string[]> =>
  (await weighOperations(account, operations, operations.length)).operations.map(({ words }) => lineOf(words));

const closedWarning = 'The market is closed, and the broker may refuse a change. Cancel the order and place the new one, in one commit.';

/** How long the state of the market is waited for. */
const marketLimitMs = 3000;

/**
 * For the agent that prepares them: what the owner will read, a line for each operation, and what all of them come to. The first `weighedBefore`
 * it has read before.
 */
export async function previewForAgent(
  account: WeighingAccount & Pick<UTAAccountSDK, 'getMarketClock'>,
  operations: readonly JsonOperation[],
  weighedBefore = 0,
) {
  const changes = operations.some(({ action }) => action === 'modifyOrder');
  const [weighed, market] = await Promise.all([
    weighOperations(account, operations, weighedBefore),
    changes ? resultIfWithin(account.getMarketClock(), marketLimitMs, systemClock) : undefined,
  ]);
  const ownerReads = weighed.operations.map(({ operation, words, warnings, isCoin }) => {
    const mayBeRefused = operation.action === 'modifyOrder' && market?.isOpen === false && !isCoin;
    const marks = [...warnings, ...(mayBeRefused ? [closedWarning] : [])].map((warning) => ` [warning: ${warning}]`);
    return lineOf(words) + marks.join('');
  });
  const comesTo = [...moneyWords(weighed), failedReadingWords(weighed)].filter((line) => line !== undefined);
  return { ownerReads, ...(comesTo.length > 0 && { comesTo }) };
}
