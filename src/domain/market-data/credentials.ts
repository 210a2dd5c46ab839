import type { Credentials } from '@corvask/mercalto/executor.ts';
import type { MarketDataConfig } from '../../core/config-sections.ts';
import { isHubSet } from './hub.ts';

type ProviderKeys = MarketDataConfig['providerKeys'];
export type ProviderKeyName = keyof ProviderKeys;

/** The credential field of each key in the settings. */
export const sdkKeyMapping: Readonly<Record<ProviderKeyName, string>> = {
  fred: 'federal_reserve_api_key',
  fmp: 'fmp_api_key',
  eia: 'eia_api_key',
  bls: 'bls_api_key',
  nasdaq: 'nasdaq_api_key',
  tradingeconomics: 'tradingeconomics_api_key',
  econdb: 'econdb_api_key',
  intrinio: 'intrinio_api_key',
  benzinga: 'benzinga_api_key',
  tiingo: 'tiingo_token',
  biztoc: 'biztoc_api_key',
};

/** The data that a hub serves to those without a key. */
const servedByHub = ['fred', 'eia', 'bls'] as const;

/** The owner's keys as providers want them. With a hub, it stands in for those that are missing. */
export function buildSDKCredentials(keys: ProviderKeys, hub?: MarketDataConfig['hub']): Credentials {
  const given = Object.entries(sdkKeyMapping).flatMap(([name, field]) => {
    const key = keys[name as ProviderKeyName];
    return key ? [[field, key]] : [];
  });
  const viaHub = hub && isHubSet(hub) ? servedByHub.map((name) => [sdkKeyMapping[name], `hub:${hub.baseUrl}`]) : [];
  return Object.fromEntries([...viaHub, ...given]) as Credentials;
}
