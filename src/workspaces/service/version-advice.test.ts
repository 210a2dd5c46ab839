import { expect, test } from 'vitest';
import { scriptedAdapter } from '#test/headless-service.ts';
import type { FailedProgram, ProgramMisfit } from '../launch/program-fit.ts';
import type { ExecutionDriver, ExecutionOutcome } from '../sessions/execution-driver.ts';
import { withVersionAdvice } from './version-advice.ts';

const advice = "claude 0.1.0 doesn't fit Brivora: update it.";
const launch = { signal: AbortSignal.any([]), launched: () => undefined, report: async () => undefined };

/** An old program: whatever it says of options, or can't be understood at all, comes from its version. */
const misfitOf = async (_program: unknown, { words, isUnread }: FailedProgram): Promise<ProgramMisfit | undefined> => {
  const problem = words.includes('unknown option') ? 'option' : isUnread ? 'output' : undefined;
  return problem && { problem, program: 'claude', advice };
};

const advised = (surface: 'terminal' | 'webpi', start: ExecutionDriver['start']) =>
  withVersionAdvice({ misfitOf }, scriptedAdapter('claude'), surface, { start, stop: async () => undefined }).start(launch);

test.for<[string, Partial<ExecutionOutcome>, Partial<ExecutionOutcome>]>([
  [
    'refuses an option',
    { reason: 'child-exit:1:none: unknown option' },
    { reason: `child-exit:1:none: unknown option ${advice}`, misfit: 'refused' },
  ],
  [
    'prints more than a record holds',
    { reason: `unknown option ${'x'.repeat(300)}` },
    { reason: expect.stringMatching(/^unknown option x+ claude 0\.1\.0 .* update it\.$/) as string },
  ],
  ['fails later, at work', { reason: 'unknown option', hasWorked: true }, { reason: 'unknown option', misfit: undefined }],
  ['ends well', { reason: 'unknown option', failed: false }, { reason: 'unknown option', misfit: undefined }],
])('a program that %s', async ([, outcome, told]) => {
  const { completed } = await advised('terminal', async () => ({
    value: 1,
    completed: Promise.resolve({ reason: '', failed: true, ...outcome }),
  }));
  const ended = await completed;
  expect({ misfit: undefined, ...ended }).toMatchObject(told);
  expect(ended.reason.length).toBeLessThanOrEqual(256);
});

test.for<['terminal' | 'webpi', string, string]>([
  ['webpi', 'No such device', `No such device ${advice}`],
  ['webpi', 'Please log in', 'Please log in'],
  ['terminal', 'No such device', 'No such device'],
])('a start in a %s that fails with "%s"', async ([surface, message, told]) => {
  const started = advised(surface, async ({ launched }) => {
    launched(7);
    throw new Error(message);
  });
  await expect(started).rejects.toMatchObject({ message: told });
});
