/*
 * Pins down the arithmetic and the order handling of the simulated broker. The shared broker suite
 * runs first, then single tests follow cash, positions, waiting orders, trades made elsewhere,
 * bars and failures on demand. Each test makes its own broker, which starts with 100000 in cash
 * unless told otherwise, and an instrument without a mark price trades at 100. Most expected
 * figures follow from those two numbers.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { describeBroker } from '@corvask/testing/broker-suite.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';
import { MockBroker } from './mock-broker.ts';

const stock = Object.assign(new Contract(), { symbol: 'ACME', secType: 'STK', exchange: 'MOCK', currency: 'USD' });

describeBroker('the simulated broker', async () => {
  const broker = new MockBroker();
  return {
    broker,
    contract: stock,
    venue: {
      setPrice: (price) => broker.setMarkPrice('ACME', price),
      fill: (orderId, qty) => broker.fillOrder(orderId, { qty }),
    },
    lacks: ['exits', 'price steps'],
    async [Symbol.asyncDispose]() {},
  };
});

/**
 * A market order unless `fields` says otherwise; they are spread last and so can replace the type
 * and even the quantity.
 */
const place = (broker: MockBroker, action: Order['action'], quantity: number, fields: Partial<Order> = {}) =>
  broker.placeOrder(stock, copyOrder({ action, orderType: 'MKT', totalQuantity: new Decimal(quantity), ...fields }));
const cashOf = (broker: MockBroker) => broker.getSimulatorState().cash;

// Ten at 100 leave 99000, ten more at 110 leave 97900, and the average cost is 105. At a mark of
// 110 the 20 held are worth 2200, which makes 100100 in all, 100 of it unrealized. Selling them
// turns the same total into cash. A sale beyond the holding is refused whole, not cut down to what
// is there.
test('holdings and cash follow the fills', async () => {
  const broker = new MockBroker();
  await place(broker, 'BUY', 10);
  expect(cashOf(broker)).toBe('99000');
  broker.setMarkPrice('ACME', 110);
  await place(broker, 'BUY', 10);
  expect(broker.getSimulatorState().positions).toMatchObject([{ side: 'long', quantity: '20', avgCost: '105' }]);
  expect(await place(broker, 'SELL', 21)).toEqual({
    success: false,
    error: 'MockBroker[mock-paper]: cannot SELL 21 ACME — only 20 held',
  });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '100100', totalCashValue: '97900', unrealizedPnL: '100' });
  await place(broker, 'SELL', 20);
  expect([broker.getSimulatorState().positions, cashOf(broker)]).toEqual([[], '100100']);
  expect(await place(broker, 'SELL', 1)).toMatchObject({ error: expect.stringContaining('no existing position') });
});

// Each row gives the side, the type, the trigger prices, the marks at which the order must wait
// and the mark that fills it. The fill is at the mark and not at the limit: a buy limited to 95
// fills at 94 when the price falls that far. The last row shows that a stop-limit goes by its
// `auxPrice`, as a limit of 1 does not hold it back at 111.
test.for([
  ['BUY', 'LMT', { lmtPrice: 95 }, [96], 95],
  ['BUY', 'LMT', { lmtPrice: 95 }, [96], 94],
  ['SELL', 'LMT', { lmtPrice: 105 }, [104], 106],
  ['SELL', 'STP', { auxPrice: 90 }, [91], 90],
  ['BUY', 'STP LMT', { auxPrice: 110, lmtPrice: 1 }, [109], 111],
] as const)('%s %s %o waits at %o and fills at %d', async ([action, orderType, prices, waiting, fills]) => {
  const broker = new MockBroker();
  // Gives the sales in the table something to sell; without a holding their fill would throw.
  await place(broker, 'BUY', 5);
  broker.setMarkPrice('ACME', fills); // placed past its trigger, an order still waits for the next price
  const set = Object.fromEntries(Object.entries(prices).map(([name, price]) => [name, new Decimal(price)]));
  const { orderId = '' } = await place(broker, action, 5, { orderType, ...set });
  for (const price of waiting) expect(broker.setMarkPrice('ACME', price)).toEqual([]);
  expect(broker.setMarkPrice('ACME', fills)).toEqual([orderId]);
  expect(await broker.getOrder(orderId)).toMatchObject({ orderState: { status: 'Filled' }, avgFillPrice: String(fills) });
});

// Four at 100 and six at 110 cost 1060, so the average is 106. After a partial fill
// `totalQuantity` is what remains, 6, which is why a fill of 7 is refused. It still reads 6 once
// the order is filled, while `filledQuantity` counts up to 10.
test('an order filled by hand in two parts has their average price', async () => {
  const broker = new MockBroker();
  const { orderId = '' } = await place(broker, 'BUY', 10, { orderType: 'LMT', lmtPrice: new Decimal(1) });
  const readFill = async () => {
    const { order, orderState, avgFillPrice } = (await broker.getOrder(orderId))!;
    return { status: orderState.status, total: String(order.totalQuantity), filled: String(order.filledQuantity), avgFillPrice };
  };
  broker.fillOrder(orderId, { qty: '4', price: 100 });
  expect(await readFill()).toEqual({ status: 'Submitted', total: '6', filled: '4', avgFillPrice: '100' });
  expect(() => broker.fillOrder(orderId, { qty: 7 })).toThrow('fillOrder: qty exceeds order totalQuantity');
  expect(() => broker.fillOrder(orderId, { qty: '0' })).toThrow('fillOrder: qty must be positive');
  // Without a quantity the fill takes all that remains, here 6.
  broker.fillOrder(orderId, { price: '110' });
  expect(await readFill()).toEqual({ status: 'Filled', total: '6', filled: '10', avgFillPrice: '106' });
  expect(() => broker.fillOrder(orderId)).toThrow(`fillOrder — ${orderId} not pending`);
});

