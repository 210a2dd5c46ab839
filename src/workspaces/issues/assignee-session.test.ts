/*
 * Checks how an assignee, the stored identity and its workspace are projected to one state and an
 * active flag. The table covers the states one by one; the second test compares a whole result.
 */
import { expect, test } from 'vitest';
import { projectIssueAssigneeSession, type AssigneeIdentity } from './assignee-session.ts';

const identity: AssigneeIdentity = {
  resumeId: 'resume-x',
  wsId: 'w',
  agent: 'claude',
  createdAt: 1,
  updatedAt: 2,
  lifecycle: 'active',
  agentSessionId: 'native',
};
const workspace = { id: 'w', tag: 'desk' };

// Each row holds the expected state, the known facts and the expected active flag. The deleted and
// retired rows have no workspace, since those states are decided before the workspace is looked
// at; with both marks set, retired wins.
test.for([
  ['ready', { identity, workspace, isActive: true }, true],
  ['ready', { identity, workspace }, false],
  ['unbound', { identity: { ...identity, agentSessionId: undefined }, workspace, isActive: true }, false],
  ['workspace_missing', { identity, workspace: { ...workspace, id: 'other' }, isActive: true }, false],
  ['deleted', { identity: { ...identity, presence: 'deleted' } }, false],
  ['retired', { identity: { ...identity, presence: 'deleted', lifecycle: 'retired' } }, false],
  ['missing', { identity: { ...identity, resumeId: 'resume-y' }, workspace }, false],
  ['missing', {}, false],
] as const)('%s: %j', ([state, known, active]) => {
  // The row's facts are spread last, so its own isActive replaces the false given here.
  const session = projectIssueAssigneeSession({ assignee: '@resume-x', isActive: false, ...known });
  expect(session).toMatchObject({ resumeId: 'resume-x', state, active });
});

test('shows what a Session runs with, and nothing for other assignees', () => {
  const runtimeBinding = { version: 1, credential: { source: 'vault', credentialSlug: 'main' }, model: 'm' } as const;
  // The version and the agent's own conversation id must not show up in the projected result.
  expect(
    projectIssueAssigneeSession({ assignee: '@resume-x', identity: { ...identity, runtimeBinding }, workspace, isActive: false }),
  ).toEqual({
    resumeId: 'resume-x',
    state: 'ready',
    active: false,
    workspace,
    agent: 'claude',
    createdAt: 1,
    updatedAt: 2,
    runtime: { credentialSource: 'vault', credentialSlug: 'main', model: 'm' },
  });
  // The identity is given but never consulted, because this assignee yields no resume id.
  expect(projectIssueAssigneeSession({ assignee: '@human', identity, isActive: false })).toBeUndefined();
});
