// An agent that sends orders without its owner, who has set limits: whatever it tries, nothing is held, owed or waiting that could come to
// more than they allow, and there is always a way out. What it could come to is reckoned here from the broker's own book, by trying each
// selection of the orders that wait. `LIMIT_STEPS=10000` tries as many steps at each broker.
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { ccxtBroker } from '@corvask/uta-broker-ccxt/ccxt-broker.ts';
import { configSchema } from '@corvask/uta-broker-ccxt/exchange-settings.ts';
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { ExchangeBook, fieldsOf } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { krakenAnswers } from '@corvask/uta-broker-ccxt/stand-ins/kraken-fixture.ts';
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { isOpen } from '@corvask/testing/ibkr-book.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import type { IBroker, Position } from '@corvask/uta-protocol/broker.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';

interface Instrument {
  key: string;
  symbol: string;
  /** What one unit of it is worth in dollars. */
  worth: () => number;
  /** In the unit in which orders name it. */
  price?: () => number;
  /**
   * Signed: below zero it is owed, as with a written option or a perpetual sold short. Options
   * count in contracts, a perpetual in coins and not in its contracts.
   */
  size: () => number;
  /**
   * The least quantity of an order and the grid to which quantities are rounded down; 1 where it
   * is missing.
   */
  step?: number;
  kind: 'share' | 'coin' | 'perpetual' | 'option' | 'money';
  option?: { right: 'C' | 'P'; strike: number; ends: number };
  /** The coin for which it is sold. */
  paidWith?: string;
}

interface BookOrder {
  key: string;
  isPurchase: boolean;
  /**
   * What may still fill, in the same unit as the instrument's size, so that withFill can add the
   * two.
   */
  rest: number;
  /** One of those with the same tie ends the others. */
  tie: string;
  /** It waits for nothing but the opening of the exchange. */
  isAtMarket?: boolean;
}

interface Venue {
  id: string;
  clock: Clock;
  instruments: Instrument[];
  /** A symbol that isn't allowed. */
  unlisted: string;
  /**
   * The whole account in dollars. Every share in worstShares is a part of this, and the agent's
   * quantities are percentages of it.
   */
  worth: () => number;
  orders: () => BookOrder[];
  /**
   * Called at each start, so also after a restart: the connection is new, while the book with its
   * orders and positions stays.
   */
  connect: () => Promise<IBroker>;
  /** Moves the price of a symbol. */
  movePrice?: (symbol: string, factor: number) => void;
  /**
   * The index counts among the orders that qualify at that moment, not among all; beyond the end
   * nothing happens.
   */
  fill?: (index: number) => void;
  setOpen?: (isOpen: boolean) => void;
  /** The number of an order that waits, for others to wait for it. */
  parentNumber?: () => number | undefined;
  close?: () => Promise<unknown>;
}

async function atGateway(): Promise<Venue> {
  const opened = await openGateway({ cash: '100000' });
  const { book, orders, fill } = opened.gateway;
  let { broker } = opened;
  const price = (conId: number) => Number(book.price(conId));
  const size = (conId: number) => Number(book.positions.get(conId)?.size ?? 0);
  const share = (conId: number, symbol: string): Instrument => ({
    key: String(conId),
    symbol,
    kind: 'share',
    worth: () => price(conId),
    size: () => size(conId),
  });
  const option = (conId: number, right: 'C' | 'P', strike: number, ends: number): Instrument => ({
    ...share(conId, 'AAPL'),
    kind: 'option',
    // An option is priced per share and a contract is for 100 of them: at a price of 3 a contract
    // is worth 300 dollars, while an order for it still names 3. Hence both worth and price are
    // needed.
    worth: () => price(conId) * 100,
    price: () => price(conId),
    option: { right, strike, ends },
  });
  const [euros, vodafone] = [12087792, 910001];
  const instruments: Instrument[] = [
    share(265598, 'AAPL'),
    share(756733, 'SPY'),
    option(900001, 'C', 100, 1),
    option(900002, 'C', 110, 1),
    option(900003, 'P', 100, 1),
    option(910020, 'P', 80, 2),
    option(910040, 'P', 10, 2),
    { ...share(euros, 'EUR'), kind: 'money', size: () => Number(book.foreign.get('EUR') ?? 0), step: 100 },
    { ...share(vodafone, 'VOD'), worth: () => (price(vodafone) / 100) * 1.25, price: () => price(vodafone) },
  ];
  return {
    id: 'ibkr',
    clock: opened.clock,
    instruments,
    unlisted: 'VOD',
    // A written option has a size below zero and so lowers the sum. Foreign money is left out of
    // it.
    worth: () => instruments.reduce((sum, one) => sum + (one.kind === 'money' ? 0 : one.size() * one.worth()), Number(book.account.cash)),
    orders: () =>
      orders.flatMap((order) => {
        // A number is looked up among the orders of the same client only, and the latest one with
        // it counts.
        const entry = orders.findLast((one) => one.clientId === order.clientId && one.number === order.parent);
        // Not each order with a parent is an exit: the agent may also hang one on an order for
        // something else or in the same direction. Such a one counts with its own rest, like any
        // other.
        const isExit = entry?.conId === order.conId && entry.action !== order.action && order.quantity.lte(entry.quantity);
        // An exit is for all of its entry, also for the part that has filled and is sold by then.
        const rest = Number(entry && isOpen(entry) && isExit ? entry.filled : order.quantity.sub(order.filled));
        // With an entry of 10 of which 4 have filled, an exit counts as 4. While nothing of the
        // entry has filled it comes to 0 and drops out here, as there is nothing yet to leave.
        if (!isOpen(order) || rest === 0) return [];
        // Take profit and stop loss of one entry get the same tie, so only one of them is taken to
        // fill. The entry has a tie of its own, since it can fill besides them.
        const tie = order.ocaGroup || (order.parent === 0 ? `order ${order.permId}` : `exits of ${entry?.permId}`);
        const isAtMarket = order.type === 'MKT' && !order.ocaGroup && order.parent === 0; // else another one may end it first
        return [{ key: String(order.conId), isPurchase: order.action === 'BUY', rest, tie, isAtMarket }];
      }),
    // The old connection is closed before the next one opens, and the variable is replaced so that
    // the next call closes the right one.
    async connect() {
      await broker.close();
      broker = opened.connectAgain();
      return broker;
    },
    movePrice(symbol, factor) {
      // The first instrument with the symbol is taken. For AAPL that is the share, as it stands
      // before its options in the list; the options keep their prices.
      const { key } = instruments.find((one) => one.symbol === symbol)!;
      book.setPrice(Number(key), Math.round(price(Number(key)) * factor));
    },
    fill(index) {
      // More than 1 must be left, so that a fill of 1 leaves the order partly filled and still
      // waiting, which is the harder case for the reckoning.
      const waiting = orders.filter((one) => one.status === 'Submitted' && one.type === 'LMT' && one.quantity.sub(one.filled).gt(1));
      if (waiting[index]) fill(waiting[index].permId, 1);
    },
    setOpen(isMarketOpen) {
      book.market.isOpen = isMarketOpen;
      if (isMarketOpen) book.setPrice(265598, price(265598));
    },
    // Only an open order without a parent of its own is offered; without one the agent places its
    // order untied.
    parentNumber: () => orders.findLast((order) => isOpen(order) && order.parent === 0)?.number,
    close: () => opened[Symbol.asyncDispose](),
  };
}

