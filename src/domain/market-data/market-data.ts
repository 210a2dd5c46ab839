// Market data of the runtime: one executor, the clients over it, and what is built on them.
import { join } from 'node:path';
import type { Clock } from '@corvask/base/clock.ts';
import { createExecutor } from '@corvask/mercalto/executor.ts';
import { createProviders } from '@corvask/mercalto/providers.ts';
import type { MarketDataConfig } from '../../core/config-sections.ts';
import type { Roots } from '../../core/paths.ts';
import { createBarService, type BarServiceNeeds } from './bars/bar-service.ts';
import { createSymbolFinder } from './symbol-finder.ts';
import { createMarketDataClients } from './clients/market-data-clients.ts';
import { buildSDKCredentials } from './credentials.ts';
import { createHubFetcher, isHubSet, withHubCalendars } from './hub.ts';
import { createReferenceData } from './reference/reference-data.ts';
import { createSymbolIndex } from './symbol-search/symbol-index.ts';
import { aggregateSymbolSearch, type MarketSearch } from './symbol-search/symbol-search.ts';
import { readEquityVendors } from './vendors.ts';

interface MarketDataOptions {
  homes: Pick<Roots, 'home' | 'sharedHome'>;
  /** As it is at the start: other providers, keys and hubs count from the next one on. */
  config: MarketDataConfig;
  /** The trading accounts, which have prices too. */
  utaManager: BarServiceNeeds['utaManager'];
  fetch: typeof fetch;
  clock: Clock;
  log: { info: (line: string) => void; warn: (line: string) => void };
}

export type MarketData = ReturnType<typeof startMarketData>;

/** Nothing here waits for a network. `loadSymbols` has the list of shares ready before the first search asks for it. */
export function startMarketData({ homes, config, utaManager, fetch, clock, log }: MarketDataOptions) {
  const executor = createExecutor({ fetch, providers: createProviders({ cacheDirectory: join(homes.home, 'data/cache/equity') }) });
  const clients = createMarketDataClients(executor, config);
  const symbolIndex = createSymbolIndex({ home: homes.home, equityClient: clients.equity, log });
  const marketSearch: MarketSearch = {
    symbolIndex,
    equityVendors: () => readEquityVendors(homes),
    equityClient: clients.equity,
    cryptoClient: clients.crypto,
    currencyClient: clients.currency,
  };
  const hubBoard = createHubFetcher({ hub: config.hub, fetch });
  /** For all uses but the search and the bars. */
  const equityClient = withHubCalendars(clients.equity, { hub: config.hub, fetch });
  const reference = createReferenceData({
    clients: { ...clients, equity: equityClient },
    hubBoard,
    clock,
  });
  const vendors = new Set(executor.listProviders().map(({ name }) => name));
  const barService = createBarService({
    clients,
    searchSymbols: (query, limit) => aggregateSymbolSearch(marketSearch, query, limit),
    utaManager,
    isVendor: (name) => vendors.has(name),
    vendorProviders: config.providers,
    clock,
    log,
  });
  const findSymbol = createSymbolFinder(marketSearch, config.providers);
  const credentials = buildSDKCredentials(config.providerKeys, config.hub);
  const hasHub = isHubSet(config.hub);
  /** What the owner has to do before a provider answers. A hub has what needs a key. */
  const missingKey = (provider: string) => (hasHub ? undefined : executor.missingKey(provider, credentials));
  return { loadSymbols: symbolIndex.load, missingKey, executor, clients, equityClient, marketSearch, findSymbol, reference, barService };
}
