/*
 * Exercises the routes for trading accounts against real account files in a temporary home, with
 * fakes for the account manager and, where needed, an HTTP peer for the trading service. Each test
 * opens its own accounts, sends requests, and then compares the answer, the stored file and the
 * log of calls to the fakes. Together they pin down how masked keys are restored, when two
 * accounts count as the same one, and in which order storing, reconnecting and removing happen.
 */
import { access, mkdir } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { purgeEphemeralUTAs, readUTAsConfig, utaConfigSchema, writeUTAsConfig } from '../../core/accounts.ts';
import { tradingSchema } from '../../core/config-sections.ts';
import type { TradingModePolicy } from '../../services/trading-mode.ts';
import { routeClient } from '#test/route-client.ts';
import { createTradingConfigRoutes } from './trading-config.ts';

/**
 * Longer than the visible tail of a mask, so it shows as "****cret", while the three-letter
 * password "abc" shows as "****" alone.
 */
const key = 'a-long-stored-secret';
const okx = { id: 'okx-1', label: 'My OKX', presetId: 'okx', presetConfig: { mode: 'live', apiKey: key, secret: key, password: 'abc' } };
const custom = { id: 'custom', presetId: 'ccxt-custom', presetConfig: { exchange: 'kraken', apiKey: key, secret: key } };

/**
 * Builds the routes over a fresh home that holds the given accounts. The caller must bind the
 * result with "await using", because disposing of it disposes of the home.
 */
