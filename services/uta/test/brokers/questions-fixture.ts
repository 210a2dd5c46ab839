// For tests: an account at each broker with as much waiting, ended and held there as is wanted, and how many questions it asks.
import { pause } from '@corvask/base/clock.ts';
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { exchangeRows, type ExchangeRow } from '@corvask/uta-broker-ccxt/stand-ins/every-exchange-fixture.ts';
import { ExchangeBook } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { clientIdFor } from '@corvask/uta-broker-ibkr/gateway-settings.ts';
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import { Decimal } from 'decimal.js';
import { expect } from 'vitest';
import { observedOrdersCommit } from '../../src/domain/trading/git/observation-commits.ts';
import { closeAtOnce } from '../../src/domain/trading/one-shot-order.ts';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { readOrdersInTheWay } from './page-reading-fixture.ts';
import type { Engine } from './served-account-fixture.ts';

/** What there is at the broker before anything is counted. */
export interface Past {
  /** Sales above the price, such as a ladder of profits. */
  waiting?: number;
  /** Orders that have been cancelled. */
  ended?: number;
  /** How often a stop was moved at the broker's own page, where each change makes a new order. */
  moved?: number;
  /** What is held beside the instrument that is sold. */
  positions?: number;
}

/**
 * What opening a broker gives back: the engine the account runs on, and handles that change orders
 * at the broker's side without going through that account.
 */
interface Venue {
  engine: Engine;
  /** All that the broker was asked, but for the cancellations. */
  questionCount: () => number;
  /** Has a sale wait there. Gives what its cancellation and its fill are at the broker's own page. */
  placeSale: () => { cancel: () => unknown; fill: () => unknown };
  /** The same of a stop. Gives the way to move it there. */
  placeStop?: () => (price: string) => unknown;
}

const log = { info() {}, warn() {} };
/**
 * Calls run in order with index 0 up to count - 1, and a count of 0 gives an empty list.
 * `placeSale` can be passed as it is, since it ignores the index.
 */
const times = <T>(count: number, act: (index: number) => T): T[] => Array.from({ length: count }, (_, index) => act(index));

async function openAtAlpaca({ positions = 0 }: Past): Promise<Venue> {
  const { alpaca, broker, clock } = await openAlpaca({ cash: '1000000' });
  const share = alpaca.assets.get('AAPL')!;
  // Setting the same symbol again replaces its holding. The average is AAPL's price for every
  // symbol.
  const hold = (symbol: string, size: number) => alpaca.positions.set(symbol, { qty: new Decimal(size), average: share.price });
  hold('AAPL', 2000);
  // Each extra position gets an asset of its own, a copy of AAPL's under another symbol: 2
  // positions give S0 and S1, with one share of each.
  for (const symbol of times(positions, (index) => `S${index}`)) {
    alpaca.assets.set(symbol, { ...share, symbol });
    hold(symbol, 1);
  }
  const sale = { symbol: 'AAPL', side: 'sell', qty: '1', time_in_force: 'gtc' };
  return {
    engine: { broker, clock, keys: ['AAPL'] },
    // Filtered anew at each call, so the number grows as requests come in and two readings can be
    // subtracted.
    questionCount: () => alpaca.requests.filter((request) => !request.startsWith('DELETE')).length,
    placeSale() {
      const { id } = alpaca.place({ ...sale, type: 'limit', limit_price: '150' });
      return { cancel: () => alpaca.cancel(id), fill: () => alpaca.fill(id, 1) };
    },
    placeStop() {
      let { id } = alpaca.place({ ...sale, type: 'stop', stop_price: '50' });
      alpaca.setPrice('AAPL', 100); // from then on it waits
      // Replacing gives an order with its own id, so `id` is overwritten each time and the next
      // move names the newest order. The outer parentheses are needed: without them the brace
      // would open a function body.
      return (price) => ({ id } = alpaca.replace(id, { stop_price: price }));
    },
  };
}

/**
 * There is no `placeStop` here, so `moved` changes nothing at this broker.
 */
