import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import type { ExecutionOrigin } from '../sessions/execution.ts';
import type { TakeoverRequest } from '../sessions/session-takeovers.ts';
import { reportUnbegunRuns } from './open-questions.ts';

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
  await using at = await manualAgents({
    'desk/.nerith/issues/buy.md': '---\ntitle: Daily purchase\nwhen: { kind: every, every: 4h }\n---\nBuy.',
  });
  const issue = { workspaceId: 'desk', issueId: 'buy' };
  const requestedAt = at.clock.now();
  if (hasRunSince) await at.scanner.runIssueNow(issue.workspaceId, issue.issueId);
  const told: string[] = [];
  const tellOwner = async (_wsId: string, text: string) => void told.push(text);
  await reportUnbegunRuns([{ origin: { ...origin, ...issue }, requestedAt } as TakeoverRequest], { ...at, tellOwner });
  expect(told).toEqual(expected);
});
