import { expect, test } from 'vitest';
import { normalizeBrokerSearchPattern } from './search-pattern.ts';

test.for([
  ['BTCUSD', 'crypto', 'BTC'],
  ['BTC/USDT', 'crypto', 'BTC'],
  ['op-usdt', 'crypto', 'op'],
  ['BTC', 'crypto', 'BTC'],
  ['USDT', 'crypto', 'USDT'],
  ['PYUSD', 'crypto', 'PYUSD'],
  ['EURUSD=X', 'currency', 'EUR'],
  ['EUR', 'currency', 'EUR'],
  [' BRK.B ', 'equity', 'BRK.B'],
  ['0700.HK', 'equity', '700'],
  ['VOLV-B.ST', undefined, 'VOLV-B'],
  ['M&M.NS', undefined, 'M&M'],
  ['Ferrari N.V', undefined, 'Ferrari N.V'],
  ['BTCUSD', undefined, 'BTCUSD'],
  ['  ', 'crypto', ''],
] as const)('"%s" as %s is searched as "%s"', ([pattern, assetClass, searched]) =>
  expect(normalizeBrokerSearchPattern(pattern, assetClass)).toBe(searched),
);
