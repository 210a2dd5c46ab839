import { utaConfigSchema, readUTAsConfig, writeUTAsConfig } from '#src/core/accounts.ts';
import { readMarketDataConfig, writeConfigSection } from '#src/core/config.ts';
import { readCredentials, writeCredential } from '#src/core/credential-vault.ts';

/** A store that a process may be killed in. `write` is called with 1, 2, 3, ... */
export interface CrashStore {
  /** The number up to which every write is there, 0 for none. Throws when the store is damaged. */
  last(): Promise<number>;
  write(number: number): Promise<unknown>;
}

/** Every store that must survive `kill -9`, by name. */
export const crashStores: Record<string, (home: string) => CrashStore | Promise<CrashStore>> = {
  configuration: (home) => ({
    last: async () => Number((await readMarketDataConfig(home)).providerKeys.fred ?? 0),
    write: (number) => writeConfigSection('marketData', { providerKeys: { fred: String(number) } }, home),
  }),
  credentials: (home) => ({
    last: async () => Number((await readCredentials(home))['glm-1']?.apiKey ?? 0),
    write: (number) => writeCredential('glm-1', { vendor: 'glm', authType: 'api-key', apiKey: String(number) }, home),
  }),
  accounts: (home) => ({
    last: async () => (await readUTAsConfig(home)).length,
    write: (number) =>
      writeUTAsConfig((accounts) => [...accounts, utaConfigSchema.parse({ id: String(number), presetId: 'mock-simulator' })], home),
  }),
};
