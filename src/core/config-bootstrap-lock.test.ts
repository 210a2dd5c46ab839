/*
 * Takes the bootstrap lock in temporary homes and checks its order, its release, the message of a
 * wait that ran out and the record it leaves on disk. Short polls of 1 ms keep the waiting tests
 * quick.
 */
import { readdir, readFile } from 'node:fs/promises';
import { acquireRuntimeLock } from '@corvask/guardian-runtime/runtime-lock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { withConfigBootstrapLock } from './config-bootstrap-lock.ts';

test('runs take turns, and a failed one gives the lock back', async () => {
  await using home = await tempHome();
  const lockDir = home.path('config-bootstrap.lock');
  let running = 0;
  const runLocked = async (index: number) => {
    running += 1;
    expect(running).toBe(1);
    // Gives way once while still counted, so that an overlapping run would find 2 above.
    await new Promise(setImmediate);
    running -= 1;
    if (index === 1) throw new Error('failed run');
    return index;
  };
  const runs = [0, 1, 2].map((index) => withConfigBootstrapLock(() => runLocked(index), { lockDir, env: {}, pollMs: 1 }));
  expect(await Promise.allSettled(runs)).toMatchObject([{ value: 0 }, { reason: new Error('failed run') }, { value: 2 }]);
  // Not even the lock's directory stays behind, although the second run threw.
  expect(await readdir(home.root)).toEqual([]);
});

test('a wait that takes too long names who holds the lock', async () => {
  await using home = await tempHome();
  const lockDir = home.path('config-bootstrap.lock');
  const held = await acquireRuntimeLock(lockDir, { launcher: 'desktop' });
  // This very process is the holder, hence its own pid in the message.
  await expect(withConfigBootstrapLock(async () => undefined, { lockDir, env: {}, waitMs: 5, pollMs: 1 })).rejects.toThrow(
    `Timed out waiting for config bootstrap owned by desktop pid=${process.pid}`,
  );
  await held.release();
});

// A pid of 'abc' and start times of '-1' and '0' are left out of the record rather than stored
// wrong.
test.for([
  [{}, { launcher: 'standalone-config-bootstrap' }],
  [
    { BRIVORA_LAUNCHER: 'x', BRIVORA_GUARDIAN_PID: '4242', BRIVORA_GUARDIAN_STARTED_AT: '-1' },
    { launcher: 'x-config-bootstrap', guardianPid: 4242 },
  ],
  [{ BRIVORA_GUARDIAN_PID: 'abc', BRIVORA_GUARDIAN_STARTED_AT: '0' }, { launcher: 'standalone-config-bootstrap' }],
] as const)('the lock records what %j says of its holder', async ([env, details]) => {
  await using home = await tempHome();
  const lockDir = home.path('config-bootstrap.lock');
  const taken = { hostname: expect.any(String), acquiredAt: expect.any(String) };
  // Reads the record from within the run, because the directory is gone once the run ends. The
  // lock's directory holds it as its first entry.
  const record = async () =>
    JSON.parse(await readFile(home.path('config-bootstrap.lock', (await readdir(lockDir))[0] ?? ''), 'utf8')) as { details: unknown };
  expect((await withConfigBootstrapLock(record, { lockDir, env })).details).toEqual({ ...details, ...taken });
});
