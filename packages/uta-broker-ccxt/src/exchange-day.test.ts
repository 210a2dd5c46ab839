// The same day at every family of exchanges: connect, worth, order, refusal, lost answer, read back, list, cancel, sell all.
import { isDeepStrictEqual } from 'node:util';
import { pause, systemClock, type Clock } from '@corvask/base/clock.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal, UNSET_DECIMAL } from '@corvask/ibkr/unset.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { triedExchanges } from '@corvask/uta-protocol/exchange-names.ts';
import { orderSentence } from '@corvask/uta-protocol/order-words.ts';
import { toWire } from '@corvask/uta-protocol/wire-order.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';
import { familyNameOf } from './exchange-families.ts';
import { openExchange } from './opened-exchange-fixture.ts';
import { unopenedOkx } from './opened-okx-fixture.ts';
import { bybitAnswers } from './stand-ins/bybit-fixture.ts';
import { geminiAnswers } from './stand-ins/gemini-fixture.ts';
import { krakenAnswers } from './stand-ins/kraken-fixture.ts';
import { exchangeRows, foreignAnswers, type ExchangeRow } from './stand-ins/every-exchange-fixture.ts';
import { ExchangeBook, exchangeTime } from './stand-ins/exchange-book-fixture.ts';

const limit = { totalQuantity: '1', lmtPrice: '90' };

/**
 * One prepared answer to a request that changes the orders. With arrives true the change stands
 * and just the answer is swapped; with false the change is undone as well. The answer is a
 * function because the body of a Response can be read once only, and the same fault may be used
 * for several requests.
 */
interface Fault {
  arrives: boolean;
  answer: () => Response;
}

async function open(
  { exchange, answers, key = 'SOL/USDT', keys }: Pick<ExchangeRow, 'exchange' | 'answers' | 'key'> & { keys?: object },
  { clock = eagerClock(), delay = async () => {} }: { clock?: Clock; delay?: (request: PeerRequest) => Promise<void> } = {},
) {
  const book = new ExchangeBook();
  const answer = answers(book);
  /** What becomes of the next changes: whether they arrive, and what is answered in place of the exchange. */
  const faults: Fault[] = [];
  // While answer is set, every request gets it and the exchange sees none of them. It stays until
  // a test clears it, whereas a fault is used up by one change. It sits in an object so that a
  // later assignment is seen by the closure below.
  const proxy: { answer?: Fault['answer'] | undefined } = {};
  const answerOrFail = async (request: PeerRequest) => {
    await delay(request);
    if (proxy.answer !== undefined) return proxy.answer();
    const before = structuredClone(book.orders);
    const answered = answer(request);
    if (isDeepStrictEqual(before, book.orders)) return answered;
    const fault = faults.shift();
    if (fault === undefined) return answered;
    if (!fault.arrives) book.orders.splice(0, Infinity, ...before);
    return fault.answer();
  };
  const { broker } = await openExchange({ exchange, keys, clock, answer: answerOrFail });
  const contract = broker.resolveNativeKey(key);
  // Places an order through the broker, good till cancelled. The amounts given decide its kind:
  // with lmtPrice it is a limit order, without it goes at the market. So { cashQty: '50' } becomes
  // a market order for 50 of the quote currency. Tests leave out clientId unless they look the
  // order up by it.
  const place = (action: Order['action'], amounts: { totalQuantity?: string; cashQty?: string; lmtPrice?: string }, clientId?: string) => {
    const given = Object.fromEntries(Object.entries(amounts).map(([name, amount]) => [name, new Decimal(amount)]));
    const orderType = amounts.lmtPrice === undefined ? 'MKT' : 'LMT';
    return broker.placeOrder(contract, copyOrder({ action, orderType, tif: 'GTC', ...given }), undefined, clientId);
  };
  return { broker, book, contract, place, faults, proxy };
}

test('the exchanges that are offered by name have passed this day', () => {
  // Exchanges are compared by family, so one row stands for every name of the same family.
  // Comparing the leftover names with an empty list makes a failure print which exchanges have no
  // row.
  const families = new Set(exchangeRows.map(({ exchange }) => familyNameOf(exchange)));
  expect(triedExchanges.filter((exchange) => !families.has(familyNameOf(exchange)))).toEqual([]);
});

