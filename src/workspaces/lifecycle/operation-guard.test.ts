/*
 * Checks that the guard gives a workspace to one operation at a time, limits how long an owner's
 * start waits, and serves waiters in turn. A manual clock lets a minute pass at once, and
 * `setImmediate` lets granted promises continue before the test looks at them.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { WorkspaceOperationGuard } from './operation-guard.ts';

test('one operation holds a workspace until it lets go, once', () => {
  const guard = new WorkspaceOperationGuard();
  const first = guard.acquire('a', 'offboarding');
  expect(guard.acquire('a', 'template-upgrade')).toBeNull();
  // `b` is free, but `a` is not: the refusal must leave `b` unheld, as the next line shows.
  expect(guard.acquireMany(['b', 'a'], 'workspace-absorb')).toBeNull();
  expect([guard.current('a'), guard.current('b')]).toEqual(['offboarding', null]);

  first?.release();
  const both = guard.acquireMany(['b', 'a', 'b'], 'workspace-absorb');
  expect(both?.workspaceIds).toEqual(['a', 'b']);
  // A second release must do nothing, or it would free `a` under the absorb that holds it now.
  first?.release();
  expect(guard.current('a')).toBe('workspace-absorb');
  both?.release();
  expect(guard.current('a')).toBeNull();
});

test('a start of the owner’s waits for a change to end, not for one without end, nor for a workspace that goes', async () => {
  const clock = manualClock();
  const guard = new WorkspaceOperationGuard(clock);
  const upgrade = guard.acquire('a', 'template-upgrade');
  const starting = guard.acquireForStart('a', 'web-session-start');
  // One second short of the limit of 60, so the release still grants the start.
  await clock.advance(59_000);
  upgrade?.release();
  const started = await starting;
  expect(guard.current('a')).toBe('web-session-start');
  const late = guard.acquireForStart('a', 'interactive-session-start');
  await clock.advance(60_000);
  expect(await late).toBeNull();
  started?.release();
  // No timer is left either: the granted start cancelled its limit, and the late one used its own
  // up.
  expect([guard.current('a'), clock.waiting()]).toEqual([null, []]);
  guard.acquire('a', 'offboarding');
  expect(await guard.acquireForStart('a', 'web-session-start')).toBeNull();
});

test('whoever waits gets the workspace in turn, and nobody waits for a free one', async () => {
  const guard = new WorkspaceOperationGuard();
  const held = { a: guard.acquire('a', 'offboarding'), b: guard.acquire('b', 'offboarding') };
  const taken: string[] = [];
  const leases = [
    guard.acquireManyWhenAvailable(['b', 'a'], 'workspace-absorb-preview'),
    guard.acquireWhenAvailable('a', 'template-upgrade-preview'),
    guard.acquireWhenAvailable('a', 'harness-source-upgrade-preview'),
  ].map(async (waiting) => {
    const lease = await waiting;
    taken.push(lease.operation);
    return lease;
  });
  const after = async (release: (() => void) | undefined) => {
    release?.();
    await settled();
    return taken.splice(0);
  };
  expect(await after(held.a?.release)).toEqual(['template-upgrade-preview']); // the first one still needs b
  // The release passed `a` on before it returned, so there is no gap for another to slip into.
  expect(guard.acquire('a', 'offboarding')).toBeNull();
  expect(await after(held.b?.release)).toEqual([]);
  // Both ids are free now, and the pair came before the other waiter for `a`.
  expect(await after((await leases[1])?.release)).toEqual(['workspace-absorb-preview']);
  expect(await after((await leases[0])?.release)).toEqual(['harness-source-upgrade-preview']);
  expect(await after((await leases[2])?.release)).toEqual([]);
  expect(guard.current('a')).toBeNull();
});
