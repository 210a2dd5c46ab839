import { setTimeout as delay } from 'node:timers/promises';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import type { BarRef, BarWindow } from '../../market-data/bars/bar.ts';
import { barSeries, type BarFields } from '#test/bar-series.ts';
import { runScript, type ScriptOptions } from './run-script.ts';

const closes = (count: number): BarFields[] => Array.from({ length: count }, (_, i) => ({ close: i + 1 }));
const requests: [BarRef, BarWindow][] = [];

/** Bars whose closes count up from 1. The bar id says what is wrong with them. */
const barService: ScriptOptions['barService'] = {
  async getBars(ref, window) {
    requests.push([ref, window]);
    const barId = ref.barId ?? '';
    const [kind = '', symbol = ''] = barId.split('|');
    if (kind === 'broken') throw new Error(symbol);
    const bars = kind === 'empty' ? [] : closes(window.count ?? 250).map((bar) => ({ ...bar, ...(kind === 'silent' && { volume: null }) }));
    return barSeries(bars, { barId, interval: window.interval });
  },
};
const run = (script: string, options: Omit<ScriptOptions, 'barService'> = {}) => runScript(script, { barService, ...options });
const s = 's = bars("a|X", "1d")\n';

test.for<[script: string, value: unknown]>([
  ['1 + 2', 3],
  ['2 - 3 - 4 * -2 / 8 # a comment', 0],
  ['\n\n(1. + .5) * 2\n\n', 3],
  ['0.1 + 0.2 - 0.3', 0],
  ['-5 / 3', -1.6667],
  ['100 / 95000', 0.001053],
  ['-0.1 * 0', 0],
  ['a = 2\na = a * 3\na', 6],
  ["'say \"x\\'", 'say "x\\'],
  [`${s}s.close[-1] - s.close[0]`, 249],
  [`${s}-s.close[-1]`, -250],
  [`${s}sma(s.close, 50) - sma(s.close, 200)`, 75],
  [`${s}[s.close[-1] - highest(s.close, 20), s.close[-1] - highest(s.close, 20, 1), lowest(s.close, 20, 2)]`, [0, 1, 229]],
  [`${s}zscore(s.close, 0) - zscore(s.close)`, 0],
  [`${s}bbands(s.close, 1)`, { upper: 250, middle: 250, lower: 250 }],
  [`${s}{\n a: 1,\n "b c": [s.high[-1], "x",\n],\n 14: rsi(s.close)\n}`, { 14: 100, a: 1, 'b c': [251, 'x'] }],
  ['{a: 1, b: 2, a: 3}', { a: 3, b: 2 }],
  [`[${Array.from({ length: 200 }, () => '1').join()}]`, Array.from({ length: 200 }, () => 1)],
  [`${'('.repeat(200)}1${')'.repeat(200)}`, 1],
  [`0${' + 1'.repeat(20_000)}`, 20_000],
])('%s', async ([script, value]) => expect(await run(script)).toMatchObject({ value }));

test('what trades on other days is compared day by day', async () => {
  // The same prices, and one of the two markets is closed on each third day.
  const coin = Array.from({ length: 90 }, (_, i) => ({
    date: new Date(Date.UTC(2024, 0, 1 + i)).toISOString().slice(0, 10),
    close: 100 + ((i * 37) % 11),
  }));
  const markets: Record<string, BarFields[]> = { coin, share: coin.filter((_, i) => i % 3 > 0) };
  const getBars: typeof barService.getBars = async ({ barId = '' }, { interval }) => barSeries(markets[barId] ?? [], { barId, interval });
  const script = 'correlation(bars("coin", "1d").close, bars("share", "1d").close)';
  expect(await runScript(script, { barService: { getBars } })).toMatchObject({ value: 1 });
});

