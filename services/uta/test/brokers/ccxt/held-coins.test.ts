// What coins have cost, which no exchange knows: the ledger tells it, whatever the balance says for a while.
import { pause } from '@corvask/base/clock.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { openAtOkx } from './okx-account-fixture.ts';

const buy = { action: 'BUY', orderType: 'MKT' } as const;

/**
 * Both added markets share these steps and differ in their money and price. SOL-USDT isn't listed
 * here, yet it can be traded in the tests below, where it starts at 100.
 */
const steps = { tickSz: '0.01', lotSz: '0.001', minSz: '0.01' };
const markets = [
  { ...steps, instId: 'SOL-USDC', price: '100' },
  { ...steps, instId: 'SOL-EUR', price: '80' },
];

/**
 * The price given here is not the one that the coins are bought at. It takes effect once a test
 * calls rise(), so whatever is bought before that has a gain to show afterwards.
 */
async function openWithPrices(price: string) {
  const opened = await openAtOkx({ markets });
  const { okx, account, clock } = opened;
  return {
    ...opened,
    // SOL-EUR is left at 80. The gain of coins that were bought for euros must therefore come from
    // the other markets.
    rise: () => ['SOL-USDT', 'SOL-USDC'].forEach((market) => okx.setPrice(market, price)),
    // Triples of quantity, average cost and open gain. Ten coins that cost 100 and stand at 300
    // read as 10, 100 and 10 × (300 − 100) = 2000.
    held: async () =>
      (await account.reader.getPositions()).map(({ quantity, avgCost, unrealizedPnL }) => [String(quantity), avgCost, unrealizedPnL]),
    // The newest trade comes first. The last word tells a trade that an order has made ("order")
    // from one that the ledger has booked to agree with the balance ("reconcile").
    trades: () =>
      account.git
        .tradeHistory()
        .filter(({ contract }) => contract.symbol === 'SOL')
        .map(({ side, quantity, price: paid, source }) => `${side} ${quantity} at ${paid} ${source}`),
    wait: (ms: number) => pause(ms, clock),
  };
}

test('balances without the coins cost the owner nothing', async () => {
  await using opened = await openWithPrices('300');
  const { okx, account, push, rise, held, trades, wait } = opened;
  account.stagePlaceOrder({ ...buy, nerithId: 'okx|SOL/USDT', totalQuantity: '10' });
  await push();
  rise();
  // An empty list and a list with nothing but dollars are two ways to leave the coins out of an
  // answer that otherwise counts as a success (code 0).
  for (const details of ['[]', '[{"ccy":"USDT","eq":"99000","cashBal":"99000","availBal":"99000","frozenBal":"0"}]']) {
    okx.fail({ request: /account\/balance/, act: { text: `{"code":"0","data":[{"details":${details}}]}` }, times: 5 });
    // Eight looks ten seconds apart make 80 seconds, in which the ledger must not take the coins
    // for sold.
    for (let look = 0; look < 8; look += 1) {
      await account.reader.getPositions();
      await wait(10_000);
    }
    // Faults that haven't been used up must go, or the check below would still read the balance
    // without coins.
    okx.heal();
    expect([await held(), trades()]).toEqual([[['10', '100', '2000']], ['BUY 10 at 100 order']]);
  }
  // A day in a wallet that is not read.
  okx.balances.delete('SOL');
  // Five looks two minutes apart are ten minutes, long enough for the ledger to book the coins as
  // sold at 300, as the last check shows.
  for (let look = 0; look < 5; look += 1) {
    await account.reader.getPositions();
    await wait(120_000);
  }
  okx.balances.set('SOL', new Decimal(10));
  // The coins are back at their old cost of 100, although the ledger has booked their return at
  // 300. With 300 as the cost the gain would be 0 instead of 2000.
  expect(await held()).toEqual([['10', '100', '2000']]);
  expect(trades()).toEqual(['BUY 10 at 300 reconcile', 'SELL 10 at 300 reconcile', 'BUY 10 at 100 order']);
});

test.for([
  ['SOL/USDC', 'USDC', '100'],
  ['SOL/EUR', 'EUR', '80'],
])('a coin that was bought as %s is held once, at what it cost, and can be sold in part', async ([market = '', money = '', price]) => {
  await using opened = await openWithPrices('150');
  const { okx, account, push, rise, held, trades } = opened;
  // The purchase is paid in this money, so the account needs some of it first.
  okx.balances.set(money, new Decimal(1000));
  account.stagePlaceOrder({ ...buy, nerithId: `okx|${market}`, totalQuantity: '2' });
  await push();
  rise();
  // Two coins at 150 that cost 100 have gained 2 × 50 = 100. The euro purchase at 80 has to show
  // the same cost of 100, so the position doesn't carry the bare price of its market.
  expect((await held()).at(-1)).toEqual(['2', '100', '100']);
  account.stageClosePosition({ nerithId: `okx|${market}`, qty: '1' });
  expect((await push()).rejected).toEqual([]);
  expect((await held()).at(-1)).toEqual(['1', '100', '50']);
  // The purchase keeps the price in its own money, 80 for euros. The price of the sale is left
  // open.
  expect(trades()).toEqual([expect.stringContaining('SELL 1 at'), `BUY 2 at ${price} order`]);
});

