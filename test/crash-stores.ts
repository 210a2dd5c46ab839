/*
 * Puts a set of persistent stores behind one small interface, so that a caller can write rising
 * numbers into each and later ask how far it got. An opener takes a home folder, and reading and
 * writing go through the store's own functions. Some stores hold the newest number as a value,
 * others are measured by how many entries they have. Numbers must therefore go in one at a time,
 * without gaps, starting at last() + 1.
 */
import { join } from 'node:path';
import { readJsonLines } from '@corvask/base/json-lines.ts';
import { utaConfigSchema, readUTAsConfig, writeUTAsConfig } from '#src/core/accounts.ts';
import { readMarketDataConfig, writeConfigSection } from '#src/core/config.ts';
import { addCredential, writeCredential, readCredentials } from '#src/core/credential-vault.ts';
import { createEventLog, type EventLogEntry } from '#src/core/event-log.ts';
import { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import { HeadlessTaskRegistry } from '#src/workspaces/headless/task-registry.ts';
import { SessionRegistry } from '#src/workspaces/session-registry.ts';
import { MockBroker } from '#uta/domain/trading/brokers/mock/mock-broker.ts';
import { openLedgerFile } from '#uta/domain/trading/git/ledger-file.ts';
import { placeOperation, simulatedLedger } from '#uta/domain/trading/git/simulated-ledger-fixture.ts';
import type { TradingGit } from '#uta/domain/trading/git/trading-git.ts';
import { recordedLogger } from './recorded-logger.ts';
import { rootsIn } from './roots.ts';

const { logger } = recordedLogger();

/** A store that a process may be killed in. `write` is called with 1, 2, 3, ... */
export interface CrashStore {
  /** The number up to which every write is there, 0 for none. Throws when the store is damaged. */
  last(): Promise<number>;
  /**
   * The writer process prints a number only after this promise has resolved, so a printed number
   * stands for a write that was acknowledged.
   */
  write(number: number): Promise<unknown>;
}

/** Every store that must survive `kill -9`, by name. */
export const crashStores: Record<string, (home: string) => CrashStore | Promise<CrashStore>> = {
  configuration: (home) => ({
    // Only the newest number is held, as text: after write(7) the key is '7' and this gives 7. No
    // key yet reads as 0.
    last: async () => Number((await readMarketDataConfig(rootsIn(home))).providerKeys.fred ?? 0),
    write: (number) => writeConfigSection('marketData', { providerKeys: { fred: String(number) } }, rootsIn(home)),
  }),
  credentials: async (home) => {
    const number = async () => Number((await readCredentials(home))['glm-1']?.apiKey ?? 0);
    // The write below spreads the stored credential and replaces only its key, so vendor and
    // authType have to be there first. A home that already holds a number above 0 is not seeded
    // again.
    if ((await number()) === 0) await addCredential({ vendor: 'glm', authType: 'api-key', apiKey: '0' }, home);
    return { last: number, write: (next) => writeCredential('glm-1', (stored) => ({ ...stored, apiKey: String(next) }), home) };
  },
  accounts: (home) => ({
    // One account is added per number, so a list of three means that 1, 2 and 3 were written.
    last: async () => (await readUTAsConfig(home)).length,
    write: (number) =>
      writeUTAsConfig((accounts) => [...accounts, utaConfigSchema.parse({ id: String(number), presetId: 'mock-simulator' })], home),
  }),
  rosters: async (home) => {
    const sessions = await SessionRegistry.load(join(home, 'workspaces/state'), logger);
    return {
      // Counts only workspace 'w', the one that write uses.
      last: async () => [...sessions.each('w')].length,
      write: (number) => {
        const [id, time] = [String(number), new Date().toISOString()];
        return sessions.create({ id, resumeId: id, wsId: 'w', agent: 'a', name: id, createdAt: time, lastActiveAt: time, state: 'paused' });
      },
    };
  },
  'headless runs': async (home) => {
    const tasks = await HeadlessTaskRegistry.load(join(home, 'workspaces/state/headless-tasks.json'), logger);
    return {
      last: async () => tasks.count(),
      write: (number) => tasks.create({ resumeId: String(number), wsId: 'w', agent: 'a', prompt: '', startedAt: number }),
    };
  },
  provenance: async (home) => {
    const records = await ArtifactProvenanceStore.load(join(home, 'workspaces/state/artifact-provenance.json'), logger);
    return {
      // A capped list would stop growing, which would look like lost writes.
      last: async () => records.list({ limit: Infinity }).length,
      write: (at) =>
        records.append({ artifact: { kind: 'inbox', inboxEntryId: String(at) }, action: 'sent', origin: { kind: 'human' }, at }),
    };
  },
  'event log': async (home) => {
    const logPath = join(home, 'data/event-log/events.jsonl');
    const log = await createEventLog({ logPath });
    return {
      last: async () => {
        // Reads the file itself and not the open log. The result is the end of the unbroken run
        // from 1: payloads 1, 2 and 4 give 2, so a gap shows as a lower number.
        const written = new Set<unknown>();
        for await (const line of readJsonLines(logPath)) written.add((line as EventLogEntry).payload);
        let number = 0;
        while (written.has(number + 1)) number += 1;
        return number;
      },
      write: (number) => log.append('crash.test', number),
    };
  },
  ledger: (home) => {
    const open = async () => simulatedLedger(new MockBroker(), await openLedgerFile('crash', home, { warn: () => undefined }));
    // Opened at the first write and then kept. last() opens a ledger of its own and closes it
    // again, so its count comes from what a new opening finds.
    let git: TradingGit | undefined;
    return {
      async last() {
        const found = await open();
        await found.close();
        return found.commitCount;
      },
      async write(number) {
        git ??= await open();
        git.add(placeOperation('BUY', 1));
        // The operation must be added before the commit, and push takes the hash that the commit
        // returned.
        await git.push(git.commit(`${number} ${'x'.repeat(3000)}`).hash); // soon too long to be written whole each time
      },
    };
  },
};
