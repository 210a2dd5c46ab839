import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import type { Exchange } from 'ccxt';
import { rawOrder, positivePrice, defaultFamily, type ExchangeFamily, type Params } from '../exchange-family.ts';

export const cryptocom: ExchangeFamily = {
  ...defaultFamily,
  feeCoinNamedIn: 'all orders',
  savedRequestsMs: 100, // it takes three questions of a kind in this time
  dollarCoins: ['USD', 'USDC', 'USDT'],
  errorsByCode: { 212: errors.OrderNotFound, 316: errors.OrderNotFound },
  correctLibrary(exchange) {
    const library = exchange as Exchange & { createOrderRequest: (...order: unknown[]) => Params };
    const form = library.createOrderRequest.bind(library);
    // The number by which the library's makers earn on an order.
    library.createOrderRequest = (...order) => exchange.omit(form(...order), 'broker_id') as Params;
  },
  clientIdParams: (id) => ({ client_oid: id }), // the library drops it under the usual name
  stopParams: (stopLossPrice) => ({ stopLossPrice }), // under the usual name the library takes it for a take profit
  missingTerms(order) {
    const { ref_price: trigger, order_type: type } = rawOrder(order);
    return { trigger: positivePrice(trigger), takesProfit: String(type).startsWith('TAKE_PROFIT') };
  },
};
