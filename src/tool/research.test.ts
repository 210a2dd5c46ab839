import { systemClock } from '@corvask/base/clock.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { MarketDataError } from '@corvask/mercalto/market-data-error.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import * as z from 'zod';
import type { Tool } from '#src/core/tool-center.ts';
import { createMarketDataClients } from '#src/domain/market-data/clients/market-data-clients.ts';
import { marketDataSchema } from '#src/core/config-sections.ts';
import { startMarketData } from '#src/domain/market-data/market-data.ts';
import { marketAnswer } from '#test/outside-market.ts';
import { createDerivativesTools, createIndexTools } from './derivatives.ts';
import { createEconomyTools } from './economy.ts';
import { createEquityTools } from './equity.ts';
import { createEtfTools } from './etf.ts';
import { marketTools } from './market.ts';

type Answer = (provider: string, model: string) => object[];

const findSymbol = async (text: string) => (text === 'apple' ? { symbol: 'AAPL', name: 'Apple Inc.' } : { symbol: text });

/** All research tools; `answer` stands for the providers. */
function research(answer: Answer = () => []) {
  const calls: unknown[][] = [];
  const execute = async (...[provider, model, params]: [string, string, object, object]) => {
    calls.push([provider, model, params]);
    return answer(provider, model) as Record<string, unknown>[];
  };
  const clients = createMarketDataClients(
    { execute, listProviders: () => [], missingKey: () => undefined, suppliersOf: () => [] },
    marketDataSchema.parse({}),
  );
  const tools: Record<string, Tool> = {
    ...createEquityTools(clients.equity, findSymbol),
    ...createEtfTools(clients.etf, findSymbol),
    ...createEconomyTools(clients),
    ...createDerivativesTools(clients.derivatives),
    ...createIndexTools(clients.index),
  };
  const run = async (name: string, input: object) => {
    const tool = tools[name] as Tool;
    return tool.execute(tool.inputSchema.parse(input), { toolCallId: '', messages: [] });
  };
  return { tools, run, calls };
}

test('a company is found by its name, and the answer tells it', async () => {
  const { run, calls } = research(() => [{ total: 1 }]);
  expect(await run('equityGetShortInterest', { symbol: 'apple' })).toEqual({ company: 'Apple Inc. (AAPL)', rows: [{ total: 1 }] });
  expect(calls).toMatchObject([['yfinance', expect.anything(), { symbol: 'AAPL' }]]);
  expect(await run('equityGetShortInterest', { symbol: 'AAPL' })).toEqual([{ total: 1 }]);
});

const exampleOf = ({ inputSchema }: Tool) => (z.globalRegistry.get(inputSchema)?.examples as object[] | undefined)?.[0];

test('every tool takes its own example and asks somebody', async () => {
  const { tools, run, calls } = research();
  expect(Object.keys(tools)).toHaveLength(35);
  for (const [name, tool] of Object.entries(tools)) {
    const example = exampleOf(tool);
    const before = calls.length;
    expect(example, name).toBeDefined();
    await run(name, example ?? {});
    expect(calls.length, name).toBeGreaterThan(before);
  }
});

const symbol = 'A';
test.for<[name: string, input: object, provider: string, model: string, params: object]>([
  ['equityGetFinancials', { symbol, type: 'cash', limit: 2 }, 'yfinance', 'EquityFundamentalCash', { symbol, limit: 2 }],
  ['equityGetRatios', { symbol }, 'fmp', 'EquityFundamentalRatios', { symbol, ttm: 'include' }],
  ['equityGetRatios', { symbol, ttm: 'only', limit: 3 }, 'fmp', 'EquityFundamentalRatios', { symbol, ttm: 'only', limit: 3 }],
  ['equityGetEarningsCalendar', { symbol: '', start_date: 'x' }, 'fmp', 'EquityCalendarEarnings', { start_date: 'x' }],
  ['etfSearch', { query: 'a' }, 'yfinance', 'EtfSearch', { query: 'a' }],
  ['economyCountryCpi', { country: 'x' }, 'oecd', 'Cpi', { country: 'x', transform: 'yoy', frequency: 'monthly' }],
  ['economyCountryCpi', { country: 'x', transform: 'index' }, 'oecd', 'Cpi', { country: 'x', transform: 'index', frequency: 'monthly' }],
  ['economyCountryRates', { country: 'x', start_date: '' }, 'oecd', 'InterestRates', { country: 'x', duration: 'short', start_date: '' }],
  ['economyLeadingIndicator', {}, 'oecd', 'CompositeLeadingIndicator', {}],
  ['economyEnergyOutlook', { category: 'crude_oil_price' }, 'eia', 'ShortTermEnergyOutlook', { category: 'crude_oil_price' }],
  ['economyPetroleumStatus', { category: 'crude_oil_stocks' }, 'eia', 'PetroleumStatusReport', { category: 'crude_oil_stocks' }],
  ['economyFredSeries', { symbol, limit: 1 }, 'federal_reserve', 'FredSeries', { symbol, limit: 1 }],
])('%s with %o asks %s for %s', async ([name, input, provider, model, params]) => {
  const { run, calls } = research();
  await run(name, input);
  expect(calls).toEqual([[provider, model, params]]);
});

const failing =
  (...down: string[]): Answer =>
  (provider, model) => {
    if (down.includes(provider)) throw new Error(`${provider} is down`);
    return [{ provider, model }];
  };

const from = (provider: string | null) => (provider === null ? null : expect.objectContaining({ provider }));