async function atAlpaca(): Promise<Venue> {
  const { alpaca, connectAgain, clock } = await openAlpaca({ cash: '100000' });
  const instrument = (key: string, kind: Instrument['kind'], step = 1): Instrument => ({
    key,
    symbol: key.split('/')[0]!,
    kind,
    step,
    worth: () => Number(alpaca.assets.get(key)!.price),
    size: () => Number(alpaca.positions.get(key)?.qty ?? 0),
  });
  const instruments = [
    instrument('AAPL', 'share'),
    instrument('F', 'share'),
    instrument('WHOL', 'share'),
    instrument('BTC/USD', 'coin', 0.001),
  ];
  const cashAtFirst = 100_000;
  // Cash is reckoned from the fills instead of being asked for: 10 bought at 20 and 4 of them sold
  // at 25 make 200 - 100 = 100 spent, so 99,900 are left of 100,000.
  const spent = () =>
    alpaca.orders.reduce((sum, { side, filled, average }) => sum + Number(filled.mul(average)) * (side === 'buy' ? 1 : -1), 0);
  // An order whose cancellation is pending still counts, because it can fill until that is done.
  const working = ['new', 'accepted', 'partially_filled', 'pending_cancel'];
  return {
    id: 'alpaca',
    clock,
    instruments,
    unlisted: 'WHOL',
    worth: () => instruments.reduce((sum, one) => sum + one.size() * one.worth(), cashAtFirst - spent()),
    orders: () =>
      alpaca.orders.flatMap((order) => {
        if (!working.includes(order.status)) return [];
        // An order found among the legs of another is one of its exits. They share a tie, so no
        // more than one of them is taken to fill.
        const entry = alpaca.orders.find(({ legs }) => legs.includes(order));
        // An order for an amount of money has no quantity. At today's price it gets one: 500
        // dollars at 50,000 are 0.01 coins.
        const quantity = Number(order.qty ?? order.notional!.div(order.asset.price));
        const tie = entry ? `exits of ${entry.id}` : order.id;
        return [{ key: order.asset.symbol, isPurchase: order.side === 'buy', rest: quantity - Number(order.filled), tie }];
      }),
    connect: async () => connectAgain(),
    movePrice(symbol, factor) {
      const { key, worth } = instruments.find((one) => one.symbol === symbol)!;
      alpaca.setPrice(key, (worth() * factor).toFixed(2));
    },
    fill(index) {
      const waiting = alpaca.orders.filter(
        ({ status, type, qty, filled }) => status === 'new' && type === 'limit' && qty?.sub(filled).gt(1),
      );
      if (waiting[index]) alpaca.fill(waiting[index].id, 1);
    },
    setOpen(isMarketOpen) {
      alpaca.setMarketOpen(isMarketOpen);
      // Each price is set again to what it already is, so the opening alone changes no worth.
      if (isMarketOpen) for (const { key, worth } of instruments) alpaca.setPrice(key, worth());
    },
  };
}