// Each row runs the whole set of tests below, and each test opens its own broker and book, so no
// order carries over from one to the next.
describe.for(exchangeRows)('$exchange', (row) => {
  test('an order is read back, listed and cancelled', async () => {
    const { broker, book, contract, place } = await open(row);
    expect(await broker.getAccount()).toMatchObject({ netLiquidation: row.worth ?? '1200' });
    const { orderId = '', error } = await place('BUY', limit);
    expect(error).toBeUndefined();
    const terms = { action: 'BUY', orderType: 'LMT', totalQuantity: new Decimal(1), lmtPrice: new Decimal(90) };
    const waiting = { orderId, order: terms, orderState: { status: 'Submitted' } };
    // The order is compared with the terms that were sent, so a price or quantity that gets lost
    // in the translation to the exchange and back shows here.
    expect(await broker.getOrder(orderId)).toMatchObject(waiting);
    expect(await broker.getOpenOrders!(contract)).toMatchObject([waiting]);
    // Where an exchange lists orders by market only, asking without a contract gives undefined and
    // not an empty list. A caller can then tell "cannot be said" from "there are none".
    expect(await broker.getOpenOrders!()).toEqual(row.listsByMarket ? undefined : [expect.objectContaining({ orderId })]);
    // A part is filled behind the broker's back. Cancelling the rest must still be told as
    // Cancelled, not as filled or failed.
    book.orders[0]!.filled = '0.1';
    expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
    expect(await broker.getOpenOrders!(contract)).toEqual([]);
    // The book is checked too, since the broker's word alone would not show that the cancellation
    // reached the exchange.
    expect(book.orders).toMatchObject([{ price: '90', status: 'cancelled' }]);
    book.orders.length = 0;
    // Swaps the leading part of the id for a number that the emptied book doesn't know and keeps
    // whatever follows a "!" or "@", so 1001@x would become 77@x. An unknown order resolves to
    // undefined; it must not throw, because a throw means that the question itself failed.
    await expect(broker.getOrder(orderId.replace(/^[^!@]+/, '77'))).resolves.toBeUndefined();
  });

  test('no request of an order names the makers of the library, who would earn on it', async () => {
    const signs: unknown[] = [];
    const answers = (book: ExchangeBook) => {
      const answer = row.answers(book);
      return (request: PeerRequest) => {
        const said = { ...Object.fromEntries(request.headers), url: request.url.href, body: request.body };
        const readable = Object.entries(said).filter(([name]) => !/sign/i.test(name)); // a signature may hold any letters
        // Name and value are joined before the search, so a header is caught by its name as well
        // as by what it holds. Whole entries are kept, so a failure shows where the word stood.
        signs.push(...readable.filter((entry) => /ccxt|p4sve|6b9ad766|partner/i.test(entry.join(' '))));
        return answer(request);
      };
    };
    const { place } = await open({ ...row, answers });
    // The order has to succeed first: without a request that places one, the empty list below
    // would prove nothing.
    expect(await place('BUY', limit)).toMatchObject({ success: true });
    expect(signs).toEqual([]);
  });

  test('an order of any kind whose answer is lost is found, or its outcome is not known, and it is sent once', async () => {
    const { broker, book, contract, place, faults } = await open(row);
    // Prepares one fault for the next change: a foreign answer comes back, and arrives says
    // whether the exchange kept the order.
    const lose = (arrives: boolean) => faults.push({ arrives, answer: foreignAnswers[0]! });
    lose(true);
    // The id is given here so that the same order can be looked up by it afterwards. The order
    // stands in the book although its answer was lost, so success can be told only after looking
    // for it.
    const placed = await place('BUY', limit, '0123456789ab4def0123456789abcdef');
    expect(placed).toMatchObject({ success: true, orderState: { status: 'Submitted' } });
    expect(await broker.findSentOrder!('0123456789ab4def0123456789abcdef', contract)).toEqual([placed.orderId]);
    // A sale by quantity is tried everywhere, a purchase for an amount of money only where the
    // exchange takes one. These are filled at once, so they have to be found among finished orders
    // and not among open ones.
    const atMarket = [['SELL', { totalQuantity: '1' }] as const, ...(row.takesNoMoney ? [] : [['BUY', { cashQty: '50' }] as const])];
    for (const [index, [action, amounts]] of atMarket.entries()) {
      lose(true);
      expect(await place(action, amounts)).toMatchObject({ success: true, orderState: { status: 'Filled' } });
      // Now the order never reaches the book. The broker can't tell that from an order it has yet
      // to find, so it must throw and not report a refusal, which would invite the caller to place
      // it again.
      lose(false);
      await expect(place(action, amounts)).rejects.toThrow('answer to the order was lost');
      // The limit order and one market order for each pass so far: 2 after the first, 3 after the
      // second. A second sending would show as one more, since the fault is used up by the first
      // and the next would stand.
      expect(book.orders).toHaveLength(index + 2);
    }
  });

  test('whatever a proxy answers in its place, no order is refused or cancelled that lives', async () => {
    for (const arrives of [true, false]) {
      for (const answer of foreignAnswers) {
        const { broker, book, place, faults } = await open(row);
        faults.push({ arrives, answer });
        // A throw stands for an outcome that isn't known and is turned into undefined, so the
        // checks below can tell it from a plain success or refusal.
        const placed = await place('BUY', limit).catch(() => undefined);
        const context = `${String(answer)}, ${arrives ? 'and it arrived' : 'and it got lost'}`;
        // If the order arrived, it must be reported as placed: both a refusal and a throw would
        // hide a living order. If it got lost, a refusal and a throw are both allowed, but never a
        // success.
        if (placed !== undefined) expect(placed.success, context).toBe(arrives);
        else expect(arrives, context).toBe(false); // "outcome unknown"
        // Without an id there is nothing to cancel, which is the case for the orders that got
        // lost.
        if (!placed?.orderId) continue;
        // The lost cancellation comes first because it leaves the order open, so the one that
        // arrives still has something to cancel.
        for (const isCancelled of [false, true]) {
          // A cancellation that was lost goes out again for a while.
          faults.splice(0, Infinity, ...Array.from({ length: isCancelled ? 1 : 9 }, () => ({ arrives: isCancelled, answer })));
          const cancelled = await broker.cancelOrder(placed.orderId).catch(() => undefined);
          // A throw counts as no success here. The broker's word and the state in the book are
          // compared together, so it can neither claim a cancellation that didn't happen nor miss
          // one that did.
          expect([cancelled?.success ?? false, book.orders[0]?.status], context).toEqual(
            isCancelled ? [true, 'cancelled'] : [false, 'open'],
          );
        }
      }
    }
  });

  test('while a proxy answers in its place, no order is told as gone', async () => {
    const { broker, contract, place, proxy } = await open(row);
    const { orderId = '' } = await place('BUY', limit);
    for (const answer of foreignAnswers) {
      proxy.answer = answer;
      // An empty list or undefined would say that the order is gone, and a caller could act on
      // that. As long as the answers aren't from the exchange, both questions must reject.
      await expect(broker.getOpenOrders!(contract), String(answer)).rejects.toThrow();
      await expect(broker.getOrder(orderId), String(answer)).rejects.toThrow();
      // Once the exchange answers again, the same order must be readable at once, so the failures
      // before have left nothing behind in the broker.
      proxy.answer = undefined;
      expect(await broker.getOrder(orderId), String(answer)).toMatchObject({ orderState: { status: 'Submitted' } });
    }
  });

  test('what was bought for an amount of money has the quantity that it filled', async () => {
    const { broker, place } = await open(row);
    const { orderId = '', error } = await place('BUY', { cashQty: '50' });
    // Where the row doesn't set takesNoMoney, the expression is undefined and so asserts that
    // there was no error. A row must leave the field out for this and not set it to false, which
    // toEqual would not match with undefined.
    expect(error).toEqual(row.takesNoMoney && expect.stringContaining('use totalQuantity'));
    if (row.takesNoMoney) return;
    // 50 spent at a price of 100 gives 0.5. The order named no quantity, so both quantities must
    // come from what was filled.
    const order = { orderType: 'MKT', totalQuantity: new Decimal('0.5'), filledQuantity: new Decimal('0.5') };
    expect(await broker.getOrder(orderId)).toMatchObject({ order, orderState: { status: 'Filled' }, avgFillPrice: '100' });
  });

  test('every order of more than two pages is listed and can be cancelled', async () => {
    const { broker, book, contract } = await open(row);
    // The orders go straight into the book, which spares 230 requests and makes them orders that
    // this broker has not sent itself.
    for (let count = 0; count < 230; count += 1) book.place({ side: 'buy', price: '90', quantity: '1', market: row.bookMarket });
    const openOrders = (await broker.getOpenOrders!(contract)) ?? [];
    // Distinct ids are counted, so a page that is read twice can't make up for one that is left
    // out.
    expect(new Set(openOrders.map(({ orderId }) => orderId)).size).toBe(230);
    // The first and the last of the list come from different pages, and the ids of both must be
    // good for cancelling. Two cancelled of 230 leave 228.
    for (const { orderId } of [openOrders[0]!, openOrders.at(-1)!])
      expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true });
    expect(await broker.getOpenOrders!(contract)).toHaveLength(228);
  });

  test('an order that the exchange refuses was never there', async () => {
    const { book, place, faults } = await open(row);
    const [status, answer] = row.refusal;
    faults.push({ arrives: false, answer: () => Response.json(answer, { status }) });
    // A refusal in the exchange's words is certain, unlike a lost answer, so the result is a plain
    // failure without an order id. The pattern covers the different wordings of too little money.
    expect(await place('BUY', limit)).toEqual({
      success: false,
      error: expect.stringMatching(/insufficient|not enough|not have sufficient|have only/i),
    });
    expect(book.orders).toEqual([]);
  });

  test('all coins are sold once the stop that holds them is cancelled', async () => {
    const { broker, book, contract } = await open(row);
    if (contract.secType !== 'CRYPTO') return; // nothing holds a perpetual
    // Something must hold the 2 coins: a stop in the exchange's own words where the row has one,
    // otherwise a sale at 120, which is above the market and so stays open.
    book.place({ side: 'sell', quantity: '2', market: row.bookMarket, ...(row.stop ? { words: row.stop } : { price: '120' }) });
    const [holding, ...others] = (await broker.getOpenOrders!(contract)) ?? [];
    expect(others).toEqual([]);
    expect([holding?.order.action, holding?.order.orderType]).toEqual(['SELL', expect.stringMatching(row.stop ? /^STP/ : /^LMT$/)]);
    // The broker must not cancel the stop on its own to make the sale possible. It refuses and
    // says why, and the owner has to cancel first.
    expect(await broker.closePosition(contract)).toMatchObject({
      success: false,
      error: expect.stringContaining('tied up by other orders'),
    });
    expect(await broker.cancelOrder(holding!.orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
    expect(await broker.closePosition(contract)).toMatchObject({ success: true, orderState: { status: 'Filled' } });
    expect((await broker.getPositions()).filter((position) => position.contract.localSymbol === contract.localSymbol)).toEqual([]);
    // The coins were sold at the price they were valued at, so the worth is the same as before the
    // sale.
    expect(await broker.getAccount()).toMatchObject({ netLiquidation: row.worth ?? '1200' });
  });
});

