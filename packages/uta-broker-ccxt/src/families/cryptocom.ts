import { rawOrder, positivePrice, unknownOrderCodes, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const cryptocom: ExchangeFamily = {
  ...defaultFamily,
  correctLibrary: unknownOrderCodes('212', '316'),
  dollarCoins: ['USD', 'USDC', 'USDT'],
  clientIdParams: (id) => ({ client_oid: id }), // the library drops it under the usual name
  missingTerms(order) {
    const { ref_price: trigger, order_type: type } = rawOrder(order);
    return { trigger: positivePrice(trigger), takesProfit: String(type).startsWith('TAKE_PROFIT') };
  },
};