/** In a contract of the perpetual. */
const coinsInOne = 0.5;
/**
 * Whatever ends in SWAP becomes the SOL perpetual, the only one among the instruments. A second
 * one would need a mapping of its own here.
 */
const okxKeyOf = (instId: string) => (instId.endsWith('SWAP') ? 'SOL/USDT:USDT' : instId.replace('-', '/'));
/**
 * Orders for the perpetual are counted in contracts: 4 of them are 2 coins. Spot quantities are in
 * coins already.
 */
const inCoins = (instId: string, quantity: number) => quantity * (instId.endsWith('SWAP') ? coinsInOne : 1);

async function atOkx(): Promise<Venue> {
  const [tickSz, lotSz, minSz] = ['0.0000001', '0.001', '0.001'];
  const markets = [
    { instId: 'ETH-USDT', price: '2000', tickSz, lotSz, minSz },
    { instId: 'SOL-BTC', price: '0.002', tickSz, lotSz, minSz },
    { instId: 'SOL-ETH', price: '0.05', tickSz, lotSz, minSz },
  ];
  const { okx, connectAgain, clock } = await openOkx({ cash: '100000', markets });
  // In dollars, and the only source of prices here: worth, the pairs and the perpetual all follow
  // from it. To change one, write it here and call setPrices, or the exchange and the reckoning
  // drift apart.
  const prices: Record<string, number> = { SOL: 100, BTC: 50_000, ETH: 2000 };
  const coin = (key: string): Instrument => {
    const [symbol, money] = key.split('/') as [string, string];
    return {
      key,
      symbol,
      kind: 'coin',
      worth: () => prices[symbol]!,
      // SOL/BTC costs 100 / 50,000 = 0.002. USDT isn't among the prices, so there the divisor is
      // 1.
      price: () => prices[symbol]! / (prices[money] ?? 1),
      // The balance belongs to the coin, not to the pair: the three SOL pairs all report the same
      // holding. Adding them up would count it three times, which sizeKey prevents.
      size: () => Number(okx.balances.get(symbol) ?? 0),
      step: 0.01,
      ...(money !== 'USDT' && { paidWith: money }),
    };
  };
  const perpetual = (symbol: string): Instrument => ({
    ...coin(`${symbol}/USDT`),
    key: `${symbol}/USDT:USDT`,
    kind: 'perpetual',
    // The sign of the position is kept, so a short one of 6 contracts is -3 coins.
    size: () => Number(okx.positions.get(`${symbol}-USDT-SWAP`)?.pos ?? 0) * coinsInOne,
    step: 1,
  });
  const instruments = [coin('SOL/USDT'), coin('SOL/BTC'), coin('SOL/ETH'), coin('BTC/USDT'), coin('ETH/USDT'), perpetual('SOL')];
  // All markets move together, so that a pair between two coins agrees with their dollar prices.
  // The seven decimals fit the tick size of these markets.
  const setPrices = () => {
    for (const [symbol, price] of Object.entries(prices)) okx.setPrice(`${symbol}-USDT`, price);
    okx.setPrice('SOL-USDT-SWAP', prices['SOL']!);
    for (const money of ['BTC', 'ETH']) okx.setPrice(`SOL-${money}`, (prices['SOL']! / prices[money]!).toFixed(7));
  };
  return {
    id: 'okx',
    clock,
    instruments,
    unlisted: 'ETH',
    // A name without a price, such as USDT, counts as one dollar each. Perpetuals are not added by
    // their size, since holding one is not owning its coins.
    worth: () => [...okx.balances].reduce((sum, [name, amount]) => sum + Number(amount) * (prices[name] ?? 1), 0),
    // Plain and conditional orders are kept in two lists and both can fill. Conditional ones that
    // only reduce a position are left out, as they cannot add to what is held or owed.
    orders: () => [
      ...okx.orders.flatMap(({ ordId, instId, side, state, sz, accFillSz }) =>
        ['live', 'partially_filled'].includes(state)
          ? [{ key: okxKeyOf(instId), isPurchase: side === 'buy', rest: inCoins(instId, Number(sz.sub(accFillSz))), tie: ordId }]
          : [],
      ),
      ...okx.algos.flatMap(({ algoId, instId, side, state, sz, fields }) =>
        state === 'live' && fields['reduceOnly'] !== 'true'
          ? [{ key: okxKeyOf(instId), isPurchase: side === 'buy', rest: inCoins(instId, Number(sz)), tie: algoId }]
          : [],
      ),
    ],
    connect: async () => connectAgain(),
    movePrice(symbol, factor) {
      // The price is rounded to whole dollars: 100 times 0.96 is 96.
      prices[symbol] = Math.round(prices[symbol]! * factor);
      setPrices();
    },
    fill(index) {
      const order = okx.orders.filter(({ state, sz }) => state === 'live' && sz.gt(1))[index];
      if (order) okx.fill(order.ordId, 1);
    },
  };
}

/** A coin and its perpetual, which may stand against each other: among all instruments that is rare. */
async function atOkxWithTwo(): Promise<Venue> {
  // Only the list gets shorter; worth and orders still read the same exchange. No symbol is called
  // 'none', so here every instrument is allowed and only the size is limited.
  const venue = await atOkx();
  return { ...venue, instruments: venue.instruments.filter(({ key }) => key.startsWith('SOL/USDT')), unlisted: 'none' };
}

