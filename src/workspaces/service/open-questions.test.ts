import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import type { ExecutionOrigin } from '../sessions/execution.ts';
import { TakeoverError, type TakeoverRequest } from '../sessions/session-takeovers.ts';
import { createIssueRuns } from './issue-hooks.ts';
import { reportUnbegunRuns } from './open-questions.ts';

const plan = { 'desk/.nerith/issues/buy.md': '---\ntitle: Daily purchase\nwhen: { kind: every, every: 4h }\n---\nBuy.' };

test.for<[what: string, origin: ExecutionOrigin, hasRunSince: boolean, told: unknown[]]>([
  [
    'the owner had asked for',
    { kind: 'issue', entry: 'issue-manual' },
    false,
    [expect.stringMatching(/^“Daily purchase” did not run when you asked for it on 1 January 2030 at /)],
  ],
  ['the owner had asked for, and that he has started again since', { kind: 'issue', entry: 'issue-manual' }, true, []],
  ['an agent had asked for', { kind: 'issue', entry: 'issue-manual', resumeId: 'resume-ada' }, false, []],
  ['was due, and begins by itself', { kind: 'schedule', entry: 'issue-schedule' }, false, []],
])('what is told at a start of a run that waited for its agent, and that %s', async ([, origin, hasRunSince, expected]) => {
  await using at = await manualAgents(plan);
  const issue = { workspaceId: 'desk', issueId: 'buy' };
  const requestedAt = at.clock.now();
  if (hasRunSince) await at.scanner.runIssueNow(issue.workspaceId, issue.issueId);
  const told: string[] = [];
  const tellOwner = async (_wsId: string, text: string) => void told.push(text);
  await reportUnbegunRuns([{ origin: { ...origin, ...issue }, requestedAt } as TakeoverRequest], { ...at, tellOwner });
  expect(told).toEqual(expected);
});

test.for([
  ['at once, on the page where he has asked for it', 0, []],
  [
    'later, since he has stopped its agent',
    60_000,
    [expect.stringMatching(/^“Daily purchase” did not run .*: You have stopped this conversation/)],
  ],
] as const)('a run of the owner that comes to nothing %s', async ([, waitMs, expected]) => {
  await using at = await manualAgents(plan);
  at.launches.admit = async () => {
    await at.clock.advance(waitMs);
    throw new TakeoverError('takeover_interrupted');
  };
  const told: string[] = [];
  const runs = createIssueRuns({ ...at, tellOwner: async (_wsId, text) => void told.push(text) });
  await expect(runs.runNow('desk', 'buy')).rejects.toMatchObject({ code: 'takeover_interrupted' });
  expect(told).toEqual(expected);
});
