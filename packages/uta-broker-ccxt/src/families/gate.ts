import { errors } from 'ccxt';
import { askByClientId, usual, type ExchangeFamily } from '../exchange-family.ts';

/** Takes shorter ids. */
const gateId = (id: string) => id.slice(0, 26);

/** For each market. */
const ordersPerPage = 100;

export const gate: ExchangeFamily = {
  ...usual,
  nextPage(page, number) {
    const markets = Map.groupBy(page, ({ symbol }) => symbol).values();
    return markets.some((orders) => orders.length >= ordersPerPage) ? { page: number + 1 } : undefined;
  },
  clientId: (id) => ({ clientOrderId: gateId(id) }),
  // By our id Gate finds an order until an hour after its end.
  findByClientId: (exchange, id, symbol, isConditional) =>
    askByClientId(exchange, gateId(id), symbol, isConditional).catch((error: unknown) => {
      if (error instanceof errors.OrderNotFound) return usual.findByClientId(exchange, gateId(id), symbol, isConditional);
      throw error;
    }),
};