// The mark price is stored before orders are matched, so the error from the fill leaves the new
// price in place, the cash untouched and the order pending.
test('a price that fills a sale without a holding stays set and leaves the order waiting', async () => {
  const broker = new MockBroker();
  await place(broker, 'SELL', 1, { orderType: 'LMT', lmtPrice: new Decimal(90) });
  expect(() => broker.setMarkPrice('ACME', 95)).toThrow('no existing position');
  expect(broker.getSimulatorState()).toMatchObject({ cash: '100000', markPrices: [{ price: '95' }], pendingOrders: [{ lmtPrice: '90' }] });
  expect(() => broker.setMarkPrice('ACME', 'abc')).toThrow('[DecimalError]');
});

// Only an amount of money is given, so the quantity counts as 0: the order ends as filled, no cash
// moves and a position of 0 appears at 100. The second such buy matters because an average
// weighted over a total quantity of 0 would be a division of zero by zero; the cost has to stay at
// 100 for later buys.
test('a buy by amount alone fills nothing, and such a position can still grow', async () => {
  const broker = new MockBroker();
  const buyByAmount = () => broker.placeOrder(stock, copyOrder({ action: 'BUY', orderType: 'MKT', cashQty: new Decimal(500) }));
  expect((await buyByAmount()).orderState?.status).toBe('Filled');
  await buyByAmount();
  expect(broker.getSimulatorState()).toMatchObject({ cash: '100000', positions: [{ quantity: '0', avgCost: '100' }] });
  await place(broker, 'BUY', 1);
  expect(broker.getSimulatorState().positions).toMatchObject([{ quantity: '1', avgCost: '100' }]);
});

describe('from outside', () => {
  // Selling 2 at 50 brings the cash to 100100. At a mark of 40 the short owes 80, which leaves
  // 100020, and its gain is 2 times 10. Closing buys the 2 back at 40, so the cash ends at that
  // same 100020.
  test('a short that was sold elsewhere owes its market value', async () => {
    const broker = new MockBroker();
    broker.externalTrade({ nativeKey: 'ACME', side: 'SELL', quantity: 2, price: '50' });
    expect(cashOf(broker)).toBe('100100');
    broker.setMarkPrice('ACME', 40);
    expect(await broker.getAccount()).toMatchObject({ netLiquidation: '100020', unrealizedPnL: '20' });
    expect(await broker.getPositions()).toMatchObject([{ side: 'short', marketValue: '80', avgCostSource: 'wallet' }]);
    expect(await broker.closePosition(broker.resolveNativeKey('ACME'))).toMatchObject({ success: true });
    expect(cashOf(broker)).toBe('100020');
  });

  // One contract at 2 with a multiplier of 100 costs 200, and selling it at 3 brings 300, hence
  // 99800 and then 100100. A strike of 0 must count as given, while an option without its terms is
  // refused.
  test('money moves by the multiplier of an option', () => {
    const broker = new MockBroker();
    const contract = { secType: 'OPT', lastTradeDateOrContractMonth: '20300118', strike: 0, right: 'C', multiplier: '100' };
    const option = { nativeKey: 'ACME C', quantity: 1, price: 2, contract };
    expect(() => broker.externalTrade({ ...option, side: 'BUY', contract: { secType: 'OPT' } })).toThrow('Invalid contract: OPT requires');
    broker.externalTrade({ ...option, side: 'BUY' });
    expect(broker.getSimulatorState()).toMatchObject({ cash: '99800', positions: [{ expiry: '20300118', strike: 0, right: 'C' }] });
    broker.externalTrade({ ...option, side: 'SELL', price: 3 });
    expect(broker.getSimulatorState()).toMatchObject({ cash: '100100', positions: [] });
  });

  // A deposit has no price, so two of 0.5 make a holding of 1 at a cost of 0. Withdrawing 2 from
  // it removes the position and does not turn it into a short; a further withdrawal then finds
  // nothing and throws.
  test('deposits and withdrawals move holdings, never cash', () => {
    const broker = new MockBroker();
    const coin = { nativeKey: 'BTC/USD', quantity: '0.5', contract: { symbol: 'BTC' } };
    broker.externalDeposit(coin);
    broker.externalDeposit(coin);
    const held = { symbol: 'BTC', quantity: '1', avgCost: '0', avgCostSource: 'wallet' };
    expect(broker.getSimulatorState()).toMatchObject({ cash: '100000', positions: [held] });
    broker.externalWithdraw('BTC/USD', 2);
    expect(broker.getSimulatorState().positions).toEqual([]);
    expect(() => broker.externalWithdraw('BTC/USD', 1)).toThrow('no position at BTC/USD');
    expect(() => broker.externalDeposit({ ...coin, quantity: 0 })).toThrow('quantity must be positive');
  });
});

