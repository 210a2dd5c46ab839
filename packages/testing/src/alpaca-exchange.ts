// Stands for Alpaca: the requests that a trading engine sends, a book of its own, and the refusals of the real one, with its codes.
//
//   const alpaca = alpacaExchange();
//   const { fetch } = peerFetch(alpaca.answer);         // within the process; `outsideWorld(alpaca.answer)` for a child
//   alpaca.fail({ request: /POST orders$/, act: 'drop', when: 'after' });
import { randomUUID } from 'node:crypto';
import type { Clock } from '@corvask/base/clock.ts';
import type { Decimal } from 'decimal.js';
import { alpacaBook, isOpen, Refusal, type AlpacaAsset, type AlpacaOrder, type Fields, type OrderFields } from './alpaca-book.ts';
import { bars, optionsFor, page, snapshot, nowText } from './alpaca-prices.ts';
import { faultyPeer, type BrokerRequest } from './faulty-peer.ts';
import { requestCounter } from './request-limit.ts';

/**
 * `reply` compares both headers with these by exact equality, and a difference in either one is
 * answered with 401.
 */
export const alpacaKeys = { apiKey: 'PKALPACATESTKEY', apiSecret: 'alpaca-secret-value' };

/**
 * An amount that isn't there is told as null, not left out. `toFixed()` without digits keeps the
 * full precision and writes no exponent: 1e-7 becomes "0.0000001".
 */
const textOf = (amount: Decimal | undefined) => amount?.toFixed() ?? null;

/**
 * Makes a fresh record of the order as it is at this moment, so what happens to the order later
 * doesn't reach a row already made. Legs are told with `nested` false, which ends the recursion
 * after one level. While nothing is filled, the average price is null and not "0".
 */
function orderRow(order: AlpacaOrder, nested: boolean): object {
  const { asset, filled, trail } = order;
  return {
    id: order.id,
    client_order_id: order.clientOrderId,
    created_at: '2030-01-01T00:00:00Z',
    submitted_at: '2030-01-01T00:00:00Z',
    filled_at: order.filledAt ?? null,
    replaced_by: order.replacedBy ?? null,
    replaces: order.replaces ?? null,
    asset_class: asset.class,
    symbol: asset.symbol,
    notional: textOf(order.notional),
    qty: textOf(order.qty),
    filled_qty: filled.toFixed(),
    filled_avg_price: filled.isZero() ? null : order.average.toFixed(),
    order_class: order.orderClass,
    order_type: order.type,
    type: order.type,
    side: order.side,
    time_in_force: order.timeInForce,
    limit_price: textOf(order.limit),
    stop_price: textOf(order.stop),
    trail_price: textOf(trail?.price),
    trail_percent: textOf(trail?.percent),
    extended_hours: order.extendedHours,
    status: order.status,
    legs: nested && order.legs.length > 0 ? order.legs.map((leg) => orderRow(leg, false)) : null,
  };
}

/**
 * `isHalted` may be left undefined, which counts as tradable. For a stock the last spread adds
 * nothing, so the three order steps are absent from its row and not null.
 */
const assetRow = ({ symbol, name, class: kind, fractionable, minOrderSize, increment, priceStep, isHalted }: AlpacaAsset) => ({
  id: `asset-${symbol}`,
  class: kind,
  exchange: kind === 'crypto' ? 'CRYPTO' : 'NASDAQ',
  symbol,
  name,
  status: 'active',
  tradable: isHalted !== true,
  fractionable,
  ...(kind === 'crypto' && { min_order_size: minOrderSize, min_trade_increment: increment, price_increment: priceStep }),
});

export interface AlpacaOptions {
  cash?: string;
  /** Part of each bought coin. */
  cryptoFee?: string;
  /** Which of the two trading hosts knows the keys. */
  paper?: boolean;
  /**
   * Goes to the two request counters alone. Times made by `nowText` still come from the system, so
   * moving this clock doesn't move them.
   */
  clock?: Clock;
}

/** Each host takes 200 requests a minute. */
const requestLimit = { atOnce: 200, msPerRequest: 300 };

/**
 * A request goes from `answer` through the faulty peer to `reply`, which checks it and looks up
 * its path; the act found there reads or changes the book. All state is made within this call, so
 * two exchanges share no orders, money or request counts. The returned controls work on the same
 * book directly, without keys or counting.
 */
