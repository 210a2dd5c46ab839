import type { Contract } from '@corvask/ibkr/contract.ts';

/** Names what a trade of an instrument changes: a coin is one holding, whatever it was paid with. */
export const holdingOf = ({ secType, symbol, nerithId = '' }: Partial<Contract>): string =>
  secType === 'CRYPTO' && symbol ? `coin ${symbol}` : nerithId;
