import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import type { Exchange, MarketInterface, Order } from 'ccxt';
import { defaultFamily, positivePrice, rawOrder, worstPriceOf, type ExchangeFamily, type Params } from '../exchange-family.ts';

type Gemini = Exchange & {
  publicGetV1SymbolsDetailsSymbol: (params: Params) => Promise<unknown>;
  privatePostV1OrderStatus: (params: Params) => Promise<unknown>;
  parseMarket: (details: unknown) => MarketInterface;
  parseOrder: (order: unknown) => Order;
};

export const gemini: ExchangeFamily = {
  ...defaultFamily,
  numbersRequests: true,
  countsPublicApart: true,
  // Coins are listed on a web page only.
  readsNoCurrencies: true,
  dollarCoins: ['USD', 'USDC', 'USDT'],
  marketNeedsPrice: true,
  correctLibrary(exchange) {
    const createOrder = exchange.createOrder.bind(exchange);
    // There are limit orders only. In place of a market order Gemini advises one with room for the price, of which nothing waits.
    exchange.createOrder = (symbol, type, side, amount, price, params) => {
      if (type !== 'market') return createOrder(symbol, type, side, amount, price, params);
      return createOrder(symbol, 'limit', side, amount, worstPriceOf(price, side), { ...params, timeInForce: 'IOC' });
    };
  },
  async marketTerms(exchange, { id }) {
    const library = exchange as Gemini;
    const { precision, limits, active } = library.parseMarket(await library.publicGetV1SymbolsDetailsSymbol({ symbol: id }));
    return { precision, limits, active };
  },
  missingTerms: (order) => ({ trigger: positivePrice(rawOrder(order)['stop_price']) }),
  async fetchByClientId(exchange, id) {
    const library = exchange as Gemini;
    const answer = await library.privatePostV1OrderStatus({ client_order_id: id });
    const [order] = [answer].flat().map((row) => library.parseOrder(row)); // only remembered: it may be a list
    if (order?.clientOrderId === id) return order;
    throw new errors.OrderNotFound(id);
  },
};