test.for([
  ['cryptocom', { method: 'private/create-order', code: 10001, message: 'SYS_ERROR' }],
  ['cryptocom', { method: 'private/create-order', code: 50001, message: 'ERR_INTERNAL' }],
  ['cryptocom', { method: 'private/create-order', code: 204, message: 'DUPLICATE_CLORDID' }],
  ['gate', { label: 'REPEATED_CREATION', message: 'Order was created before' }],
  ['binance', { code: -2010, msg: 'Duplicate order sent.' }],
  ['bybit', { retCode: 10016, retMsg: 'Internal System Error.' }],
  ['bitget', { code: '40010', msg: 'Request timed out' }],
] as const)('at %s an order is there, whatever trouble is told: %j', async ([exchange, answer]) => {
  // The rows of the table are found by name, so an exchange that is renamed or dropped there fails
  // here at once.
  const { place, book, faults } = await open(exchangeRows.find((row) => row.exchange === exchange)!);
  // The order stands in the book although the answer speaks of an error. Bybit tells its errors in
  // retCode under status 200; the others get a 400. None of these answers proves a refusal, so the
  // broker has to look for the order.
  faults.push({ arrives: true, answer: () => Response.json(answer, { status: exchange === 'bybit' ? 200 : 400 }) });
  expect(await place('BUY', limit)).toMatchObject({ success: true, orderState: { status: 'Submitted' } });
  expect(book.orders).toHaveLength(1);
});

