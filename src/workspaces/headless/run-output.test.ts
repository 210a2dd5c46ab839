/*
 * Checks how `RunOutput` turns the raw bytes of an agent into lines, progress reports, tails in
 * memory and log files. `openOutput` builds one with a small decoder, a clock moved by hand and a
 * recorded logger, and collects the output of each report in `told`. Tests push bytes in, then
 * mostly await `finish` before they look at tails and files, since it reads the last line without
 * a newline and waits for the writes.
 */
import { readFile, stat } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { headlessLogPaths } from './task-registry.ts';
import { RunOutput, type HeadlessDecoders, type RunOutputOptions } from './run-output.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

/** The decoders of a program that prints one word a line. */
const decoders: HeadlessDecoders = {
  extractHeadlessSessionId: (line) => /^id (.+)/.exec(line)?.[1],
  extractHeadlessOutputEvents(line) {
    if (line === 'broken') throw new Error('what is this');
    const [, kind, text = ''] = /^(say|grow|tool) (.*)/.exec(line) ?? [];
    if (kind === undefined) return [];
    // `grow a` becomes a text with `delta: true`, which is reported with a delay; `say a` is a
    // text of its own, reported at once.
    return kind === 'tool' ? [{ type: 'tool-start', id: text, name: text }] : [{ type: 'text', text, delta: kind === 'grow' }];
  },
  // With an event decoder present, this is asked only about lines whose events are blank or none,
  // and its answer never becomes the reply.
  extractHeadlessAssistantText: () => 'not asked for',
};

/**
 * Having this decoder switches the log from raw bytes to single lines, of which those starting
 * with `grow` are left out.
 */
const quiet: HeadlessDecoders = { ...decoders, keepHeadlessDiagnosticLine: (line) => !line.startsWith('grow') };

function openOutput(options: Partial<RunOutputOptions> = {}) {
  const clock = manualClock();
  const { logger: log, taken } = recordedLogger();
  const snapshots: HeadlessStructuredOutput[] = [];
  const output = new RunOutput({ decoders, clock, log, onProgress: ({ output: all }) => snapshots.push(all()), ...options });
  return { clock, taken, told: snapshots, output, print: (text: string) => output.stdout(Buffer.from(text)) };
}

test('lines are read whole, however they arrive', async () => {
  const ids: string[] = [];
  const { output, told, print, taken } = openOutput({ onSessionId: (id) => ids.push(id) });
  // Single bytes split ü, ß and the emoji between calls, so the incomplete characters must be held
  // back until their last byte.
  for (const byte of Buffer.from('id one\r\n\nsay Grüße 🙂\nbroken\nid two\n')) output.stdout(Buffer.from([byte]));
  // At 300,005 characters the unfinished line exceeds the limit of 262,144 and is dropped. What
  // follows, ` and`, is then read as a line of its own and gives no event.
  print(`tool ${'x'.repeat(300_000)}`);
  print(' and\ntool a');
  expect(await output.finish()).toMatchObject({
    agentSessionId: 'one',
    structured: { assistantText: 'Grüße 🙂', blocks: [{ type: 'text' }, { type: 'tool', id: 'a', status: 'failed' }] },
  });
  expect(ids).toEqual(['one']);
  // One report for `say`, one for `tool a`, which `finish` reads without its newline, and the last
  // from `finish` itself.
  expect(told.map(({ blocks }) => blocks.length)).toEqual([1, 2, 2]);
  expect(taken()).toContainEqual(expect.objectContaining({ msg: 'headless.line_not_read' }));
});

test('a reply is also found by adapters that know no events', async () => {
  const { output, told, print } = openOutput({ decoders: { extractHeadlessAssistantText: (line) => line.split(':')[1] } });
  // `noise` has no colon and gives no reply. The empty reply at the end must not replace `Yes`,
  // nor cause a report.
  print('noise\nreply: Yes\nreply: \n');
  expect((await output.finish()).structured).toMatchObject({ assistantText: 'Yes', blocks: [] });
  expect(told.length).toBe(2);
});

