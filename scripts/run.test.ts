import { execFile, spawn } from 'node:child_process';
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

const checkout = async (below = '.') =>
  tempHome({
    [`${below}/scripts/run.mjs`]: await readFile(join(import.meta.dirname, 'run.mjs'), 'utf8'),
    [`${below}/package-lock.json`]: 'lock',
    [`${below}/node_modules/.installed-lock`]: hash('sha256', 'lock'),
  });

test('what npm started ends with it', async () => {
  await using home = await checkout();
  const command = `process.on('SIGTERM', () => { console.log('stopped in order'); process.exit(); }); console.log('up'); setTimeout(process.exit, 5000);`;
  // As npm does it: a shell that stays, and dies of a signal without passing it on.
  const shell = spawn('sh', ['-c', '"$@"; true', 'sh', process.execPath, home.path('scripts/run.mjs'), process.execPath, '-e', command], {
    env: { ...process.env, npm_lifecycle_event: 'start' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  shell.stdout.on('data', (data) => (output += data));
  await once(shell.stdout, 'data');
  shell.kill('SIGTERM');
  await once(shell.stdout, 'end'); // once the last process that could write has gone
  expect(output).toBe('up\nstopped in order\n');
});

test('on Windows, a checkout may lie below a name with a blank', async () => {
  await using home = await checkout('John Smith');
  const directory = home.path('John Smith');
  await writeFile(join(directory, 'start.mjs'), 'console.log(process.argv[2]);');
  const asWindows = ['--import', join(import.meta.dirname, '../test/other-system.mjs')];
  const command = [join(directory, 'scripts/run.mjs'), 'node', join(directory, 'start.mjs'), 'a & b'];
  const env = { ...process.env, AS_PLATFORM: 'win32' };
  expect((await promisify(execFile)(process.execPath, [...asWindows, ...command], { env })).stdout).toBe('a & b\n');
});

test.skipIf(process.platform !== 'linux')('the Node that came with the packages runs, also where npm took its link away', async () => {
  await using home = await checkout();
  const program = home.path(`node_modules/node-linux-${process.arch}/bin/node`);
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, '#!/bin/sh\necho brought along', { mode: 0o755 });
  await mkdir(home.path('node_modules/.bin'));
  await symlink('../node-linux-other/bin/node', home.path('node_modules/.bin/node'));
  const run = promisify(execFile)(process.execPath, [home.path('scripts/run.mjs'), 'node']);
  expect((await run).stdout).toBe('brought along\n');
});
