import { once } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { spawn as spawnPty } from '@lydell/node-pty';
import { expect, test } from 'vitest';
import { spawnChild, spawnTerminal } from './spawn-child.ts';

const LINKS = 'for f in /proc/$$/fd/*; do readlink $f; done; true';
const terminal = () => spawnTerminal(() => spawnPty('cat', [], { cwd: '/' }));

test.skipIf(process.platform !== 'linux')('neither a child nor a terminal inherits the open terminals', async () => {
  // Numbers that come free between the terminals are where a plain start lets them through.
  const spare = Array.from({ length: 12 }, () => openSync('/dev/null', 'r'));
  const first = terminal();
  spare.splice(6).forEach(closeSync);
  const second = terminal();
  spare.forEach(closeSync);

  const child = spawnChild('sh', ['-c', LINKS], { stdio: ['ignore', 'pipe', 'inherit'] });
  const seen = await text(child.stdout);
  expect(seen).toContain('/dev/null');
  expect(seen).not.toContain('ptmx');

  const inside = spawnTerminal(() => spawnPty('sh', ['-c', LINKS], { cwd: '/' }));
  let output = '';
  inside.onData((data) => (output += data));
  await new Promise((done) => inside.onExit(done));
  expect(output).toContain('/dev/pts/');
  expect(output).not.toContain('ptmx');

  // The channel to a child passes the same numbers.
  const talking = spawnChild(process.execPath, ['-e', 'process.send("hello"); process.disconnect()'], {
    stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
  });
  expect(await once(talking, 'message')).toContain('hello');
  await once(talking, 'close');

  const ends = [first, second].map((each) => new Promise((done) => each.onExit(done)));
  for (const each of [first, second]) each.kill('SIGKILL');
  await Promise.all(ends);
});

test('gives what the plain one gives: output, exit code, and the error of a missing program', async () => {
  const child = spawnChild(process.execPath, ['-e', 'console.log(1); process.exitCode = 3']);
  const closed = once(child, 'close');
  expect(await text(child.stdout)).toBe('1\n');
  expect(await closed).toEqual([3, null]);
  await expect(once(spawnChild('no-such-program-here', { cwd: '/' }), 'spawn')).rejects.toMatchObject({ code: 'ENOENT' });
});
