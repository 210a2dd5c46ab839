// Ladders of purchases and of sales wait in a falling market, pages are open, an agent looks now and then, and another program trades at the same
// exchange. A rung fills, and the owner wants out: the exchange still takes the requests for it, and the position has its stop until the end.
import { pause } from '@corvask/base/clock.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { exchangeRows } from '@corvask/uta-broker-ccxt/stand-ins/every-exchange-fixture.ts';
import { ExchangeBook } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { expect, test } from 'vitest';
import { closeAtOnce } from '../../src/domain/trading/one-shot-order.ts';
import { startOrderSyncPoller } from '../../src/domain/trading/order-sync-poller.ts';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { readOrdersInTheWay } from './page-reading-fixture.ts';

/**
 * On an exchange with a limit of 2500 ms, a sale has time for twelve answers in a row (2400 ms),
 * and a thirteenth (2600 ms) fails the test.
 */
const answerMs = 200;
/** They count what is asked at each address by itself, so a sale waits for answers alone. */
const maxMsToSell: Record<string, number> = { okx: 2500, myokx: 2500, bybit: 2500, bybiteu: 2500 };
const log = { info() {}, warn() {} };

test.for(exchangeRows)('the owner is out of a falling market at $exchange', async (row) => {
  const { exchange, keys, answers, key = 'SOL/USDT', bookMarket: market, stop } = row;
  const book = new ExchangeBook();
  const clock = eagerClock();
  const answer = answers(book);
  // The wait comes before the book is asked, so an answer shows the book as it is 200 ms after the
  // request.
  const { broker } = await openExchange({ exchange, keys, clock, answer: (request) => pause(answerMs, clock).then(() => answer(request)) });
  const account = new UnifiedTradingAccount(broker, { clock, log });
  await account.connection.connect();
  const { reader, orderSync } = account;

  const buy = (price: number) => book.place({ side: 'buy', quantity: '0.1', price: String(price), market });
  // Twenty rungs from 80 down to 61, so `ladder[0]` is the highest and the first that a falling
  // price reaches.
  const ladder = Array.from({ length: 20 }, (_, index) => buy(80 - index));
  // Where the row has words for a stop, this is a real stop. Elsewhere a sale at 170 takes its
  // place, above the other sales at 150 to 169.
  const guard = book.place({ side: 'sell', quantity: '1', market, ...(stop ? { words: stop } : { price: '170' }) });
  for (let price = 150; price < 170; price += 1) book.place({ side: 'sell', quantity: '0.05', price: String(price), market });
  await orderSync.observeExternalOrders();

  const end = new AbortController();
  // A rejected `act` is swallowed, so one failed reading doesn't end the loop. Aborting `end`
  // does.
  const repeat = async (everyMs: number, act: () => unknown) => {
    while (!end.signal.aborted) {
      await Promise.resolve(act()).catch(() => undefined);
      await pause(everyMs, clock, end.signal);
    }
  };
  const poller = startOrderSyncPoller(() => [account], { clock, log() {} });
  const { contract } = (await reader.getPositions()).find((held) => held.contract.localSymbol === key)!;
  const nerithId = contract.nerithId!;
  const showPage = () => Promise.all([reader.getPositions(), reader.getAccount(), reader.getWaitingOrders()]);
  const others = [
    ...Array.from({ length: 3 }, () => repeat(5000, showPage)),
    repeat(60_000, () => Promise.all([broker.getQuote(contract), reader.getWaitingOrders([nerithId], { isFresh: true })])),
    repeat(20_000, () => {
      // The other program: one order that is cancelled at once, and one that fills. Neither has a
      // `clientId`, which is how the account's own sale is told from them below.
      const order = buy(50);
      order.status = 'cancelled';
      return Object.assign(buy(51), { status: 'filled', filled: '0.001' });
    }),
  ];
  await pause(90_000, clock);
  Object.assign(ladder[0]!, { status: 'filled', filled: '0.1' });
  await pause(10_000, clock);

  const times = { read: clock.elapsed(), press: 0, cancelled: 0, sold: 0 };
  const cancelFirst = await readOrdersInTheWay(account, contract);
  times.press = clock.elapsed();
  // The methods are wrapped after the orders above are laid, so the times are those of the way
  // out. They are bound first, because the wrappers call them without the book.
  const [cancel, place] = [book.cancel.bind(book), book.place.bind(book)];
  book.cancel = (id) => {
    if (id === guard.id) times.cancelled = clock.elapsed();
    return cancel(id);
  };
  book.place = (order) => {
    // Keeps the time of the first order with a `clientId`, should more follow.
    if (order.clientId) times.sold ||= clock.elapsed();
    return place(order);
  };
  const sold = await closeAtOnce(account, 'Out', { nerithId, cancelFirst }, Infinity);
  // The loops end on this signal alone, so waiting for `others` before it would never finish.
  end.abort();
  await Promise.all([poller.stop(), ...others]);
  await account.close();
  // `withoutStop` stays 0 when the guard was never cancelled, and is below zero when the sale came
  // first: sold at 101,000 and cancelled at 101,200 gives -200, which passes.
  const seconds = {
    toRead: times.press - times.read,
    toSell: times.sold - times.press,
    withoutStop: times.cancelled && times.sold - times.cancelled,
  };
  if (process.env['QUESTIONS']) process.stdout.write(`${exchange}\t${JSON.stringify(seconds)}\n`);
  expect(sold).toMatchObject({ ok: true, result: { rejected: [] } });
  expect(seconds.toSell).toBeLessThan(maxMsToSell[exchange] ?? 15_000);
  expect(seconds.withoutStop).toBeLessThan(5000);
});
