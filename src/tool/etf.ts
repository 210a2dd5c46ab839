// Research on exchange-traded funds.
import * as z from 'zod';
import type { MarketDataClient } from '../domain/market-data/clients/market-data-client.ts';
import type { FindSymbol } from '../domain/market-data/symbol-finder.ts';
import { companyTool, fmpElseYfinance, researchTool, wholeNumber } from './research-tool.ts';

const findSymbolAdvice = 'If you are not sure of the symbol, find it with etfSearch first.';
const symbol = z.string().describe('ETF ticker, e.g. "XLK", "SMH"');

export function createEtfTools(etf: MarketDataClient<'etf'>, findSymbol: FindSymbol) {
  const tool = companyTool(findSymbol);
  return {
    etfSearch: researchTool(
      'Find thematic ETFs by keyword, one level below the broad sector funds. Then gauge the capital behind a theme with etfGetInfo before you trust it.',
      {
        query: z.string().describe('Theme or keyword, e.g. "robotics", "uranium", "semiconductor"'),
        limit: wholeNumber.optional().describe('Max results (default: provider default)'),
      },
      { query: 'robotics' },
      ({ query, limit }) => etf.search({ query, provider: 'yfinance', ...(limit !== undefined && { limit }) }),
    ),

    etfGetInfo: tool(
      `Get an ETF's issuer, category, inception date, assets under management (total_assets), NAV and average volume. Read the assets as a gauge of how much capital a theme has attracted.\n\n${findSymbolAdvice}`,
      { symbol: z.string().describe('ETF ticker, e.g. "XLK", "SMH", "BOTZ"') },
      { symbol: 'SMH' },
      async (input) => (await etf.getInfo({ symbol: input.symbol, provider: 'yfinance' }))[0] ?? null,
    ),

    etfGetHoldings: tool(
      `Get the positions of an ETF and their weights. Use it to catch a concentration in single names.\n\n${findSymbolAdvice}`,
      { symbol },
      { symbol: 'XLK' },
      (input) => fmpElseYfinance((provider) => etf.getHoldings({ symbol: input.symbol, provider })),
    ),

    etfGetSectors: tool(`Get an ETF's exposure by GICS sector.\n\n${findSymbolAdvice}`, { symbol }, { symbol: 'XLK' }, (input) =>
      fmpElseYfinance((provider) => etf.getSectors({ symbol: input.symbol, provider })),
    ),
  };
}
