// A stop that can only make a position smaller opens none. But where the exchange keeps it once its position is closed, it ends the next one: OKX does
// so unless the stop was tied to the position ("cxlOnClosePos"), and tells of its "reduceOnly", as Bybit and Hyperliquid tell it of those from here.
import { pause } from '@corvask/base/clock.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { closeAtOnce } from '../../../src/domain/trading/one-shot-order.ts';
import { readOrdersInTheWay } from '../page-reading-fixture.ts';
import { openAtOkx } from './okx-account-fixture.ts';

/** Four lots are two coins. */
const stopElsewhere = (algoId: string, side: 'buy' | 'sell', price: string, reduceOnly: string) => ({
  algoId,
  algoClOrdId: '',
  instId: 'SOL-USDT-SWAP',
  side,
  ordType: 'conditional',
  sz: '4',
  state: 'live' as const,
  ordId: '',
  priceWhenPlaced: new Decimal(100),
  fields: { slTriggerPx: price, slOrdPx: '-1', reduceOnly },
});

// The stop of a long position lies below the opening price of 100 and that of a short one above
// it. The third row differs from the first only in how the position is closed.
test.for([
  ['long', 'ends with it', 'BUY', 'SELL', '80'],
  ['short', 'ends with it', 'SELL', 'BUY', '120'],
  ['long', 'is told to the owner once he has closed that at the exchange', 'BUY', 'SELL', '80'],
] as const)('the stop of a %s position that was placed at the exchange %s', async ([, end, action, ending, price]) => {
  await using opened = await openAtOkx();
  const { account, push, okx, clock } = opened;
  const order = { nerithId: 'okx|SOL/USDT:USDT', action, orderType: 'MKT', totalQuantity: '2' } as const;
  // A quarter of an hour on the test's clock. Orders from elsewhere are looked for before the
  // sync, so that the sync already knows a stop that has just been found.
  const passTime = async () => {
    for (let minute = 0; minute < 15; minute += 1) {
      await pause(60_000, clock);
      if (minute === 1) await account.reader.getPositions(undefined, { isFresh: true }); // as for each snapshot
      await account.orderSync.observeExternalOrders();
      await account.orderSync.sync();
    }
  };
  account.stagePlaceOrder(order);
  await push();
  // The stop is put straight into the exchange's list, without an order from this account, so the
  // account has to find it by itself.
  okx.algos.push(stopElsewhere('9001', ending === 'SELL' ? 'sell' : 'buy', price, 'true'));
  await passTime();
  // As long as its position is open, the stop is no news for the owner.
  expect(account.git.status().refused).toBeUndefined();

  // The words of the title also choose the way of closing, so a change to them in the table has to
  // be made here too.
  const isClosedHere = end === 'ends with it';
  if (isClosedHere) {
    const [position] = await account.reader.getPositions();
    // The stop that stands in the way is handed to the close, which is to cancel it along with the
    // sale. Otherwise it would be left over for the next position.
    const cancelFirst = await readOrdersInTheWay(account, position!.contract);
    const out = await closeAtOnce(account, 'Out', { nerithId: order.nerithId, cancelFirst }, Infinity);
    expect(out).toMatchObject({ ok: true, result: { rejected: [] } });
  } else okx.positions.clear();
  // The account needs time to notice that the position is gone and the stop is not.
  await passTime();
  const told = account.git.status().refused?.flatMap(({ outcomes }) => outcomes);

  account.stagePlaceOrder(order);
  await push();
  // This is exactly the trigger of the stop. If it is still there, it ends the position that has
  // just been opened.
  okx.setPrice('SOL-USDT-SWAP', price);
  // Closed from here, the stop is gone: the new position survives (1) and there is nothing to tell
  // (undefined). Closed at the exchange, the stop has ended the new position (0), but the owner
  // had been told beforehand.
  expect([okx.positions.size, told?.includes('stopTooLarge')]).toEqual(isClosedHere ? [1, undefined] : [0, true]);
});

test('the owner is told of one of two stops of a position that his exchange ends', async () => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '4' });
  await push();
  // Each stop covers two coins, so together they cover the four that are held. If one ends, half
  // of the position is without a stop.
  okx.algos.push(stopElsewhere('9001', 'sell', '80', 'true'), stopElsewhere('9002', 'sell', '70', 'true'));
  const look = async () => {
    await account.orderSync.observeExternalOrders();
    await account.orderSync.sync();
    return account.git.status().refused;
  };
  // This look must come first, since it makes both stops known. Only then can the end of one be
  // noticed.
  expect(await look()).toBeUndefined();
  okx.algos[0]!.state = 'canceled';
  expect(await look()).toMatchObject([{ outcomes: ['stopEnded'] }]);
});

/**
 * The same stop as elsewhere, with the margin added to its fields, since that is what ties it to
 * one of two positions in the same perpetual.
 */
function stopOnMargin(tdMode: string, algoId: string) {
  const stop = stopElsewhere(algoId, 'sell', '80', 'true');
  return { ...stop, fields: { ...stop.fields, tdMode } };
}

