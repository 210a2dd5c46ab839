// Everything that can happen to an account at once, in random order. A failure prints its seed and the smallest case.
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { MockBroker } from './brokers/mock/mock-broker.ts';
import { UnifiedTradingAccount } from './unified-trading-account.ts';

const quiet = { info: () => {}, warn: () => {} };
const key = 'BTC';
const nerithId = `acct|${key}`;
const quantity = fc.integer({ min: 1, max: 9 });

type Act =
  | { do: 'buy' | 'sell' | 'close' | 'fill' | 'deposit'; quantity: number }
  | { do: 'limit'; quantity: number; price: number }
  | { do: 'price' | 'external'; price: number }
  | { do: 'cancel' | 'reject' | 'sync' | 'observe' | 'positions' | 'account' | 'lose answer' | 'lose fill' };

const act: fc.Arbitrary<Act> = fc.oneof(
  fc.record({ do: fc.constantFrom('buy', 'sell', 'close', 'fill', 'deposit'), quantity }),
  fc.record({ do: fc.constant('limit'), quantity, price: fc.integer({ min: 90, max: 110 }) }),
  fc.record({ do: fc.constantFrom('price', 'external'), price: fc.integer({ min: 90, max: 110 }) }),
  fc.record({ do: fc.constantFrom('cancel', 'reject', 'sync', 'observe', 'positions', 'account', 'lose answer', 'lose fill') }),
);

/**
 * Between a request and its effect, and between that and the answer, anything else may happen, and time passes. No holding has a known cost,
 * so that every difference to the ledger would be booked. `lost` counts the answers that will not arrive.
 */
function slowBroker(scheduler: fc.Scheduler, clock: ReturnType<typeof manualClock>, lost: { answers: number; fills: number }): MockBroker {
  const broker = new MockBroker({ id: 'acct', cash: 1e9 });
  const answerUnlessLost = async <R>(kind: keyof typeof lost, answer: Promise<R>): Promise<R> => {
    const found = await answer;
    if (lost[kind] === 0) return found;
    lost[kind] -= 1;
    throw Object.assign(new Error('timed out'), { code: 'ETIMEDOUT' });
  };
  const slowly = async <R>(call: () => Promise<R>): Promise<R> => {
    await scheduler.schedule(Promise.resolve());
    const answer = await call();
    clock.set(1);
    await scheduler.schedule(Promise.resolve());
    return answer;
  };
  const fast = MockBroker.prototype;
  return Object.assign(broker, {
    placeOrder: (...order: Parameters<MockBroker['placeOrder']>) =>
      answerUnlessLost(
        'answers',
        slowly(() => fast.placeOrder.apply(broker, order)),
      ),
    cancelOrder: (orderId: string) => slowly(() => fast.cancelOrder.call(broker, orderId)),
    getAccount: () => slowly(() => fast.getAccount.call(broker)),
    getPositions: () =>
      slowly(async () => {
        const positions = await fast.getPositions.call(broker);
        return positions.map((position) => ({ ...position, avgCostSource: 'wallet' as const }));
      }),
    getOrder: (orderId: string) =>
      answerUnlessLost(
        'fills',
        slowly(() => fast.getOrder.call(broker, orderId)),
      ),
    getOpenOrders: () => slowly(() => fast.getOpenOrders.call(broker)),
  });
}