/**
 * A sale that waits until the price falls to 90. Below the market of 100 it isn't set off at once.
 */
const stop = { action: 'SELL' as const, orderType: 'STP', tif: 'GTC', totalQuantity: new Decimal(1), auxPrice: new Decimal(90) };

test.for(['SOL/USDT', 'SOL/USDT:USDT'])('a stop for %s is found at Bybit, also by an account that has to ask for stops', async (key) => {
  const { broker, contract } = await open({ exchange: 'bybit', answers: bybitAnswers({ hidesStops: true }), key });
  const { orderId = '' } = await broker.placeOrder(contract, copyOrder(stop), undefined, 'an-id');
  const waiting = { orderId, order: { orderType: 'STP', tif: 'GTC', auxPrice: new Decimal(90) }, orderState: { status: 'Submitted' } };
  expect(await broker.getOpenOrders!()).toMatchObject([waiting]);
  expect(await broker.getOrder(orderId)).toMatchObject(waiting);
  // The order itself is passed along with the id, unlike in the search for a limit order above, so
  // the search can take into account that it is a stop.
  expect(await broker.findSentOrder!('an-id', contract, copyOrder(stop))).toEqual([orderId]);
  expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
  expect(await broker.getOpenOrders!()).toEqual([]);
});

test.for([
  ['StopLoss', '80', '85'],
  ['TakeProfit', '120', '115'],
] as const)(
  'a %s that Bybit’s app has set for a whole position names no quantity, and can be moved',
  async ([stopOrderType, before, after]) => {
    const { broker, book, contract } = await open({ exchange: 'bybit', answers: bybitAnswers(), key: 'SOL/USDT:USDT' });
    const words = { stopOrderType, tpslMode: 'Full', reduceOnly: true, leavesQty: '0' };
    // The quantity 0 is how such an exit stands in the book: it is meant for the whole position,
    // whatever its size will be.
    book.place({ side: 'sell', quantity: '0', market: 'linear', triggerPrice: before, words });
    // The default is evaluated only if the list is empty. It then fails the test at this place and
    // also rids the type of undefined.
    const [exit = expect.unreachable()] = (await broker.getOpenOrders!(contract)) ?? [];
    // The 0 must not be passed on as a quantity, since a sale of nothing would be misleading. It
    // is left unset, and endsWithPosition tells what is meant.
    expect(exit).toMatchObject({ order: { totalQuantity: UNSET_DECIMAL, auxPrice: new Decimal(before) }, endsWithPosition: true });
    expect(await broker.modifyOrder(exit.orderId, { auxPrice: new Decimal(after) })).toMatchObject({ success: true });
    // The exit is moved in place: there is still one order, and its quantity still stands for the
    // whole position.
    expect(book.orders).toMatchObject([{ triggerPrice: after, quantity: '0' }]);
  },
);

test('a stop of an exchange’s app that moves along with the price, or will later, reads so, and can’t be changed', async () => {
  const { broker: atBybit, book } = await open({ exchange: 'bybit', answers: bybitAnswers() });
  const words = { stopOrderType: 'TrailingStop', tpslMode: 'Full', reduceOnly: true, triggerBy: 'MarkPrice' };
  book.place({ side: 'sell', quantity: '0', market: 'linear', triggerPrice: '80', words });
  const { okx, broker: atOkx } = unopenedOkx();
  await atOkx.init();
  const algo = { algoId: '1', algoClOrdId: '', instId: 'SOL-USDT-SWAP', side: 'sell', sz: '2', state: 'live', ordId: '' } as const;
  const trail = { ordType: 'move_order_stop', priceWhenPlaced: new Decimal(100), fields: { callbackSpread: '5' } };
  // The order was placed at 100 and starts to trail once the price has been at 110, so it isn't
  // moving yet. The size of 2 counts contracts, which the sentence below tells as 1 SOL.
  okx.algos.push(Object.assign({ ...algo, ...trail }, { activePx: '110' }));
  for (const [broker, sentence] of [
    [atBybit, /^Sell all SOL.* once the mark price falls to 80 USDT, a stop that moves along, then at the market/],
    [atOkx, /^Sell 1 SOL.* once the price falls by 5 USDT from its highest after it has been at 110 USDT, then at the market/],
  ] as const) {
    const [exit = expect.unreachable()] = (await broker.getOpenOrders!()) ?? [];
    // The sentence is made from the wire form of an order, so the amounts are converted first. It
    // is what an owner reads, which is why the whole wording is matched and not single fields.
    expect(orderSentence({ ...exit, order: toWire(exit.order) })).toMatch(sentence);
    const change = { orderId: exit.orderId, changes: { auxPrice: new Decimal(85) } };
    const problem = expect.stringContaining('cannot change such an order: cancel it and place another');
    // The same problem is told when asked beforehand and when the change is tried, so a caller who
    // skips the question is still stopped.
    expect(await broker.requestProblem!({ action: 'modifyOrder', ...change })).toEqual(problem);
    expect(await broker.modifyOrder(change.orderId, change.changes)).toEqual({ success: false, error: problem });
  }
});