// The second column lists the positions that are left at the end. If the isolated one is still
// among them, it has lost its stop; if it is gone as well, the stop has ended with it and nobody
// needs to be told.
test.for([
  ['is lost', ['cross', 'isolated'], ['stopEnded']],
  ['ends with it', ['cross'], undefined],
] as const)('of two positions in a perpetual, on margins of their own, the stop of one %s', async ([, left, told]) => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
  await push();
  const { broker } = account;
  const [position] = await broker.getPositions();
  // Replaces the broker's answer with copies of one real position that differ in their margin
  // alone.
  const holdOn = (margins: readonly string[]) =>
    (broker.getPositions = async () => margins.map((marginMode) => ({ ...position!, risk: { marginMode } })));
  holdOn(['cross', 'isolated']);
  // The cross position gets a stop of its own only where both positions are left. The isolated
  // stop is always first in the list, which the cancellation below relies on.
  okx.algos.push(stopOnMargin('isolated', '9001'), ...left.slice(1).map(() => stopOnMargin('cross', '9002')));
  await account.orderSync.observeExternalOrders();
  okx.algos[0]!.state = 'canceled';
  // The positions change before the sync, so that it sees the end of the stop and what is left of
  // the positions together.
  holdOn(left);
  await account.orderSync.sync();
  expect(account.git.status().refused?.flatMap(({ outcomes }) => outcomes)).toEqual(told);
});

test('nobody misses a take profit from the exchange’s app as a stop that was found while no price told its kind', async () => {
  await using opened = await openAtOkx();
  const { account, push, okx, clock } = opened;
  const { git, orderSync } = account;
  const passTenMinutes = async () => {
    for (let pass = 0; pass < 60; pass += 1) {
      await orderSync.sync();
      await pause(10_000, clock);
    }
  };
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
  await push();
  await passTenMinutes();
  // A sale that is triggered at 120, above the price, takes a profit; below the price it would be
  // a stop. The order itself doesn't say which, so its kind can't be told without a price.
  const profit = okx.placeAlgo({ instId: 'SOL-USDT-SWAP', side: 'sell', ordType: 'trigger', sz: '4', triggerPx: '120', orderPx: '-1' });
  // No price can be had while the order is found.
  okx.fail({ request: /ticker/, act: 503, times: Infinity });
  await orderSync.observeExternalOrders();
  okx.heal();
  // Counted after the order was found, so that the commit for finding it isn't included.
  const { commitCount } = git;
  await passTenMinutes();
  // Sixty syncs with prices again add a single commit, not one for each pass.
  expect(git.commitCount).toBe(commitCount + 1);
  profit.state = 'canceled';
  await orderSync.sync();
  // The end of a take profit is an ordinary cancellation. Had it still counted as a stop, its end
  // would be told as "stopEnded".
  expect([git.orderHistory()[0]?.status, git.status().refused]).toEqual(['cancelled', undefined]);
});

// In what exchanges call hedge mode.
test.for(['true', 'false'])(
  'who holds a long and a short position side by side is told of neither stop; they only reduce: %s',
  async (reduceOnly) => {
    await using opened = await openAtOkx();
    const { account, push, okx, clock } = opened;
    const { broker } = account;
    account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
    await push();
    // Bound before it is replaced, because the replacement below calls it and would otherwise call
    // itself.
    const getPositions = broker.getPositions.bind(broker);
    // The short position is a copy of the long one and comes first, so that code which takes the
    // first position of a contract would judge the stops by the wrong side.
    broker.getPositions = async () => (await getPositions()).flatMap((long) => [{ ...long, side: 'short', risk: {} }, long]);
    okx.algos.push(stopElsewhere('9001', 'sell', '80', reduceOnly), stopElsewhere('9002', 'buy', '120', reduceOnly));
    for (let minute = 0; minute < 15; minute += 1) {
      await pause(60_000, clock);
      await account.orderSync.observeExternalOrders();
      await account.orderSync.sync();
    }
    // Both stops are followed as waiting orders, so the silence below doesn't come from their not
    // having been found.
    expect(account.git.getPendingOrderIds()).toHaveLength(2);
    expect(account.git.status().refused).toBeUndefined();
  },
);

test('the owner is told of a position that the stop from the exchange’s own app has opened, after he had sold a part here', async () => {
  await using opened = await openAtOkx();
  const { account, push, okx, clock } = opened;
  const order = { nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '2' } as const;
  account.stagePlaceOrder(order);
  await push();
  // This stop may also open a position, as its "reduceOnly" is false, and it is made for two
  // coins.
  okx.algos.push(stopElsewhere('9001', 'sell', '80', 'false'));
  await account.orderSync.observeExternalOrders();
  account.stagePlaceOrder({ ...order, action: 'SELL', totalQuantity: '1' });
  await push();
  // One coin is left when the stop sells two, which turns 1 long into 1 short.
  okx.setPrice('SOL-USDT-SWAP', '79');
  for (let minute = 0; minute < 10; minute += 1) {
    await pause(60_000, clock);
    await account.orderSync.sync();
  }
  expect(account.git.status().refused?.flatMap(({ outcomes }) => outcomes)).toContain('turnedOver');
});