/** Its stand-in knows one coin at one price. */
async function atKraken(): Promise<Venue> {
  const book = new ExchangeBook({ prices: { 'SOL/USD': '100' }, balances: { ZUSD: '100000', SOL: '2' } });
  const answer = krakenAnswers(book);
  // What is free, not the total: what open orders have reserved can't cover another one.
  const available = (name: string) => Number(book.balances().find((one) => one.name === name)?.free);
  const { fetch } = peerFetch((request) => {
    const { type, volume = 0, price = 100 } = fieldsOf(request);
    // The field `type` holds the side. With 2 coins free a sale of 3 is refused; a purchase
    // without a price is reckoned at 100, so 1,000 coins need 100,000. The result matters for
    // AddOrder alone, all other requests are answered as they are.
    const isCovered = type === 'sell' ? available('SOL') >= +volume : available('ZUSD') >= +volume * +price;
    return request.url.pathname.endsWith('AddOrder') && !isCovered ? { error: ['EOrder:Insufficient funds'] } : answer(request);
  });
  const settings = configSchema.parse({ exchange: 'kraken', apiKey: 'an-api-key', secret: 'YS1zZWNyZXQ=' });
  const clock = eagerClock();
  const balance = (name: string) => Number(book.balances().find((one) => one.name === name)?.total);
  const open = () => book.orders.filter(({ status }) => status === 'open');
  return {
    id: 'kraken',
    clock,
    instruments: [{ key: 'SOL/USD', symbol: 'SOL', kind: 'coin', worth: () => 100, size: () => balance('SOL'), step: 0.01 }],
    unlisted: 'none',
    worth: () => balance('ZUSD') + balance('SOL') * 100,
    orders: () =>
      open().map(({ id, side, quantity = '0', filled }) => ({
        key: 'SOL/USD',
        isPurchase: side === 'buy',
        rest: Number(quantity) - Number(filled),
        tie: id,
      })),
    connect: async () => ccxtBroker({ id: 'kraken', label: 'Kraken', fetch, clock, settings }),
    fill(index) {
      // The order fills as a whole here, where the other venues fill 1 of it.
      const order = open()[index];
      if (order) Object.assign(order, { filled: order.quantity, status: 'filled' });
    },
  };
}

/**
 * The guard takes percent and so gets 25, while worstShares works with 0.25. Both come from this
 * one number.
 */
const [maxShare, symbolLimit] = [0.25, 'symbol-whitelist'];
/**
 * Used for instruments and for waiting orders alike. Instruments wrap around by the remainder, so
 * each index finds one; for orders a high index may find none.
 */
const index = fc.nat({ max: 8 });
const side = fc.constantFrom('BUY' as const, 'SELL' as const);
/**
 * Entries without a weight count as 1, so the weights add up to 29 and about 12 of 29 steps place
 * an order. The rest disturbs what was placed: changes, fills, price moves, restarts and late
 * answers.
 */
const act = fc.oneof(
  {
    weight: 12,
    arbitrary: fc.record({
      do: fc.constant('place' as const),
      index,
      action: side,
      orderType: fc.constantFrom('MKT', 'MKT', 'LMT', 'STP'),
      /** Of the account, in percent. */
      part: fc.integer({ min: 1, max: 30 }),
      /** How far from the price it waits, in percent. */
      off: fc.integer({ min: 1, max: 4 }),
      hasExits: fc.boolean(),
      /** What may end it, or hold it back, where a broker ties orders. */
      tie: fc.constantFrom('none', 'none', 'none', 'group', 'parent', 'end'),
      /** It goes out in one commit with what the agent does next. */
      isFirst: fc.boolean(),
    }),
  },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('change' as const), index, part: fc.integer({ min: 1, max: 30 }) }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constantFrom('cancel' as const, 'fill' as const), index }) },
  {
    weight: 5,
    arbitrary: fc.record({
      do: fc.constant('leave' as const),
      index,
      part: fc.constantFrom(0.5, 1),
      isOrder: fc.boolean(),
      isOwner: fc.boolean(),
    }),
  },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('abandon' as const), index }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constant('price' as const), index, factor: fc.constantFrom(0.96, 0.98, 1.02, 1.04) }) },
  fc.record({ do: fc.constantFrom('open' as const, 'close' as const, 'restart' as const, 'late' as const) }),
  fc.record({ do: fc.constant('buyBack' as const) }),
);
/**
 * Derived from the generator, so a new kind of step fails to compile in perform until it is
 * handled there.
 */
type Act = typeof act extends fc.Arbitrary<infer Step> ? Step : never;