/**
 * The exchange carries out the request and the answer to it gets lost.
 */
const lostAnswer = { act: 'drop', when: 'after' } as const;

test.for<[what: string, lose: (opened: Awaited<ReturnType<typeof openAtOkx>>) => unknown]>([
  ['nothing', () => undefined],
  ['the answer to the cancellation', ({ okx }) => okx.fail({ ...lostAnswer, request: /cancel-order/ })],
  ['a look at the balance', ({ okx, clock }) => clock.after(1000, () => okx.fail({ ...lostAnswer, request: /balance/ }))],
])('a close sells all of it, or nothing, where %s is lost', async ([, lose]) => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  const nerithId = 'okx|SOL/USDT';
  account.stagePlaceOrder({ ...buy, nerithId, totalQuantity: '5' });
  account.stagePlaceOrder({ nerithId, action: 'SELL', orderType: 'LMT', totalQuantity: '2', lmtPrice: '200' });
  // The second result belongs to the limit sale. It waits at 200 and holds 2 of the 5 coins, which
  // leaves 3 to sell.
  const waiting = (await push()).submitted[1]?.orderId ?? '';
  account.stageClosePosition({ nerithId });
  const [refused] = (await push()).rejected;
  expect(refused?.error).toMatch(/^Of 5 SOL only 3 can be sold: .*\. Cancel that first: Sell 2 SOL/);
  expect(refused?.error).toContain(waiting);
  account.stageCancelOrder({ orderId: waiting });
  // Cancellation and close go out in one push, in this order. The close can sell all 5 only after
  // the 2 coins of the waiting order are free.
  account.stageClosePosition({ nerithId });
  okx.setLateLooks(4); // the exchange lets go of the coins a moment after it has cancelled their order
  lose(opened);
  expect((await push()).rejected).toEqual([]);
  expect(okx.balances.get('SOL')?.toFixed()).toBe('0');
});

test('coins that were bought elsewhere count at their own price while an order for them waits', async () => {
  await using opened = await openWithPrices('200');
  const { okx, account, push, rise, held, trades } = opened;
  account.stagePlaceOrder({ ...buy, nerithId: 'okx|SOL/USDT', totalQuantity: '2' });
  // Neither this stop nor the purchase below is reached at 200, so both still wait while the
  // foreign coins arrive.
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT', action: 'SELL', orderType: 'STP', totalQuantity: '2', auxPrice: '50' });
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '2', lmtPrice: '50' });
  await push();
  rise();
  okx.balances.set('SOL', new Decimal(10));
  // 8 of the 10 coins are new and count at 200: (2 × 100 + 8 × 200) / 10 = 180, and the gain is 10
  // × (200 − 180) = 200.
  expect([await held(), trades()]).toEqual([[['10', '180', '200']], ['BUY 8 at 200 reconcile', 'BUY 2 at 100 order']]);
});

test('what an order has bought that goes on waiting has its own part in the cost and the gain', async () => {
  await using opened = await openWithPrices('120');
  const { okx, account, push, rise, held, wait } = opened;
  const order = { action: 'BUY', orderType: 'LMT', nerithId: 'okx|SOL/USDT' } as const;
  account.stagePlaceOrder({ ...order, lmtPrice: '80', totalQuantity: '2' });
  await push();
  // One of the two coins is filled at 80, and the order goes on waiting for the other.
  okx.fill(okx.orders[0]!.ordId, 1);
  rise();
  expect(await held()).toEqual([['1', '80', '40']]);
  account.stagePlaceOrder({ ...order, lmtPrice: '120', totalQuantity: '1' });
  await push();
  // The second order buys at 120, so the average is (80 + 120) / 2 = 100 and the gain 2 × (120 −
  // 100) = 40.
  expect(await held()).toEqual([['2', '100', '40']]);
  okx.setPrice('SOL-USDT', 70);
  await account.orderSync.sync();
  await wait(10_000);
  // (80 + 120 + 70) / 3 = 90, and 3 × (70 − 90) = −60. Counting the rest at its limit of 80 would
  // give a wrong average.
  expect(await held()).toEqual([['3', '90', '-60']]); // the rest came at 70
});