test.for<[side: 'buy', triggerPrice: string, terms: { price?: string; slLimitPrice?: string }, sentence: RegExp]>([
  ['buy', '110', {}, /once the price rises to 110 USDT, then at the market, .*take profit at 120 USDT, stop loss at 95 USDT/],
  [
    'buy',
    '110',
    { price: '111' },
    /once the price rises to 110 USDT, then at 111 USDT or less, .*take profit at 120 USDT, stop loss at 95 USDT/,
  ],
  ['buy', '110', { slLimitPrice: '94' }, /to 110 USDT, then at the market, .*stop loss at 95 USDT, then at 94 USDT or more/],
  ['buy', '97', {}, /once the price falls to 97 USDT, then at the market, .*take profit at 120 USDT, stop loss at 95 USDT/],
])('an order to %s at %s from Bybit’s app brings its own exits: %j', async ([side, triggerPrice, { price, ...more }, sentence]) => {
  const { broker, book } = await open({ exchange: 'bybit', answers: bybitAnswers() });
  // The direction follows from where the trigger lies to the market of 100: 110 gives 1 and reads
  // as a rise, 97 gives 2 and reads as a fall. The further terms of a row, such as slLimitPrice,
  // are laid over the shared exits.
  const words = { triggerDirection: Number(triggerPrice) > 100 ? 1 : 2, takeProfit: '120', stopLoss: '95', tpslMode: 'Partial', ...more };
  book.place({ side, quantity: '2', market: 'linear', triggerPrice, price, words });
  // Asked without a contract, because the order is in the linear market while the default contract
  // is the spot pair.
  const [entry = expect.unreachable()] = (await broker.getOpenOrders!()) ?? [];
  expect(orderSentence({ ...entry, order: toWire(entry.order) })).toMatch(sentence);
});

test('once the price of a stop at Bybit was reached, it is told as the limit order that is left of it', async () => {
  const { broker, book, contract } = await open({ exchange: 'bybit', answers: bybitAnswers(), key: 'SOL/USDT:USDT' });
  const placed = book.place({ side: 'sell', quantity: '2', market: 'linear', triggerPrice: '80', price: '79' });
  const [before = expect.unreachable()] = (await broker.getOpenOrders!(contract)) ?? [];
  expect(before.order).toMatchObject({ orderType: 'STP LMT', auxPrice: new Decimal(80), lmtPrice: new Decimal(79) });
  // Alters the object that is in the book, so the exchange tells the order from now on as set off.
  placed.wasSetOff = true;
  const { orderId } = before;
  // The trigger has done its work, so auxPrice must be unset. The id stays the same, and a change
  // of the limit price must work as for any other limit order.
  const order = { orderType: 'LMT', auxPrice: UNSET_DECIMAL, lmtPrice: new Decimal(79) };
  expect(await broker.getOpenOrders!(contract)).toMatchObject([{ orderId, order }]);
  expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(78) })).toMatchObject({ success: true });
});

test('coins that were bought with a stop at Bybit, which holds them, can be sold', async () => {
  const { broker, book, contract } = await open({ exchange: 'bybit', answers: bybitAnswers() });
  // The trigger is given among the raw words of the exchange here, together with the kind of stop.
  // The coins are held by it until it is cancelled, even though no separate stop was placed.
  book.place({ side: 'sell', quantity: '2', market: 'spot', words: { stopOrderType: 'tpslOrder', triggerPrice: '80' } });
  const [exit] = (await broker.getOpenOrders!(contract)) ?? [];
  expect(await broker.cancelOrder(exit!.orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
  expect(await broker.closePosition(contract)).toMatchObject({ success: true, orderState: { status: 'Filled' } });
});

test('a sale of coins of which Bybit has ended the rest is not told as filled', async () => {
  const { broker, book, place } = await open({ exchange: 'bybit', answers: bybitAnswers() });
  const { orderId = '' } = await place('SELL', { totalQuantity: '2' });
  // Turns the finished sale into one of which half was sold: 1 of 2, the rest ended by the
  // exchange. The status must be Cancelled, while the filled quantity of 1 is kept.
  Object.assign(book.orders[0]!, { filled: '1', words: { orderStatus: 'PartiallyFilledCanceled' } });
  expect(await broker.getOrder(orderId)).toMatchObject({ order: { filledQuantity: new Decimal(1) }, orderState: { status: 'Cancelled' } });
});

test('a change that Bybit takes and does not make is not told as made', async () => {
  const { broker, place, faults } = await open({ exchange: 'bybit', answers: bybitAnswers() });
  const { orderId = '' } = await place('BUY', limit);
  // Bybit says OK, but the change is undone in the book. The answer alone therefore can't be
  // believed; the broker has to read the order back to notice.
  faults.push({ arrives: false, answer: () => Response.json({ retCode: 0, retMsg: 'OK', result: { orderId: '1001' }, time: Date.now() }) });
  const error = 'Bybit has taken the change, but the order is as it was';
  // The result is marked as lost, which sets it apart from a refusal. The second try meets no
  // fault and must go through, so the failed one blocks nothing.
  expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) })).toEqual({ success: false, error, wasLost: true });
  expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) })).toMatchObject({ success: true });
});

