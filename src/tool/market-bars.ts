import * as z from 'zod';
import { tool } from '../core/tool-center.ts';
import { barAssetClasses, barIntervals, mostBars, type BarService } from '../domain/market-data/bars/bar.ts';

const description =
  'Read normalized OHLCV bars with source, returned-window timestamps and freshness metadata. freshness.delay describes possible delay and its basis; recordAgeSeconds is not measured feed latency. Use the returned bars in local Python, JavaScript or other pipelines. barId selects an explicit source; symbol plus assetClass uses the configured vendor. meta.quality reports incomplete OHLC records excluded from the fetched window before count selection. No calculation is required.';

export const createMarketBarsTools = ({ barService }: { barService: BarService }) => ({
  getMarketBars: tool({
    description,
    inputSchema: z
      .object({
        barId: z.string().min(1).optional().describe('Explicit sourceId|nativeSymbol from market search-bars'),
        symbol: z.string().min(1).optional(),
        assetClass: z.enum(barAssetClasses).optional(),
        interval: z.enum(barIntervals).default('1d'),
        count: z.number().int().min(1).max(mostBars).optional(),
        start: z.string().optional().describe('Inclusive start date, YYYY-MM-DD'),
        end: z.string().optional().describe('End date, YYYY-MM-DD'),
        asOf: z.string().optional().describe('Count anchor date, YYYY-MM-DD; cannot conflict with end'),
      })
      .meta({ examples: [{ barId: 'yfinance|AAPL', assetClass: 'equity', count: 90 }] }),
    execute: ({ barId, symbol, assetClass, ...window }) => {
      if (barId !== undefined && symbol !== undefined) throw new Error('Choose barId or symbol, not both');
      if (barId !== undefined) return barService.getBars({ barId, assetClass }, window);
      if (symbol === undefined || assetClass === undefined) throw new Error('Supply barId, or symbol and assetClass');
      return barService.getBars({ symbol, assetClass }, window);
    },
  }),
});