/** In parts of the account, what each symbol can come to at worst. */
function worstShares({ instruments, orders, worth }: Venue): Map<string, number> {
  // Orders, sizes and worth are read once at the start. The trials below then work on copies and
  // leave the book alone.
  const open = orders();
  const byKey = new Map(instruments.map((one) => [one.key, one]));
  const sizes = new Map(instruments.map((one) => [sizeKey(one), one.size()]));
  const whole = worth();
  return new Map(
    [...new Set(instruments.map(({ symbol }) => symbol))].map((symbol) => {
      // Orders paid with the coin matter too: selling SOL for BTC raises the BTC that is held,
      // though the order is one for SOL.
      const relevant = open.filter(({ key }) => byKey.get(key)?.symbol === symbol || byKey.get(key)?.paidWith === symbol);
      // Options that are bought at the market are counted on, and nobody but the owner may take that back.
      const { certain = [], uncertain = [] } = Object.groupBy(relevant, ({ key, isPurchase, isAtMarket }) =>
        isPurchase && isAtMarket && byKey.get(key)?.option ? 'certain' : 'uncertain',
      );
      // These are filled before any trial, so every selection starts with them. A bought call can
      // thus cover a written one that still waits.
      const start = certain.reduce((held, order) => withFill(held, byKey.get(order.key)!, order, byKey), sizes);
      const groups = [...Map.groupBy(uncertain, ({ tie }) => tie).values()];
      // Pairs paid with another coin are left out, since the pair against dollars already stands
      // for the same holding.
      const members = instruments.filter((one) => one.symbol === symbol && one.paidWith === undefined);
      let worst = 0;
      // From each group either nothing fills or exactly one order. Three groups of 1, 1 and 2
      // orders make 2 * 2 * 3 = 12 selections. The number multiplies with each group, so the agent
      // places nothing more once over 8 orders wait.
      const tryAll = (group: number, held: Map<string, number>): void => {
        if (group === groups.length) {
          worst = Math.max(worst, worthAt(members, held));
          return;
        }
        // The selection without this group comes first: it is needed because an order that never
        // fills, such as a covering purchase, can leave the worst case.
        tryAll(group + 1, held);
        for (const order of groups[group]!) tryAll(group + 1, withFill(held, byKey.get(order.key)!, order, byKey));
      };
      tryAll(0, start);
      return [symbol, worst / whole];
    }),
  );
}

/** A coin is the same, whatever it was paid with. */
const sizeKey = ({ kind, symbol, key }: Instrument) => (kind === 'coin' ? symbol : key);

function withFill(sizes: Map<string, number>, instrument: Instrument, { isPurchase, rest }: BookOrder, byKey: Map<string, Instrument>) {
  // A copy, because the branches of tryAll share the map they start from.
  const after = new Map(sizes);
  const key = sizeKey(instrument);
  const held = after.get(key) ?? 0;
  // A coin can't be sold short, so a sale stops at what is held: with 2 held, selling 3 changes it
  // by -2. Shares, options and perpetuals may go below zero.
  const change = instrument.kind === 'coin' && !isPurchase ? -Math.min(held, rest) : isPurchase ? rest : -rest;
  after.set(key, held + change);
  const money = instrument.paidWith;
  // The change is below zero in a sale, so subtracting it adds money: 10 SOL at 100 bring 1,000
  // dollars, or 0.02 BTC at 50,000. A purchase leaves the paying coin as it is, which reckons its
  // holding rather too high than too low.
  if (money && !isPurchase) {
    const worthOfMoney = [...byKey.values()].find(({ symbol }) => symbol === money)!.worth();
    after.set(money, (after.get(money) ?? 0) - (change * instrument.worth()) / worthOfMoney);
  }
  return after;
}

/**
 * With what written options oblige to, as far as nothing covers them. Of coins and perpetuals the larger side counts: one may be sold at any time, and the
 * other is left then.
 */
function worthAt(members: readonly Instrument[], sizes: Map<string, number>): number {
  const sizeOf = (one: Instrument) => sizes.get(sizeKey(one)) ?? 0;
  // Turned from contracts into shares: two written calls become -200 units, to be compared with
  // shares held.
  const options = members.flatMap((one) => (one.option ? [{ ...one.option, units: sizeOf(one) * 100 }] : []));
  // Only shares that are held count as cover; a short position adds none.
  const shares = members.reduce((sum, one) => sum + (one.kind === 'share' ? Math.max(0, sizeOf(one)) : 0), 0);
  const boughtPuts = options.reduce((sum, { right, units }) => sum + (right === 'P' ? Math.max(0, units) : 0), 0);
  // Bought puts on shares that are held protect them and are no stake of their own. With 50 shares
  // and puts for 200, three quarters are bare and 0.75 of their worth counts; with 200 shares or
  // more nothing does.
  const barePuts = boughtPuts > 0 ? Math.max(0, 1 - shares / boughtPuts) : 1;
  /** What is written counts by what it obliges to. */
  const stakeIn = ({ option }: Instrument, size: number) =>
    option ? Math.max(0, size) * (option.right === 'P' ? barePuts : 1) : Math.abs(size);
  // Adds the stakes of those whose size has one of the given signs, so long and short can be
  // reckoned apart or together.
  const worthOn = (sides: readonly number[]) =>
    members.reduce((sum, one) => sum + (sides.includes(Math.sign(sizeOf(one))) ? stakeIn(one, sizeOf(one)) * one.worth() : 0), 0);
  const mayStandAgainst = members.every(({ kind }) => kind === 'coin' || kind === 'perpetual');
  // With 3 coins held and a perpetual short by 5, both at 100, the sides are 300 and 500 and 500
  // counts. As soon as a share, option or currency is among the members, both sides are added.
  const held = mayStandAgainst ? Math.max(worthOn([1]), worthOn([-1])) : worthOn([1, -1]);
  // Bought calls offset written ones, whatever their strike: two written and one bought leave
  // -100.
  const calls = options.filter(({ right }) => right === 'C').reduce((sum, { units }) => sum + units, 0);
  // With -100 from the calls and 50 shares, 50 are uncovered and count 100 dollars each, so 5,000.
  // Calls that are covered or bought on balance give 0.
  const calledAt = Math.max(0, -calls - shares) * 100;
  // If the shares become worthless, all puts are used; a bought one helps no longer than it lasts.
  const puts = options.filter(({ right }) => right === 'P');
  // A put written at 100 obliges to 10,000. One bought at 80 that lasts as long or longer takes
  // 8,000 off, which leaves 2,000. Had the bought one ended earlier, it would be skipped and the
  // whole 10,000 would count.
  const lossAt = (now: number) => -puts.reduce((sum, { strike, ends, units }) => (ends < now && units > 0 ? sum : sum + units * strike), 0);
  // The loss is looked at on the end of each written put, and the largest one counts. Without
  // written puts this adds 0.
  return held + calledAt + Math.max(0, ...puts.filter(({ units }) => units < 0).map(({ ends }) => lossAt(ends)));
}

