// Where exchanges differ in ways that the library does not hide.
import type { Exchange, Order } from 'ccxt';

type Params = Record<string, unknown>;

export interface ExchangeHabits {
  /** The library's own settings for this exchange. */
  options?: Params;
  /** The list of coins needs a signed request, and tells nothing that the markets don't. */
  readsNoCurrencies?: true;
  /** The lists that open orders are in. */
  openOrderLists: Params[];
  /** What reading a single order takes. */
  fetchOrderParams?: Params;
  /** How an order carries our id; a conditional one may have a field of its own for it. */
  clientId: (id: string, isConditional: boolean) => Params;
  findByClientId: (exchange: Exchange, id: string, symbol: string, isConditional: boolean) => Promise<Order>;
  /** The order that a conditional one has become once it was set off. */
  successor?: (order: Order) => string | undefined;
  /** The conditional order that this plain one was before. */
  predecessor?: (order: Order) => string | undefined;
  /** How a conditional order gets another trigger. */
  changedTrigger: (type: string, triggerPrice: string) => { type: string; params: Params };
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined);
const info = (order: Order) => order.info as Record<string, unknown>;

const usual: ExchangeHabits = {
  openOrderLists: [{}],
  clientId: (id) => ({ clientOrderId: id }),
  changedTrigger: (type, triggerPrice) => ({ type, params: { triggerPrice, trigger: true } }),
  findByClientId: (exchange, id, symbol, isConditional) =>
    exchange.fetchOrder(undefined as never, symbol, { clientOrderId: id, ...(isConditional && { trigger: true }) }),
};

const habits: Record<string, ExchangeHabits> = {
  okx: {
    ...usual,
    options: { fetchMarkets: { types: ['spot', 'swap', 'future'] }, createOrder: 'privatePostTradeOrder' },
    readsNoCurrencies: true,
    openOrderLists: [{}, ...['trigger', 'conditional', 'oco', 'move_order_stop'].map((ordType) => ({ trigger: true, ordType }))],
    // Without the usual field the library adds one of its makers.
    clientId: (id, isConditional) => ({ clientOrderId: id, ...(isConditional && { algoClOrdId: id }) }),
    successor: (order) => (info(order)['state'] === 'effective' ? text(info(order)['ordId']) : undefined),
    predecessor: (order) => text(info(order)['algoId']),
    changedTrigger: (_, triggerPrice) => ({ type: 'trigger', params: { newTriggerPx: triggerPrice } }),
  },
};

export const habitsOf = (exchange: string): ExchangeHabits => (Object.hasOwn(habits, exchange) ? habits[exchange]! : usual);
