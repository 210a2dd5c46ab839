import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { hasFailedAtProvider, headlessFailureSummary, readHeadlessStderr, type HeadlessOutcome } from './run-failure.ts';

const error = { type: 'error', message: 'structured' } as const;
const text = { type: 'text', text: 'went on' } as const;
const tool = { type: 'tool', id: 't', name: 'n', status: 'failed' } as const;

test.for<[Partial<HeadlessOutcome>, string | undefined]>([
  [{ status: 'done', error: 'e' }, undefined],
  [{ interruptionReason: 'owner asked', error: 'e' }, 'Agent run interrupted: owner asked.'],
  [{ processStarted: false, error: 'no such program', stderrTail: 's' }, 'no such program'],
  [{ killed: true, error: 'e' }, 'Agent run was terminated by the timeout watchdog.'],
  [{ structured: { blocks: [text, error, tool] }, error: 'e' }, 'structured'],
  [{ structured: { blocks: [error, text] }, error: 'e', stderrTail: 's' }, 'e'],
  [{ structured: { blocks: [error, text] }, stderrTail: ' \u001B[31ms\u001B[0m\n', signal: 'SIGTERM' }, 's'],
  [
    { structured: { blocks: [error] }, stderrTail: 'Warning: new session', signal: 'SIGKILL' },
    'Agent process terminated by signal SIGKILL.',
  ],
  [{ signal: 'SIGTERM', exitCode: 1 }, 'Agent process terminated by signal SIGTERM.'],
  [{ exitCode: 0 }, 'Agent process exited with code 0.'],
  [
    { exitCode: 0, misfit: { problem: 'output', program: 'Codex', advice: "Codex 0.39.0 doesn't fit Brivora: update it." } },
    "Codex answered in a way that Brivora cannot read. It may have done its work: look before you try again.\nCodex 0.39.0 doesn't fit Brivora: update it.",
  ],
  [{ exitCode: 1, stderrTail: 'no such option', misfit: { problem: 'option', program: 'Codex', advice: undefined } }, 'no such option'],
  [{ status: 'interrupted', exitCode: null }, 'Agent run was interrupted.'],
  [{}, 'Agent run failed without a diagnostic message.'],
  [{ error: 'Authorization: Bearer abcdefgh\u001B[1mijkl\u001B[0mmnop' }, 'Authorization: Bearer [REDACTED]'],
  [{ error: `${'a'.repeat(2000)}the end` }, `${'a'.repeat(1993)}the end`],
])('%j', ([outcome, summary]) => expect(headlessFailureSummary({ status: 'failed', ...outcome })).toBe(summary));

/** As agent programs print it, for a used-up plan and a model that is gone. */
const usedUp = "You've hit your 5-hour limit · resets 3:42pm (UTC)";
const refused = { type: 'error', message: "Couldn't set model 'stand-in'" } as const;

test.for<[about: string, outcome: Partial<HeadlessOutcome>, isOutside: boolean]>([
  ['no word of the agent, and a reason', { structured: { blocks: [refused] } }, true],
  [
    'a reason that the program also says as its answer',
    { structured: { blocks: [{ type: 'text', text: refused.message }, refused] } },
    true,
  ],
  ['a reason after some work', { structured: { blocks: [tool, refused] } }, false],
  ['a used-up plan after some work', { structured: { blocks: [text, tool, { type: 'error', message: usedUp }] } }, true],
  ['a used-up plan, told as text by the agent', { structured: { blocks: [{ type: 'text', text: usedUp }] }, exitCode: 1 }, false],
  ['an agent that goes on after the error, and then fails', { structured: { blocks: [refused, text] }, stderrTail: usedUp }, false],
  ['a login that is missing, on stderr', { structured: { blocks: [] }, stderrTail: 'Not logged in · Please run /login' }, true],
  ['a program that breaks', { structured: { blocks: [] }, stderrTail: 'TypeError: x is not a function' }, false],
  ['a program that hangs', { structured: { blocks: [] }, killed: true }, false],
])('%s: from outside', ([, outcome, isOutside]) => expect(hasFailedAtProvider({ status: 'failed', ...outcome })).toBe(isOutside));

test('the end of a stderr log is read as plain text without keys', async () => {
  await using home = await tempHome({
    long: `${'a'.repeat(20_000)}end`,
    short: '\u001B]0;a title with blanks\u0007\u001B[31mtoken=abcdef\u001B[0m ü',
    cut: `Bearer abcdefghijkl${'a'.repeat(1000)} ${'b'.repeat(16_000)}`,
    empty: '',
  });
  expect(await readHeadlessStderr(home.path('long'))).toEqual({ stderrTail: `${'a'.repeat(16_381)}end`, stderrTruncated: true });
  expect(await readHeadlessStderr(home.path('short'))).toEqual({ stderrTail: 'token=[REDACTED] ü', stderrTruncated: false });
  expect((await readHeadlessStderr(home.path('cut')))?.stderrTail).toBe(`Bearer [REDACTED] ${'b'.repeat(16_000)}`);
  expect(await readHeadlessStderr(home.path('empty'))).toEqual({ stderrTail: '', stderrTruncated: false });
  expect(await readHeadlessStderr(home.path('none'))).toBeUndefined();
});
