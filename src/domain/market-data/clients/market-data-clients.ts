import type { MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import type { Area } from '@corvask/mercalto/routes.ts';
import type { MarketDataConfig } from '../../../core/config-sections.ts';
import { buildSDKCredentials } from '../credentials.ts';
import { createMarketDataClient } from './market-data-client.ts';

export type MarketDataClients = ReturnType<typeof createMarketDataClients>;

/** Which of the configured providers an area asks by default. The economy has one of its own. */
export function defaultProviderOf(area: Area, { equity, crypto, currency, commodity }: MarketDataConfig['providers']): string {
  const own: Partial<Record<Area, string>> = { crypto, currency, commodity, economy: 'federal_reserve' };
  return own[area] ?? equity;
}

/** The clients of one process, with providers and keys as they are configured now. */
export function createMarketDataClients(executor: MarketDataExecutor, { providers, providerKeys, hub }: MarketDataConfig) {
  const credentials = buildSDKCredentials(providerKeys, hub);
  const client = <A extends Area>(area: A) =>
    createMarketDataClient(area, { executor, credentials, defaultProvider: defaultProviderOf(area, providers) });
  return {
    equity: client('equity'),
    crypto: client('crypto'),
    currency: client('currency'),
    commodity: client('commodity'),
    etf: client('etf'),
    index: client('index'),
    derivatives: client('derivatives'),
    economy: client('economy'),
  };
}
