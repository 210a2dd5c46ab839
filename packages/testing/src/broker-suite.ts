// What the trading account relies on, whichever broker engine it is given. Run it against every engine.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';

/**
 * The tests hold it with `await using`, so it is disposed of at the end of each test, even when an
 * expectation fails.
 */
interface BrokerUnderTest extends AsyncDisposable {
  /** Connected, with enough money and no positions or orders. */
  broker: IBroker;
  /** Something to trade at about 100, in lots of 1 or smaller. */
  contract: Contract;
  /** What happens at the exchange. */
  venue: {
    /** Trades go on at this price: stops and limits that it crosses are filled. */
    setPrice: (price: number) => unknown;
    /** Fills a part of a waiting order. */
    fill: (orderId: string, quantity: number) => unknown;
  };
  /** What a simulator leaves out; a broker that trades real money has them all. */
  lacks?: readonly ('exits' | 'price steps')[];
}

/**
 * The defaults come first, so a test can override them: without other fields this is a market
 * order to buy.
 */
const order = (fields: Partial<Order>) => copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'GTC', ...fields });
const units = (count: number) => new Decimal(count);

/**
 * Only registers the tests. `open` is called anew in each of them, so none depends on the orders
 * or positions of another or on the order in which they run. Methods that are optional in
 * `IBroker` are called with `?.`, and the expectations are written so that an engine without them
 * still passes.
 */
