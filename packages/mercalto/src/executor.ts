// Runs a query model against a provider. Every call of a provider ends in time, and never more than a few requests run at once.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { ownValue } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { withoutSecrets } from '@corvask/base/redact.ts';
import { MarketDataError } from './market-data-error.ts';
import { providerFetch, requireSuccess, ParallelRequestLimiter, unknownFormError } from './provider-requests.ts';
import type { Provider, ProviderCall, Row, VendorMeta } from './provider.ts';
import { createProviders } from './providers.ts';
import { sourceNames } from './source-names.ts';

/** Values of credential fields. */
export type Credentials = Readonly<Record<string, string>>;

export interface ProviderDescriptor {
  name: string;
  reprName?: string;
  /** The credential fields that it needs; none for a keyless provider. */
  credentials: string[];
  website: string;
  vendorMeta?: VendorMeta;
}

export interface MarketDataExecutor {
  /** The provider's rows. Fails with a `MarketDataError` or another error whose message can be shown as it is. */
  execute: (provider: string, model: string, params: Readonly<Row>, credentials: Credentials) => Promise<Row[]>;
  listProviders: () => ProviderDescriptor[];
  /** What the owner has to do before a provider answers those queries that want a key. */
  missingKey: (provider: string, credentials: Credentials) => string | undefined;
  suppliersOf: (model: string) => string[];
}

interface ExecutorOptions {
  fetch: typeof fetch;
  clock?: Clock;
  providers?: readonly Provider[];
}

const callLimitMs = 10_000;
/** A call whose requests can't even begin has a longer one. */
const queueLimitMs = 30_000;

interface Peer {
  provider: Provider;
  turns: ParallelRequestLimiter;
}

/** One serves a whole process, since it is what keeps the requests to a provider few. */
export function createExecutor({ fetch, clock = systemClock, providers = createProviders() }: ExecutorOptions): MarketDataExecutor {
  const providersByName = new Map<string, Peer>(
    providers.map((provider) => [provider.name, { provider, turns: new ParallelRequestLimiter() }]),
  );

  async function runCall<T>({ provider, turns }: Peer, credentials: Credentials, task: (call: ProviderCall) => Promise<T>): Promise<T> {
    const { name } = provider;
    const end = new AbortController();
    const { signal } = end;
    const late = new Promise<never>((_resolve, reject) => {
      // A moment later, so that a provider can still give what has come.
      signal.addEventListener('abort', () => setImmediate(() => reject(signal.reason as Error)), { once: true });
    });
    let stopTimer: (() => void) | undefined;
    const limit = (ms: number, message: string) => {
      stopTimer?.();
      stopTimer = clock.after(ms, () => end.abort(new MarketDataError('unreachable', message)));
    };
    const limitAnswer = () => limit(callLimitMs, `${name} did not answer within ${callLimitMs / 1000} s`);
    limitAnswer();
    const onWait = () => {
      limit(queueLimitMs, `too many requests to ${name}: this one got no turn within ${queueLimitMs / 1000} s`);
      return limitAnswer;
    };
    const limitedFetch = providerFetch({ provider: name, fetch, limiter: turns, signal, onWait });
    const call: ProviderCall = {
      fetch: limitedFetch,
      json: async (url, schema, init) => {
        const text = await (await requireSuccess(name, await limitedFetch(url, init))).text();
        const answer = jsonValue(text);
        if (answer === undefined) throw unknownFormError(name, text, 'no JSON');
        const parsed = schema.safeParse(answer);
        if (parsed.success) return parsed.data;
        throw unknownFormError(name, answer, errorMessage(parsed.error));
      },
      text: async (url, init) => (await requireSuccess(name, await limitedFetch(url, init))).text(),
      key: (field) => keyOf(provider, field, credentials),
      optionalKey: (field) => credentials[field] || undefined,
      pause: (ms) =>
        new Promise((resolve) => {
          signal.addEventListener('abort', clock.after(ms, resolve), { once: true });
        }),
      now: () => clock.now(),
      apart: (other) => runCall({ provider, turns }, credentials, other),
    };
    try {
      return await Promise.race([task(call), late]);
    } catch (error) {
      const keys = Object.values(credentials).filter(({ length }) => length > 4);
      if (error instanceof MarketDataError) error.message = withoutSecrets(error.message, keys);
      throw error;
    } finally {
      stopTimer?.();
      end.abort(); // what a failed call has left running
    }
  }

  return {
    async execute(name, model, params, credentials) {
      const peer = providersByName.get(name);
      const answer = peer && ownValue(peer.provider.models, model);
      if (peer === undefined || answer === undefined) throw new MarketDataError('not_supplied', `${name} does not supply ${model}`);
      const rows = await runCall(peer, credentials, (call) => answer({ ...params }, call));
      if (rows.length === 0 || rows.some((row) => hasFiguresBeside(params, row))) return rows;
      throw new MarketDataError('refused', `${name} gave none of the figures that were asked for`);
    },

    listProviders: () =>
      providers.map(({ name, keys = {}, website, vendorMeta }) => ({
        name,
        reprName: sourceNames.get(name) ?? name,
        credentials: Object.keys(keys),
        website,
        ...(vendorMeta && { vendorMeta }),
      })),

    missingKey(name, credentials) {
      const provider = providersByName.get(name)?.provider;
      const field = Object.keys(provider?.keys ?? {}).find((wanted) => !credentials[wanted]);
      return provider && field && missingKeyMessage(provider, field);
    },

    suppliersOf: (model) => providers.filter(({ models }) => Object.hasOwn(models, model)).map(({ name }) => name),
  };
}

/** A row of nothing but the symbol that was asked for: its provider has other names for its fields now, or no data. */
const hasFiguresBeside = ({ symbol }: Row, row: Row): boolean =>
  Object.entries(row).some(([name, value]) => value !== undefined && !(name === 'symbol' && value === symbol));

const missingKeyMessage = ({ name, keys = {} }: Provider, field: string): string =>
  `${name} needs a key: enter ${keys[field] ?? field} in the market-data settings, and start the system again`;

function keyOf(provider: Provider, field: string, credentials: Credentials): string {
  const key = ownValue(credentials, field);
  if (key) return key;
  throw new MarketDataError('key_missing', missingKeyMessage(provider, field));
}
