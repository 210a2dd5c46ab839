/*
 * Checks how a trial run becomes a readiness row, and how `RuntimeReadiness` shares trials and
 * keeps their results for each installation. The table cases start from a successful `run` and
 * change a few of its fields. `openReadiness` supplies installations that a test can replace, and
 * trials that stay open until the test settles them, so the state during a check can be seen
 * before `done` is awaited.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { createBuiltinAdapterRegistry } from '../adapters/builtin.ts';
import type { AgentAvailability } from '../launch/agent-detection.ts';
import { trialResult, type TrialRun } from './readiness-row.ts';
import { RuntimeReadiness, type RuntimeReadinessOptions } from './runtime-readiness.ts';
import { parseHeadlessOutputText } from './structured-output.ts';

const registry = createBuiltinAdapterRegistry({ env: {}, appHome: '/' });
const [claude, pi] = [registry.resolve('claude'), registry.resolve('pi')];
const structured = parseHeadlessOutputText({ text: '' });
const run: TrialRun = { killed: false, exitCode: 0, durationMs: 5, assistantText: 'Hi', stdoutTail: '', stderrTail: '', structured };
const error = (message: string) => ({ structured: { ...structured, blocks: [{ type: 'error' as const, message }] } });

// Each row gives a name, the changes to `run`, and the expected status, repair target and part of
// the message. Some contain text that points elsewhere: `log in` after a kill still counts as a
// timeout, and `apiKeySource` in the output does not turn a lost connection into a missing key.
// Line breaks and repeated blanks in quoted text are folded.
test.for<[string, Partial<TrialRun>, string, string | undefined, string]>([
  ['an answer', {}, 'ready', undefined, 'Claude Code replied to the readiness probe.'],
  ['no answer in time', { killed: true, stderrTail: 'log in' }, 'timeout', 'retry', 'did not finish'],
  ['a login that is missing', { exitCode: 1, stderrTail: 'Please\n LOG IN  first' }, 'auth_required', 'cli-login', '. Please LOG IN first'],
  ['an authorization is no login', { exitCode: 1, stdoutTail: 'authorization' }, 'failed', 'retry', 'probe failed. authorization'],
  ['a missing key', { exitCode: 1, stderrTail: 'No API-Key' }, 'provider_required', 'cli-login', 'provider configuration. No API-Key'],
  ['no connection', { exitCode: 1, stdoutTail: '{"apiKeySource":"x"}', ...error('No network') }, 'failed', 'retry', 'No network'],
  ['an error after all', { assistantText: ' ', ...error('Overloaded') }, 'failed', 'retry', 'The runtime reported an error: Overloaded'],
  [
    'a program that does not load, whatever its files are called',
    { exitCode: 1, stderrTail: 'at auth-storage.js', misfit: { problem: 'load', program: 'Pi', advice: 'Update it.' } },
    'failed',
    'retry',
    'Pi does not load. at auth-storage.js Update it.',
  ],
  ['an answer that nobody can read', { assistantText: null, stdoutTail: 'Hi' }, 'output_unrecognized', 'retry', 'could not read'],
])('%s', ([, changes, status, repairTarget, message]) => {
  const row = trialResult(claude, { ...run, ...changes });
  expect(row).toMatchObject({ status, message: expect.stringContaining(message) });
  // Compared apart from the rest, because `toMatchObject` would not accept a missing key where
  // `undefined` is expected.
  expect(row.repairTarget).toBe(repairTarget);
});

test('a failure is told in few words, and without keys', () => {
  // The error text has over 1000 characters, so it passes the length check only if it is
  // shortened.
  const { message = '' } = trialResult(claude, { ...run, exitCode: 1, stderrTail: `token=abcdef123456 ${'x '.repeat(500)}` });
  expect(message).toMatch(/token=\[REDACTED\] x x/);
  expect(message.length).toBeLessThan(360);
});

function openReadiness(options: Partial<RuntimeReadinessOptions> = {}) {
  const installed: Record<string, AgentAvailability> = {
    claude: { installed: true, path: '/bin/claude', fingerprint: '1' },
    pi: { installed: false, path: null, fingerprint: null },
  };
  // One entry for each attempt, in the order of their start, so the length also tells how many
  // were made.
  const trials: PromiseWithResolvers<{ run: TrialRun; fromVault: boolean }>[] = [];
  const readiness = new RuntimeReadiness({
    adapters: () => [claude, pi],
    // Looks the agent up at each call, so a replaced entry counts from the next snapshot or probe
    // on.
    detect: ({ id }) => installed[id]!,
    attempt: () => {
      const trial = Promise.withResolvers<{ run: TrialRun; fromVault: boolean }>();
      trials.push(trial);
      return trial.promise;
    },
    clock: manualClock(0),
    ...options,
  });
  const status = (id = 'claude') => readiness.snapshotRuntimeReadiness().agents[id]?.status;
  return { installed, trials, readiness, status };
}

test('agents are tried once for all who ask, and the outcome holds', async () => {
  const { readiness, trials, status } = openReadiness();
  expect(readiness.snapshotRuntimeReadiness()).toMatchObject({
    agents: { claude: { status: 'unknown' } },
    overallReady: false,
    checkedAt: null,
  });
  const all = readiness.probe();
  // Joins the trial that the call before has started for the same agent, hence the single attempt
  // below.
  const one = readiness.probe('claude');
  expect([all.agents, one.agents, readiness.probe('nobody').agents]).toEqual([['claude', 'pi'], ['claude'], []]);
  // No await is needed before this: `probe` sets the rows before it returns. An agent that is not
  // installed gets its outcome without an attempt.
  expect([status(), status('pi'), trials.length]).toEqual(['checking', 'not_installed', 1]);
  trials[0]?.resolve({ run, fromVault: true });
  await Promise.all([all.done, one.done]);
  // One ready agent is enough for `overallReady`. The agent that is not installed also gets a
  // time, although nothing was run for it.
  expect(readiness.snapshotRuntimeReadiness()).toEqual({
    agents: {
      claude: {
        agent: 'claude',
        displayName: 'Claude Code',
        installed: true,
        binPath: '/bin/claude',
        fingerprint: '1',
        status: 'ready',
        ready: true,
        source: 'launcher-vault',
        checkedAt: '1970-01-01T00:00:00.000Z',
        durationMs: 5,
        message: 'Claude Code replied to the readiness probe.',
      },
      pi: expect.objectContaining({ repairTarget: 'runtime-install', checkedAt: '1970-01-01T00:00:00.000Z' }),
    },
    overallReady: true,
    checkedAt: '1970-01-01T00:00:00.000Z',
  });
});

test('what was installed anew is untried, whatever an old trial says', async () => {
  const { installed, readiness, trials, status } = openReadiness();
  const old = readiness.probe('claude');
  // The new fingerprint changes the identity of the installation, so the next detection starts
  // over with an untried row.
  installed['claude'] = { installed: true, path: '/bin/claude', fingerprint: '2' };
  expect(status()).toBe('unknown');
  // The open trial belongs to the earlier installation and is not shared, so this makes a second
  // attempt.
  const next = readiness.probe('claude');
  // The late success is written to the replaced installation, which snapshots no longer read. The
  // status therefore stays `checking`.
  trials[0]?.resolve({ run, fromVault: false });
  await old.done;
  expect(status()).toBe('checking');
  // A rejected attempt becomes a failed row, and `done` still resolves. Since the attempt never
  // told where its login came from, the source is derived from the adapter.
  trials[1]?.reject(new Error('Process did not start'));
  await next.done;
  expect(readiness.snapshotRuntimeReadiness().agents['claude']).toMatchObject({
    status: 'failed',
    source: 'global-login',
    message: 'The runtime readiness probe failed. Process did not start',
  });
});
