import { setImmediate as settled } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { WorkspaceOperationGuard } from './operation-guard.ts';

test('one operation holds a workspace until it lets go, once', () => {
  const guard = new WorkspaceOperationGuard();
  const first = guard.acquire('a', 'offboarding');
  expect(guard.acquire('a', 'template-upgrade')).toBeNull();
  expect(guard.acquireMany(['b', 'a'], 'workspace-absorb')).toBeNull();
  expect([guard.current('a'), guard.current('b')]).toEqual(['offboarding', null]);

  first?.release();
  const both = guard.acquireMany(['b', 'a', 'b'], 'workspace-absorb');
  expect(both?.workspaceIds).toEqual(['a', 'b']);
  first?.release();
  expect(guard.current('a')).toBe('workspace-absorb');
  both?.release();
  expect(guard.current('a')).toBeNull();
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
  expect(guard.acquire('a', 'offboarding')).toBeNull();
  expect(await after(held.b?.release)).toEqual([]);
  expect(await after((await leases[1])?.release)).toEqual(['workspace-absorb-preview']);
  expect(await after((await leases[0])?.release)).toEqual(['harness-source-upgrade-preview']);
  expect(await after((await leases[2])?.release)).toEqual([]);
  expect(guard.current('a')).toBeNull();
});