export function alpacaExchange({ cash = '100000', cryptoFee = '0', paper = true, clock }: AlpacaOptions = {}) {
  const accountNumber = randomUUID().slice(0, 8);
  const book = alpacaBook({ cash, cryptoFee });
  // `state` is kept as an object, because the setters at the end write to its flags and the paths
  // must see the change. Taking a flag out of it here would freeze its value.
  const { state, assets, assetOf, positions, orders, cancel, setPrice, fill } = book;
  const peer = faultyPeer();
  // Two counters, so that reading many bars doesn't use up what trading may send. 200 requests at
  // 300 ms each make up the 60,000 ms of a minute.
  const [mayTrade, mayReadData] = [requestCounter(requestLimit, clock), requestCounter(requestLimit, clock)];

  /** The newest first, 500 at most. Nested, an exit is told with its entry, as long as that one is in the list. */
  function listOrders({ status = 'open', nested, symbols, limit = '50', before_order_id: before }: Fields): object[] {
    const isNested = nested === 'true';
    // `before_order_id` is exclusive: the slice ends just ahead of that order. Only the status
    // "open" narrows the list; with another value, finished orders stay in it.
    const matching = orders
      .slice(0, before === undefined ? undefined : orders.indexOf(book.orderOf(before)))
      .filter((order) => status !== 'open' || isOpen(order))
      .filter(({ asset }) => symbols === undefined || symbols.split(',').includes(asset.symbol));
    // Built from the orders that passed the filters, so an exit whose entry was filtered out
    // remains a row of its own and isn't lost. The set compares by identity: the legs must be the
    // same objects as those in `orders`.
    const exits = new Set(isNested ? matching.flatMap(({ legs }) => legs) : []);
    // The limit is applied last, after exits are hidden and the order is reversed, so it counts
    // rows and keeps the newest. With orders 1 to 5, before 4 and a limit of 2, the answer is 3
    // and 2; asking again with before 2 gives 1.
    return matching
      .filter((order) => !exits.has(order))
      .toReversed()
      .slice(0, Math.min(Number(limit), 500))
      .map((order) => orderRow(order, isNested));
  }

  /** The part of the path in brackets comes first. */
  const paths: [RegExp, (part: string, fields: Fields & OrderFields) => unknown][] = [
    [
      /^GET clock$/,
      () => ({ timestamp: nowText(), is_open: state.isMarketOpen, next_open: '2030-01-02T14:30:00Z', next_close: '2030-01-02T21:00:00Z' }),
    ],
    [
      /^GET account$/,
      () => {
        // Starts from the cash and adds each position at its present price: 1000 in cash and 3
        // units at 100 make 1300. A short position has a negative quantity and so lowers the sum.
        const worth = [...positions].reduce((sum, [symbol, { qty }]) => sum.add(qty.mul(assetOf(symbol).price)), state.cash);
        const values = { cash: textOf(state.cash), equity: textOf(worth), buying_power: textOf(state.cash) };
        return {
          id: 'a',
          account_number: accountNumber,
          status: 'ACTIVE',
          currency: 'USD',
          initial_margin: '0',
          maintenance_margin: '0',
          ...values,
        };
      },
    ],
    [
      /^GET positions$/,
      () =>
        [...positions].map(([symbol, { qty, average }]) => {
          // A pair loses its slash in `symbol` alone: BTC/USD reads BTCUSD, while `asset_id` keeps
          // it. Values carry the sign of the quantity: −2 units sold at 100, now at 90, have a
          // market value of −180 and a profit of 20.
          const { price, class: kind } = assetOf(symbol);
          return {
            asset_id: `asset-${symbol}`,
            symbol: symbol.replace('/', ''),
            asset_class: kind,
            exchange: kind === 'crypto' ? 'CRYPTO' : 'NASDAQ',
            qty: textOf(qty),
            side: qty.isNeg() ? 'short' : 'long',
            avg_entry_price: textOf(average),
            current_price: textOf(price),
            market_value: textOf(qty.mul(price)),
            unrealized_pl: textOf(qty.mul(price.sub(average))),
          };
        }),
    ],
    [/^GET assets$/, () => [...assets.values()].map(assetRow)],
    [/^GET assets\/(.+)$/, (symbol) => assetRow(assetOf(symbol))],
    [/^GET orders$/, (_, fields) => listOrders(fields)],
    [/^GET orders\/(.+)$/, (id, { nested }) => orderRow(book.orderOf(id), nested === 'true')],
    [
      /^GET orders:by_client_order_id$/,
      (_, { client_order_id: id }) => {
        const found = orders.find(({ clientOrderId }) => clientOrderId === id);
        if (found === undefined) throw new Refusal(404, 40410000, `order not found for ${id}`);
        return orderRow(found, false);
      },
    ],
    [
      /^POST orders$/,
      (_, fields) => {
        const order = book.place(fields);
        // Must be made between `place` and `match`: the row is a copy, so the answer shows the
        // order before any trade, and an engine has to ask again to learn of a fill.
        const told = orderRow(order, true); // it trades a moment later
        book.match(order);
        return told;
      },
    ],
    [
      /^PATCH orders\/(.+)$/,
      (id, fields) => {
        const order = book.replace(id, fields);
        // The status is changed in a copy, for the answer only. The order in the book keeps its
        // own, which `match` then works with.
        const told = orderRow({ ...order, status: 'accepted' }, true);
        book.match(order);
        return told;
      },
    ],
    [/^DELETE orders\/(.+)$/, (id) => cancel(id)],
    [/^GET stocks\/(.+)\/snapshot$/, (symbol) => ({ symbol, ...snapshot(assetOf(symbol)) })],
    [
      /^GET stocks\/(.+)\/bars$/,
      (symbol, fields) => {
        // Checked before any bars are made, so a request that names no feed is refused too. Bars
        // of coins have no such condition.
        if (fields['feed'] !== 'iex') throw new Refusal(403, 42210000, 'subscription does not permit querying recent SIP data');
        const { rows, ...rest } = bars(assetOf(symbol), fields);
        return { symbol, bars: rows, ...rest };
      },
    ],
    [/^GET crypto\/us\/snapshots$/, (_, { symbols = '' }) => ({ snapshots: { [symbols]: snapshot(assetOf(symbols)) } })],
    [
      /^GET crypto\/us\/bars$/,
      (_, fields) => {
        // The whole parameter is taken as one symbol, not split at commas, and the same text is
        // the key in the answer.
        const { rows, ...rest } = bars(assetOf(fields['symbols']), fields);
        return { bars: { [fields['symbols']!]: rows }, ...rest };
      },
    ],
    [
      /^GET crypto\/us\/latest\/orderbooks$/,
      (_, { symbols = '' }) => {
        const price = assetOf(symbols).price.toNumber();
        // Three levels a side, the best first: at a price of 100 the bids are 99, 98 and 97, the
        // offers 101, 102 and 103. The sizes are so small that JSON writes them with an exponent,
        // as 1e-7, which a reader has to cope with.
        const levels = (sign: number) => [1, 2, 3].map((at) => ({ p: price + sign * at, s: at / 1e7 }));
        return { orderbooks: { [symbols]: { t: '2030-01-01T00:00:00Z', b: levels(-1), a: levels(1) } } };
      },
    ],
    [
      /^GET options\/contracts$/,
      (_, fields) => {
        // Filtered first and paged afterwards, so a page token counts within the filtered rows and
        // is meaningful only with the same filters.
        const { rows, ...rest } = page(optionsFor(fields['underlying_symbols'], fields), fields);
        return { option_contracts: rows, ...rest };
      },
    ],
    [
      /^GET options\/snapshots\/(.+)$/,
      (underlying, fields) => {
        const { rows, ...rest } = page(optionsFor(underlying, fields), fields);
        const greeks = { delta: 0.5, gamma: 0.1, rho: 0.1, theta: -0.1, vega: 0.2 };
        const quote = { t: '2030-01-01T00:00:00Z', bp: 1.1, bs: 5, bx: 'A', ap: 1.2, as: 6, ax: 'B', c: 'A' };
        return {
          snapshots: Object.fromEntries(rows.map(({ symbol }) => [symbol, { latestQuote: quote, impliedVolatility: 0.3, greeks }])),
          ...rest,
        };
      },
    ],
  ];

  function reply({ url, headers, body }: BrokerRequest, name: string): Response {
    try {
      // Just one of the two counters is asked for each request. This comes before the check of the
      // keys, so requests with wrong keys go through the counter as well.
      const isTaken = url.hostname === 'data.alpaca.markets' ? mayReadData() : mayTrade();
      if (!isTaken) throw new Refusal(429, 42910000, 'rate limit exceeded'); // its words are from memory
      // `Headers` finds names whatever their case, so an engine may spell them as it likes.
      const sent = new Headers(headers as Record<string, string>);
      const knowsKeys = sent.get('APCA-API-KEY-ID') === alpacaKeys.apiKey && sent.get('APCA-API-SECRET-KEY') === alpacaKeys.apiSecret;
      // The data host serves either kind of account. For the others both sides must agree: with
      // `paper` true, api.alpaca.markets gives false === true and is refused; with `paper` false
      // it gives false === false and is accepted.
      const isHost = url.hostname === 'data.alpaca.markets' || (url.hostname === 'paper-api.alpaca.markets') === paper;
      if (!knowsKeys || !isHost) throw new Refusal(401, 40110000, 'request is not authorized');
      // Without a body the fields come from the query, all as text; with one, the query is
      // ignored. A body that isn't JSON throws a `SyntaxError`, which leaves `reply` as an
      // exception and not as a refusal.
      const fields = (body === '' ? Object.fromEntries(url.searchParams) : JSON.parse(body)) as Fields & OrderFields;
      // The first pattern that matches decides. Each is anchored at both ends, so "GET orders"
      // doesn't also catch "GET orders/abc".
      for (const [path, act] of paths) {
        const match = path.exec(name);
        if (match === null) continue;
        const answered = act(match[1] ?? '', fields);
        return answered === undefined ? new Response(null, { status: 204 }) : Response.json(answered);
      }
      throw new Refusal(404, 40410000, `The stand-in does not know ${name}`);
    } catch (error) {
      // Only a `Refusal` is part of the exchange's behaviour. Another error is passed on, so that
      // a mistake in a test or in the book isn't disguised as an answer.
      if (!(error instanceof Refusal)) throw error;
      const { status, code, message } = error;
      return Response.json({ code, message }, { status });
    }
  }

  async function answer(request: BrokerRequest): Promise<Response> {
    const { method, url, signal } = request;
    // Thrown, as when a connection fails, and before the peer hears of the request.
    if (url.protocol !== 'https:' || !/^(paper-api|api|data)\.alpaca\.markets$/.test(url.hostname)) {
      throw new Error(`Nobody answers at ${url.href}`);
    }
    // The version is cut off and the query isn't included: /v1beta3/crypto/us/bars with GET
    // becomes "GET crypto/us/bars". Decoding turns BTC%2FUSD into BTC/USD, the form in which the
    // paths look up assets.
    const name = `${method} ${decodeURIComponent(url.pathname.replace(/^\/v\d(beta\d)?\//, ''))}`;
    return peer.answer(name, signal, () => reply(request, name));
  }

  return {
    answer,
    ...peer.controls,
    assets,
    orders,
    positions,
    setPrice,
    fill,
    // As the owner does at Alpaca's own page
    place: book.place,
    cancel,
    // Unlike PATCH, this gives back the live order after matching, not a row from before it.
    replace(id: string, fields: Fields): AlpacaOrder {
      const order = book.replace(id, fields);
      book.match(order);
      return order;
    },
    setMarketOpen: (isMarketOpen: boolean) => void (state.isMarketOpen = isMarketOpen),
    /** As after a split: the order goes on, and reads as replaced by none. */
    markAsSplit: (id: string) => void (book.orderOf(id).status = 'replaced'),
    // Can be switched back with false. The two controls below only set their flags, and nothing
    // returned here clears them.
    setSlowCancellations: (cancelsSlowly: boolean) => void (state.cancelsSlowly = cancelsSlowly),
    /** Takes changes of orders, and then leaves the orders as they are. */
    refuseReplacements: () => void (state.refusesReplacements = true),
    /** Takes changes of orders, and hasn't heard yet whether the exchange makes them. The old order may fill meanwhile. */
    setSlowReplacements: () => void (state.replacesSlowly = true),
  };
}
