/*
 * Runs bids and asks through marketPricesOf and pins the words that marketPriceWords makes of the
 * result.
 */
import { expect, test } from 'vitest';
import { marketPricesOf } from './market-price.ts';
import { plainFormats } from './number-formats.ts';
import { marketPriceWords } from './weighed-words.ts';

// A spread of 0.29 / 0.39 is above 0.2, hence wide; equal offers return before isOption is set.
test.for([
  ['STK', '0.36', '0.39', '0.38 USD'],
  ['STK', '0.10', '0.39', '0.1 to 0.39 USD'],
  ['OPT', '0.36', '0.39', '0.36 to 0.39 USD'],
  ['OPT', '0.38', '0.38', '0.38 USD'],
] as const)('a %s for which %s is bid and %s is asked costs %s', ([secType, bid, ask, words]) => {
  const market = marketPricesOf({ last: '0.38', bid, ask }, { secType }) ?? expect.unreachable();
  expect(marketPriceWords(market, 'USD', plainFormats)).toBe(words);
});
