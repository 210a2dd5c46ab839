import { expect, test } from 'vitest';
import type { HeadlessTaskFilter, HeadlessTaskRecord } from '../workspaces/headless/task-registry.ts';
import { failedIssueRuns } from './failed-issue-runs.ts';

test('a failed run is made good by the next one that was asked for and succeeds; one that the owner has stopped has not failed', () => {
  const trigger = { kind: 'issue', workspaceId: 'w', issueId: 'i' } as const;
  const run = (startedAt: number, status: HeadlessTaskRecord['status'], fire?: 'manual') => {
    const who = { resumeId: 'r', wsId: 'w', agent: 'claude', prompt: 'go' };
    return { taskId: `run-${startedAt}`, ...who, trigger: { ...trigger, fire }, startedAt, status } as const;
  };
  const stopped = { ...run(7, 'interrupted'), interruptionReason: 'user-interrupted' };
  const runs = [stopped, run(6, 'done', 'manual'), run(5, 'done', 'manual'), run(4, 'done'), run(3, 'failed'), run(2, 'done', 'manual')];
  const each = function* ({ status }: HeadlessTaskFilter) {
    for (const task of runs) if (status === undefined || task.status === status) yield { ...task };
  };
  expect(failedIssueRuns({ each }, 0).map(({ madeGoodBy }) => madeGoodBy)).toEqual(['run-5']);
});