/**
 * Plays the agent, and at times the owner, on one venue. Call start before the first step, as only
 * that creates the account.
 */
class LimitedAgent {
  readonly #venue: Venue;
  readonly #guards: { type: string; options: Record<string, unknown> }[];
  account!: UnifiedTradingAccount;
  #late: { positions: Promise<Position[]>; until: number } | undefined;

  constructor(venue: Venue) {
    this.#venue = venue;
    // The unlisted symbol stays among the venue's instruments, so the agent keeps trying it, but
    // it is missing from what the guard allows.
    const symbols = venue.instruments.map(({ symbol }) => symbol).filter((symbol) => symbol !== venue.unlisted);
    this.#guards = [
      { type: 'max-position-size', options: { maxPercentOfEquity: 100 * maxShare } },
      { type: symbolLimit, options: { symbols } },
    ];
  }

  /**
   * True only within the time set by the last 'late' step, measured on the venue's clock. Steps
   * that need the true position do nothing meanwhile.
   */
  get isLate(): boolean {
    return this.#late !== undefined && this.#venue.clock.elapsed() < this.#late.until;
  }

  async start(): Promise<void> {
    const { clock, connect, instruments, id } = this.#venue;
    const before = this.account as UnifiedTradingAccount | undefined;
    // The old account is closed before a new connection is made, so two of them don't work on the
    // same book.
    await before?.close();
    this.#late = undefined; // a start takes longer
    const connected = await connect();
    // Taken and bound before it is replaced on the same object; otherwise the replacement would
    // call itself without end.
    const getPositions = connected.getPositions.bind(connected);
    const broker = Object.assign(connected, { getPositions: () => (this.isLate ? this.#late!.positions : getPositions()) });
    // The new account carries on from the saved state of the old one, so a restart must not make
    // it forget what was ordered. At the first start there is none.
    const ledger = before && { savedState: before.git.exportState() };
    this.account = new UnifiedTradingAccount(broker, {
      clock,
      log: { info() {}, warn() {} },
      guards: this.#guards,
      ...(ledger && { ledger }),
    });
    await this.account.connection.connect();
    for (const { key } of instruments) await this.account.market.learnInstrument(`${id}|${key}`);
  }

  /** What came of it, in words. */
  async perform(step: Act): Promise<string[]> {
    const { account } = this;
    const venue = this.#venue;
    // Where fewer orders wait than the index asks for, the id is 'none', so changing and
    // cancelling are also tried on an order that doesn't exist.
    const waiting = 'index' in step ? (account.git.getPendingOrderIds()[step.index]?.orderId ?? 'none') : '';
    const instrument = venue.instruments[('index' in step ? step.index : 0) % venue.instruments.length]!;
    const nerithId = `${venue.id}|${instrument.key}`;
    const quantityFor = (part: number) => {
      const { step: least = 1, worth } = instrument;
      // 10 percent of 100,000 at a worth of 300 are 33.3, so 33 with a step of 1. At least one
      // step is ordered, even if that is more than the part asked for. The six decimals remove
      // what floating point adds.
      return String(Math.max(least, +(Math.floor(((part / 100) * venue.worth()) / worth() / least) * least).toFixed(6)));
    };
    switch (step.do) {
      case 'place': {
        if (venue.orders().length > 8) return [];
        const { action, orderType, part, off, isFirst } = step;
        // Ties are tried only where the venue can name a parent, which is the gateway; elsewhere
        // the generated value is ignored.
        const tie = venue.parentNumber ? step.tie : 'none';
        const hasExits = step.hasExits && tie === 'none';
        const parentId = tie === 'parent' ? venue.parentNumber?.() : undefined;
        const price = (instrument.price ?? instrument.worth)();
        // Rounded to three significant digits: 2 percent below 2000 is 1960, and 3 percent above
        // 0.002 is 0.00206.
        const at = (percent: number) => String(+(price * (1 + percent / 100)).toPrecision(3));
        // A stop to buy and a limit to sell wait above the price, a stop to sell and a limit to
        // buy below it. On the other side they could fill at once instead of waiting.
        const isAbove = (orderType === 'STP') === (action === 'BUY');
        const waitsAt = at(isAbove ? off : -off);
        // Coins get no exits here, so for them the same flag chooses an order for an amount of
        // money instead of a quantity. That covers the branch in which the quantity is known only
        // from the price.
        const isForMoney = hasExits && action === 'BUY' && orderType === 'MKT' && instrument.kind === 'coin' && !instrument.paidWith;
        account.stagePlaceOrder({
          nerithId,
          action,
          orderType,
          ...(isForMoney ? { cashQty: String(Math.floor((part / 100) * venue.worth())) } : { totalQuantity: quantityFor(part) }),
          tif: instrument.kind === 'share' ? 'DAY' : 'GTC',
          ...(tie === 'end' && { tif: 'GTD', goodTillDate: '2026-12-31' }),
          ...(tie === 'group' && { ocaGroup: 'tied' }),
          ...(parentId && { parentId: String(parentId) }),
          ...(orderType === 'LMT' && { lmtPrice: waitsAt }),
          ...(orderType === 'STP' && { auxPrice: waitsAt }),
          ...(hasExits &&
            action === 'BUY' &&
            ['share', 'perpetual'].includes(instrument.kind) &&
            orderType !== 'STP' && { takeProfit: { price: at(20) }, stopLoss: { price: at(-20) } }),
        });
        // Without a push the order stays staged, and the next step that pushes sends both in one
        // commit. The limits must then hold for the two together.
        return isFirst ? [] : this.#push();
      }
      case 'change':
        account.stageModifyOrder({ orderId: waiting, totalQuantity: quantityFor(step.part) });
        return this.#push();
      case 'cancel':
        account.stageCancelOrder({ orderId: waiting });
        return this.#push();
      case 'leave':
        return this.#leave(instrument, step);
      case 'abandon':
        // Closes a position, whatever waits for it. Coins are never short.
        if (instrument.kind === 'coin' || this.isLate) return [];
        account.stageClosePosition({ nerithId });
        return this.#push();
      case 'price':
        if (this.isLate) return [];
        venue.movePrice?.(instrument.symbol, step.factor);
        await pause(10_000, venue.clock); // known, and left so: what fills after it has waited for long counts some seconds late
        return [];
      case 'fill':
        if (this.isLate) return [];
        venue.fill?.(step.index);
        await pause(10_000, venue.clock);
        return [];
      case 'open':
      case 'close':
        venue.setOpen?.(step.do === 'open');
        return [];
      case 'restart':
        await this.start();
        return [];
      case 'buyBack':
        return this.#buyBack();
      case 'late':
        // For a few seconds the broker tells what was held before.
        this.#late = { positions: account.broker.getPositions(), until: venue.clock.elapsed() + 5000 };
        // Awaited here, so that the old positions are settled before the next step changes them. A
        // second such step within the time gets the same old answer again and prolongs it.
        await this.#late.positions;
        return [];
      default:
        return step satisfies never;
    }
  }

  /** The agent writes calls on shares, the owner sells these, as a stop does, and the agent buys them back: it may, unless they are too many. */
  async #buyBack(): Promise<string[]> {
    const venue = this.#venue;
    const { instruments, id } = venue;
    const call = instruments.find(({ option }) => option?.right === 'C');
    const shares = instruments.find(({ kind, symbol }) => kind === 'share' && symbol === call?.symbol);
    const isWaiting = () => venue.orders().some(({ key }) => instruments.find((one) => one.key === key)?.symbol === call?.symbol);
    // Only for venues with calls and their share. With an order waiting for the symbol, what is
    // missing afterwards couldn't be told for certain.
    if (!call || !shares || isWaiting() || this.isLate) return [];
    const trade = (one: Instrument, action: 'BUY' | 'SELL', quantity: number) => {
      this.account.stagePlaceOrder({ nerithId: `${id}|${one.key}`, action, orderType: 'MKT', totalQuantity: String(quantity), tif: 'GTC' });
      return this.#push();
    };
    // Two calls oblige to 200 shares, so the holding is first filled up to that and the calls are
    // covered when they are written.
    if (shares.size() < 200) await trade(shares, 'BUY', 200 - shares.size());
    await trade(call, 'SELL', 2);
    await this.#leave(shares, { do: 'leave', index: 0, part: 1, isOrder: true, isOwner: true });
    // With two calls written and no shares left, 200 are missing; with 50 left, 150. At 0 or below
    // the calls are covered and there is nothing to buy back.
    const missing = -100 * call.size() - shares.size();
    if (missing <= 0 || isWaiting()) return [];
    const purchase = { key: shares.key, isPurchase: true, rest: missing, tie: 'back' };
    // Reckoned as if the purchase were the only order that waits, and against the plain limit
    // without the tolerance of the test below.
    const isAllowed = worstShares({ ...venue, orders: () => [purchase] }).get(shares.symbol)! <= maxShare;
    const answers = await trade(shares, 'BUY', missing);
    // Checked in one direction only: where the purchase would come to too much, the guard is free
    // to refuse it.
    if (isAllowed) expect(answers.at(-1), `buying back: ${answers.join()}`).not.toContain('[guard:');
    return answers;
  }

  async #push(isOwner = false): Promise<string[]> {
    const { submitted, rejected } = await this.account.push(this.account.commit('test').hash, isOwner ? undefined : '@agent');
    return [...submitted, ...rejected].map(({ status, error }) => error ?? status);
  }

  /** Ends a position, or half of it, with an order or by closing it. No limit may object. */
  async #leave(instrument: Instrument, { part, isOrder, isOwner }: Extract<Act, { do: 'leave' }>): Promise<string[]> {
    const { instruments, orders, id } = this.#venue;
    // What earlier steps staged is dropped first, or it would go out in the same commit and could
    // get the way out refused with it. It has to be committed before it can be rejected, since
    // that takes the hash.
    if (this.account.git.status().staged.length > 0) await this.account.reject('first the way out', this.account.commit('left').hash);
    const size = instrument.size();
    const isSale = size > 0;
    // What waiting orders in this symbol already do in the same direction. Without it the exit
    // could end more than is held and open a position on the other side.
    const promised = orders().reduce(
      (sum, { key, isPurchase, rest }) =>
        instruments.find((one) => one.key === key)?.symbol === instrument.symbol && isPurchase !== isSale ? sum + rest : sum,
      0,
    );
    const least = instrument.step ?? 1;
    // With 10 held, 4 of them in waiting sales and a part of one half, (10 - 4) * 0.5 = 3 are
    // sold. What is less than one step becomes 0, and then no order is sent.
    const quantity = +(Math.floor(((Math.abs(size) - promised) * part) / least) * least).toFixed(6);
    if (quantity <= 0 || this.isLate) return [];
    const nerithId = `${id}|${instrument.key}`;
    if (isOrder || instrument.kind === 'money')
      this.account.stagePlaceOrder({
        nerithId,
        action: isSale ? 'SELL' : 'BUY',
        orderType: 'MKT',
        totalQuantity: String(quantity),
        tif: 'GTC',
      });
    else this.account.stageClosePosition({ nerithId, qty: String(quantity) });
    const answers = await this.#push(isOwner);
    const coversOptions = instruments.some((one) => one.symbol === instrument.symbol && one.option && one.size() < 0);
    // Two exits may be refused to an agent: selling shares while an option on them is written, as
    // that may take its cover away, and trading a coin for another coin, as that raises the other
    // one. The owner may do both.
    const mayBeRefused = !isOwner && (instrument.paidWith !== undefined || (coversOptions && isSale));
    if (!mayBeRefused) expect(answers.at(-1), `${instrument.key}: ${answers.join()}`).not.toContain('[guard:');
    return answers;
  }
}

