// Kills a writing process at random moments, again and again on the same homes. For a long run:
//   CRASH_ROUNDS=500 npx vitest run test/crash-loop.test.ts
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { isTemporaryName } from '@corvask/base/atomic-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { loadConfig } from '#src/core/config.ts';
import { crashStores } from './crash-stores.ts';
import { rootsIn } from './roots.ts';
import { testProgram } from './test-programs.ts';

const rounds = Number(process.env['CRASH_ROUNDS'] ?? 12);
const lanes = 6;

/**
 * Gives the highest number that each store acknowledged before the process died. It is killed after so many
 * acknowledgements, and not by the clock, so that a slow machine gets as far as a fast one.
 */
async function writeUntilKilled(home: string, afterWrites: number): Promise<Map<string, number>> {
  const writer = spawn(process.execPath, [await testProgram('crash-writer'), home], { stdio: ['ignore', 'pipe', 'inherit'] });
  const acknowledged = new Map<string, number>();
  const closed = once(writer, 'close');
  let lines = 0;
  for await (const line of createInterface(writer.stdout)) {
    const [name = '', number] = line.split(' ');
    if (name !== 'ready') acknowledged.set(name, Number(number));
    if (lines === afterWrites) void delay(Math.random() * (afterWrites === 0 ? 100 : 5)).then(() => writer.kill('SIGKILL'));
    lines += 1;
  }
  const [, signal] = (await closed) as [number | null, string | null];
  expect(signal, 'the writer ended by itself').toBe('SIGKILL');
  return acknowledged;
}

async function expectWholeFiles(home: string): Promise<void> {
  for (const file of await readdir(home, { recursive: true })) {
    if (!file.endsWith('.json') || file.split(sep).some(isTemporaryName)) continue;
    const text = await readFile(join(home, file), 'utf8');
    expect(() => JSON.parse(text) as unknown, `${file} holds ${JSON.stringify(text)}`).not.toThrow();
  }
}

test(`${rounds} kills lose no acknowledged write and block no start`, { timeout: 60_000 + rounds * 1000 }, async () => {
  let kills = 0;
  let writes = 0;
  await Promise.all(
    Array.from({ length: lanes }, async () => {
      await using home = await tempHome();
      while (kills < rounds) {
        kills += 1;
        const afterWrites = kills % 4 === 0 ? 0 : Math.ceil(Math.random() * 200); // 0: while it starts
        const acknowledged = await writeUntilKilled(home.root, afterWrites);
        await expectWholeFiles(home.root);
        await loadConfig(rootsIn(home.root), {});
        for (const [name, open] of Object.entries(crashStores)) {
          const expected = acknowledged.get(name) ?? 0;
          writes += expected > 0 ? 1 : 0;
          expect(await (await open(home.root)).last(), `${name}, killed after ${afterWrites} writes`).toBeGreaterThanOrEqual(expected);
        }
      }
    }),
  );
  expect(writes, 'no round got as far as writing').toBeGreaterThan(0);
});
