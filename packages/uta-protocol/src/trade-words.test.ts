import { expect, test } from 'vitest';
import type { TradeHistoryEntry } from './history.ts';
import { tradeWords } from './trade-words.ts';

test.for([
  ['CRYPTO', '2 SOL found'],
  ['CRYPTO_PERP', '2 SOL/USDT:USDT found'],
] as const)('what has come of a %s without an order reads "%s"', ([secType, words]) => {
  const contract = { symbol: 'SOL', localSymbol: 'SOL/USDT:USDT', secType };
  expect(tradeWords({ source: 'reconcile', side: 'BUY', contract } as TradeHistoryEntry, '2')).toBe(words);
});
