// Research on companies: each tool is one query, with the provider that answers it best.
import { errorMessage } from '@corvask/base/error-code.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import * as z from 'zod';
import type { MarketDataClient } from '../domain/market-data/clients/market-data-client.ts';
import type { FindSymbol } from '../domain/market-data/symbol-finder.ts';
import { companyTool, fmpElseYfinance, researchTool, wholeNumber } from './research-tool.ts';

type SDKEquityClient = MarketDataClient<'equity'>;

const findSymbolAdvice = 'If you are not sure of the symbol, find it with marketSearchForResearch first.';
const symbol = z.string().describe('Ticker symbol or name, e.g. "AAPL", "Microsoft"');
const period = z.enum(['annual', 'quarter']).optional();

const taiwaneseSymbol = /\d{3,6}[a-z]?\.two?$/i;

/** The first row that one of the providers has, asked in order; null when none has any, with the reasons of those that failed. */
async function firstProviderRow(
  ask: (provider: string) => Promise<Row[]>,
  providers: readonly string[],
): Promise<[Row | null, errors: string[]]> {
  const errors: string[] = [];
  for (const provider of providers) {
    const [row] = await ask(provider).catch((error: unknown) => {
      errors.push(errorMessage(error));
      return [];
    });
    if (row !== undefined) return [row, []];
  }
  return [null, errors];
}

const statements = { income: 'getIncomeStatement', balance: 'getBalanceSheet', cash: 'getCashFlow' } as const;
const lists = {
  gainers: 'getGainers',
  losers: 'getLosers',
  active: 'getActive',
  undervalued_growth: 'getUndervaluedGrowth',
  growth_tech: 'getGrowthTech',
  aggressive_small_caps: 'getAggressiveSmallCaps',
  undervalued_large_caps: 'getUndervaluedLargeCaps',
} as const;

const rank = (row: Row, field: string): number => (typeof row[field] === 'number' ? row[field] : -Infinity);