const syntax = { kind: 'syntax' };
const chain = { kind: 'reflex', message: 'Method chaining is not supported here' };
test.for<[script: string, error: object]>([
  ['', { ...syntax, message: 'Script must end with a result expression (e.g. `sma(s.close, 50)`)', line: 1 }],
  ['# nothing\n\na = 1\n', { ...syntax, message: /^Script must end/, line: 4 }],
  ['1\na = 2', { ...syntax, message: /^Only the final line may be a bare result/, line: 2, col: 1 }],
  ['1.2.3', { ...syntax, message: 'Invalid number "1.2.3"', line: 1, col: 1 }],
  ['1 +\t"x', { ...syntax, message: 'Unterminated string', line: 1, col: 5 }],
  ['a > b', { ...syntax, message: 'Unexpected character ">"', line: 1, col: 3 }],
  ['1 😀', { ...syntax, message: 'Unexpected character "😀"' }],
  ['2 ** 3', { ...syntax, message: 'Unexpected "*"', col: 4 }],
  ['(1', { ...syntax, message: 'Expected ")" but got end of input', col: 3 }],
  ['sma(s.close, 50,)', { ...syntax, message: 'Unexpected ")"', col: 17 }],
  ['1+'.repeat(60_000), { ...syntax, message: 'A script takes at most 100000 characters, got 120000' }],
  ['a = b = 1', { ...syntax, message: 'Expected a new line but got "="' }],
  ['if x', { ...syntax, message: 'Expected a new line but got "x"' }],
  ['{(: 1}', { ...syntax, message: 'Dict key must be a string or name, got "("' }],
  ['{a\n: 1}', { ...syntax, message: 'Expected ":" but got a new line' }],
  ['a.5', { ...syntax, message: 'Expected a new line but got ".5"' }],
  ['a and b', { kind: 'reflex', message: /^`and` is not supported/, suggestion: /^Compute the values/, col: 3 }],
  ['x[1:3]', { kind: 'reflex', message: 'Slices are not supported', col: 4 }],
  ['s.close.rolling(50)', { ...chain, col: 16 }],
  ['f(1)(2)', { ...chain, col: 5 }],
  [`${'('.repeat(201)}1${')'.repeat(201)}`, { ...syntax, message: 'Nested deeper than 200 levels' }],
  [`${'-'.repeat(50_000)}1`, { ...syntax, message: 'Nested deeper than 200 levels' }],
  [`x${'.a'.repeat(40_000)}`, { kind: 'undeclared-name' }],

  ['1 / (2 - 2)', { kind: 'type', message: 'Division by zero', line: 1 }],
  ['1 + "x"', { kind: 'type', message: 'Expected a number for +, got a string' }],
  ['-[1]', { kind: 'type', message: 'Expected a number for -, got a record' }],
  ['count + 1', { kind: 'undeclared-name', message: '"count" is not defined. Declared: [none]' }],
  ['series = 1\nserie', { kind: 'undeclared-name', suggestion: 'did you mean "series"?', line: 2, col: 1 }],
  ['constructor', { kind: 'undeclared-name' }],
  ['toString()', { kind: 'unknown-function', message: 'Unknown function "toString"' }],
  ['SMA(1, 2)', { kind: 'unknown-function', suggestion: 'did you mean "sma"?' }],
  [`${s}s`, { kind: 'type', message: /^The result is a series, not a value — reduce/, line: 2 }],
  [`${s}s.close`, { kind: 'type', message: /^The result is a series column, not a value/ }],
  [`${s}[1,\ns]`, { kind: 'type', message: /^A panel entry must be a single value/, line: 3 }],
  [`[${Array.from({ length: 201 }, () => 'x').join()}]`, { kind: 'type', message: 'A panel takes at most 200 entries, got 201' }],
  [`${s}s.price`, { kind: 'reflex', message: 'Unknown series column ".price"', suggestion: 'columns are: open, high, low, close, volume' }],
  [`${s}s.close.iloc`, { kind: 'type', message: '".iloc" is only valid on a bars(...) series', suggestion: /latest value/ }],
  [`${s}sma(s.close, 50)[-1]`, { kind: 'reflex', message: 'Cannot index a scalar', col: 17 }],
  [`${s}s[-1]`, { kind: 'type', message: /^Indexing is only valid on a series column/ }],
  [`${s}s.close[1.5]`, { kind: 'type', message: 'Index must be an integer' }],
  [`${s}s.close[-251]`, { kind: 'insufficient-bars', message: 'Index -251 out of range — the series has 250 bars' }],
  [`${s}s.close[250]`, { kind: 'insufficient-bars', message: 'Index 250 out of range — the series has 250 bars' }],
  [`${s}sma(s.close, n=5)`, { kind: 'type', message: 'sma(...) takes positional arguments only' }],
  [`${s}sma(s.close)`, { kind: 'arity', message: 'sma expects 2 arguments, got 1' }],
  ['max(1, bars("broken|not fetched", "1d"))', { kind: 'arity', message: 'max expects 1 argument, got 2' }],
  [`${s}max(s.close, 2)`, { kind: 'arity', message: 'max expects 1 argument, got 2' }],
  [`${s}bbands(s.close)`, { kind: 'arity', message: 'bbands expects 2-3 arguments, got 1' }],
  [`${s}sma(s, 5)`, { kind: 'type', message: 'sma arg 1 must be a series column (e.g. s.close)' }],
  [`${s}sma(s.close, "5")`, { kind: 'type', message: 'sma arg 2 must be a number' }],
  ...['0', '-5', '2.5'].map((n): [string, object] => [`${s}sma(s.close, ${n})`, { message: 'sma arg 2 must be a positive whole number' }]),
  [
    's = bars("a|X", "1d", count=14)\nrsi(s.close)',
    { kind: 'insufficient-bars', message: /^rsi\(period=15\) needs ≥15 bars, but the series has 14\./ },
  ],
  ['s = bars("a|X", "1d", count=14)\natr(s.high, s.low, s.close, 14)', { message: /^atr\(period=15\)/ }],
  ['bars("a|X")', { kind: 'arity', message: 'bars(barId, interval, ...) needs a barId and an interval' }],
  ['bars("a|X", 5)', { kind: 'type', message: 'bars arg 2 must be a string' }],
  ['bars("a|X", "1d", asOf=5)', { kind: 'type', message: 'asOf arg 1 must be a string' }],
  ['bars("empty|X", "1d")', { kind: 'insufficient-bars', message: 'bars("empty|X", "1d") returned no data', line: 1, col: 1 }],
  [
    'bars("broken|no such id", "1d")',
    { kind: 'data-source', message: 'bars("broken|no such id") failed: no such id', suggestion: /check the barId/ },
  ],
  ['bars("broken|RATE_LIMITED: slow down", "1d")', { kind: 'data-source', suggestion: /throttled\/blocked/ }],
  ['bars("broken|NETWORK_UNREACHABLE: x", "1d")', { kind: 'data-source', suggestion: /unreachable from this network/ }],
])('%s fails', async ([script, error]) => {
  const texts = Object.entries(error).map(([key, value]) => [key, value instanceof RegExp ? expect.stringMatching(value) : value]);
  expect(await run(script)).toEqual({ error: expect.objectContaining(Object.fromEntries(texts)) });
});

