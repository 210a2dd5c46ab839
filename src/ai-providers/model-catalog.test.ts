/*
 * Runs the catalogue store against a temporary home, with either a scripted provider or a local
 * model endpoint behind it. The tests follow a list from the endpoint into memory and the file,
 * and from there into a second store that stands for a new process. Time is moved by hand where
 * the age of a list or the pause after a failure matters. The last table leaves the store aside
 * and checks which credentials can list models at all.
 */
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { expect, test } from 'vitest';
import type { Credential } from '#src/core/credential.ts';
import { AIProvider, createAIProvider } from './ai-provider.ts';
import { cachedProviderModel, MODEL_CATALOG_TTL_MS, ProviderModelCatalogStore } from './model-catalog.ts';

/** A provider whose endpoint the test answers for. */
class ScriptedProvider extends AIProvider {
  readonly id = 'scripted';
  readonly models = [{ id: 'bundled', label: 'Bundled' }];
  /**
   * The slot is the same for every instance, so two providers with different identities compete
   * for one entry and one file, slot.json.
   */
  readonly catalogSlot = 'slot';
  readonly catalogIdentity: string;
  /**
   * Each discovery takes the next answer from the front. A call with none left rejects, which the
   * store would report as a failed refresh.
   */
  answers: (() => Promise<string>)[] = [];
  asked = 0;
  constructor(catalogIdentity = 'key-1') {
    super();
    this.catalogIdentity = catalogIdentity;
  }
  override async discoverModels() {
    this.asked += 1;
    const id = await this.answers.shift()!();
    return [{ id, label: id }];
  }
}

const lists = (id: string) => () => Promise.resolve(id);
const fails = () => Promise.reject(new Error('down'));

test('a picker gets the last good list at once, and a failed refresh takes nothing away', async () => {
  await using home = await tempHome();
  const clock = manualClock(1000);
  const open = () => new ProviderModelCatalogStore({ home: home.root, clock });
  const provider = new ScriptedProvider();
  provider.answers = [lists('one'), fails, lists('two'), lists('three')];

  const store = open();
  // Both reads get the same entry. The first starts the refresh, the second finds it running, and
  // neither waits for it.
  const both = await Promise.all([store.read(provider), store.read(provider)]);
  expect(both).toMatchObject([{ source: 'bundled', refreshing: true, models: provider.models }, { refreshing: true }]);
  // The forced read joins the refresh under way instead of starting its own, which is why the
  // provider was asked once.
  expect((await store.read(provider, true)).models).toEqual([{ id: 'one', label: 'one' }]);
  expect(provider.asked).toBe(1);

  // A new process takes the list from the file.
  const next = open();
  expect(await next.read(provider)).toMatchObject({ source: 'snapshot', fetchedAt: 1000, refreshing: false });
  await clock.advance(MODEL_CATALOG_TTL_MS);
  expect(await next.read(provider, true)).toMatchObject({
    models: [{ id: 'one' }],
    error: 'Could not refresh models; keeping the previous catalog.',
  });
  // The pause after a failure is measured with elapsed(), not with now(). After 30,000 ms it still
  // holds; the second 30,000 ms make exactly 60,000, which is enough.
  clock.set(-1000);
  await clock.advance(30_000);
  expect((await next.read(provider)).refreshing).toBe(false);
  await clock.advance(30_000);
  expect((await next.read(provider)).refreshing).toBe(true);
  // Joins the refresh that the read before it began. The error was cleared when that refresh
  // started.
  expect(await next.read(provider, true)).toMatchObject({ models: [{ id: 'two' }], error: null });

  // The clock went back, so the age of the list cannot be told.
  clock.set(-2 * MODEL_CATALOG_TTL_MS);
  // A new store has made no attempt yet. In the old one the pause after its recent refresh would
  // hold back another, whatever the age.
  const last = open();
  expect((await last.read(provider)).refreshing).toBe(true);
  // Waits until the refresh has settled, so that it does not outlive the temporary home.
  await last.read(provider, true);
});

test('the list of a changed key is never served, nor written by a refresh that is still under way', async () => {
  await using home = await tempHome();
  const store = new ProviderModelCatalogStore({ home: home.root });
  const [old, changed] = [new ScriptedProvider('key-1'), new ScriptedProvider('key-2')];
  const slow = Promise.withResolvers<string>();
  old.answers = [() => slow.promise];
  changed.answers = [lists('new')];
  await store.read(old);
  // Left pending on purpose of order: it must take hold of the old entry before the changed key
  // replaces it. A later read with the old key would put an old entry back into the slot.
  const waiting = store.read(old, true);
  expect((await store.read(changed, true)).models).toMatchObject([{ id: 'new' }]);
  slow.resolve('old');
  await waiting;
  expect(cachedProviderModel(changed, 'new', home.root)).toEqual({ id: 'new', label: 'new' });
  expect(await readFile(home.path('data/model-catalog/providers/slot.json'), 'utf8')).toContain('"identity":"key-2"');
});

test('a credential lists its models through its best wire, with what the system knows of them', async () => {
  await using home = await tempHome();
  await using endpoint = await modelEndpoint();
  const credential: Credential = {
    vendor: 'anthropic',
    authType: 'api-key',
    apiKey: ` ${endpoint.apiKey} `,
    wires: { anthropic: endpoint.url },
  };
  const provider = createAIProvider('anthropic-1', credential);
  const store = new ProviderModelCatalogStore({ home: home.root });
  expect((await store.read(provider, true)).models).toEqual([{ id: 'stand-in', label: 'Stand-in' }]);

  const [file] = await readdir(home.path('data/model-catalog/providers'));
  // The mask removes the file type bits and leaves the permissions.
  expect((await stat(home.path('data/model-catalog/providers', file!))).mode & 0o777).toBe(0o600);
  expect(await readFile(home.path('data/model-catalog/providers', file!), 'utf8')).not.toContain(endpoint.apiKey);
  // Cut off in the middle, the file yields no snapshot, so the context window below cannot come
  // from it. It comes from describing the bare id.
  await writeFile(home.path('data/model-catalog/providers', file!), '{"version":1');
  expect(cachedProviderModel(provider, 'claude-opus-5', home.root).semantics?.contextWindow).toBe(1_000_000);

  // The slot stays while the identity changes, so a new key replaces the stored list instead of
  // leaving a second file beside it.
  const other = createAIProvider('anthropic-1', { ...credential, apiKey: 'other' });
  expect(other.catalogSlot).toBe(provider.catalogSlot);
  expect(other.catalogIdentity).not.toBe(provider.catalogIdentity);
});

test.for([
  ['an openai key with an Anthropic endpoint', { vendor: 'openai', wires: { anthropic: '' } }, true],
  ['a glm key', { vendor: 'glm', wires: { 'openai-chat': '' } }, false],
  ['a blank key', { vendor: 'openai', apiKey: ' ', wires: { 'openai-chat': '' } }, false],
  ['a subscription', { vendor: 'openai', authType: 'subscription', wires: { 'openai-chat': '' } }, false],
  ['an older record', { vendor: 'custom', wireShape: 'google-generative-ai', baseUrl: 'http://host' }, true],
] as const)('whether models can be listed with %s', ([, credential, expected]) => {
  // The row is spread last, so its own authType or apiKey wins over the defaults.
  const provider = createAIProvider('slug', { authType: 'api-key', apiKey: 'k', ...credential });
  expect(provider.discoverModels !== undefined).toBe(expected);
});
