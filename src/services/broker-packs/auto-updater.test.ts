/*
 * Runs the updater against hosts with packs for 1.0.0 and 1.1.0 and a temporary home that holds
 * what the older one installed. One test puts five engines into five different states, reconciles
 * once and compares the whole report, then the local statuses and the number of restarts. The
 * other only asks whether a timer is set, since its clock is never advanced.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { packHost } from '#test/pack-host.ts';
import { reconcileInstalledBrokerPacks, scheduleInstalledBrokerPackReconciliation } from './auto-updater.ts';
import { installBrokerPack } from './installer.ts';
import { getBrokerPackLocalStatus } from './pack-status.ts';
import { resolveActiveBrokerPack } from './resolve-pack.ts';
import { rootsIn } from '#test/roots.ts';

test('after an update of the application the installed packs follow, and the trading service restarts once', async () => {
  await using old = await packHost();
  await using next = await packHost({ version: '1.1.0' });
  await using home = await tempHome();
  for (const engine of ['ccxt', 'alpaca', 'ibkr', 'leverup', 'longbridge'] as const) {
    await old.publish(engine, 'old');
    // alpaca is published but not installed, so it must come out as missing and not be brought in
    // by the update.
    if (engine !== 'alpaca') await installBrokerPack(engine, { ...rootsIn(home.root), env: old.env, version: old.version });
    await next.publish(engine, 'new');
  }
  // The catalogue's digest no longer fits the archive, so ibkr is tried and fails while the others
  // go on.
  await next.changeCatalog('ibkr', { sha256: 'a'.repeat(64) });
  await writeFile(home.path('runtime/broker-packs/leverup/active.json'), '{}'); // broken otherwise than by its age
  const manifest = (await resolveActiveBrokerPack('longbridge', home.root))?.root + '/broker-pack.json';
  // Another API number makes the installed release broken, yet its version can still be read,
  // which gets longbridge into `checked`. leverup, whose pointer is empty, stays out.
  await writeFile(manifest, (await readFile(manifest, 'utf8')).replace('"apiVersion": 1', '"apiVersion": 2'));
  const longbridge = await getBrokerPackLocalStatus('longbridge', { ...rootsIn(home.root), env: {}, version: old.version });
  expect(longbridge).toMatchObject({ installed: false, source: 'broken', version: '1.0.0', updateAvailable: true });
  let restarts = 0;
  const restart = { triggered: true, ready: true };
  const options = {
    ...rootsIn(home.root),
    env: next.env,
    version: next.version,
    // Counts the call, then gives the same object that the report must hand on.
    restartUTA: () => Promise.resolve(((restarts += 1), restart)),
  };
  expect(await reconcileInstalledBrokerPacks(options)).toEqual({
    checked: ['ccxt', 'ibkr', 'longbridge'],
    updated: ['ccxt', 'longbridge'],
    failed: [{ engine: 'ibkr', error: expect.stringContaining('checksum mismatch') as string }],
    restart,
  });
  expect(await getBrokerPackLocalStatus('ibkr', options)).toMatchObject({ version: '1.0.0', updateAvailable: true });
  expect(await getBrokerPackLocalStatus('alpaca', options)).toEqual({ engine: 'alpaca', installed: false, source: 'missing' });
  expect(restarts).toBe(1);
});

// Only '0' switches the update off: 'false' still leaves the timer of 1500 ms.
test.for<[NodeJS.ProcessEnv, number[]]>([
  [{}, [1500]],
  [{ BRIVORA_BROKER_PACK_AUTO_UPDATE: 'false' }, [1500]],
  [{ BRIVORA_BROKER_PACK_AUTO_UPDATE: '0' }, []],
  [{ NODE_ENV: 'test' }, []],
  [{ BRIVORA_LAUNCHER: 'dev' }, []],
])('a start under %o looks after %o ms', ([env, waiting]) => {
  const clock = manualClock();
  scheduleInstalledBrokerPackReconciliation({ ...rootsIn('/nowhere'), env, clock, restartUTA: () => Promise.reject(new Error('not now')) });
  expect(clock.waiting()).toEqual(waiting);
});
