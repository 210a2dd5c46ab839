import { type ExchangeFamily, usual } from '../exchange-family.ts';

/** The library sends an id of its own under the usual name. */
export const coinbase: ExchangeFamily = { ...usual, clientId: (id) => ({ client_order_id: id }) };
