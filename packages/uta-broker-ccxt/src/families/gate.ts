import { type ExchangeFamily, usual } from '../exchange-family.ts';

const gateId = (id: string) => id.slice(0, 26);

/** Takes shorter ids. */
export const gate: ExchangeFamily = {
  ...usual,
  clientId: (id) => ({ clientOrderId: gateId(id) }),
  findByClientId: (exchange, id, symbol, isConditional) => usual.findByClientId(exchange, gateId(id), symbol, isConditional),
};
