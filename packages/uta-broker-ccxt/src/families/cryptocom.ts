import { unknownOrderCodes, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const cryptocom: ExchangeFamily = {
  ...defaultFamily,
  correctLibrary: unknownOrderCodes('212', '316'),
  clientIdParams: (id) => ({ client_oid: id }), // the library drops it under the usual name
};
