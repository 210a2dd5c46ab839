import { expect, test } from 'vitest';
import { resolveWebLaunchResume } from './launch-resume.ts';
import { sessionMetadataSchema } from './session-birth.ts';

const issue = { kind: 'issue', workspaceId: 'w1', issueId: 'i1', policy: 'new-each-run', fire: 'schedule' };
const asked = { kind: 'conversation', caller: { kind: 'agent', resumeId: 'amber-fox' }, reason: 'issue-comment' };
const subject = { kind: 'issue', workspaceId: 'w1', issueId: 'i1', relation: 'run' };

test.for<[stored: unknown, read: unknown]>([
  [
    { kind: 'interactive', surface: 'verdane', note: 'x' },
    { kind: 'interactive', surface: 'verdane' },
  ],
  [{ kind: 'interactive', surface: 'other' }, undefined],
  [issue, issue],
  [{ ...issue, issueId: '' }, undefined],
  [{ ...issue, fire: 'weekly' }, undefined],
  [
    { ...asked, subject: { ...subject, runId: '', commentId: 'c1' } },
    { ...asked, subject: { ...subject, commentId: 'c1' } },
  ],
  [{ ...asked, subject: { kind: 'inbox' } }, asked],
  [{ ...asked, caller: { kind: 'agent' } }, undefined],
  [['interactive'], undefined],
])('of %o it reads %o', ([stored, read]) => {
  expect(sessionMetadataSchema.safeParse({ createdBy: stored }).data).toEqual(read && { createdBy: read });
});

const launch = (assignsSessionId: boolean, recorded?: string) => resolveWebLaunchResume({ capabilities: { assignsSessionId } }, recorded);

test('a Web launch goes on with the recorded conversation, or begins one under an id of its own where the agent takes one', () => {
  expect(launch(true, 'n1')).toEqual({ resume: { agentSessionId: 'n1' }, agentSessionId: 'n1', assigned: false });
  expect(launch(false, 'n1')).toEqual(launch(true, 'n1'));
  expect(launch(false)).toEqual({ resume: undefined, agentSessionId: undefined, assigned: false });
  const { agentSessionId, ...made } = launch(true);
  expect(made).toEqual({ resume: { agentSessionId }, assigned: true });
  expect(agentSessionId).not.toBe(launch(true).agentSessionId);
});