async function openAtInteractiveBrokers({ positions = 0 }: Past): Promise<Venue> {
  const opened = await openGateway({ cash: '1000000' });
  const { gateway, broker, clock } = opened;
  const { book, requests } = gateway;
  const listed = [756733, 900001, 900002, 900003, 910001, 910002, 910003, 910020, 910021, 910022];
  // The instrument that is sold comes first, then as many of the listed ones as asked for. The
  // list has ten, so a higher `positions` still gives ten.
  for (const conId of [265598, ...listed.slice(0, positions)]) book.positions.set(conId, { size: new Decimal(2000), cost: new Decimal(1) });
  const sale = {
    clientId: clientIdFor(broker.id),
    ref: '',
    account: 'DU1234567',
    conId: 265598,
    action: 'SELL',
    type: 'LMT',
    limit: '150',
  };
  const more = { aux: '', trailingPercent: '', trailStop: '', outsideRth: false, tif: 'GTC', goodTillDate: '', ocaGroup: '', parent: 0 };
  return {
    engine: { broker, clock, keys: ['265598'], close: () => opened[Symbol.asyncDispose]() },
    questionCount: () => requests.filter((request) => request !== 'cancel').length,
    placeSale() {
      // Taken from the book's length at the moment of placing, so the first order in an empty book
      // gets 1 and each one added raises the next number.
      const number = 1 + book.orders.length;
      const order = book.place({ ...sale, ...more, number, quantity: new Decimal(1), transmit: true });
      return { cancel: () => book.cancel(order), fill: () => book.fill(order.permId, 1) };
    },
  };
}

/**
 * Takes the row first and the past later, so that `venues` can hold one opener per row. Every
 * opening makes a new book, and no orders carry over between counts.
 */
const openAtExchange =
  ({ exchange, keys, answers, key = 'SOL/USDT', bookMarket: market }: ExchangeRow) =>
  async ({ positions = 0 }: Past): Promise<Venue> => {
    const book = new ExchangeBook();
    const answer = answers(book);
    // The money is the part after the slash: 'SOL/USDT' gives 'USDT', and a key with a further
    // ':USDT' gives the same.
    const [, money] = key.split(/[/:]/);
    const coins = times(positions, (index) => `C${index}`);
    // The extra coins need the account's prices to have the key; otherwise `positions` adds
    // nothing. With 2 positions and USDT, C0/USDT and C1/USDT are priced at 100 and one of each
    // coin is held.
    if (book.account?.prices[key])
      // Other books may have the same one.
      book.account = {
        prices: { ...book.account.prices, ...Object.fromEntries(coins.map((coin) => [`${coin}/${money}`, '100'])) },
        balances: { ...book.account.balances, ...Object.fromEntries(coins.map((coin) => [coin, '1'])) },
      };
    let cancellations = 0;
    // Bound before the method is replaced, so the wrapper below reaches the original with the book
    // as its `this`.
    const cancel = book.cancel.bind(book);
    book.cancel = (id) => {
      cancellations += 1;
      return cancel(id);
    };
    const { broker, clock, requests } = await openExchange({ exchange, keys, answer });
    return {
      engine: { broker, clock, keys: [key] },
      questionCount: () => requests.length - cancellations,
      placeSale() {
        const order = book.place({ side: 'sell', price: '150', quantity: '0.02', market });
        return {
          // Sets the status directly and not through `book.cancel`, which would raise
          // `cancellations` without a request to match and make `questionCount` too low.
          cancel: () => void (order.status = 'cancelled'),
          fill: () => void Object.assign(order, { status: 'filled', filled: order.quantity }),
        };
      },
    };
  };

export const venues: [name: string, open: (past: Past) => Promise<Venue>][] = [
  ['Alpaca', openAtAlpaca],
  ['Interactive Brokers', openAtInteractiveBrokers],
  ...exchangeRows.map((row, index): [string, (past: Past) => Promise<Venue>] => {
    // Counts the earlier rows of the same exchange to keep names apart: the first row has the bare
    // name, the third has 2 before it and gets "(3)".
    const before = exchangeRows.slice(0, index).filter(({ exchange }) => exchange === row.exchange).length;
    return [before === 0 ? row.exchange : `${row.exchange} (${before + 1})`, openAtExchange(row)];
  }),
];

