// The last good model list of each provider, kept in memory and on disk: a picker answers at once while a refresh runs.
import { readFileSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { dataPath } from '#src/core/paths.ts';
import type { AIProvider } from './ai-provider.ts';
import { discoveredModelSchema, type DiscoveredModel } from './model-semantics.ts';

export const MODEL_CATALOG_TTL_MS = 24 * 60 * 60 * 1000;
const RETRY_DELAY_MS = 60_000;

const modelCatalogSnapshotSchema = z.object({
  version: z.literal(1),
  identity: z.string(),
  fetchedAt: z.number().min(0),
  /** As the endpoint listed them. Each read adds the facts that the system knows. */
  models: z.array(discoveredModelSchema),
});
type ModelCatalogSnapshot = z.infer<typeof modelCatalogSnapshotSchema>;

export interface ModelCatalogView {
  models: DiscoveredModel[];
  discoverySupported: boolean;
  source: 'snapshot' | 'bundled';
  fetchedAt: number | null;
  refreshing: boolean;
  /** Why the last refresh failed. */
  error: string | null;
}

interface CatalogEntry {
  identity: string;
  /** Settles once the file was looked at. */
  loaded: Promise<void>;
  snapshot?: ModelCatalogSnapshot;
  refresh?: Promise<void>;
  attemptedAt?: number;
  error: string | null;
}

const catalogFile = (home: string, { catalogSlot }: AIProvider): string => dataPath(home, 'model-catalog/providers', `${catalogSlot}.json`);

/** A list of another identity counts as none: it was fetched with another key or from another endpoint. */
function parseSnapshot(text: string, identity: string): ModelCatalogSnapshot | undefined {
  const { data } = modelCatalogSnapshotSchema.safeParse(jsonValue(text));
  return data?.identity === identity ? data : undefined;
}

export class ProviderModelCatalogStore {
  readonly #home: string;
  readonly #clock: Pick<Clock, 'now' | 'elapsed'>;
  readonly #entries = new Map<string, CatalogEntry>();

  constructor({ home, clock = systemClock }: { home: string; clock?: Pick<Clock, 'now' | 'elapsed'> }) {
    this.#home = home;
    this.#clock = clock;
  }

  /** The models of a provider. Only with `force` does it wait for the endpoint, and it never fails because of it. */
  async read(provider: AIProvider, force = false): Promise<ModelCatalogView> {
    if (provider.discoverModels === undefined) {
      return {
        models: [...provider.models],
        discoverySupported: false,
        source: 'bundled',
        fetchedAt: null,
        refreshing: false,
        error: null,
      };
    }
    const entry = this.#entry(provider);
    await entry.loaded;
    const age = entry.snapshot && this.#clock.now() - entry.snapshot.fetchedAt;
    const stale = age === undefined || age < 0 || age >= provider.catalogTtlMs;
    const rested = entry.attemptedAt === undefined || this.#clock.elapsed() - entry.attemptedAt >= RETRY_DELAY_MS;
    if (entry.refresh === undefined && (force || (stale && rested))) {
      entry.refresh = this.#refresh(entry, provider).finally(() => delete entry.refresh);
    }
    if (force) await entry.refresh;
    const { snapshot, refresh, error } = entry;
    return {
      models: (snapshot?.models ?? provider.models).map((model) => provider.describeModel(model)),
      discoverySupported: true,
      source: snapshot ? 'snapshot' : 'bundled',
      fetchedAt: snapshot?.fetchedAt ?? null,
      refreshing: refresh !== undefined,
      error,
    };
  }

  #entry(provider: AIProvider): CatalogEntry {
    const identity = provider.catalogIdentity;
    const existing = this.#entries.get(provider.catalogSlot);
    if (existing?.identity === identity) return existing;
    const entry: CatalogEntry = { identity, loaded: Promise.resolve(), error: null };
    if (provider.persistCatalog) entry.loaded = this.#load(entry, provider);
    this.#entries.set(provider.catalogSlot, entry);
    return entry;
  }

  async #load(entry: CatalogEntry, provider: AIProvider): Promise<void> {
    const text = await readFile(catalogFile(this.#home, provider), 'utf8').catch(() => '');
    const snapshot = parseSnapshot(text, entry.identity);
    if (snapshot) entry.snapshot = snapshot;
  }

  async #refresh(entry: CatalogEntry, provider: AIProvider): Promise<void> {
    const fetchedAt = this.#clock.now();
    entry.attemptedAt = this.#clock.elapsed();
    entry.error = null;
    // If the key has changed meanwhile, the list of the old key must not be stored.
    const current = () => this.#entries.get(provider.catalogSlot) === entry;
    try {
      const models = await provider.discoverModels?.();
      const snapshot = modelCatalogSnapshotSchema.parse({ version: 1, identity: entry.identity, fetchedAt, models });
      if (!current()) return;
      if (provider.persistCatalog) {
        const file = catalogFile(this.#home, provider);
        await inQueue(file, async () => {
          if (!current()) return;
          await mkdir(dirname(file), { recursive: true, mode: 0o700 });
          await writeFileAtomic(file, `${JSON.stringify(snapshot)}\n`, { mode: 0o600, sync: false });
        });
      }
      entry.snapshot = snapshot;
    } catch {
      entry.error = 'Could not refresh models; keeping the previous catalog.';
    }
  }
}

/** One model as the cached catalogue has it, else by its id alone. Reads a small file at once: every launch asks. */
export function cachedProviderModel(provider: AIProvider, model: string, home: string): DiscoveredModel {
  const snapshot = ifPossible(() => parseSnapshot(readFileSync(catalogFile(home, provider), 'utf8'), provider.catalogIdentity));
  return provider.describeModel(snapshot?.models.find(({ id }) => id === model) ?? { id: model, label: model });
}
