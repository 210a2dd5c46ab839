import { unreadAccount, type JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { failedReading, readingOf } from '@corvask/uta-protocol/reading.ts';

const silent = (): Promise<never> => Promise.reject(new Error('silent'));

/** A trading account that tells nothing of itself but what members in the place of these do. */
export const silentAccount = {
  guards: [],
  isReal: false,
  simulated: false,
  getOrders: silent as () => Promise<object[]>,
  getPositions: silent as () => Promise<object[]>,
  async getOperationReadings(operations: readonly JsonOperation[]) {
    const orders = await readingOf(this.getOrders());
    const positions = await readingOf(this.getPositions());
    return { ...unreadAccount(operations, failedReading), namedOrders: orders, openOrders: orders, positions };
  },
  show: silent,
  tradeHistory: silent as () => Promise<object[]>,
};
