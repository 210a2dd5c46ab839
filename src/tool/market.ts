import type { Clock } from '@corvask/base/clock.ts';
import type { Tool } from '../core/tool-center.ts';
import type { MarketData } from '../domain/market-data/market-data.ts';
import type { VendorOptions } from '../domain/market-data/vendors.ts';
import type { INewsProvider } from '../domain/news/news-archive.ts';
import { createDerivativesTools, createIndexTools } from './derivatives.ts';
import { createEconomyTools } from './economy.ts';
import { createEquityTools } from './equity.ts';
import { createEtfTools } from './etf.ts';
import { createMarketBarsTools } from './market-bars.ts';
import { createReferenceBoardTools, createSectorRotationTools } from './market-board.ts';
import { createMarketSearchTools } from './market-search.ts';
import { createVendorTools } from './market-vendors.ts';
import { withMissingKeysDescribed } from './missing-keys.ts';
import { createNewsArchiveTools } from './news-archive.ts';
import { createQuantTools } from './quant.ts';
import { createSimulateTools } from './simulate.ts';
import { createSnapshotTools } from './snapshot.ts';

interface MarketToolOptions {
  market: MarketData;
  /** Only while the owner has news collected. */
  news: INewsProvider | undefined;
  vendors: Omit<VendorOptions, 'executor'>;
  clock: Clock;
}

/** The groups of market research tools, in the order in which agents are shown them. */
export function marketTools({ market, news, vendors, clock }: MarketToolOptions): Record<string, Record<string, Tool>> {
  const { barService, clients, findSymbol } = market;
  const groups = {
    'market-search': createMarketSearchTools(market.marketSearch),
    'market-vendors': createVendorTools({ ...vendors, executor: market.executor }),
    'market-board': createReferenceBoardTools(market.reference),
    equity: createEquityTools(market.equityClient, findSymbol),
    etf: createEtfTools(clients.etf, findSymbol),
    ...(news && { rss: createNewsArchiveTools(news) }),
    'market-bars': createMarketBarsTools({ barService, findSymbol }),
    quant: createQuantTools({ barService }),
    snapshot: createSnapshotTools({ barService, clock }),
    simulate: createSimulateTools({ barService, clock }),
    'sector-rotation': createSectorRotationTools(market.reference),
    derivatives: createDerivativesTools(clients.derivatives),
    indices: createIndexTools(clients.index),
    economy: createEconomyTools(clients),
  };
  return withMissingKeysDescribed(groups, market.missingKey);
}
