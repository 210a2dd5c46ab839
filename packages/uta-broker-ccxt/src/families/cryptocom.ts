import { unknownOrderCodes, usualFamily, type ExchangeFamily } from '../exchange-family.ts';

export const cryptocom: ExchangeFamily = {
  ...usualFamily,
  correctLibrary: unknownOrderCodes('212', '316'),
  clientId: (id) => ({ client_oid: id }), // the library drops it under the usual name
};
