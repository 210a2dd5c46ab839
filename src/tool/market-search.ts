import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { aggregateSymbolSearch, type MarketSearch } from '../domain/market-data/symbol-search/symbol-search.ts';

export const createMarketSearchTools = (search: MarketSearch) => ({
  marketSearchForResearch: defineTool({
    description: [
      'Search for symbols across all asset classes (equities, crypto, currencies, commodities) for market data research.',
      'Returns matching symbols with assetClass attribution ("equity", "crypto", "currency", or "commodity"). Equity results come from SEC/TMX listings (~13k US/CA stocks); crypto and currency results come from Yahoo Finance fuzzy search; commodity results come from a canonical catalog (~25 items). Currency results include USD-base pairs and cross pairs.',
      'For commodities, use the canonical id (e.g. "gold", "crude_oil", "copper") with calculateIndicator and other tools — provider-specific tickers (GC=F, GCUSD) are resolved automatically.',
      'If unsure about the symbol, use this to find the correct one for market data tools (equityGetProfile, equityGetFinancials, calculateIndicator, etc.). This is NOT for trading — use searchContracts to find broker-tradeable contracts.',
    ].join('\n\n'),
    inputSchema: z
      .object({
        query: z.string().describe('Keyword to search, e.g. "AAPL", "bitcoin", "EUR"'),
        limit: z.number().int().positive().optional().describe('Max results per asset class (default: 20)'),
      })
      .meta({ examples: [{ query: 'apple' }] }),
    execute: async ({ query, limit }) => {
      const results = await aggregateSymbolSearch(search, query, limit);
      if (results.length === 0) return { results, message: `No symbols matching "${query}". Try a different keyword.` };
      return { results, count: results.length };
    },
  }),
});
