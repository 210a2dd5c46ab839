import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import type { OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { jsonFormOf } from './git/commit-record.ts';
import { stock } from './git/simulated-ledger-fixture.ts';
import { Holdings } from './holdings.ts';
import { buildPosition } from './position.ts';

const coin = (symbol: string, currency = 'USDT'): Contract => Object.assign(stock(symbol), { secType: 'CRYPTO', currency });
const euros: Contract = Object.assign(stock('EUR'), { secType: 'CASH' });

interface Told {
  /** What the broker lists. */
  list?: number;
  cash?: number;
  /** What an order is told to have filled, below zero for a sale. It has just gone out from here, unless it is named. */
  fill?: number;
  order?: string;
  seconds?: number;
}

const positionsOf = (contract: Contract, size: number): Position[] => {
  const [side, quantity] = [size < 0 ? 'short' : 'long', new Decimal(size).abs()] as const;
  const price = { avgCost: '1', marketPrice: '1', realizedPnL: '0' };
  const wallet = contract.secType === 'CRYPTO' && { avgCostSource: 'wallet' as const };
  return size === 0 ? [] : [buildPosition({ contract, currency: 'USD', side, quantity, ...price, ...wallet })];
};

const fillOf = (contract: Contract, size: number, orderId: string): OpenOrder => ({
  contract,
  orderId,
  order: copyOrder({ action: size < 0 ? 'SELL' : 'BUY', orderType: 'MKT', filledQuantity: new Decimal(size).abs() }),
  orderState: { status: 'Filled' },
  avgFillPrice: '0.05',
});

/** What is held by now, after all that the broker has told. */
async function sizeAfter(contract: Contract, history: readonly Told[]) {
  const clock = manualClock();
  const holdings = new Holdings(clock);
  for (const [index, { list, cash, fill, order, seconds }] of history.entries()) {
    if (seconds) await clock.advance(seconds * 1000);
    if (cash !== undefined) holdings.noteCash({ cashByCurrency: { USD: '5', ...(cash !== 0 && { EUR: `${cash}` }) } });
    if (list !== undefined) holdings.notePositions(positionsOf(contract, list));
    if (fill === undefined) continue;
    if (!order) holdings.noteSent(`${index}`, [], holdings.place);
    holdings.noteOrder(fillOf(contract, fill, order ?? `${index}`));
  }
  return holdings.sizeOf(contract).toNumber();
}

test.for<[what: string, size: number, history: Told[], contract?: Contract]>([
  ['a sale counts before the list shows it', 0, [{ list: 10 }, { fill: -10 }, { list: 10 }]],
  ['so does what a part of it has left', 0, [{ list: 10 }, { fill: -10 }, { list: 6 }]],
  ['after ten seconds the list is believed', 10, [{ list: 10 }, { fill: -10 }, { list: 10, seconds: 10 }]],
  ['so is one that no order explains', 3, [{ list: 10 }, { fill: -5 }, { list: 5 }, { list: 3 }]],
  [
    'what a stop has sold is listed before it is told',
    0,
    [{ list: 10 }, { fill: 0, order: 'stop' }, { list: 0 }, { fill: -10, order: 'stop' }],
  ],
  ['what came from elsewhere explains no later purchase', 20, [{ list: 0 }, { list: 10 }, { fill: 10 }, { list: 10 }]],
  ['an order that is heard of first had filled before', 10, [{ list: 10 }, { fill: -5, order: 'elsewhere' }, { list: 10 }]],
  [
    'an older answer takes nothing back',
    10,
    [{ list: 0 }, { fill: 0, order: 'one' }, { fill: 10, order: 'one' }, { fill: 3, order: 'one' }],
  ],
  [
    'what was bought and sold at once is gone, though the list shows it a moment later',
    0,
    [{ list: 0 }, { fill: 10 }, { fill: -10 }, { list: 0 }, { list: 10 }],
  ],
  ['before the first list nothing is known', 7, [{ fill: 10 }, { list: 7 }]],
  ['the fee of a coin is no late list', 9.99, [{ list: 0 }, { fill: 10 }, { list: 9.99 }], coin('SOL')],
  ['a coin that is sold elsewhere meanwhile is none either', 4, [{ list: 0 }, { fill: 10 }, { list: 4 }], coin('SOL')],
  ['nor does a late list without the last purchase lack it', 20, [{ list: 0 }, { fill: 10 }, { fill: 10 }, { list: 9.99 }], coin('SOL')],
  [
    'nor is a small purchase after a large sale the fee of that one',
    1,
    [{ list: 100 }, { fill: -100 }, { fill: 1 }, { list: 0 }],
    coin('SOL'),
  ],
  [
    'what was sold and bought again at once is there, though interest has come and the list lacks it a moment later',
    20.0001,
    [{ list: 20 }, { fill: -10 }, { fill: 10 }, { list: 20.0001 }, { list: 10 }],
    coin('SOL'),
  ],
  ['money that is gone may be missing among the cash', 0, [{ list: 0, cash: 100 }, { cash: 0 }], euros],
  ['what shares have cost right after money was changed for them is gone', 50, [{ list: 0, cash: 0 }, { fill: 200 }, { cash: 50 }], euros],
  ['changed money lies among the cash', 300, [{ list: 0, cash: 100 }, { fill: 200 }, { cash: 100 }], euros],
])('%s', async ([, size, history, contract = stock('AAPL')]) => {
  expect(await sizeAfter(contract, history)).toBe(size);
});

test('a coin that was sold for another one is there before the exchange lists it, and a late list is told as such', () => {
  const [sol, ether] = [coin('SOL', 'ETH'), coin('ETH')];
  const holdings = new Holdings(manualClock());
  const before = positionsOf(sol, 20);
  holdings.notePositions(before);
  holdings.noteSent('1', [], holdings.place);
  holdings.noteOrder(fillOf(sol, -20, '1'));
  expect(holdings.positionsNow(jsonFormOf(before))).toMatchObject([{ contract: { symbol: 'ETH' }, quantity: '1' }]);
  const after = positionsOf(ether, 1);
  holdings.notePositions(after);
  expect([before, after].map((list) => holdings.isListBehind(sol, list))).toEqual([true, false]);
});

test.for<[listed: number[], fill: number, left: number[]]>([
  [[10], -10, []],
  [[10], -4, [6]],
  [[10], 4, [10]],
  [[-10], 4, [-6]],
  [[5, 5], -7, [3]],
  [[5, -3], -1, [4, -3]],
])('of the listed %j, a trade of %d leaves %j in a ledger that keeps the list', ([listed, fill, left]) => {
  const holdings = new Holdings(manualClock());
  const positions = listed.flatMap((size) => positionsOf(stock('AAPL'), size));
  holdings.notePositions(positions);
  holdings.noteSent('1', [], holdings.place);
  holdings.noteOrder(fillOf(stock('AAPL'), fill, '1'));
  expect(holdings.withoutSold(positions)).toEqual(left.flatMap((size) => positionsOf(stock('AAPL'), size)));
});

test('a sale beside which money is changed waits for no list of positions: none has the money', () => {
  const holdings = new Holdings(manualClock());
  holdings.noteCash({ cashByCurrency: { EUR: '5000' } });
  holdings.notePositions(positionsOf(stock('AAPL'), 10));
  expect([stock('AAPL'), euros].map((one) => holdings.isListBehind(one))).toEqual([false, false]);
});

test('an order that others have asked about before its answer was there counts whole, and one without an answer may wait', async () => {
  const clock = manualClock();
  const holdings = new Holdings(clock);
  holdings.notePositions([]);
  const { place } = holdings;
  const order = fillOf(stock('AAPL'), 10, '1');
  holdings.noteOrder(order);
  holdings.noteSent('1', [], place);
  holdings.noteOrder(order);
  expect([holdings.sizeOf(stock('AAPL')).toNumber(), holdings.sentOrders]).toEqual([10, []]);
  holdings.noteSent('1', [], holdings.place); // an id that is given out again
  holdings.noteOrder(fillOf(stock('AAPL'), 5, '1'));
  expect(holdings.sizeOf(stock('AAPL')).toNumber()).toBe(15);
  holdings.noteLost({ ...order, clientOrderId: 'lost' });
  expect(holdings.sentOrders).toMatchObject([{ orderId: '' }]);
  await clock.advance(10_000);
  expect(holdings.sentOrders).toEqual([]);
});

test('whatever orders fill, and however late a list is, it is never further off than that', async () => {
  const step = fc.record({
    seconds: fc.constantFrom(0, 0.3, 3, 12),
    trade: fc.constantFrom(-100, -10, -1, 1, 10, 100),
    isFilledAtOnce: fc.boolean(),
    /** The others fill then, which a list may show before they are asked for. */
    fillsOthers: fc.boolean(),
  });
  const history = fc.array(step, { maxLength: 12 });
  const contracts = fc.constantFrom(stock('AAPL'), coin('SOL'));
  await fc.assert(
    fc.property(contracts, fc.constantFrom(0, 2, 5), history, (contract, lagSeconds, steps) => {
      let [now, size, feesAtMost] = [0, 200, 0];
      const sizes = [{ at: -Infinity, size }];
      const fill = (trade: number) => {
        const isCoin = contract.secType === 'CRYPTO';
        size += trade - (isCoin && trade > 0 ? trade / 1000 : 0);
        if (isCoin) feesAtMost += Math.abs(trade) / 100;
        sizes.push({ at: now, size });
      };
      const listed = () => sizes.findLast(({ at }) => at <= now - lagSeconds)!.size;
      const holdings = new Holdings({ elapsed: () => now * 1000 });
      holdings.notePositions(positionsOf(contract, size));
      let waiting: { id: string; trade: number }[] = [];
      for (const [index, { seconds, trade, isFilledAtOnce, fillsOthers }] of steps.entries()) {
        now += seconds;
        holdings.notePositions(positionsOf(contract, listed())); // nothing goes out without a look
        const id = `${index}`;
        if (size + trade >= 0) {
          if (isFilledAtOnce) fill(trade);
          else waiting.push({ id, trade });
          holdings.noteSent(id, [], holdings.place);
          holdings.noteOrder(fillOf(contract, isFilledAtOnce ? trade : 0, id));
        }
        const filled = fillsOthers ? waiting.filter((one) => size + one.trade >= 0 && (fill(one.trade), true)) : [];
        waiting = waiting.filter((one) => !filled.includes(one));
        holdings.notePositions(positionsOf(contract, listed()));
        for (const one of filled) holdings.noteOrder(fillOf(contract, one.trade, one.id));
        holdings.notePositions(positionsOf(contract, listed()));
        const difference = Math.abs(holdings.sizeOf(contract).toNumber() - size);
        expect(difference).toBeLessThanOrEqual(Math.abs(listed() - size) + feesAtMost + 1e-9);
      }
    }),
    { numRuns: Number(process.env['HELD_RUNS'] ?? 1000) },
  );
});
