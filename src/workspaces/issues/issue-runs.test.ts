import { expect, test } from 'vitest';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { issueRunFailure, issueRunRecord } from './issue-runs.ts';

const MINUTE = 60_000;
const run = {
  taskId: 'run-1',
  resumeId: 'resume-a',
  wsId: 'desk',
  agent: 'claude',
  prompt: 'Look',
  startedAt: 1,
  status: 'failed',
} as const;
const late = (ms: number) => ({ killed: true, processStarted: true, durationMs: 30 * MINUTE + ms });

test.for<[end: Partial<HeadlessTaskRecord>, kind: string | undefined, message?: RegExp]>([
  [{ status: 'done', exitCode: 1 }, undefined],
  [{ status: 'running' }, undefined],
  [{ status: 'interrupted', interruptionReason: 'by the owner', exitCode: 1 }, 'interrupted', /interrupted \(by the owner\)\./],
  [{ status: 'interrupted', exitCode: 1 }, 'launcher_restarted', /^Brivora stopped/],
  [{ ...late(MINUTE), timeoutMs: 30 * MINUTE }, 'system_paused', /^The 30m watchdog ran 1m late\./],
  [late(MINUTE - 1), 'timeout', /the 30m execution limit/],
  [{ ...late(0), durationMs: 95_400, timeoutMs: 95_400 }, 'timeout', /the 1m 35s execution limit/],
  [{ ...late(MINUTE), timeoutMs: null, signal: 'SIGTERM' }, 'process_exit', /with signal SIGTERM before/],
  [{ processStarted: false, error: 'claude is not installed' }, 'launch_error', /^claude is not installed$/],
  [{ error: 'workspace is not active: desk' }, 'launch_error', /^workspace is not active/],
  [{ processStarted: true, exitCode: 1, error: 'no credit left' }, 'process_exit', /^no credit left$/],
  [{ processStarted: true, exitCode: 1 }, 'process_exit', /with exit code 1 before/],
  [{ processStarted: true, exitCode: 0, signal: null }, 'runtime_error', /without a successful final response/],
])('a run that ended with %o failed by %s', ([end, kind, message = /^/]) => {
  expect(issueRunFailure({ ...run, ...end })).toEqual(
    kind && { kind, title: expect.any(String), message: expect.stringMatching(message), retryable: true },
  );
});

test('a run is shown with what it was for, and without what is kept for the system alone', () => {
  const trigger = { kind: 'issue', workspaceId: 'lab', issueId: 'gold', retryOfTaskId: 'run-0' } as const;
  const shown = issueRunRecord({ ...run, status: 'done', exitCode: null, timeoutMs: null, agentSessionId: 'native', trigger }, true);
  expect(JSON.parse(JSON.stringify(shown))).toEqual({
    ...run,
    status: 'done',
    exitCode: null,
    timeoutMs: null,
    retryOfTaskId: 'run-0',
    issueId: 'gold',
    resumable: true,
  });
});