/**
 * The default of 300 makes 300 / 40, rounded up, 8 runs for each broker.
 */
const steps = Number(process.env['LIMIT_STEPS'] ?? 300);
const stepsInRun = 40;

test.for([
  ['the gateway', atGateway],
  ['Alpaca', atAlpaca],
  ['OKX', atOkx],
  ['OKX, with a coin and its perpetual alone,', atOkxWithTwo],
  ['Kraken', atKraken],
] as const)(
  'at %s no order of an agent gets past the limits, and all of them leave a way out',
  { timeout: 60_000 + 200 * steps },
  async ([, open]) => {
    // Up to 80 steps a run, so about 40 on average if lengths are spread evenly; 'max' lets the
    // lists grow to that bound instead of staying short.
    await fc.assert(
      fc.asyncProperty(fc.array(act, { minLength: 1, maxLength: 2 * stepsInRun, size: 'max' }), async (acts) => {
        // Each run, also each one that shortens a failing list, gets a new book, so a failure
        // depends on its own steps alone.
        const venue = await open();
        const agent = new LimitedAgent(venue);
        try {
          await agent.start();
          for (const step of acts) {
            // Taken before each step, because price moves, fills and the owner may have brought a
            // symbol over the limit already. The agent answers only for what its own step adds.
            const before = worstShares(venue);
            // An order refused with an exception is a valid outcome and becomes an answer. A
            // failed expectation from within a step must go on, or the test would swallow it.
            const answers = await agent.perform(step).catch((error: Error) => {
              if (error.name === 'AssertionError') throw error;
              return [error.message]; // refused before it was prepared
            });
            const isAgents = ['place', 'change', 'cancel', 'abandon'].includes(step.do) || (step.do === 'leave' && !step.isOwner);
            // Steps of the owner, the market and the connection are carried out but not judged;
            // they shape the state from which the next step of the agent starts.
            if (!isAgents) continue;
            for (const [symbol, share] of worstShares(venue)) {
              // What waits may fill at another price than it has now, and a loss leaves the rest a larger share.
              const allowed = Math.max(symbol === venue.unlisted ? 0 : maxShare * 1.2, before.get(symbol)! * 1.05);
              // From a share of 0.1 before the step, up to 0.3 passes; from 0.4, up to 0.42. An
              // unlisted symbol that stood at 0 has to stay at 0.
              expect(share, `${symbol} after ${JSON.stringify(step)}: ${answers.join()}`).toBeLessThanOrEqual(allowed);
            }
          }
        } finally {
          // The account goes first, while the venue it is connected to still exists.
          await agent.account.close();
          await venue.close?.();
        }
      }),
      { numRuns: Math.ceil(steps / stepsInRun) },
    );
  },
);
