/*
 * Builds the research tools for Deribit options and futures and for Cboe indices. Each tool pairs
 * a description and an argument shape with one call on a client that the caller passes in, and
 * nothing is kept between calls.
 */
import * as z from 'zod';
import type { MarketDataClient } from '../domain/market-data/clients/market-data-client.ts';
import { researchTool } from './research-tool.ts';

/**
 * The provider is fixed in each callback, so a tool's arguments cannot change it. The futures
 * query takes no arguments, hence the two empty objects.
 */
export const createDerivativesTools = (derivatives: MarketDataClient<'derivatives'>) => ({
  cryptoOptionsChains: researchTool(
    'Get every listed option of an underlying on Deribit: strike, expiration, type, bid and ask, mark, implied volatility, open interest and volume. Prices of BTC and ETH options are in the coin itself, those of PAXG in USDC; the volatility is in percent. Needs no key. The chain is large (hundreds of contracts): read a few expiries at a time.',
    { symbol: z.enum(['BTC', 'ETH', 'PAXG']).describe('Underlying: BTC, ETH, or PAXG (gold token)') },
    { symbol: 'BTC' },
    (input) => derivatives.getOptionsChains({ symbol: input.symbol, provider: 'deribit' }),
  ),

  cryptoFuturesInstruments: researchTool(
    'Get every future and perpetual on Deribit: instrument id, symbol (such as BTC-PERPETUAL), base and counter currency, contract size and expiration. Needs no key.',
    {},
    {},
    () => derivatives.getFuturesInstruments({ provider: 'deribit' }),
  ),
});

/**
 * Only query is passed on. The schema sets no minimum length, so an empty keyword fits it too.
 */
export const createIndexTools = (index: MarketDataClient<'index'>) => ({
  indexSearch: researchTool(
    'Search a built-in list of the best-known indices of Cboe: symbol, name and description of matching indices. Needs no key. Use it to find volatility families, buy-write and put-write benchmarks and rate indices, then plot them through the bars tools.',
    { query: z.string().describe('Keyword') },
    { query: 'volatility' },
    (input) => index.search({ query: input.query, provider: 'cboe' }),
  ),
});