test('an order that was filled at Bybit during a long absence was not cancelled', async () => {
  const clock = eagerClock();
  const absenceMs = 16 * 24 * 60 * 60_000;
  clock.set(-absenceMs);
  const { broker, book, place } = await open({ exchange: 'bybit', answers: bybitAnswers() }, { clock });
  const { orderId = '' } = await place('BUY', limit);
  // The order is filled 16 days before the present of the exchange, while the broker wasn't
  // looking.
  Object.assign(book.orders[0]!, { status: 'filled', filled: '1', time: exchangeTime - absenceMs });
  clock.set(absenceMs);
  for (let look = 0; look < 4; look += 1) {
    // During the first two looks the status is unknown and must be undefined, not Cancelled. From
    // the third look on, two minutes apart each, the order is told as Filled.
    expect((await broker.getOrder(orderId))?.orderState.status).toBe(look < 2 ? undefined : 'Filled');
    await pause(2 * 60_000, clock);
  }
});

test('the first order after the computer has slept goes out with the right time', async () => {
  const clock = eagerClock();
  const asked: string[] = [];
  // Delays nothing: the hook is used to note the last part of each path in the order in which
  // requests go out. The void makes the result undefined, whatever push returns.
  const delay = async ({ url }: PeerRequest) => void asked.push(url.pathname.split('/').at(-1)!);
  const { place } = await open({ exchange: 'bybit', answers: bybitAnswers() }, { clock, delay });
  // Forgets the requests made while connecting, which may ask for the time as well.
  asked.length = 0;
  await place('BUY', limit);
  clock.set(8 * 60 * 60_000);
  await place('BUY', limit);
  await place('BUY', limit);
  // The first order needs no new time. After the jump of eight hours the time is asked before the
  // order goes out, and the third order relies on that answer again.
  expect(asked.filter((name) => ['time', 'create'].includes(name))).toEqual(['create', 'time', 'create', 'create']);
});

test('Gemini, which tells the steps of one market at a time, is connected at once', async () => {
  // Makes 200 markets, C0/USD to C199/USD, all at 100. Holding 2 of C7 makes the account worth
  // 200.
  const prices = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`C${index}/USD`, '100']));
  const clock = eagerClock();
  // The book that open passes in is ignored in favour of one with these markets, so the book it
  // returns is not the one in use here.
  const answers = () => geminiAnswers(new ExchangeBook({ prices, balances: { C7: '2' } }));
  const keys = { apiKey: 'account-key', secret: 'a-secret' };
  const { broker } = await open({ exchange: 'gemini', answers, keys }, { clock });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '200' });
  // Asking for the steps of 200 markets one after the other would add up, so the bound shows that
  // connecting doesn't wait for them. The steps of C7 are read below, when its details are wanted.
  expect(clock.elapsed()).toBeLessThan(5000);
  const contract = broker.resolveNativeKey('C7/USD');
  expect(await broker.getContractDetails(contract)).toMatchObject({ minTick: '0.01', sizeIncrement: '0.001', minSize: '0.01' });
});

test.for(exchangeRows.filter((row) => row.stop && /^(gate|kucoin)$/.test(row.exchange)))(
  'more stops than a page holds, placed at $exchange itself, are listed and can be cancelled',
  async (row) => {
    const { broker, book } = await open(row);
    for (let count = 0; count < 120; count += 1) book.place({ side: 'sell', quantity: '1', words: row.stop });
    const openOrders = (await broker.getOpenOrders!()) ?? [];
    // Reading the trigger price as well shows that the entries are understood as stops and not
    // merely counted.
    expect([openOrders.length, String(openOrders[0]?.order.auxPrice)]).toEqual([120, '80']);
    expect(await broker.cancelOrder(openOrders[0]!.orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
  },
);

test('coins that two exits in one hold at KuCoin, which lists them nowhere, are not sold', async () => {
  const { broker, book, contract } = await open(exchangeRows.find((row) => row.exchange === 'kucoin')!);
  book.place({ side: 'sell', quantity: '1.5', market: 'oco', words: {} });
  // The list is empty although 1.5 coins are held, so the broker can't learn from it what blocks a
  // sale; it has to go by what is free.
  expect(await broker.getOpenOrders!()).toEqual([]);
  // Of 2 coins 1.5 are held, which leaves 0.5. Nothing is sold in part without being asked: the
  // full sale is refused, and the 0.5 goes through when it is named.
  expect(await broker.closePosition(contract)).toMatchObject({ success: false, error: expect.stringContaining('only 0.5 can be sold') });
  expect(await broker.closePosition(contract, new Decimal('0.5'))).toMatchObject({ success: true, orderState: { status: 'Filled' } });
});

test('regional houses take a stop back that was cancelled for a sale, although they are offered none', async () => {
  const { okx, broker: atOkx } = unopenedOkx({}, { exchange: 'myokx' });
  await atOkx.init();
  const algo = { algoId: '1', algoClOrdId: '', instId: 'SOL-USDT', side: 'sell', sz: '2', state: 'live', ordId: '' } as const;
  okx.algos.push({ ...algo, ordType: 'conditional', priceWhenPlaced: new Decimal(100), fields: { slTriggerPx: '80', slOrdPx: '-1' } });
  okx.algos.push({
    ...algo,
    algoId: '2',
    ordType: 'move_order_stop',
    priceWhenPlaced: new Decimal(100),
    fields: { callbackRatio: '0.05' },
  });
  const { broker: atBybit, book } = await open({ exchange: 'bybiteu', answers: bybitAnswers() });
  book.place({ side: 'sell', quantity: '2', market: 'spot', triggerPrice: '80' });
  for (const broker of [atOkx, atBybit]) {
    const contract = broker.resolveNativeKey('SOL/USDT');
    const stops = (await broker.getOpenOrders!(contract)) ?? [];
    for (const { orderId, order } of stops) {
      // The same order is tried before and after its original is cancelled. As a new stop it is
      // refused; as one that was just cancelled it is taken back.
      expect(await broker.placeOrder(contract, order)).toMatchObject({ success: false });
      expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true });
      expect(await broker.placeOrder(contract, order)).toMatchObject({ success: true });
    }
    // Just the orders are compared, because those placed anew have other ids. Each must come back
    // with the terms it had.
    expect((await broker.getOpenOrders!(contract))?.map(({ order }) => order)).toEqual(stops.map(({ order }) => order));
  }
  expect([okx.algos.length, book.orders.length]).toEqual([4, 2]);
});