test.for<[symbol: string, down: string[], profile: string | null, metrics: string | null]>([
  ['AAPL', [], 'yfinance', 'yfinance'],
  ['2330.T', ['yfinance'], null, null],
  ['2330.TW', [], 'yfinance', 'twse'],
  ['6488.two', ['twse'], 'yfinance', 'yfinance'],
  ['00632R.TW', ['yfinance'], 'twse', 'twse'],
])('%s with %o down: the profile comes from %s, the metrics from %s', async ([ticker, down, profile, metrics]) => {
  expect(await research(failing(...down)).run('equityGetProfile', { symbol: ticker })).toEqual({
    profile: from(profile),
    ...(profile === null && { errors: ['yfinance is down'] }),
    metrics: from(metrics),
  });
});

test('funds and insiders have a second source, and its failure is told', async () => {
  for (const name of ['equityGetInsiderTrading', 'etfGetHoldings', 'etfGetSectors']) {
    expect(await research(failing('fmp')).run(name, { symbol }), name).toMatchObject([{ provider: 'yfinance' }]);
    await expect(research(failing('fmp', 'yfinance')).run(name, { symbol }), name).rejects.toThrow('yfinance is down');
  }
  for (const name of ['etfGetInfo', 'equityGetEstimates']) {
    await expect(research(failing('yfinance')).run(name, { symbol }), name).rejects.toThrow('yfinance is down');
  }
});

test('of several series those that came are given, with what is missing', async () => {
  const rows = [{ date: '2030-02-01', DFF: 4 }];
  const refused = Object.assign(new MarketDataError('refused', 'no such series'), { partial: { rows, missing: ['DFX'] } });
  const answer = await research(() => {
    throw refused;
  }).run('economyFredSeries', { symbol: 'DFF,DFX' });
  expect(answer).toEqual({ warning: 'Without DFX: no such series', rows });
});

test('stocks are ranked by volume, those without it last and in their order', async () => {
  const rows = [
    { id: 1 },
    { id: 2, dollar_volume: 5 },
    { id: 3, dollar_volume: null },
    { id: 4, dollar_volume: 9 },
    { id: 5, dollar_volume: 5 },
  ];
  const sortedIds = async (input: object) =>
    ((await research(() => rows).run('equityDiscover', { type: 'active', ...input })) as { id: number }[]).map(({ id }) => id);
  expect(await sortedIds({ sortBy: 'dollar_volume' })).toEqual([4, 2, 5, 1, 3]);
  expect(await sortedIds({ sortBy: 'default' })).toEqual([1, 2, 3, 4, 5]);
  await expect(sortedIds({ type: 'constructor' })).rejects.toThrow();
  await expect(research().run('cryptoOptionsChains', { symbol: 'SOL' })).rejects.toThrow();
});

const asking = (tools: [name: string, tool: Tool][]) =>
  tools.flatMap(([name, { description }]) => (description?.includes('needs a key: enter') ? [name] : []));

/** The tools over the real providers, whose services `answer` stands for. */
function marketWith(settings: object, answer: Parameters<typeof peerFetch>[0], home: string) {
  const homes = { home, sharedHome: home };
  const utaManager = { get: async () => undefined, getBarCapabilities: async () => new Map(), searchContracts: async () => [] };
  const log = { info: () => undefined, warn: () => undefined };
  const config = marketDataSchema.parse(settings);
  const market = startMarketData({ homes, config, fetch: peerFetch(answer).fetch, log, utaManager, clock: systemClock });
  const groups = marketTools({ market, news: undefined, vendors: homes, clock: systemClock });
  const tools = Object.values(groups).flatMap((group) => Object.entries(group));
  return { tools, queries: tools.filter(([name]) => /^(economy|equity|etf|index|crypto)/.test(name)) };
}
const ask = async (tool: Tool, input = exampleOf(tool)): Promise<unknown> =>
  tool.execute(tool.inputSchema.parse(input), { toolCallId: '', messages: [] });

const providerKeys = { fred: 'a', fmp: 'b', eia: 'c' };

test('a tool that answers nothing without a key says which, until the owner has entered it', async () => {
  await using home = await tempHome();
  const { tools, queries } = marketWith({}, () => ({}), home.root);
  const refused: string[] = [];
  for (const [name, tool] of queries) await ask(tool).catch((error: unknown) => errorCode(error) === 'key_missing' && refused.push(name));
  expect(refused.length).toBeGreaterThan(3);
  expect(asking(tools)).toEqual(['marketGetBoard', ...refused]);
  expect(asking(marketWith({ providerKeys }, () => ({}), home.root).tools)).toEqual([]);
});

test('every query and every board has an answer once the keys are there', async () => {
  await using home = await tempHome();
  const { tools, queries } = marketWith({ providerKeys }, marketAnswer, home.root);
  for (const [name, tool] of queries) {
    const answer = await ask(tool).catch(errorMessage);
    expect([name, answer]).toEqual([name, expect.any(Object)]);
    expect([name, answer]).not.toEqual([name, []]);
  }
  const board = new Map(tools).get('marketGetBoard')!;
  for (const name of ['movers', 'calendar', 'macro', 'valuation', 'term-structure', 'global-macro', 'shipping', 'fed']) {
    const answer = await ask(board, { board: name }).catch(errorMessage);
    expect([name, answer]).toEqual([name, expect.objectContaining({ meta: expect.anything() })]);
    expect([name, answer]).not.toEqual([name, expect.objectContaining({ errors: expect.anything() })]);
  }
}, 30_000);
