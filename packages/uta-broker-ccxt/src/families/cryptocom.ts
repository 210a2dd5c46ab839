import { usual, type ExchangeFamily } from '../exchange-family.ts';

/** The library drops our id under its usual name. */
export const cryptocom: ExchangeFamily = { ...usual, clientId: (id) => ({ client_oid: id }) };
