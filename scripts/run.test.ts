import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

test('what npm started ends with it', async () => {
  await using home = await tempHome({
    'scripts/run.mjs': await readFile(join(import.meta.dirname, 'run.mjs'), 'utf8'),
    'package-lock.json': 'lock',
    'node_modules/.installed-lock': createHash('sha256').update('lock').digest('hex'),
  });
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