test('a reply that grows word by word is told once a second, and anything else at once', async () => {
  const { output, clock, told, print } = openOutput();
  // `splice(0)` empties the list, so each check sees only the reports since the one before.
  const texts = () => told.splice(0).map(({ assistantText, blocks }) => [assistantText, blocks.length]);
  print('grow a\ngrow b\n');
  expect(texts()).toEqual([]);
  await clock.advance(1000);
  expect(texts()).toEqual([['ab', 1]]);
  // The growth starts a timer, but the tool publishes at once and cancels it. One report therefore
  // carries both changes.
  print('grow c\ntool t\n');
  expect(texts()).toEqual([['abc', 2]]);
  print('grow d\n');
  // Unlike `finish`, `close` drops the pending growth without a last report.
  await output.close();
  await clock.advance(1000);
  expect(texts()).toEqual([]);
});

test('the files of a run hold what it printed and what that means, for their owner alone', async () => {
  await using home = await tempHome();
  const files = headlessLogPaths(home.path('logs'), 'run-1');
  const { output, print } = openOutput({ files, decoders: quiet });
  print('tool a\n\ngrow b\n');
  output.stderr(Buffer.from('warning\n'));
  output.note('The agent was not found');
  // Without a newline this line is logged only by `finish`, and no newline is added to it.
  print('say c');
  const result = await output.finish();
  expect(result).toMatchObject({ stdoutTail: 'tool a\n\nsay c', stderrTail: 'warning\nThe agent was not found\n' });
  expect(JSON.parse(await readFile(files.structured, 'utf8'))).toEqual(result.structured);
  expect(await readFile(files.stdout, 'utf8')).toBe(result.stdoutTail);
  expect(await readFile(files.stderr, 'utf8')).toBe(result.stderrTail);
  const modes = await Promise.all([home.path('logs'), ...Object.values(files)].map(async (path) => (await stat(path)).mode & 0o777));
  // Windows does not keep these permission bits.
  if (process.platform !== 'win32') expect(modes).toEqual([0o700, 0o600, 0o600, 0o600]);
});

test('a log ends at 16 MB and says so, while the end stays in memory', async () => {
  await using home = await tempHome();
  const files = headlessLogPaths(home.path('logs'), 'run-1');
  const { output } = openOutput({ files });
  const half = Buffer.alloc(8 << 20, '.');
  // Two halves of 8 MB fill the log exactly, so the words after them no longer fit.
  for (const bytes of [half, half]) output.stderr(bytes);
  for (const word of ['one', 'two', '🙂']) output.stderr(Buffer.from(word));
  const { stderrTail } = await output.finish();
  // The tail holds 16,384 bytes: `onetwo` takes 6 and the emoji 4, which leaves the dots 10 fewer.
  expect(stderrTail).toBe(`${'.'.repeat(16_384 - 10)}onetwo🙂`);
  const log = await readFile(files.stderr);
  expect(log.subarray(0, 16 << 20).equals(Buffer.concat([half, half]))).toBe(true);
  expect(log.subarray(16 << 20).toString()).toMatch(/^\n… diagnostic log capped.*\n$/);
});

test('after its log is full, it still takes what the agent says, each line once', async () => {
  await using home = await tempHome();
  const files = headlessLogPaths(home.path('logs'), 'run-1');
  const { output, print } = openOutput({ files });
  // Leaves room for 15 bytes: a newline, `say logged` and its newline take 12, and `say` the last
  // 3. The line cut there is written again as a whole after the notice, while the tools, which say
  // nothing, are left out.
  output.stdout(Buffer.alloc((16 << 20) - 15, '.'));
  print('\nsay logged\nsay cut\ntool a\nsay after\n');
  print('tool b\nsay last\n');
  await output.finish();
  const end = (await readFile(files.stdout, 'utf8')).slice((16 << 20) - 15);
  expect(end).toMatch(/^\nsay logged\nsay\n… diagnostic log capped.*\nsay cut\nsay after\nsay last\n$/);
});

test('a run goes on without files that cannot be written', async () => {
  // A file stands where the directory of the logs would be, so writing below it fails.
  await using home = await tempHome({ logs: 'a file' });
  const { output, print, taken } = openOutput({ files: headlessLogPaths(home.path('logs'), 'run-1') });
  print('say a\n');
  expect(await output.finish()).toMatchObject({ stdoutTail: 'say a\n', structured: { assistantText: 'a' } });
  expect(new Set(taken().map(({ msg }) => msg))).toEqual(new Set(['headless.log_write_failed', 'headless.structured_write_failed']));
});