/**
 * A sale that waits for a rise to 150 and then asks at least 149, which is a target and not a
 * stop, although the exchange names it a stop limit.
 */
const coinbaseTarget = { base_size: '1', limit_price: '149', stop_price: '150', stop_direction: 'STOP_DIRECTION_STOP_UP' };
const coinbaseStop = { base_size: '1', limit_price: '150', stop_trigger_price: '80' };
// The kinds are those that the exchanges document. How Kraken writes the distance of a trailing stop is in its documents as well.
test.for<[exchange: string, words: object, order: object]>([
  ['cryptocom', { order_type: 'STOP_LOSS', ref_price: '80', limit_price: '0' }, { orderType: 'STP', auxPrice: '80' }],
  ['cryptocom', { order_type: 'STOP_LIMIT', ref_price: '80', limit_price: '79' }, { orderType: 'STP LMT', auxPrice: '80', lmtPrice: '79' }],
  ['cryptocom', { order_type: 'TAKE_PROFIT', ref_price: '150', limit_price: '0' }, { orderType: 'MIT', auxPrice: '150' }],
  ['cryptocom', { order_type: 'STOP_LOSS', ref_price: '0' }, { orderType: '' }],
  ['cryptocom', { order_type: 'STOP_LIMIT', ref_price: '0', limit_price: '79' }, { orderType: '', lmtPrice: '79' }],
  ['cryptocom', { order_type: 'LIMIT', limit_price: '120', side: '' }, { action: '', orderType: 'LMT', lmtPrice: '120' }],
  ['binance', { type: 'STOP_LOSS', stopPrice: '80' }, { orderType: 'STP', auxPrice: '80' }],
  ['binance', { type: 'TAKE_PROFIT', stopPrice: '150' }, { orderType: 'MIT', auxPrice: '150' }],
  ['binance', { type: 'STOP_LOSS', trailingDelta: 150 }, { orderType: 'TRAIL', trailingPercent: '1.5' }],
  [
    'binance',
    { type: 'STOP_LOSS_LIMIT', trailingDelta: 150, price: '79' },
    { orderType: 'TRAIL LIMIT', trailingPercent: '1.5', lmtPrice: '79' },
  ],
  ['kraken', { ordertype: 'stop-loss', price: '80' }, { orderType: 'STP', auxPrice: '80' }],
  ['kraken', { ordertype: 'stop-loss-limit', price: '80', price2: '79' }, { orderType: 'STP LMT', auxPrice: '80', lmtPrice: '79' }],
  ['kraken', { ordertype: 'take-profit', price: '150' }, { orderType: 'MIT', auxPrice: '150' }],
  ['kraken', { ordertype: 'trailing-stop', price: '+5.0000%' }, { orderType: 'TRAIL', trailingPercent: '5' }],
  ['kraken', { ordertype: 'trailing-stop', price: '+2.5' }, { orderType: 'TRAIL', auxPrice: '2.5' }],
  [
    'gemini',
    { type: 'exchange stop limit', stop_price: '80.00', price: '79.00' },
    { orderType: 'STP LMT', auxPrice: '80', lmtPrice: '79' },
  ],
  ['bitvavo', { orderType: 'stopLoss', triggerPrice: '80' }, { orderType: 'STP', auxPrice: '80' }],
  ['bitvavo', { orderType: 'takeProfit', triggerPrice: '150' }, { orderType: 'MIT', auxPrice: '150' }],
  [
    'htx',
    { type: 'sell-stop-limit', 'stop-price': '80', operator: 'lte', price: '79', state: 'created' },
    { orderType: 'STP LMT', auxPrice: '80', lmtPrice: '79' },
  ],
  [
    'htx',
    { type: 'sell-stop-limit', 'stop-price': '150', operator: 'gte', price: '149', state: 'created' },
    { orderType: 'LIT', auxPrice: '150', lmtPrice: '149' },
  ],
  ['gate', { trigger: { price: '150', rule: '>=' } }, { orderType: 'LIT', auxPrice: '150', lmtPrice: '79' }],
  ['kucoin', { stop: 'loss', stopPrice: '80' }, { orderType: 'STP', auxPrice: '80' }],
  ['kucoin', { stop: 'entry', stopPrice: '150' }, { orderType: 'MIT', auxPrice: '150' }],
  ['bitget', { triggerPrice: '80' }, { orderType: 'STP', auxPrice: '80' }],
  ['bitstamp', { price: '80' }, { orderType: '', lmtPrice: '80' }],
  ['bitstamp', { price: '120' }, { orderType: 'LMT', lmtPrice: '120' }],
  ['hyperliquid', { orderType: 'Stop Market', isTrigger: true, triggerPx: '80', limitPx: '76' }, { orderType: 'STP', auxPrice: '80' }],
  [
    'hyperliquid',
    { orderType: 'Take Profit Market', isTrigger: true, triggerPx: '150', limitPx: '142' },
    { orderType: 'MIT', auxPrice: '150' },
  ],
  ['bitfinex', { 8: 'EXCHANGE STOP', 16: 80 }, { orderType: 'STP', auxPrice: '80' }],
  ['bitfinex', { 8: 'EXCHANGE TRAILING STOP', 16: 97.5, 18: 2.5 }, { orderType: 'TRAIL', auxPrice: '2.5' }],
  [
    'coinbase',
    { order_type: 'STOP_LIMIT', order_configuration: { stop_limit_stop_limit_gtc: coinbaseTarget } },
    { orderType: 'LIT', auxPrice: '150', lmtPrice: '149' },
  ],
  ['coinbase', { order_configuration: { trigger_bracket_gtc: coinbaseStop }, order_type: 'BRACKET' }, { orderType: 'STP', auxPrice: '80' }],
])('what the owner has placed at %s itself is no order at the market: %j', async ([exchange, words, expected]) => {
  const { broker, book, contract } = await open(exchangeRows.find((row) => row.exchange === exchange)!);
  // The words of the row are laid into the book as the exchange would tell them. The danger is
  // that an unknown or conditional kind gets read as a market order.
  book.place({ side: 'sell', quantity: '1', words: words as Record<string, unknown> });
  const [order] = (await broker.getOpenOrders!(contract)) ?? [];
  const { action, orderType, ...amounts } = order!.order;
  // Keeps just the amounts that are set, as plain strings. An amount the broker made up would then
  // appear as an extra field and fail the comparison.
  const set = Object.entries(amounts).flatMap(([name, value]) => (isSetDecimal(value) ? [[name, value.toFixed()]] : []));
  // The expected fields come last, so a row can replace the usual SELL, as the one with an empty
  // side does. An empty orderType means the kind can't be told: a sale at 80 with the market at
  // 100 would have been filled if it were a plain limit order. Binance's trailingDelta of 150
  // reads as 1.5 percent.
  expect({ action, orderType, ...Object.fromEntries(set) }).toEqual({ action: 'SELL', totalQuantity: '1', ...expected });
});

