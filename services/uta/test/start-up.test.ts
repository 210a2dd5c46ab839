/*
 * Starts the trading account service as a real process and judges it from outside, by its HTTP
 * answers, its collected output and the way it ends. The first two tests fill a temporary home
 * with config and stored state before the start, because what they check is what a start makes of
 * them. The last one needs no home: it imports the entry in a bare Node process and expects
 * nothing to run.
 */
import { execFile } from 'node:child_process';
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { startUTA } from '#test/servers.ts';

/**
 * Parsing here makes an entry that the schema rejects fail in the test and not in the service.
 * Since "more" is spread last, it can replace the preset, as the account "real" does.
 */
const account = (id: string, more: object = {}) => utaConfigSchema.parse({ id, presetId: 'mock-simulator', ...more });

test('starts what can start, says what cannot, and keeps a second service off the home', async () => {
  await using home = await tempHome({
    'data/config/trading.json': { observeExternalOrdersEvery: 'soon', keylessDataSources: ['binance', 'binance'] },
    'data/config/snapshot.json': { enabled: false },
    'data/trading/paper/commit.json': { commits: [], head: null },
    'data/trading/throwaway/commit.json': { commits: [], head: null },
  });
  // Five ways through a start: "paper" runs although its guard is unknown, "binance-readonly" is
  // turned off, "real" has no broker support installed, "broken" has a guard without its settings,
  // and "throwaway" is purged with its stored commits. So "paper" alone is left in the list.
  const accounts = [
    account('paper', { guards: [{ type: 'odd\n[uta]\u2028forged\u001b[2J' }] }),
    account('binance-readonly', { enabled: false }),
    account('real', { presetId: 'alpaca', presetConfig: { apiKey: 'a', apiSecret: 'b' } }),
    account('broken', { guards: [{ type: 'symbol-whitelist' }] }),
    account('throwaway', { ephemeral: true }),
  ];
  await writeUTAsConfig(() => accounts, home.root);
  // The password holds a slash and an at sign itself, so the masked line expected below comes out
  // right only when everything up to the last at sign is hidden.
  const env = { HTTPS_PROXY: 'http://me:se/cr@et@proxy.example:8080', BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '0' };
  await using service = await startUTA(home.root, env);
  expect((await service.get('/api/trading/uta')).body.utas.map(({ id }: { id: string }) => id)).toEqual(['paper']);
  await expect(access(home.path('data/trading/throwaway'))).rejects.toThrow();
  const output = service.output();
  // In the guard line the line feed, U+2028 and the escape character of the type have each become
  // a space, so a configured name cannot begin a log line of its own.
  for (const line of [
    '[uta] outbound proxy detected (http://***@proxy.example:8080) — bridging into CCXT exchanges',
    'startup: purging ephemeral UTA throwaway',
    'guard: unknown type "odd [uta] forged [2J", skipped',
    '[uta] failed to init "real": Broker support for "alpaca" is not installed',
    '[uta] failed to init "broken": symbol-whitelist guard requires',
    'observeExternalOrdersEvery "soon" is not a duration (e.g. "15m") — falling back to 15m',
    '(10s pending lane; external-order observation every 15m)',
    `[uta] listening on ${service.url}`,
  ]) {
    expect(output).toContain(line);
  }
  expect(output).not.toMatch(/keyless data sources enabled|snapshot scheduler started/);

  // It gets a free port of its own, so the two can clash over the home but not over the port.
  await using second = await startUTA(home.root);
  // Code 1 without a signal means that it gave up by itself. The start above returns at all
  // because it also waits for the end of the process.
  expect(await second.ended).toEqual([1, null]);
  expect(second.output()).toMatch(/\[uta\] fatal:.*uta\.lock is in use: held by standalone/);
  expect((await service.get('/__uta/health')).body).toMatchObject({ ok: true, utas: 1 });
});

test('what an account is worth is noted at a start, unless that was done a moment ago', async () => {
  // One hour old, so the first start adds a snapshot and there are two. The second start finds one
  // that is moments old and adds none, so there are still two.
  const old = { timestamp: new Date(Date.now() - 3_600_000).toISOString(), account: { baseCurrency: 'USD', netLiquidation: '1' } };
  await using home = await tempHome({ 'data/trading/paper/snapshots/chunk-0001.jsonl': `${JSON.stringify(old)}\n` });
  await writeUTAsConfig(() => [account('paper')], home.root);
  for (const start of [1, 2]) {
    // Disposed of at the end of each round, which frees the home for the next start.
    await using service = await startUTA(home.root);
    const snapshots = async () => (await service.get('/api/trading/uta/paper/snapshots')).body.snapshots;
    await eventually(async () => expect(await snapshots(), `start ${start}`).toHaveLength(2));
  }
});

test('a host that starts the service itself loads the entry without starting it', async () => {
  const entry = resolve(import.meta.dirname, '../src/main.ts');
  // The flag has to be set before the entry is evaluated, hence the dynamic import: a static one
  // would run first. JSON.stringify turns the path into a valid string literal, also when it holds
  // backslashes.
  const script = `globalThis.__BRIVORA_INTERNAL_ROLE_DISPATCH__ = true;
    console.log(Object.keys(await import(${JSON.stringify(entry)})));`;
  // Resolves when the process has exited with code 0, so an entry that kept a server open would
  // hang here. The exact match below also rules out any other line on stdout.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]);
  expect(stdout).toBe("[ 'startUTAService' ]\n");
});
