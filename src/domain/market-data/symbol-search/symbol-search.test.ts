import { MarketDataError } from '@corvask/mercalto/market-data-error.ts';
import { expect, test } from 'vitest';
import { searchEntries } from './entry-search.ts';
import { matchScore, matchScores } from './match-score.ts';
import { aggregateSymbolSearch, type MarketSearch } from './symbol-search.ts';

test.for<[query: string, row: object, score: keyof typeof matchScores]>([
  ['gold', { id: 'gold', assetClass: 'commodity' }, 'meant'],
  ['gc=f', { id: 'gold', assetClass: 'commodity' }, 'meant'],
  ['gold', { symbol: 'GOLD', assetClass: 'equity' }, 'symbol'],
  ['LTC', { symbol: 'LTC-USD', assetClass: 'crypto' }, 'symbol'],
  ['vix', { symbol: '^VIX9D' }, 'symbolStart'],
  ['brk.b', { symbol: 'BRK-B' }, 'symbol'],
  ['apple', { symbol: 'AAPL', name: 'Apple Inc. Common Stock' }, 'name'],
  ['nestle', { symbol: 'NESN.SW', name: 'Nestlé S.A.' }, 'name'],
  ['bmw', { symbol: 'BMW.DE' }, 'symbolOfKind'],
  ['gme', { symbol: 'GME-USD', name: 'GME USD', assetClass: 'crypto' }, 'symbolOfKind'],
  ['apple', { symbol: 'X', name: 'Apple Hospitality' }, 'nameStart'],
  ['oil', { symbol: 'USO', name: 'United States Oil Fund' }, 'wordOfName'],
  ['茅台', { symbol: '600519.SS', name: '贵州茅台' }, 'wordOfName'],
  ['allianz', { symbol: 'ALIZY', name: 'ALLIANZ SE', exchange: 'OTC', assetClass: 'equity' }, 'receipt'],
  ['ALIZY', { symbol: 'ALIZY', name: 'ALLIANZ SE', exchange: 'OTC', assetClass: 'equity' }, 'symbol'],
  ['app', { symbol: 'X', name: 'Apple' }, 'partOfName'],
  ['oil', { id: 'brent' }, 'nothing'],
])('"%s" and %o have in common: %s', ([query, row, score]) => expect(matchScore(query)({ ...row })).toBe(matchScores[score]));

test.for<[pattern: string, found: string]>([
  ['^a.c$', 'ABC'],
  ['a(', 'a(b'],
  ['(a+)+$', '(a+)+$'],
  ['(?:(?:x*){5000}){5000}', '(?:(?:x*){5000}){5000}'],
])('the pattern %s finds %s', async ([pattern, found]) => {
  const entries = ['ABC', 'a(b', `${'a'.repeat(60)}!`, '(a+)+$', '(?:(?:x*){5000}){5000}'];
  expect(await searchEntries(entries, (entry) => [entry], pattern)).toEqual([found]);
});

function sources(more: Partial<MarketSearch> = {}): MarketSearch {
  return {
    symbolIndex: { search: async () => [{ symbol: 'GLD', name: 'Gold Trust', source: 'sec' }] },
    equityVendors: async () => ['first', 'second'],
    equityClient: {
      search: async ({ provider } = {}) => [
        { symbol: 'gld', name: 'Gold Trust' },
        { symbol: 7, name: `Gold of ${String(provider)}` },
      ],
    },
    cryptoClient: { search: async () => [{ symbol: 'XAUT-USD', name: 'Tether Gold' }] },
    currencyClient: { search: () => Promise.reject(new Error('down')) },
    ...more,
  };
}
const brief = (rows: Awaited<ReturnType<typeof aggregateSymbolSearch>>) =>
  rows.map(({ assetClass, symbol, id, sourceId }) => [assetClass, symbol ?? id, sourceId].filter(Boolean).join(' '));

test('all sources together, the best match first, and no share of a vendor twice', async () => {
  expect(brief(await aggregateSymbolSearch(sources(), ' gold '))).toEqual([
    'commodity gold',
    'equity GLD first',
    'equity 7 first',
    'equity gld second',
    'equity 7 second',
    'crypto XAUT-USD',
  ]);
  expect(brief(await aggregateSymbolSearch(sources({ equityVendors: () => [] }), 'gold'))[1]).toBe('equity GLD yfinance');
});

test('a company itself comes before its subsidiary, and its receipts last', async () => {
  const search = sources({
    symbolIndex: { search: async () => [{ symbol: 'SIEGY', name: 'SIEMENS AG', exchange: 'OTC', source: 'sec' }] },
    equityClient: {
      search: async () => [
        { symbol: 'SIEMENS.NS', name: 'Siemens Limited' },
        { symbol: 'SIE.DE', name: 'Siemens Aktiengesellschaft' },
      ],
    },
    equityVendors: () => ['v'],
    cryptoClient: { search: async () => [] },
  });
  expect(brief(await aggregateSymbolSearch(search, 'siemens'))).toEqual(['equity SIE.DE v', 'equity SIEMENS.NS v', 'equity SIEGY v']);
});

test('a blank word asks nobody, and a limit is brought into its bounds', async () => {
  const never = { search: () => Promise.reject(new Error('asked')) };
  expect(
    await aggregateSymbolSearch(sources({ equityVendors: () => Promise.reject(new Error('asked')), cryptoClient: never }), ' '),
  ).toEqual([]);
  const counts = [0, -5, 2.7, Number.NaN].map(async (limit) => (await aggregateSymbolSearch(sources(), 'gold', limit)).length);
  expect(await Promise.all(counts)).toEqual([1, 1, 2, 6]);
});

test('who finds nothing hears that a vendor still reads its list', async () => {
  const none = { search: async () => [] };
  const reading = { search: () => Promise.reject(new MarketDataError('not_ready', 'The list is being read')) };
  const search = sources({ symbolIndex: none, equityClient: reading, cryptoClient: none, currencyClient: none });
  await expect(aggregateSymbolSearch(search, '茅台')).rejects.toThrow('The list is being read');
});

test.for([
  ['unreachable', 'qqq', 'NETWORK_UNREACHABLE: off'],
  ['unreachable', 'gold', undefined],
  ['refused', 'qqq', 'off'],
  ['not_supplied', 'qqq', undefined],
] as const)('when sources are %s, nothing found for "%s" means %s', async ([code, word, error]) => {
  const down = { search: () => Promise.reject(new MarketDataError(code, 'off')) };
  const none = { symbolIndex: { search: async () => [] }, equityClient: down, cryptoClient: down, currencyClient: down };
  if (code === 'refused') {
    const answered = { ...none, currencyClient: { search: async () => [] } };
    expect(await aggregateSymbolSearch(sources(answered), word)).toEqual([]);
  }
  const results = aggregateSymbolSearch(sources(none), word);
  await (error === undefined ? expect(results).resolves.toHaveLength(word === 'gold' ? 1 : 0) : expect(results).rejects.toThrow(error));
});