export function createEquityTools(equity: SDKEquityClient, findSymbol: FindSymbol) {
  const tool = companyTool(findSymbol);
  return {
    equityGetProfile: tool(
      `Get a company overview (name, sector, industry, description, website, CEO, employees) together with its key metrics (market cap, PE, PB, EV/EBITDA, dividend yield).\n\n${findSymbolAdvice}`,
      { symbol },
      { symbol: 'AAPL' },
      async (input) => {
        const { symbol: ticker } = input;
        const isTaiwanese = taiwaneseSymbol.test(ticker);
        const profileSources = isTaiwanese ? ['yfinance', 'twse'] : ['yfinance'];
        const metricsSources = isTaiwanese ? ['twse', 'yfinance'] : ['yfinance'];
        const [[profile, ...noProfile], [metrics, ...noMetrics]] = await Promise.all([
          firstProviderRow((provider) => equity.getProfile({ symbol: ticker, provider }), profileSources),
          firstProviderRow((provider) => equity.getKeyMetrics({ symbol: ticker, limit: 1, provider }), metricsSources),
        ]);
        const errors = [...new Set([...noProfile, ...noMetrics].flat())];
        return { profile, metrics, ...(errors.length > 0 && { errors }) };
      },
    ),

    equityGetFinancials: tool(
      `Get a company's income statement, balance sheet or cash-flow statement, as type says: one entry per fiscal period.\n\n${findSymbolAdvice}`,
      {
        symbol,
        type: z
          .enum(Object.keys(statements) as (keyof typeof statements)[])
          .describe('"income" (income statement), "balance" (balance sheet) or "cash" (cash flow)'),
        period: period.describe('Fiscal period (default: annual)'),
        limit: wholeNumber.optional().describe('Number of periods to return (default: 5)'),
      },
      { symbol: 'AAPL', type: 'income', period: 'annual', limit: 5 },
      ({ type, ...input }) => equity[statements[type]]({ ...filledMembers(input), provider: 'yfinance' }),
    ),

    equityGetRatios: tool(
      [
        'Get profitability, liquidity, leverage and valuation ratios: a curated set with clean names, and any further ratios of the provider under their raw names.',
        'By default you get the trailing-twelve-month (TTM) snapshot plus `limit` historical periods. ttm "exclude" gives the history only; ttm "only" gives the single TTM snapshot and ignores period and limit.',
        findSymbolAdvice,
      ].join('\n\n'),
      {
        symbol,
        period: period.describe('Fiscal period for the historical series (default: annual)'),
        limit: wholeNumber.optional().describe('Number of historical periods (default: 5; ignored when ttm is "only")'),
        ttm: z.enum(['include', 'exclude', 'only']).optional().describe('The TTM snapshot beside the history (default: include)'),
      },
      { symbol: 'AAPL', period: 'annual', limit: 5 },
      (input) => fmpElseYfinance((provider) => equity.getFinancialRatios({ ttm: 'include', ...filledMembers(input), provider })),
    ),

    equityGetEarningsCalendar: tool(
      `Get upcoming and recent earnings dates: of one symbol, or of the whole market over a date range when you omit it. Always check this before you hold a position through earnings.\n\n${findSymbolAdvice}`,
      {
        symbol: z.string().optional().describe('Ticker symbol to check (omit for market-wide calendar)'),
        start_date: z.string().optional().describe('Start date in YYYY-MM-DD format'),
        end_date: z.string().optional().describe('End date in YYYY-MM-DD format'),
      },
      { symbol: 'AAPL' },
      (input) => equity.getCalendarEarnings({ ...filledMembers(input), provider: 'fmp' }),
    ),

    equityGetInsiderTrading: tool(
      `Get the recent buys and sells of a company's executives, directors and major holders.\n\n${findSymbolAdvice}`,
      { symbol, limit: wholeNumber.optional().describe('Number of transactions to return (default: 20)') },
      { symbol: 'AAPL', limit: 20 },
      (input) => fmpElseYfinance((provider) => equity.getInsiderTrading({ ...filledMembers(input), provider })),
    ),

    equityGetShortInterest: tool(
      `Get shares outstanding, float, shares short (current and prior month), short percent of float (0.13 is 13%) and days to cover. Needs no key. Rising short interest with high days to cover reads as a crowded short.\n\n${findSymbolAdvice}`,
      { symbol },
      { symbol: 'GME' },
      (input) => equity.getShareStatistics({ symbol: input.symbol, provider: 'yfinance' }),
    ),

    equityGetEstimates: tool(
      `Get the sell-side price-target consensus: high, low, consensus and median. Needs no key.\n\n${findSymbolAdvice}`,
      { symbol },
      { symbol: 'AAPL' },
      (input) => equity.getEstimateConsensus({ symbol: input.symbol, provider: 'yfinance' }),
    ),

    equityDiscover: researchTool(
      [
        'Discover stocks: the top gainers, losers or most active ones, or one of four screener lenses.',
        'Each row carries volume context: relative_volume (today over its 3-month average), dollar_volume (price × volume), turnover (volume over shares outstanding) and avg_volume (the 3-month baseline). Only the default provider fills these fields.',
        'sortBy ranks the rows anew by one of them; "default" keeps the ranking of the provider.',
      ].join('\n\n'),
      {
        type: z
          .enum(Object.keys(lists) as (keyof typeof lists)[])
          .describe(
            'gainers / losers: by price move; active: by share volume; undervalued_growth: low PE and growth; growth_tech: revenue and earnings growth in technology; aggressive_small_caps: high-beta small caps; undervalued_large_caps: low-PE large caps',
          ),
        sortBy: z.enum(['default', 'relative_volume', 'dollar_volume']).optional().describe('Rank the rows by this field, highest first'),
      },
      { type: 'active', sortBy: 'relative_volume' },
      async ({ type, sortBy = 'default' }) => {
        const rows = await equity[lists[type]]();
        if (sortBy === 'default') return rows;
        return rows.toSorted((a, b) => (rank(a, sortBy) === rank(b, sortBy) ? 0 : rank(b, sortBy) - rank(a, sortBy)));
      },
    ),
  };
}
