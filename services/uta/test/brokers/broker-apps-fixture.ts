// For tests: an account, and what its owner does in the app of his exchange or broker. Each order there is for the one instrument that is also traded here.
import { bybitPerpetual } from '@corvask/uta-broker-ccxt/stand-ins/bybit-perpetual-fixture.ts';
import { unopenedExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { Decimal } from 'decimal.js';
import { UnifiedTradingAccount, type UnifiedTradingAccountOptions } from '../../src/domain/trading/unified-trading-account.ts';
import { openAtOkx } from './ccxt/okx-account-fixture.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

export type AppSide = 'buy' | 'sell';
export type OrderKind = 'stop' | 'limit';
/** The price is 100 at first. */
export const waitingPrices = { stop: { buy: 120, sell: 80 }, limit: { buy: 90, sell: 110 } };

/** An order from here as the broker's own book has it. */
interface BookedOrder {
  filled: Decimal;
  price: Decimal;
  status: 'submitted' | 'filled' | 'cancelled';
  /** The broker tells nothing of it any more. */
  isForgotten?: boolean;
}

export interface BrokerApp {
  opened: {
    account: UnifiedTradingAccount;
    clock: Awaited<ReturnType<typeof openAtOkx>>['clock'];
    push: () => Promise<unknown>;
    restart: () => Promise<void>;
    [Symbol.asyncDispose]: () => Promise<void>;
  };
  nerithId: string;
  /** All costs the same there, so what has gone and come seems to be what was there before. */
  hasOnePrice?: true;
  /** Also those from its app. */
  tellsTrades?: true;
  /** Below zero when short. */
  held: () => Decimal;
  setPrice: (to: number) => void;
  trade: (side: AppSide, size: number) => void;
  place: (kind: OrderKind, side: AppSide, size: number) => void;
  waiting: () => { cancel: () => void; fillPart?: (() => void) | undefined }[];
  /** The position is gone, and no order has done it. */
  liquidate: () => void;
  /** The last day of an option is over. */
  expire?: () => void;
  /** Beside a call: 200 of its shares, and another one of a lower strike that was written on them. */
  beside?: {
    /** How much is held of each. */
    sizes: () => Decimal[];
    tradeShares: (side: AppSide, size: number) => void;
    /** The other call takes 100 of the shares. */
    assign: () => void;
  };
  /** The next day it tells less of what was. */
  endDay: () => void;
  findOrder: (orderId: string) => BookedOrder | undefined;
}

const zero = new Decimal(0);
const partSize = 3;

const statusOf = (state: string) =>
  state === 'filled' ? 'filled' : state === 'live' || state === 'partially_filled' ? 'submitted' : 'cancelled';

const coinsInContract = 0.5;
const contractsOf = (coins: number) => String(coins / coinsInContract);
async function okxApp(): Promise<BrokerApp> {
  const opened = await openAtOkx({ cash: '100000' });
  const { okx, clock } = opened;
  const { orders, algos, positions } = okx;
  const instId = 'SOL-USDT-SWAP';
  let price = new Decimal(100);
  const setPrice = (to: Decimal.Value) => {
    price = new Decimal(to);
    okx.setPrice(instId, price.toFixed());
  };
  /** Fills have the time of the account's clock. */
  const atItsTime =
    <T extends unknown[]>(act: (...given: T) => unknown) =>
    (...given: T) => {
      const before = new Map(orders.map((one) => [one, one.accFillSz]));
      act(...given);
      for (const one of orders) if (!one.accFillSz.eq(before.get(one) ?? 0)) one.fillTime = String(clock.now());
    };
  /** Cancelled orders, which it forgets. */
  const forgotten = new Map<string, BookedOrder>();
  const findOrder = (orderId: string): BookedOrder | undefined => {
    const algo = algos.find(({ algoId }) => orderId.startsWith(`${algoId}!`));
    const order = orders.find(({ ordId }) => (algo ? ordId === algo.ordId : orderId.startsWith(`${ordId}@`)));
    if (order) return { filled: order.accFillSz.mul(coinsInContract), price: order.avgPx, status: statusOf(order.state) };
    return algo ? { filled: zero, price: zero, status: statusOf(algo.state) } : forgotten.get(orderId);
  };
  return {
    opened,
    nerithId: 'okx|SOL/USDT:USDT',
    tellsTrades: true,
    held: () => positions.get(instId)?.pos.mul(coinsInContract) ?? zero,
    setPrice: atItsTime(setPrice),
    trade: atItsTime((side, size) => {
      setPrice(price.add('0.01')); // no two trades cost the same
      okx.place({ instId, side, ordType: 'market', sz: contractsOf(size) });
    }),
    place(kind, side, size) {
      const terms = { instId, side, sz: contractsOf(size) };
      const at = String(waitingPrices[kind][side]);
      if (kind === 'limit') okx.place({ ...terms, ordType: 'limit', px: at });
      else okx.placeAlgo({ ...terms, ordType: 'conditional', slTriggerPx: at, slOrdPx: '-1' });
    },
    waiting: () => [
      ...orders
        .filter(({ state }) => statusOf(state) === 'submitted')
        .map((one) => {
          const hasPart = one.sz.sub(one.accFillSz).gt(partSize / coinsInContract);
          return {
            cancel: () => void (one.state = 'canceled'),
            fillPart: hasPart ? atItsTime(() => okx.fill(one.ordId, partSize / coinsInContract)) : undefined,
          };
        }),
      ...algos.filter(({ state }) => state === 'live').map((one) => ({ cancel: () => void (one.state = 'canceled') })),
    ],
    liquidate: () => void positions.delete(instId),
    endDay() {
      for (const { orderId = '' } of opened.account.git.orderHistory()) {
        const order = findOrder(orderId);
        if (order?.status === 'cancelled' && order.filled.isZero()) forgotten.set(orderId, order);
      }
      orders.splice(0, Infinity, ...orders.filter(({ state, accFillSz }) => state !== 'canceled' || accFillSz.gt(0)));
      algos.splice(0, Infinity, ...algos.filter(({ state }) => state !== 'canceled'));
    },
    findOrder,
  };
}

const orderFor = (side: AppSide, quantity: number) => ({ side, quantity: String(quantity), market: 'linear' });

async function bybitApp(): Promise<BrokerApp> {
  const { answer, book, fill, setPrice, size } = bybitPerpetual();
  const { clock, connectAgain } = unopenedExchange({ id: 'bybit', exchange: 'bybit', answer });
  const nerithId = 'bybit|SOL/USDT:USDT';
  const open = async (options: Pick<UnifiedTradingAccountOptions, 'ledger'> = {}) => {
    const account = new UnifiedTradingAccount(connectAgain(), { ...options, clock, log: { info() {}, warn() {} } });
    await account.connection.connect();
    return account;
  };
  let time = 0;
  book.now = () => (time = Math.max(clock.now(), time + 2000));
  /** What changes has the time of the account's clock. */
  const atItsTime =
    <T extends unknown[]>(act: (...given: T) => unknown) =>
    (...given: T) => {
      const before = new Map(book.orders.map((one) => [one, `${one.filled} ${one.status}`]));
      act(...given);
      for (const one of book.orders) if (before.get(one) !== `${one.filled} ${one.status}`) one.changedAt = clock.now();
    };
  const opened: BrokerApp['opened'] = {
    account: await open(),
    clock,
    push: () => opened.account.push(opened.account.commit('test').hash),
    async restart() {
      await opened.account.close();
      opened.account = await open({ ledger: { savedState: opened.account.git.exportState() } });
    },
    [Symbol.asyncDispose]: () => opened.account.close(),
  };
  return {
    opened,
    nerithId,
    hasOnePrice: true,
    tellsTrades: true,
    held: () => new Decimal(size()),
    setPrice: atItsTime(setPrice),
    trade: atItsTime((side, quantity) => fill(book.place({ ...orderFor(side, quantity), price: '100' }), quantity)),
    place: atItsTime((kind, side, quantity) => {
      const at = String(waitingPrices[kind][side]);
      const words = { triggerDirection: side === 'buy' ? 1 : 2, stopOrderType: 'Stop' };
      book.place({ ...orderFor(side, quantity), ...(kind === 'limit' ? { price: at } : { triggerPrice: at, words }) });
    }),
    waiting: () =>
      book.openOrders().map((one) => {
        const hasPart = one.triggerPrice === undefined && Number(one.quantity) - Number(one.filled) > partSize;
        return { cancel: atItsTime(() => book.cancel(one.id)), fillPart: hasPart ? atItsTime(() => fill(one, partSize)) : undefined };
      }),
    liquidate() {
      const order = book.place({ ...orderFor(size() > 0 ? 'sell' : 'buy', Math.abs(size())), price: '100' });
      if (size() !== 0) fill(order, Math.abs(size()));
      book.orders.pop(); // the list of orders has none of it
    },
    endDay() {},
    findOrder(orderId) {
      const one = book.orders.find(({ id }) => orderId.startsWith(id));
      return one && { filled: new Decimal(one.filled), price: new Decimal(100), status: one.status === 'open' ? 'submitted' : one.status };
    },
  };
}

async function gatewayApp(conId: number): Promise<BrokerApp> {
  const opened = await openAtGateway({ cash: '1000000' });
  const { book, orders } = opened.gateway;
  const { expiry, tick } = book.instrument(conId);
  book.setPrice(conId, 100);
  const [shares, otherCall] = [265598, 900001];
  const change = (id: number, by: number) => {
    const { size = zero, cost = new Decimal(90) } = book.positions.get(id) ?? {};
    if (size.add(by).isZero()) book.positions.delete(id);
    else book.positions.set(id, { size: size.add(by), cost });
  };
  if (expiry) {
    change(shares, 200);
    change(otherCall, -1);
  }
  type GatewayOrder = (typeof orders)[number];
  const isOpen = ({ status }: GatewayOrder) => status === 'Submitted' || status === 'PreSubmitted';
  const texts = { ref: '', limit: '', aux: '', trailingPercent: '', trailStop: '', goodTillDate: '', ocaGroup: '' };
  const place = (side: AppSide, size: number, terms: Partial<GatewayOrder> & Pick<GatewayOrder, 'type'>) =>
    book.place({
      ...texts,
      number: -1 - orders.length, // another one for each
      clientId: 0,
      account: 'DU1234567',
      conId,
      action: side.toUpperCase(),
      quantity: new Decimal(size),
      tif: 'GTC',
      outsideRth: false,
      parent: 0,
      transmit: true,
      ...terms,
    });
  return {
    opened,
    nerithId: `ibkr|${conId}`,
    held: () => book.positions.get(conId)?.size ?? zero,
    setPrice: (to) => book.setPrice(conId, to),
    trade(side, size) {
      book.setPrice(conId, book.price(conId).add(tick).toNumber()); // no two trades cost the same
      place(side, size, { type: 'MKT' });
    },
    place(kind, side, size) {
      const at = String(waitingPrices[kind][side]);
      place(side, size, kind === 'limit' ? { type: 'LMT', limit: at } : { type: 'STP', aux: at });
    },
    waiting: () =>
      orders.filter(isOpen).map((one) => {
        const hasPart = one.type === 'LMT' && one.quantity.sub(one.filled).gt(partSize);
        return { cancel: () => book.cancel(one), fillPart: hasPart ? () => book.fill(one.permId, partSize) : undefined };
      }),
    liquidate: () => void book.positions.delete(conId),
    ...(expiry && {
      expire() {
        for (const id of [conId, otherCall]) book.positions.delete(id);
        for (const one of orders.filter(isOpen)) book.cancel(one);
      },
      beside: {
        sizes: () => [shares, otherCall].flatMap((id) => book.positions.get(id)?.size ?? []),
        tradeShares: (side, size) => change(shares, side === 'buy' ? size : -size),
        assign() {
          if (!book.positions.has(otherCall)) return;
          change(otherCall, 1);
          change(shares, -100);
        },
      },
    }),
    endDay() {
      for (const one of orders) if (!isOpen(one)) one.account = ''; // nobody is told of it any more
    },
    findOrder(orderId) {
      const one = orders.find(({ permId }) => orderId.startsWith(String(permId)));
      const status = !one || isOpen(one) ? 'submitted' : one.status === 'Filled' ? 'filled' : 'cancelled';
      return one && { filled: one.filled, price: one.averagePrice, status, isForgotten: one.account === '' };
    },
  };
}

export const brokerApps = {
  OKX: okxApp,
  Bybit: bybitApp,
  'Interactive Brokers': () => gatewayApp(265598),
  'Interactive Brokers with options': () => gatewayApp(900002),
};