function perform(account: UnifiedTradingAccount, broker: MockBroker, lost: { answers: number; fills: number }, step: Act): unknown {
  const push = () => account.push(account.commit('agent').hash);
  const [working] = broker.getSimulatorState().pendingOrders;
  switch (step.do) {
    case 'buy':
    case 'sell':
      account.stagePlaceOrder({ nerithId, action: step.do === 'buy' ? 'BUY' : 'SELL', orderType: 'MKT', totalQuantity: step.quantity });
      return push();
    case 'limit':
      account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'LMT', totalQuantity: step.quantity, lmtPrice: step.price });
      return push();
    case 'close':
      account.stageClosePosition({ nerithId, qty: step.quantity });
      return push();
    case 'cancel':
      account.stageCancelOrder({ orderId: working?.orderId ?? 'none' });
      return push();
    case 'reject':
      account.stageCancelOrder({ orderId: 'none' });
      return account.reject('no', account.commit('agent').hash);
    case 'external': {
      const order = { action: 'BUY' as const, orderType: 'LMT', totalQuantity: new Decimal(5), lmtPrice: new Decimal(step.price) };
      return MockBroker.prototype.placeOrder.call(broker, Object.assign(new Contract(), { symbol: key }), copyOrder(order));
    }
    case 'fill':
      return working && broker.fillOrder(working.orderId, { qty: Math.min(step.quantity, Number(working.totalQuantity)) });
    case 'price':
      return broker.setMarkPrice(key, step.price);
    case 'deposit':
      return broker.externalDeposit({ nativeKey: key, quantity: step.quantity });
    case 'lose answer':
      return (lost.answers += 1);
    case 'lose fill':
      return (lost.fills += 1);
    case 'sync':
      return account.orderSync.sync();
    case 'observe':
      return account.orderSync.observeExternalOrders();
    case 'positions':
      return account.reader.getPositions();
    default:
      return account.reader.getAccount();
  }
}

test('the trades in the ledger always make up the holding, and nothing is booked twice or for foreign', async () => {
  await fc.assert(
    fc.asyncProperty(fc.scheduler(), fc.array(act, { maxLength: 25 }), async (scheduler, steps) => {
      const lost = { answers: 0, fills: 0 };
      const clock = manualClock();
      const broker = slowBroker(scheduler, clock, lost);
      const account = new UnifiedTradingAccount(broker, { clock, log: quiet });
      await scheduler.waitFor(account.connection.connect());
      const running = steps.map(async (step) => {
        await scheduler.schedule(Promise.resolve());
        return perform(account, broker, lost, step);
      });
      const round = { isOver: false };
      const ending = Promise.allSettled(running).then(() => (round.isOver = true));
      // Where nothing else is left to happen, time passes: a push may wait until the broker lists what it has traded.
      const passTime = async () => {
        while (!round.isOver) await (scheduler.count() === 0 ? clock.advance(50) : nextTurn());
      };
      await Promise.all([scheduler.waitFor(ending), passTime()]);

      Object.assign(lost, { answers: 0, fills: 0 });
      await scheduler.waitFor(clock.advance(10_000)); // a way back for an account that heard nothing too often
      const settle = async () => {
        await account.orderSync.observeExternalOrders();
        await account.orderSync.sync();
        // What is missing counts as gone after some minutes.
        for (let minute = 0; minute < 6; minute += 1) {
          await account.reader.getPositions();
          await clock.advance(60_000);
        }
        return account.reader.getPositions();
      };
      await scheduler.waitFor(settle());
      // What still waits would keep the holding from being compared.
      for (const { orderId } of broker.getSimulatorState().pendingOrders) broker.cancelPendingOrder(orderId);
      let [held] = await scheduler.waitFor(settle());
      if (!held && account.git.costBasis({ nerithId })?.qty.gt(0)) {
        // Sold before the broker had ever listed it: the ledger cannot tell that it is gone until it is held again.
        broker.externalDeposit({ nativeKey: key, quantity: 1 });
        [held] = await scheduler.waitFor(settle());
      }
      const booked = account.git.log({ limit: 1000 });
      await scheduler.waitFor(settle());
      expect(account.git.commitCount).toBe(booked.length);
      expect(account.git.getPendingOrderIds()).toEqual([]);
      expect(String(account.git.costBasis({ nerithId })?.qty ?? 0)).toBe(String(held?.quantity ?? 0));

      const count = (name: Act['do']) => steps.filter((step) => step.do === name).length;
      const unheard = count('external') + count('lose answer');
      const operations = booked.flatMap((commit) => commit.operations.map(({ action }) => action));
      expect(operations.filter((action) => action === 'observeExternalOrder').length).toBeLessThanOrEqual(unheard);
      // Such an order can fill before the ledger knows it: booked as a difference, and corrected once it is known.
      expect(operations.filter((action) => action === 'reconcileBalance').length).toBeLessThanOrEqual(count('deposit') + 2 * unheard);
    }),
    { numRuns: 500 },
  );
});