async function openAccounts({
  accounts = [],
  mode = 'pro',
  utaUrl = '',
  serviceStarts = false,
}: { accounts?: object[]; mode?: TradingModePolicy['mode']; utaUrl?: string; serviceStarts?: boolean } = {}) {
  const home = await tempHome();
  // Fixtures pass through the schema first, so a short one is stored in the form the schema gives
  // it.
  await writeUTAsConfig(() => accounts.map((account) => utaConfigSchema.parse(account)), home.root);
  const calls: string[] = [];
  // True until the first reconnect, which then stands for the start of the service.
  let starting = serviceStarts;
  const call = routeClient(
    createTradingConfigRoutes(
      {
        config: { trading: tradingSchema.parse({ keylessDataSources: ['okx'] }) },
        uta: { baseUrl: utaUrl, project: 'own' },
        tradingModePolicy: async () => ({ mode, source: 'config', envLocked: false, hasUTAConfig: true }),
        tradingAccountAdded() {
          calls.push('added');
          // Every addition is logged and answered with false, and the tests expect a reconnect to
          // follow it.
          return false;
        },
        // A restart is rejected, so a route that relied on one would not get a working service
        // here.
        restartUTA: () => Promise.reject(new Error('nobody supervises it')),
        utaManager: {
          async reconnectUTA(id) {
            // The simulated start purges throwaway accounts from the file, once. Later reconnects
            // leave the file alone.
            if (starting) await purgeEphemeralUTAs(await readUTAsConfig(home.root), home.root);
            starting = false;
            calls.push(`reconnect ${id}`);
            return { success: true };
          },
          async removeUTA(id) {
            // The count is read at the moment of the call and so tells the order: "of 1" means the
            // account was still stored, "of 0" that it had gone before.
            calls.push(`remove ${id} of ${(await readUTAsConfig(home.root)).length}`);
          },
        },
      },
      { home: home.root, appHome: home.root, env: {} },
    ),
  );
  // Reads the file anew at each call, so the tests see what was stored and not what was answered.
  const storedAccounts = () => readUTAsConfig(home.root);
  return { home, call, calls, storedAccounts, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('no answer tells a key, and masked ones that come back keep the stored ones', async () => {
  await using accounts = await openAccounts({ accounts: [okx] });
  const masked = { ...okx.presetConfig, apiKey: '****cret', secret: '****cret', password: '****' };
  const [, listed] = (await accounts.call('GET', '/')) as [number, { utas: object[] }];
  expect(listed.utas).toMatchObject([{ id: 'okx-1', label: 'My OKX', presetConfig: masked }]);
  // Sends back the listed account with two keys still masked and one replaced. The masked ones
  // must resolve to the stored values, and the new secret must win.
  const edited = { ...listed.utas[0], readOnly: true, presetConfig: { ...masked, secret: 'a-new-secret' } };
  expect(await accounts.call('PUT', '/uta/okx-1', edited)).toMatchObject([200, { readOnly: true, presetConfig: masked }]);
  expect(await accounts.storedAccounts()).toMatchObject([
    { readOnly: true, presetConfig: { ...okx.presetConfig, secret: 'a-new-secret' } },
  ]);
  expect(accounts.calls).toEqual(['reconnect okx-1']);
});

// Each row is an edit laid over a stored account. The second and third send a masked key along
// with a changed preset or a changed exchange: restoring the key there would hand it to another
// broker, so the edit is refused.
test.for<[stored: { id: string; presetId: string }, edit: object, status: number, error: string]>([
  [okx, { id: 'other' }, 400, 'Body id must match URL id'],
  [okx, { presetId: 'bitget', presetConfig: { apiKey: '****cret' } }, 400, 'The stored keys belong to another broker.'],
  [custom, { presetConfig: { exchange: 'evil', apiKey: '****cret' } }, 400, 'The stored keys belong to another broker.'],
  [okx, { guards: 'none' }, 400, 'Validation failed'],
  [{ id: 'paper', presetId: 'mock-simulator' }, { ephemeral: true }, 400, 'An account cannot become a throwaway one'],
])('%o cannot become %o', async ([account, edit, status, error]) => {
  await using accounts = await openAccounts({ accounts: [account] });
  const before = await accounts.storedAccounts();
  const answer = await accounts.call('PUT', `/uta/${account.id}`, { ...account, ...edit });
  expect(answer).toMatchObject([status, { error: expect.stringContaining(error) }]);
  // A refused edit must leave the file as it was and must not reach the manager.
  expect([await accounts.storedAccounts(), accounts.calls]).toEqual([before, []]);
});

test('an account goes to another broker with keys of its own, and out of service before the answer', async () => {
  await using accounts = await openAccounts({ accounts: [custom] });
  // The key is typed in full, so unlike a masked one it may go along with a new exchange.
  const moved = { ...custom, enabled: false, presetConfig: { exchange: 'okx', apiKey: 'new' } };
  expect(await accounts.call('PUT', '/uta/custom', moved)).toMatchObject([200, { enabled: false }]);
  // Repeating the edit succeeds but changes nothing, which is why the log below holds a single
  // removal.
  expect(await accounts.call('PUT', '/uta/custom', moved)).toMatchObject([200, {}]);
  expect(await accounts.call('PUT', '/uta/none', { id: 'none' })).toMatchObject([
    422,
    { error: expect.stringMatching(/^UTA "none" not found/) },
  ]);
  expect(accounts.calls).toEqual(['remove custom of 1']);
});

test('new accounts: one for each brokerage account, any number of simulators', async () => {
  await using accounts = await openAccounts({ accounts: [okx] });
  // Without its id the copy is a request for a new account with the same broker identity. The 409
  // names the existing account but leaves out its configuration.
  const { id: _id, ...again } = okx;
  const existing = { id: 'okx-1', label: 'My OKX', presetId: 'okx' };
  expect(await accounts.call('POST', '/uta', again)).toEqual([409, { error: 'A UTA already exists for this broker identity', existing }]);
  const simulator = { presetId: 'mock-simulator', presetConfig: { cash: 5 } };
  // Both simulators have the same configuration, and neither is taken for a duplicate.
  const made = [await accounts.call('POST', '/uta', simulator), await accounts.call('POST', '/uta', { ...simulator, label: 'Two' })];
  expect(made).toMatchObject([
    [201, { enabled: true, presetConfig: { cash: 5 } }],
    [201, { label: 'Two' }],
  ]);
  const ids = (await accounts.storedAccounts()).map(({ id }) => id);
  expect(new Set(ids).size).toBe(3);
  // Index 0 is the seeded account, so the new ones are 1 and 2. Each is announced first and
  // reconnected afterwards.
  expect(accounts.calls).toEqual(['added', `reconnect ${ids[1]}`, 'added', `reconnect ${ids[2]}`]);
  // None of these bodies may store an account, so the count below stays at three. A masked key
  // fails for a new account, as there is no stored one to restore it from.
  for (const [body, status, error] of [
    [{}, 400, 'presetId is required'],
    [{ presetId: 'x' }, 400, 'Unknown broker preset: x'],
    [{ presetId: 'bybit', presetConfig: { apiKey: '****cret', secret: '****cret' } }, 400, 'Validation failed'],
    [{ presetId: 'alpaca', ephemeral: true }, 400, 'Validation failed'],
    ['{', 500, 'SyntaxError'],
  ] as const) {
    expect(await accounts.call('POST', '/uta', body)).toMatchObject([status, { error: expect.stringContaining(error) }]);
  }
  expect(await accounts.storedAccounts()).toHaveLength(3);
});

const demo = { apiKey: key, secret: key, password: 'abc' };
/**
 * Every gateway shares one id and preset, so the rows differ only in their connection settings.
 */
const gateway = (presetConfig: object) => ({ id: 'gateway', presetId: 'ibkr-tws', presetConfig });

test.for<[stored: object, given: { presetId: string; presetConfig: object }, status: number]>([
  [okx, { presetId: 'ccxt-custom', presetConfig: { exchange: 'okx', apiKey: key } }, 409],
  [okx, { presetId: 'ccxt-custom', presetConfig: { exchange: 'okx', apiKey: key, sandbox: true } }, 201],
  [okx, { presetId: 'ccxt-custom', presetConfig: { exchange: 'bybit', apiKey: key } }, 201],
  [
    { id: 'demo', presetId: 'ccxt-custom', presetConfig: { exchange: 'okx', sandbox: true, ...demo } },
    { presetId: 'okx', presetConfig: { mode: 'demo', ...demo } },
    409,
  ],
  [gateway({}), { presetId: 'ibkr-tws', presetConfig: { host: 'localhost' } }, 409],
  [gateway({ host: '127.0.0.1' }), { presetId: 'ibkr-tws', presetConfig: { port: '7497', clientId: 3 } }, 409],
  [gateway({}), { presetId: 'ibkr-tws', presetConfig: { port: 7496 } }, 201],
  [
    { id: 'wallet', presetId: 'hyperliquid', presetConfig: { walletAddress: '0xAb12', privateKey: key } },
    { presetId: 'hyperliquid', presetConfig: { walletAddress: '0xab12', privateKey: key } },
    409,
  ],
])('beside %o, %o is answered with %i', async ([stored, given, status]) => {
  await using accounts = await openAccounts({ accounts: [stored] });
  expect((await accounts.call('POST', '/uta', given))[0]).toBe(status);
  // Looks at the file as well as the status: only a 201 may add a second account.
  expect(await accounts.storedAccounts()).toHaveLength(status === 201 ? 2 : 1);
});

test('an edit cannot make two accounts of one brokerage account, and leaves those alone that are', async () => {
  const bitget = { id: 'bitget', presetId: 'bitget', presetConfig: { ...okx.presetConfig } };
  // The twin is seeded straight into the file, past the check of the routes. The bitget account
  // has the same keys but another preset, so it is no duplicate yet.
  await using accounts = await openAccounts({ accounts: [okx, { ...okx, id: 'twin' }, bitget] });
  expect(await accounts.call('PUT', '/uta/bitget', { ...okx, id: 'bitget' })).toEqual([
    409,
    { error: 'A UTA already exists for this broker identity', existing: { id: 'okx-1', label: 'My OKX', presetId: 'okx' } },
  ]);
  // The twin already shares its identity with okx-1, so an edit that only changes the label goes
  // through.
  expect((await accounts.call('PUT', '/uta/twin', { ...okx, id: 'twin', label: 'Twin' }))[0]).toBe(200);
  expect(await accounts.storedAccounts()).toMatchObject([okx, { label: 'Twin' }, bitget]);
});

test('no account is made at an exchange without coins', async () => {
  await using accounts = await openAccounts();
  const form = { presetId: 'ccxt-custom', presetConfig: { exchange: 'binanceusdm', apiKey: 'k', secret: 's' } };
  // The message has to begin with the exchange's id, and the file must stay empty.
  expect(await accounts.call('POST', '/uta', form)).toEqual([400, { error: expect.stringMatching(/^binanceusdm has no coins/) }]);
  expect(await accounts.storedAccounts()).toEqual([]);
});

test('what is nested too deeply to be read again is not stored', async () => {
  await using accounts = await openAccounts();
  let deep: object = {};
  // Wraps the object 3000 times, one level per turn.
  for (let level = 0; level < 3000; level += 1) deep = { deep };
  expect((await accounts.call('POST', '/uta', { presetId: 'mock-simulator', presetConfig: deep }))[0]).toBe(400);
  // The listing must still work afterwards, which it could not if an unreadable account had been
  // written.
  expect(await accounts.call('GET', '/')).toMatchObject([200, { utas: [] }]);
});

test('a throwaway account outlives the start of the service that it causes, and takes its data along when it goes', async () => {
  await using accounts = await openAccounts({ serviceStarts: true });
  const [, made] = await accounts.call('POST', '/uta', { presetId: 'mock-simulator', ephemeral: true });
  const { id } = made as { id: string };
  // Waits, because the second reconnect may come after the answer. The first one purges the new
  // account, so it must have been stored again for the check below to find it.
  await eventually(() => expect(accounts.calls).toEqual(['added', `reconnect ${id}`, `reconnect ${id}`]));
  expect(await accounts.storedAccounts()).toMatchObject([{ id, ephemeral: true }]);
  const data = accounts.home.path('data/trading', id);
  // The fake manager writes no trading data, so the directory is made by hand to show that
  // deleting the account removes it.
  await mkdir(data, { recursive: true });
  expect(await accounts.call('DELETE', `/uta/${id}`)).toEqual([200, { success: true, ephemeral: true }]);
  // Zero accounts at this point means the entry left the file before the manager was told.
  expect(accounts.calls.at(-1)).toBe(`remove ${id} of 0`);
  await expect(access(data)).rejects.toThrow('ENOENT');
  expect(await accounts.call('DELETE', `/uta/${id}`)).toEqual([404, { error: `Account "${id}" not found` }]);
});

/**
 * Tests a connection with a body that names no account. The options are spread last and can
 * therefore replace the stored okx account.
 */
async function attempt(options: Parameters<typeof openAccounts>[0]) {
  await using accounts = await openAccounts({ accounts: [okx], ...options });
  return accounts.call('POST', '/test-connection', { apiKey: '****cret' });
}

test('a connection test sends what the owner typed and gives what the service says', async () => {
  // The peer repeats the path and body it received inside a failing answer, so a single comparison
  // covers what was sent and how a 400 is passed on.
  await using service = await httpPeer(async (request, response) => {
    response.writeHead(400).end(JSON.stringify({ success: false, error: `${request.url} ${await text(request)}` }));
  });
  const sent = '/api/trading/test-connection {"apiKey":"****cret"}';
  // The base URL ends in a slash here, yet the path that arrives has only one. The masked key goes
  // out as typed, since no stored account was named.
  expect(await attempt({ utaUrl: `${service.url}/` })).toEqual([400, { success: false, error: sent }]);
  expect(await attempt({ utaUrl: 'http://127.0.0.1:1' })).toMatchObject([
    503,
    { success: false, error: expect.stringMatching(/ECONNREFUSED/) },
  ]);
  // The service is reachable in this case, so the 503 comes from the mode alone.
  expect(await attempt({ utaUrl: service.url, mode: 'lite' })).toMatchObject([
    503,
    { success: false, error: expect.stringMatching(/^Lite mode/) },
  ]);
});

test('a connection test of a stored account uses its stored keys, and never at another broker', async () => {
  await using service = await httpPeer(async (request, response) => void response.end(await text(request)));
  await using accounts = await openAccounts({ accounts: [custom], utaUrl: service.url });
  const edited = { ...custom, presetConfig: { ...custom.presetConfig, apiKey: '****cret', secret: 'a-new-secret' } };
  // What should arrive at the service: the id is gone, the masked key is replaced by the stored
  // one, and the typed secret is kept.
  const tried = { presetId: custom.presetId, presetConfig: { ...custom.presetConfig, secret: 'a-new-secret' } };
  expect(await accounts.call('POST', '/test-connection', edited)).toEqual([200, tried]);
  // The same masked key with another exchange is refused, so the stored key does not leave for it.
  const moved = { ...edited, presetConfig: { ...edited.presetConfig, exchange: 'elsewhere' } };
  expect(await accounts.call('POST', '/test-connection', moved)).toMatchObject([400, { error: expect.stringMatching(/another broker/) }]);
});

test('every engine tells who needs it, and every account what it lacks', async () => {
  // One account for each situation: an engine still to be installed, a disabled account, a
  // built-in engine and a preset that no longer resolves.
  const accounts = [
    okx,
    { id: 'off', presetId: 'alpaca', enabled: false },
    { id: 'paper', presetId: 'mock-simulator' },
    { id: 'old', presetId: 'gone' },
  ];
  await using settings = await openAccounts({ accounts });
  const [status, answer] = await settings.call('GET', '/broker-packs');
  const { packs, accounts: rows } = answer as { packs: { engine: string; requiredBy: string[] }[]; accounts: object[] };
  expect(status).toBe(200);
  // Accounts are named by label, or by id where there is none, as with "paper". The disabled
  // alpaca account does not count as needing its engine, whereas the keyless okx data source from
  // the configuration does.
  expect(packs.map(({ engine, requiredBy }) => [engine, ...requiredBy])).toEqual([
    ['mock', 'paper'],
    ['ccxt', 'My OKX', 'okx K-line vendor'],
    ['alpaca'],
    ['ibkr'],
    ['leverup'],
    ['longbridge'],
  ]);
  expect(rows).toMatchObject([
    { accountId: 'okx-1', engine: 'ccxt', state: 'needs-install', operational: false, action: 'install' },
    { accountId: 'off', configuredEnabled: false, state: 'needs-install' },
    { accountId: 'paper', engine: 'mock', state: 'ready', operational: true },
    { accountId: 'old', state: 'unsupported-preset', reason: 'Unknown broker preset: gone' },
  ]);
  // The mock engine is listed, yet it is not a pack that can be installed.
  expect(await settings.call('POST', '/broker-packs/mock/install')).toEqual([404, { error: 'Unknown broker pack: mock' }]);
});
