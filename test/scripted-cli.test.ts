/*
 * Plays scripted steps as a real process and within the test's own, and compares what comes out,
 * how it ends and which lines it received. Further tests cover a line that breaks the script, and
 * behaviour that takes a real process.
 */
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { BROKEN_SCRIPT, type CliStep } from './cli-steps.ts';
import { scriptedChild, scriptedProgram } from './scripted-cli.ts';

const steps: CliStep[] = [
  { whenever: { type: 'ping' }, answer: { pong: '$.id' } },
  { expect: { type: 'open', at: { deep: [1] } } },
  { answer: { to: '$.at.name' } },
  { print: 'stray' },
  { exit: 3 },
];
const input = ['{"type":"ping","id":0}', '{"type":"open","at":{"deep":[1],"name":"x"}}', ''].join('\n');
/**
 * The ping's `$.id` gives 0 and the open line's `$.at.name` gives "x"; printed text gets no line
 * break.
 */
const output = '{"pong":0}\n{"to":"x"}\nstray';

test('a scripted agent plays the same as a process and without one', async () => {
  await using home = await tempHome();
  const program = await scriptedProgram(home.path('steps.json'), steps);
  const [command = '', ...args] = program.command;
  const played = scriptedChild(steps);
  for (const child of [spawnChild(command, args, { stdio: 'pipe' }), played.child]) {
    // Listened for before the output is read, since the exit may come while `text` still waits for
    // the stream's end.
    const ended = new Promise((resolve) => child.on('exit', (...how) => resolve(how)));
    child.stdin.write(input);
    expect(await text(child.stdout)).toBe(output);
    expect(await ended).toEqual([3, null]);
  }
  expect(await program.received()).toEqual(played.received);
});

test('a line that the script does not expect ends it', async () => {
  const { child } = scriptedChild([{ expect: { a: 1 } }]);
  const ended = new Promise((resolve) => child.on('exit', resolve));
  child.stdin.write('{"a":2}\n');
  expect(await text(child.stderr)).toBe('expected {"a":1}, got {"a":2}');
  expect(await ended).toBe(BROKEN_SCRIPT);
});

test('a scripted process can be as unruly as a real one', async () => {
  await using home = await tempHome();
  const unruly = (['close-input', 'ignore-sigterm', 'leave-child'] as const).map((act) => ({ act }));
  const { command } = await scriptedProgram(home.path('steps.json'), [...unruly, { print: 'up' }, { wait: 60_000 }]);
  const child = spawnChild(command[0] ?? '', command.slice(1), { stdio: 'pipe', detached: true });
  const refused = once(child.stdin, 'error');
  // 'up' is printed after the three unruly acts, so its arrival shows that standard input is
  // closed and SIGTERM ignored. Writing earlier could miss the EPIPE.
  await once(child.stdout, 'data');
  child.stdin.write('x');
  expect(await refused).toMatchObject([{ code: 'EPIPE' }]);
  child.kill('SIGTERM');
  const closed = once(child, 'close');
  child.kill('SIGKILL');
  expect(await once(child, 'exit')).toEqual([null, 'SIGKILL']);
  expect(child.stdout.readableEnded).toBe(false); // its child holds the pipe
  // The negative number reaches the whole process group, which `detached` set up with the child as
  // its leader. The process left behind is in it, and 'close' waits until that one lets go of the
  // pipes.
  process.kill(-(child.pid ?? 0), 'SIGKILL');
  await closed;
});