export function describeBroker(name: string, open: () => Promise<BrokerUnderTest>): void {
  describe(`${name} as a broker`, () => {
    test('a native key leads back to its contract', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      const key = broker.getNativeKey(contract);
      expect(key).not.toBe('');
      // Keys are compared and not contracts, so the contract that comes back may differ in other
      // fields as long as it leads to the same key.
      expect(broker.getNativeKey(broker.resolveNativeKey(key))).toBe(key);
    });

    test('a filled order becomes a position, and closing it in parts ends it', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      const bought = await broker.placeOrder(contract, order({ totalQuantity: units(3) }));
      // The fill has to be in the answer of `placeOrder` itself; an engine that reports the order
      // as merely submitted fails here, even if a later look would show it filled.
      expect(bought).toMatchObject({ success: true, orderId: expect.any(String), orderState: { status: 'Filled' } });
      const filled = await broker.getOrder(bought.orderId ?? '');
      expect(filled).toMatchObject({ orderId: bought.orderId, orderState: { status: 'Filled' }, avgFillPrice: expect.any(String) });
      expect(String(filled?.order.filledQuantity)).toBe('3');

      // Anything beyond the first position lands in `others`, so one trade that shows up as two
      // positions is caught.
      const [position, ...others] = await broker.getPositions();
      expect(others).toEqual([]);
      // Compared as they are, so the average cost and the fill price must be the same text, not
      // just equal numbers.
      expect(position).toMatchObject({ side: 'long', avgCost: filled?.avgFillPrice });
      expect(String(position?.quantity)).toBe('3');
      expect(broker.getNativeKey(position?.contract ?? contract)).toBe(broker.getNativeKey(contract));

      // Closing 1 of 3 must leave 2. Without a quantity, the next call has to close all that is
      // left.
      expect(await broker.closePosition(contract, units(1))).toMatchObject({ success: true });
      expect(String((await broker.getPositions())[0]?.quantity)).toBe('2');
      expect(await broker.closePosition(contract)).toMatchObject({ success: true });
      expect(await broker.getPositions()).toEqual([]);
    });

    test('a waiting order can be found, changed and cancelled', async () => {
      await using opened = await open();
      const { broker, contract, lacks = [] } = opened;
      // A limit of 1 is far below the price of about 100, so this order can't fill and stays
      // waiting.
      const placed = await broker.placeOrder(contract, order({ orderType: 'LMT', totalQuantity: units(2), lmtPrice: units(1) }));
      expect(placed).toMatchObject({ success: true, orderState: { status: expect.stringMatching(/^(Pre)?Submitted$/) } });
      const changed = await broker.modifyOrder(placed.orderId ?? '', { lmtPrice: units(2) });
      expect(changed).toMatchObject({ success: true, orderId: expect.any(String) });
      const orderId = changed.orderId ?? ''; // some venues put another order in the place of the old one
      // An id that nobody knows must be left out of the result: it may neither fail the whole call
      // nor leave an empty entry.
      const [found, ...others] = await broker.getOrders([orderId, 'no-such-order']);
      expect(others).toEqual([]);
      expect([found?.orderId, String(found?.order.lmtPrice)]).toEqual([orderId, '2']);
      // Where `getOpenOrders` doesn't exist, the fallback equals the expected value and the line
      // passes. An engine that has the method must list the changed order once, and not the old
      // one beside it.
      expect((await broker.getOpenOrders?.())?.map((working) => working.orderId) ?? [orderId]).toEqual([orderId]);
      if (!lacks.includes('exits')) expect(await broker.modifyOrder(orderId, { takeProfit: '3' })).toMatchObject({ success: false }); // it has none

      expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true });
      expect((await broker.getOrder(orderId))?.orderState.status).toBe('Cancelled');
      expect((await broker.getOpenOrders?.()) ?? []).toEqual([]);
    });

    test('an order that was cancelled half-way tells what it had filled', async () => {
      await using opened = await open();
      const { broker, contract, venue } = opened;
      // The limit is below the market, so nothing fills until the venue fills 1 of the 4 units.
      const { orderId = '' } = await broker.placeOrder(contract, order({ orderType: 'LMT', totalQuantity: units(4), lmtPrice: units(90) }));
      await venue.fill(orderId, 1);
      const half = await broker.getOrder(orderId);
      // A partly filled order still counts as "Submitted"; the filled quantity alone tells that
      // something has happened.
      expect([half?.orderState.status, String(half?.order.filledQuantity)]).toEqual(['Submitted', '1']);
      expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true });
      // Cancelling ends only the 3 units that were waiting. The unit already bought must remain in
      // the order's record, with its price, and as a position.
      const ended = await broker.getOrder(orderId);
      expect(ended).toMatchObject({ orderState: { status: 'Cancelled' }, avgFillPrice: expect.any(String) });
      expect(String(ended?.order.filledQuantity)).toBe('1');
      expect((await broker.getPositions()).map(({ quantity }) => String(quantity))).toEqual(['1']);
    });

    test('a stop waits for its price, is then sold, and keeps its id', async () => {
      await using opened = await open();
      const { broker, contract, venue } = opened;
      // Bought first, so that the stop has 2 units to sell.
      await broker.placeOrder(contract, order({ totalQuantity: units(2) }));
      const stop = order({ action: 'SELL', orderType: 'STP', totalQuantity: units(2), auxPrice: units(90) });
      const placed = await broker.placeOrder(contract, stop);
      expect(placed).toMatchObject({ success: true, orderState: { status: expect.stringMatching(/^(Pre)?Submitted$/) } });
      const orderId = placed.orderId ?? '';
      const [waiting] = await broker.getOrders([orderId]);
      expect([waiting?.orderId, waiting?.order.orderType, String(waiting?.order.auxPrice)]).toEqual([orderId, 'STP', '90']);
      expect((await broker.getOpenOrders?.())?.map((working) => working.orderId) ?? [orderId]).toEqual([orderId]);

      // 89 is below the stop at 90, so it is triggered. The order is then looked up under the id
      // from `placeOrder`, which must still lead to it, and the sale must leave no position.
      await venue.setPrice(89);
      const sold = await broker.getOrder(orderId);
      expect(sold).toMatchObject({ orderId, orderState: { status: 'Filled' }, avgFillPrice: expect.any(String) });
      expect(String(sold?.order.filledQuantity)).toBe('2');
      expect(await broker.getPositions()).toEqual([]);
    });

    test('the exits of an order wait at the exchange, and one that is filled ends the other', async () => {
      await using opened = await open();
      const { broker, contract, venue, lacks = [] } = opened;
      // An engine that declares this lack passes without any check.
      if (lacks.includes('exits')) return;
      const exits = { takeProfit: { price: '120' }, stopLoss: { price: '80' } };
      expect(await broker.placeOrder(contract, order({ totalQuantity: units(1) }), exits)).toMatchObject({ success: true });
      // Without `getOpenOrders` this compares undefined with an empty list, which are not equal,
      // so the line holds for such an engine too.
      expect(await broker.getOpenOrders?.()).not.toEqual([]);
      // 79 crosses the stop at 80, which sells the one unit. The take-profit order at 120 must go
      // with it, or a later rise could sell a unit that is no longer held.
      await venue.setPrice(79);
      expect(await broker.getPositions()).toEqual([]);
      expect((await broker.getOpenOrders?.()) ?? []).toEqual([]);
    });

    test('a price between two that are allowed is refused with the nearest, never rounded', async () => {
      await using opened = await open();
      const { broker, contract, lacks = [] } = opened;
      if (lacks.includes('price steps')) return;
      const limit = (lmtPrice: Decimal) => order({ orderType: 'LMT', totalQuantity: units(1), lmtPrice });
      const between = new Decimal('90.0000001');
      // The error must name 90 on its own. A message that merely repeats 90.0000001 doesn't match,
      // since a point follows the 90, and neither does 900. For the same reason a message can't
      // have its full stop directly after the number.
      const refused = { success: false, error: expect.stringMatching(/90(?![.\d])/) };
      expect(await broker.placeOrder(contract, limit(between))).toMatchObject(refused);
      const { orderId = '' } = await broker.placeOrder(contract, limit(units(90)));
      expect(await broker.modifyOrder(orderId, { lmtPrice: between })).toMatchObject(refused);
      if (broker.requestProblem) {
        // Bound, because the method is called apart from its broker and would otherwise lose
        // `this`.
        const ask = broker.requestProblem.bind(broker);
        const problems = [
          await ask({ action: 'placeOrder', contract, order: limit(between) }),
          await ask({ action: 'modifyOrder', orderId, changes: { lmtPrice: between } }),
          await ask({ action: 'modifyOrder', orderId, changes: { lmtPrice: units(91) } }),
        ];
        // The two prices in between must be reported with the same kind of message as the real
        // calls, and the allowed change to 91 with undefined.
        expect(problems).toEqual([refused.error, refused.error, undefined]);
      }
      // Neither the refused change nor the question about 91 may have touched the order: asking
      // for problems must not carry out the request.
      expect(String((await broker.getOrder(orderId))?.order.lmtPrice)).toBe('90');
    });

    test('a limit leaves the newest bars, and without one they are all there', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      const [start, end] = [new Date('2024-05-01T00:00:00Z'), new Date('2024-05-15T23:59:59.999Z')];
      const times = async (limit?: number) => {
        // The key `limit` is left out entirely when there is none, so the engine doesn't see it
        // with the value undefined.
        const bars = await broker.getHistorical?.(contract, { interval: '1d', start, end, ...(limit !== undefined && { limit }) });
        return (bars ?? []).map(({ timestamp }) => timestamp.getTime());
      };
      const all = await times();
      // The list is compared with its own filtered and sorted copy, which shows in one step that
      // every bar is within the range and that the oldest comes first.
      expect(all).toEqual(all.filter((time) => time >= start.getTime() && time <= end.getTime()).toSorted((a, b) => a - b));
      // More than two bars are needed, or the limit of 2 below would cut nothing off and prove
      // nothing. An engine without `getHistorical` gives an empty list and is let through.
      expect(all.length > 2 || broker.getHistorical === undefined).toBe(true);
      // A limit of 2 must keep the last two and not the first two. 500 is more than the fifteen
      // days can hold, so it must change nothing.
      expect([await times(2), await times(500)]).toEqual([all.slice(-2), all]);
    });

    test('what cannot be done is answered, not thrown', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      // The pattern asks for at least one character, so an empty error text isn't enough.
      const refused = { success: false, error: expect.stringMatching(/./) };
      expect(await broker.cancelOrder('no-such-order')).toMatchObject(refused);
      expect(await broker.modifyOrder('no-such-order', { tif: 'GTC' })).toMatchObject(refused);
      // Nothing has been bought in this test, so there is no position to close.
      expect(await broker.closePosition(contract)).toMatchObject(refused);
    });

    test('records that were handed out do not change later, nor change the broker', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      const { orderId = '' } = await broker.placeOrder(contract, order({ orderType: 'LMT', totalQuantity: units(2), lmtPrice: units(1) }));
      const before = await broker.getOrder(orderId);
      // Writes into the record that was handed out. If the broker shared its own contract object,
      // the new look at the end would show these values.
      if (before) Object.assign(before.contract, { nerithId: 'x|y', symbol: 'CHANGED' });
      await broker.modifyOrder(orderId, { totalQuantity: units(5) });
      // The order itself now has 5 units, and the record taken before the change must still say 2.
      expect(String(before?.order.totalQuantity)).toBe('2');
      const after = await broker.getOrder(orderId);
      expect(after?.contract.symbol).toBe(contract.symbol);
      expect(after?.contract.nerithId).not.toBe('x|y');
    });

    test('money is told as text, also while an order is on its way', async () => {
      await using opened = await open();
      const { broker, contract } = opened;
      // All three calls start before any has finished, so account and quote are read while the
      // order is under way.
      const [account, , quote] = await Promise.all([
        broker.getAccount(),
        broker.placeOrder(contract, order({ totalQuantity: units(1) })),
        broker.getQuote(contract),
      ]);
      // Bid and ask may be missing, and "0" then takes their place. Text that isn't a number makes
      // `Decimal` throw, and "NaN" or "Infinity" fail at `isFinite`.
      for (const text of [account.netLiquidation, account.totalCashValue, quote.last, quote.bid ?? '0', quote.ask ?? '0']) {
        expect(text).toSatisfy((value) => typeof value === 'string' && new Decimal(value).isFinite());
      }
    });
  });
}