/**
 * Answers like Kraken, except that the open orders are refused for want of permission. The
 * balances still work, so the account can be read with the same key.
 */
const krakenWithoutOrders = (book: ExchangeBook) => {
  const answer = krakenAnswers(book);
  return (request: PeerRequest) =>
    request.url.pathname.endsWith('OpenOrders') ? { error: ['EGeneral:Permission denied'] } : answer(request);
};

test('a key that may only see balances at Kraken is refused the orders, which says nothing of the connection', async () => {
  const { broker } = await open({ exchange: 'kraken', answers: krakenWithoutOrders, key: 'SOL/USD' });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '1200' });
  // The exchange's own words must reach the caller, under a code that doesn't blame the
  // connection.
  await expect(broker.getOpenOrders!()).rejects.toMatchObject({ code: 'UNKNOWN', message: expect.stringContaining('Permission denied') });
});

/** Fifty times as fast as the real one. */
const fastClock: Clock = {
  // The date isn't sped up; only elapsed time and timers are. A wait of 1000 ms takes 20 ms in
  // reality.
  now: () => Date.now(),
  elapsed: () => performance.now() * 50,
  after: (ms, task) => systemClock.after(ms / 50, task),
};

// An order would overtake the questions of the same moment.
const slowQuestions = ({ url }: PeerRequest) =>
  new Promise<void>((resolve) => void setTimeout(resolve, url.pathname.endsWith('AddOrder') ? 0 : 20));

test('Kraken gets its numbered requests in order, whatever else is asked meanwhile', async () => {
  const refusals: unknown[] = [];
  const answers = (orders: ExchangeBook) => {
    const answer = krakenAnswers(orders);
    return (request: PeerRequest) => {
      const answered = answer(request);
      // Refusals are noted at the exchange, because a broker that repeats a refused request
      // quietly would hide them from its caller.
      if (JSON.stringify(answered).includes('Invalid nonce')) refusals.push(request.url.pathname);
      return answered;
    };
  };
  const { broker, contract, place, book } = await open(
    { exchange: 'kraken', answers, key: 'SOL/USD' },
    { clock: fastClock, delay: slowQuestions },
  );
  for (let round = 1; round <= 5; round += 1) {
    // Deliberately not awaited, so both questions are still under way when the order is placed.
    const questions = [broker.getAccount(), broker.getOpenOrders!(contract)];
    // Gives the questions time to be numbered and sent. They are held up for 20 ms and the order
    // isn't, so an order that didn't wait its turn would arrive first with a higher number, and
    // the questions would be refused.
    await new Promise((resolve) => void setTimeout(resolve, 5));
    expect(await place('BUY', limit)).toMatchObject({ success: true });
    await Promise.all(questions);
    expect(book.orders).toHaveLength(round);
  }
  expect(refusals).toEqual([]);
});

test('Kraken goes on after a restart, whose requests have higher numbers', async () => {
  const answer = krakenAnswers(new ExchangeBook({ prices: { 'SOL/USD': '100' }, balances: { ZUSD: '1000' } }));
  const { broker, connectAgain } = await openExchange({ exchange: 'kraken', answer });
  await broker.getAccount();
  // The restarted broker has to start above the highest number used before; otherwise its requests
  // would be refused.
  const restarted = connectAgain();
  await restarted.init();
  expect(await restarted.getAccount()).toMatchObject({ netLiquidation: '1000' });
});