test('bars are asked for as the script says, in the order in which it says so', async () => {
  requests.length = 0;
  await run(
    'bars("y|A", "1h", "?", count=2 + 3, asOf="2024-01-05", start="2024-01-01", end="2024-01-05", asset="equity", other=1/0).close[-1]',
  );
  expect(requests).toEqual([
    [
      { barId: 'y|A', assetClass: 'equity' },
      { interval: '1h', count: 5, asOf: '2024-01-05', start: '2024-01-01', end: '2024-01-05' },
    ],
  ]);
});

test('the answer names its sources, and the interval where there are several', async () => {
  const single = await run(`${s}s.close[-1]`, { withDates: true });
  expect(single).toMatchObject({ dataRange: { 'a|X': { interval: '1d', bars: 250 } }, dates: { 'a|X': { length: 250 } } });
  const both = await run(
    'a = bars("a|X", "1h")\nb = bars("a|X", "4h")\nc = bars("b|X", "4h", count=9)\n{"1h": a.close[0], "4h": b.close[0]}',
  );
  expect(both).toEqual({
    value: { '1h': 1, '4h': 1 },
    dataRange: {
      'a|X@1h': expect.objectContaining({ interval: '1h' }),
      'a|X@4h': expect.objectContaining({ interval: '4h' }),
      'b|X': expect.objectContaining({ bars: 9 }),
    },
  });
  expect(await run('1', { withDates: true })).toEqual({ value: 1, dataRange: {}, dates: {} });
});

test.for([
  ['10 / 4', 0, 3],
  ['10 / 3', 2, 3.33],
  ['0.00000851', 4, 0],
  ['0.00000851234', undefined, 0.000008512],
] as const)('%s with precision %s', async ([script, precision, value]) =>
  expect(await run(script, { precision })).toMatchObject({ value }),
);

test('a panel keeps every name that it is given', async () => {
  const answer = JSON.stringify(await run('{"__proto__": 1, "constructor": 2}'));
  expect(answer).toBe('{"value":{"__proto__":1,"constructor":2},"dataRange":{}}');
});

test('what an indicator cannot compute is its own error', async () => {
  await expect(run('s = bars("silent|X", "1d")\nrvol(s.volume)')).rejects.toThrow('RVOL requires a non-zero average baseline volume');
  await expect(run(`${s}macd(s.close, 26, 12, 9)`)).rejects.toThrow('EMA requires at least 26 data points, got 12');
});

test('whatever is written, there is an answer', async () => {
  const words = 's = bars("a|X", "1d")|s.close|sma|rsi|(|)|[|]|{|}|,|:|=|-|*|/|1|0|"x"|\n|x|.|in'
    .split('|X')
    .join('!')
    .split('|')
    .map((word) => word.replace('!', '|X'));
  await fc.assert(
    fc.asyncProperty(
      fc.oneof(
        fc.string({ unit: 'binary' }),
        fc.array(fc.constantFrom(...words)).map((parts) => parts.join('')),
      ),
      async (script) => {
        const answer = await run(`${s}${script}`).catch((error: Error) => ({ error: error.message }));
        expect(Object.keys(answer)[0]).toMatch(/^(value|error)$/);
      },
    ),
    { numRuns: 2000 },
  );
});

test('a long script lets others have their turn', async () => {
  let turns = 0;
  const ticking = setInterval(() => (turns += 1), 1);
  await run(`s = bars("a|X", "1d", count=5000)\nmedian(s.close)${' + median(s.close)'.repeat(1000)}`);
  clearInterval(ticking);
  await delay(0);
  expect(turns).toBeGreaterThan(2);
});

const many = (entry: string) => `[${Array.from({ length: 200 }, () => entry).join()}]`;

test('lists of lists that a short script multiplies are refused, whatever the answer would have been', async () => {
  const texts = `a = "${'x'.repeat(10_000)}"\n`;
  for (const script of [
    `a = ${many('1')}\nb = ${many('a')}\nc = ${many('b')}\nd = ${many('c')}\n${many('d')}`,
    `${texts}b = ${many('a')}\n${many('b')}`,
    `a = 1\n${'a = [a]\n'.repeat(10_000)}a`,
  ]) {
    expect(await run(script)).toMatchObject({ error: { kind: 'type', message: expect.stringMatching(/^The result is too large/) } });
  }
});
