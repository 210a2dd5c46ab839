/*
 * Checks how an account's settings become a broker, and how the engine loader finds, refuses and
 * retries the packs behind it. A shared suite first runs against a broker from a pack installed in
 * a temporary home. The single tests then cover the built-in engine, packs that fail to load, and
 * the choice between an installed pack and the source tree. Packs are written to disk as small
 * modules, so the loader really imports them.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { describeBroker } from '@corvask/testing/broker-suite.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { installFileVenue } from '#test/file-venue/file-venue.ts';
import { createBroker } from './create-broker.ts';
import { brokerEngineLoader } from './engine-loader.ts';

/**
 * One directory serves as both the data home and the source tree, so a test decides by the files
 * it writes which kind of pack can be found.
 */
const engines = (home: string, env: NodeJS.ProcessEnv = {}) => ({
  loadBrokerEngine: brokerEngineLoader({ home, resourcesHome: home, env }),
});

describeBroker('an installed pack', async () => {
  const home = await tempHome();
  const venue = await installFileVenue(home.root);
  const broker = await createBroker(venue.account('a'), engines(home.root));
  return {
    broker,
    contract: broker.resolveNativeKey('BTC/USD'),
    venue: {
      // The venue only stores the price, so the stops it crosses are filled here: a stop at 90
      // fills at a price of 90 or lower, and one at 89 goes on waiting.
      setPrice(price) {
        venue.setPrice('BTC/USD', String(price));
        const crossed = venue.book().orders.filter((order) => order.orderType === 'STP' && Number(order.price) >= price);
        for (const { orderId } of crossed) venue.fill(orderId);
      },
      fill: (orderId, quantity) => venue.fill(orderId, String(quantity)),
    },
    lacks: ['exits', 'price steps'],
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
});

test('the simulated broker needs nothing but its settings', async () => {
  const given: unknown[] = [];
  const fxService = { getRate: () => Promise.reject(new Error()), convertToUsd: () => Promise.reject(new Error()) };
  const account = { id: 'paper', presetId: 'mock-simulator', presetConfig: { cash: '7' } };
  const broker = await createBroker(account, { ...engines('/nowhere'), fxService });
  expect([broker.brokerEngine, broker.id, broker.label, (await broker.getAccount()).totalCashValue]).toEqual([
    'mock',
    'paper',
    'paper',
    '7',
  ]);
  // The preset's form refuses this value before an engine is loaded, hence the preset's label in
  // the message.
  await expect(createBroker({ ...account, presetConfig: { cash: 'much' } }, engines('/nowhere'))).rejects.toThrow('do not fit Simulator');
  await expect(createBroker({ ...account, presetId: 'none' }, engines('/nowhere'))).rejects.toThrow('Unknown broker preset: none');

  const loadBrokerEngine = () =>
    Promise.resolve({
      configSchema: { parse: () => undefined },
      // Records the config it was given and hands back the broker built above, now with a
      // `setFxService` that records too. The order in `given` thus shows that the converter is set
      // after creation, and that the text '7' arrived as the number 7.
      createBroker: (config: unknown) => (given.push(config), Object.assign(broker, { setFxService: (fx: unknown) => given.push(fx) })),
    });
  await createBroker({ ...account, keyless: true }, { loadBrokerEngine, fxService });
  expect(given).toEqual([{ id: 'paper', label: 'paper', brokerConfig: { cash: 7, keyless: true } }, fxService]);
});

const pack = (fields: string) => `
  export const configSchema = { parse: (value) => value };
  export const createBroker = () => ({});
  ${fields}`;
const good = pack('export const BROKER_PACK_API_VERSION = 1, BROKER_ENGINE = "ccxt";');

/**
 * Installs a complete pack first and then overwrites only its entry module, so whatever fails
 * afterwards comes from that code and not from the installation around it.
 */
async function homeWithPack(code: string) {
  const home = await tempHome();
  await installFileVenue(home.root);
  const entry = home.path('runtime/broker-packs/ccxt/releases/1.0.0/index.js');
  await writeFile(entry, code);
  return Object.assign(home, { entry });
}

test.for([
  ['export const BROKER_PACK_API_VERSION = 2, BROKER_ENGINE = "ccxt";', 'API version mismatch (expected 1)'],
  ['export const BROKER_PACK_API_VERSION = 1, BROKER_ENGINE = "ibkr";', 'engine mismatch (got ibkr)'],
  ['throw new Error("broken inside");', 'broken inside'],
] as const)('a pack with %s does not load, and is looked at again next time', async ([fields, reason]) => {
  await using home = await homeWithPack(pack(fields));
  const { loadBrokerEngine } = engines(home.root, { BRIVORA_LAUNCHER: 'dev' });
  await expect(loadBrokerEngine('ccxt')).rejects.toMatchObject({
    code: 'BROKER_PACK_UNAVAILABLE',
    engine: 'ccxt',
    message: `Installed broker pack "ccxt" failed to load: ${reason}`,
  });
  // The repaired file lies at the same path. It loads because the failed promise was dropped from
  // the loader's map and the next import uses an address with a retry number.
  await writeFile(home.entry, good);
  // Two calls at once must share one load, so both get the identical object.
  const [first, second] = await Promise.all([loadBrokerEngine('ccxt'), loadBrokerEngine('ccxt')]);
  expect(first).toBe(second);
});

test('a development run takes packs from the source tree, unless they are forbidden', async () => {
  await using home = await tempHome();
  const source = home.path('packages/uta-broker-ccxt/src/index.ts');
  await mkdir(dirname(source), { recursive: true });
  await writeFile(source, good);
  const load = (env: NodeJS.ProcessEnv) => engines(home.root, env).loadBrokerEngine('ccxt');
  expect(await load({ BRIVORA_LAUNCHER: 'dev' })).toHaveProperty('createBroker');
  expect(await load({ BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '1' })).toHaveProperty('createBroker');
  const missing = 'Broker support for "ccxt" is not installed. Install it from the Trading screen.';
  await expect(load({})).rejects.toThrow(missing);
  await expect(load({ BRIVORA_LAUNCHER: 'dev', BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '0' })).rejects.toThrow(missing);

  // An installed pack with a broken pointer is an error even where source packs are allowed. Only
  // the explicit preference passes it by, since that is decided before the pointer is read.
  await installFileVenue(home.root);
  await writeFile(home.path('runtime/broker-packs/ccxt/active.json'), '{}');
  const development = { BRIVORA_LAUNCHER: 'dev' };
  await expect(load(development)).rejects.toThrow('Installed broker pack "ccxt" is invalid: Broker-pack pointer mismatch for ccxt');
  expect(await load({ ...development, BRIVORA_BROKER_PACK_PREFER_WORKSPACE: '1' })).toHaveProperty('createBroker');
  // A name that every plain object inherits must not pass for a known engine.
  await expect(engines(home.root).loadBrokerEngine('toString')).rejects.toThrow('Unknown broker engine "toString"');
});
