/*
 * Runs the probe against a terminal that the tests play themselves, with a clock they move by
 * hand, so no agent is started and no real time has to pass. A test waits until the probe has
 * spawned its terminal, then prints, lets the program exit, aborts or advances the clock, and
 * compares the result. Transcript growth is measured on real files in a temporary home.
 */
import { appendFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { SessionTerminationError } from '../sessions/process-stop.ts';
import { runHeadlessProbe, type HeadlessProbeOptions, type ProbeTerminal } from './diagnostic-probe.ts';

/** A terminal whose program a test plays itself. */
function stage(options: Partial<HeadlessProbeOptions> = {}) {
  const clock = manualClock();
  const abort = new AbortController();
  const exit = Promise.withResolvers<Parameters<Parameters<ProbeTerminal['onExit']>[0]>[0]>();
  // Ending the program makes it exit, as a real one would, with signal 15; a test can make this
  // fail to play an agent that cannot be ended.
  const terminateTree = vi.fn(async () => exit.resolve({ code: 0, signal: 15 }));
  const readers: ((chunk: Buffer) => void)[] = [];
  const terminal: ProbeTerminal = {
    pid: 7,
    onData: (handler) => void readers.push(handler),
    // Going through a promise, an exit reaches the handler even if it was resolved before the
    // probe subscribed, and only the first one counts.
    onExit: (handler) => void exit.promise.then(handler),
    terminateTree,
  };
  const spawn = vi.fn<HeadlessProbeOptions['pty']['spawn']>(() => terminal);
  const result = runHeadlessProbe({
    command: ['agent', '--resume'],
    cwd: '/work',
    env: { PWD: '/link' },
    prompt: 'Who are you?',
    timeoutMs: 20_000,
    transcriptDir: null,
    signal: abort.signal,
    pty: { spawn },
    clock,
    log: recordedLogger().logger,
    ...options,
  });
  // Keeps a rejection that comes before the test awaits the result from being reported as
  // unhandled; the test still gets it from the same promise.
  result.catch(() => undefined);
  return { clock, abort, exit, spawn, terminateTree, result, print: (text: string) => readers.forEach((read) => read(Buffer.from(text))) };
}

test('a probe tells what the agent printed and what it added to its records', async () => {
  await using home = await tempHome({
    'grown.jsonl': '{"n":0}\n',
    'same.jsonl': '{}\n',
    'other.txt': '',
    'folder.jsonl/x': '',
  });
  const ready = vi.fn<(pid: number) => void>();
  const at = stage({ transcriptDir: home.root, transcriptFileRe: /\.jsonl$/, ready });
  // The probe notes the file sizes before it spawns, so only what is appended after this point
  // counts as growth.
  await eventually(() => expect(ready).toHaveBeenCalledWith(7));
  expect(at.spawn).toHaveBeenCalledWith('agent', ['--resume', 'Who are you?'], { cols: 80, rows: 24, cwd: '/work', env: { PWD: '/link' } });
  for (const name of ['grown.jsonl', 'other.txt']) await appendFile(home.path(name), '{"n":1}\n\n2\n3\n4\n5\nno JSON\n');
  await appendFile(home.path('new.jsonl'), '{"last":true}');
  // More than twice the 8192 characters kept, so the buffer is already cut here; the 7 of "The
  // end" then push out 7 more.
  at.print('x'.repeat(20_000));
  at.print('The end');
  at.exit.resolve({ code: 1, signal: undefined });
  const { jsonlDelta, ...result } = await at.result;
  expect(result).toEqual({
    command: ['agent', '--resume', 'Who are you?'],
    cwd: '/work',
    envPWD: '/link',
    promptSent: 'Who are you?',
    exitCode: 1,
    signal: null,
    killed: false,
    durationMs: 0,
    transcriptDir: home.root,
    ptyOutputTail: `${'x'.repeat(8192 - 7)}The end`,
  });
  // Only matching files that grew are listed, sorted here because their order is not part of the
  // check. The 25 appended bytes take grown.jsonl from 8 to 33; its old line and the blank one are
  // left out, and a line that is no JSON stays as text.
  expect(jsonlDelta.toSorted((a, b) => a.sizeBefore - b.sizeBefore)).toEqual([
    { file: 'new.jsonl', sizeBefore: 0, sizeAfter: 13, tail: [{ last: true }] },
    { file: 'grown.jsonl', sizeBefore: 8, sizeAfter: 33, tail: [{ n: 1 }, 2, 3, 4, 5, 'no JSON'] },
  ]);
});

test('an agent that goes on is ended, when its time is over and when somebody says so', async () => {
  const [late, stopped] = [stage({ transcriptDir: '/no/records' }), stage()];
  // An abort before the spawn would reject the probe instead of ending a running agent.
  await eventually(() => expect([late.spawn, stopped.spawn].map(({ mock }) => mock.calls.length)).toEqual([1, 1]));
  await late.clock.advance(20_000);
  stopped.abort.abort('user-stop');
  // A missing transcript directory gives an empty list, not an error.
  expect(await late.result).toMatchObject({ killed: true, signal: 15, jsonlDelta: [] });
  expect(await stopped.result).toMatchObject({ killed: false, interruptionReason: 'user-stop' });
  expect(late.terminateTree).toHaveBeenCalledOnce();
});

test('an agent that cannot be ended is told, with the way to try again', async () => {
  const { abort, result, terminateTree, spawn } = stage();
  await eventually(() => expect(spawn).toHaveBeenCalled());
  terminateTree.mockRejectedValueOnce(new Error('still running'));
  abort.abort('user-stop');
  const error = await result.catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(SessionTerminationError);
  await (error as SessionTerminationError).retry();
  expect(terminateTree).toHaveBeenCalledTimes(2);
});

test('nothing is started for a prompt that could be run as a command', async () => {
  await using home = await tempHome({ 'agent.cmd': 'something of its own' });
  const { result, spawn } = stage({ command: [home.path('agent.cmd')], platform: 'win32' });
  await expect(result).rejects.toMatchObject({ code: 'unsupported_windows_batch_shim' });
  // A signal that is already aborted rejects with its own reason, unwrapped.
  await expect(stage({ signal: AbortSignal.abort('user-stop') }).result).rejects.toBe('user-stop');
  expect(spawn).not.toHaveBeenCalled();
});