/** How many questions each of these costs, one after another and a minute apart. */
export async function countQuestions(open: (past: Past) => Promise<Venue>, past: Past) {
  const { engine, questionCount, placeSale, placeStop } = await open(past);
  const { broker, clock, keys } = engine;
  const account = new UnifiedTradingAccount(broker, { log, ...(clock && { clock }) });
  // Runs when the function ends, also after a failed expectation, and closes the account before
  // the engine beneath it.
  await using _ = {
    async [Symbol.asyncDispose]() {
      await account.close();
      await engine.close?.();
    },
  };
  const { git, reader, orderSync } = account;
  await account.connection.connect();
  const nerithId = `${broker.id}|${keys[0]}`;
  await account.market.learnInstrument(nerithId);
  const contract = account.identity.resolve(nerithId);

  const state = await reader.getState();
  /** Has the ledger know of all that waits. */
  const record = async () => {
    const openOrders = (await account.broker.getOpenOrders?.(contract)) ?? [];
    // Only orders the ledger lacks are recorded, so a second call takes in just what was placed
    // since the first. With nothing new there is no commit and the list is empty.
    const unknown = openOrders.filter(({ orderId }) => !git.orders.orderIds.has(orderId));
    if (unknown.length > 0) await git.record(observedOrdersCommit('Seen', unknown), state);
    return unknown;
  };
  // These are recorded while they wait and cancelled afterwards, so that the ledger has each of
  // them first as an open order and then, through the sync below, as a cancelled one.
  const endedSales = times(past.ended ?? 0, placeSale);
  const ended = await record();
  for (const sale of endedSales) sale.cancel();
  const endOf = ({ orderId }: { orderId: string }) =>
    ({ orderId, symbol: contract.symbol, previousStatus: 'submitted', currentStatus: 'cancelled' }) as const;
  if (ended.length > 0) await git.sync(ended.map(endOf), state);
  // Placed before the second `record` and moved after it, so the ledger knows the stop as it was
  // before any move.
  const moveStop = past.moved === undefined ? undefined : placeStop?.();
  // One more than asked for, because `news` fills the first: with 3 waiting, 4 are placed and 3
  // are left for the steps after it.
  const sales = times(1 + (past.waiting ?? 0), placeSale);
  await record();
  // Prices run from 51 to 90 and start again, so index 39 gives 90 and index 40 gives 51. Two
  // moves in a row never have the same price, and all stay below the 100 set at Alpaca.
  times(past.moved ?? 0, (index) => moveStop?.(String(51 + (index % 40))));

  // The first reading is taken after the pause, so whatever is asked during that minute is left
  // out and only what `act` causes is counted.
  const count = async (act: () => Promise<unknown>) => {
    await pause(60_000, clock!);
    const before = questionCount();
    await act();
    return questionCount() - before;
  };
  const look = () => Promise.all([reader.getPositions(), reader.getAccount(), reader.getWaitingOrders([nerithId])]);
  // Done once uncounted, so that questions asked only the first time stay out of the figures.
  await look();
  const wallets = (await broker.listSubAccounts?.()) ?? [];
  // Named only where there are several wallets; otherwise the field is left out of the orders
  // altogether.
  const subAccountId = wallets.length > 1 ? broker.subAccountForContract?.(contract) : undefined;
  const traded = { nerithId, ...(subAccountId && { subAccountId }) };
  const buy = { ...traded, action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '10', tif: 'GTC' };
  // The properties are evaluated from top to bottom, each awaited before the next, so every count
  // starts from what the earlier ones left behind. Changing their order changes the figures.
  return {
    look: await count(look),
    /** What the ledger looks after by itself, every ten seconds. */
    sync: await count(() => orderSync.sync()),
    /** The same when an order has filled. */
    news: await count(async () => {
      // The fill happens at the broker, and the sync has to find it. The expectation makes sure
      // that a low count doesn't come from a fill that went unnoticed.
      sales[0]!.fill();
      expect(await orderSync.sync()).toMatchObject({ updatedCount: 1 });
    }),
    commit: await count(async () => {
      account.stagePlaceOrder(buy);
      expect(await account.push(account.commit('Buy').hash)).toMatchObject({ rejected: [] });
    }),
    sale: await count(async () => {
      // Looking up the orders in the way is inside the count, so the figure covers that reading as
      // well as the closing itself.
      const cancelFirst = await readOrdersInTheWay(account, contract);
      expect(await closeAtOnce(account, 'Out', { ...traded, cancelFirst }, Infinity)).toMatchObject({ ok: true, result: { rejected: [] } });
    }),
  };
}
