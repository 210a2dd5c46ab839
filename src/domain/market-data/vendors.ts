// The vendors that searches for shares may ask: the one of the settings always, others when they are switched on.
import type { MarketDataExecutor, ProviderDescriptor } from '@corvask/mercalto/executor.ts';
import { readMarketDataConfig, updateExtraVendors } from '../../core/config.ts';
import type { Roots } from '../../core/paths.ts';

type Homes = Pick<Roots, 'home' | 'sharedHome'>;

export interface VendorOptions extends Homes {
  executor: Pick<MarketDataExecutor, 'listProviders'>;
}

export interface MarketVendor {
  id: string;
  name: string;
  alwaysOn: boolean;
  enabled: boolean;
  keyless: boolean;
  coverage: string;
  howToUse: string;
  website: string;
}

/** The vendors to search now, the primary one first. The settings are read each time, so that a switch counts at once. */
export async function readEquityVendors(homes: Homes): Promise<string[]> {
  const { providers, extraVendors } = await readMarketDataConfig(homes);
  return [...new Set([providers.equity, ...extraVendors])];
}

const vendorsOf = ({ executor }: VendorOptions) =>
  executor
    .listProviders()
    .filter(
      (provider): provider is ProviderDescriptor & Required<Pick<ProviderDescriptor, 'vendorMeta'>> => provider.vendorMeta !== undefined,
    );

export async function listMarketVendors(options: VendorOptions): Promise<MarketVendor[]> {
  const { providers, extraVendors } = await readMarketDataConfig(options);
  return vendorsOf(options)
    .map(({ name, reprName, credentials, vendorMeta, website }) => {
      const alwaysOn = name === providers.equity;
      return {
        id: name,
        name: reprName ?? name,
        alwaysOn,
        enabled: alwaysOn || extraVendors.includes(name),
        keyless: credentials.length === 0,
        ...vendorMeta,
        website,
      };
    })
    .toSorted((a, b) => Number(b.alwaysOn) - Number(a.alwaysOn) || Number(b.enabled) - Number(a.enabled) || a.id.localeCompare(b.id));
}

export async function setMarketVendor(options: VendorOptions, id: string, enabled: boolean) {
  const vendors = vendorsOf(options);
  const vendor = vendors.find(({ name }) => name.toLowerCase() === id.trim().toLowerCase())?.name;
  if (vendor === undefined) {
    throw new Error(`Unknown market vendor "${id}". Available vendors: ${vendors.map(({ name }) => name).join(', ')}.`);
  }
  if (vendor === (await readMarketDataConfig(options)).providers.equity) {
    throw new Error(`"${vendor}" is the always-on primary equity vendor and cannot be toggled.`);
  }
  await updateExtraVendors((extra) => (enabled ? [...extra, vendor] : extra.filter((name) => name !== vendor)), options.home);
  return { id: vendor, enabled, vendors: await listMarketVendors(options) };
}