test('a mark price moves by percent, once there is one', () => {
  const broker = new MockBroker();
  expect(() => broker.tickPrice('ACME', 5)).toThrow('tickPrice — no markPrice for ACME; call setMarkPrice first');
  broker.setMarkPrice('ACME', 200);
  broker.tickPrice('ACME', 5);
  expect(broker.getMarkPrice('ACME')?.toString()).toBe('210');
});

// Injected orders replace those placed before, so the first order is gone, and their numbers 7 and
// 8 become the ids '7' and '8'. A fill by hand ignores the limit and takes 95, whereas the quote
// of 90 fills the other one by the usual matching.
test('orders can be put into the simulator as they are, and end by a quote or by hand', async () => {
  const broker = new MockBroker();
  const terms = { action: 'BUY', orderType: 'LMT', totalQuantity: new Decimal(1), lmtPrice: new Decimal(90) } as const;
  await place(broker, 'BUY', 1, terms);
  broker.setOrders(
    [7, 8].map((orderId) => ({ contract: stock, order: copyOrder({ ...terms, orderId }), orderState: { status: 'Submitted' } })),
  );
  broker.fillPendingOrder('7', 95);
  expect(await broker.getOpenOrders()).toMatchObject([{ orderId: '8' }]);
  broker.setQuote('ACME', 90);
  expect(await broker.getOrders(['7', '8'])).toMatchObject([{ avgFillPrice: '95' }, { avgFillPrice: '90' }]);
});

// Numbering continues after the highest number under a prefix that the simulator uses itself: 11
// leads to 12, and `other-99` has no say.
test('a new simulator goes on numbering after the orders that the account remembers', async () => {
  const broker = new MockBroker();
  broker.adoptOrderIds(['mock-ord-2', 'mock-ord-11', 'injected-3', 'other-99']);
  expect((await place(broker, 'BUY', 1)).orderId).toBe('mock-ord-12');
  expect((await place(new MockBroker(), 'BUY', 1)).orderId).toBe('mock-ord-1');
});

// The last bar lies on `end`, so three bars reach back two days. A negative limit gives no bars,
// and a huge one is capped instead of filling the memory.
test('bars rise by a tenth a day and end when asked', async () => {
  const end = new Date('2030-01-10T00:00:00Z');
  const broker = new MockBroker();
  const bars = await broker.getHistorical(stock, { limit: 3, end });
  expect(bars.map(({ close, timestamp }) => [close, timestamp.toISOString().slice(0, 10)])).toEqual([
    ['100', '2030-01-08'],
    ['100.1', '2030-01-09'],
    ['100.2', '2030-01-10'],
  ]);
  expect(await broker.getHistorical(stock, { limit: -1 })).toEqual([]);
  expect((await broker.getHistorical(stock, { limit: 1e15 })).length).toBeLessThan(100_000);
});

// The two failures are used up by `init` and `getPositions`, so `getAccount` answers again. A
// failure set by method lasts until it is cleared. The count of 4 includes the two failed calls,
// as a call is logged before it fails.
test('failures come on demand', async () => {
  const broker = MockBroker.fromConfig({ id: 'a', brokerConfig: { cash: '5', other: 1 } });
  broker.setFailMode(2);
  await expect(broker.init()).rejects.toThrow('MockBroker[a]: simulated init failure');
  await expect(broker.getPositions()).rejects.toThrow('simulated getPositions failure');
  expect(await broker.getAccount()).toMatchObject({ totalCashValue: '5' });
  broker.setFailMethod('getAccount');
  for (const _ of [1, 2]) await expect(broker.getAccount()).rejects.toThrow('simulated getAccount failure');
  broker.clearFailMethod('getAccount');
  broker.setAccountInfo({ netLiquidation: '7', baseCurrency: '' });
  // The total cash is '0' and not '5': an override starts from an empty account, not from the
  // simulated one.
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '7', baseCurrency: 'USD', totalCashValue: '0' });
  expect([broker.callCount('getAccount'), broker.lastCall('init')?.args]).toEqual([4, []]);
});

// Case does not matter, and a name leads to its ticker. A word that matches nothing gives an empty
// list, so there is no first hit whose type could be read.
test.for([
  ['NVDA', ['NVDA'], 'STK'],
  ['bitcoin', ['BTC'], 'CRYPTO'],
  ['sap.de', ['SAP.DE'], 'STK'],
  ['Apple', ['AAPL'], 'STK'],
  ['no such thing', [], undefined],
] as const)('what the venue trades is found by ticker and by name: %s', async ([word, tickers, secType]) => {
  const broker = new MockBroker();
  const found = await broker.searchContracts(word);
  expect(found.map(({ contract }) => broker.getNativeKey(contract))).toEqual(tickers);
  expect(found[0]?.contract.secType).toBe(secType);
});
