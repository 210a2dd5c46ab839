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
const running = { state: 'running', surface: 'terminal' } as const;

test.for([
  ['ready', { identity, workspace, interactive: running }, true],
  ['ready', { identity, workspace, interactive: { ...running, surface: 'headless' } }, false],
  ['ready', { identity, workspace, headlessActive: true }, true],
  ['unbound', { identity: { ...identity, agentSessionId: undefined }, workspace, interactive: running }, false],
  ['workspace_missing', { identity, workspace: { ...workspace, id: 'other' }, headlessActive: true }, false],
  ['deleted', { identity: { ...identity, presence: 'deleted' } }, false],
  ['retired', { identity: { ...identity, presence: 'deleted', lifecycle: 'retired' } }, false],
  ['missing', { identity: { ...identity, resumeId: 'resume-y' }, workspace }, false],
  ['missing', {}, false],
] as const)('%s: %j', ([state, known, active]) => {
  const session = projectIssueAssigneeSession({ assignee: '@resume-x', headlessActive: false, ...known });
  expect(session).toMatchObject({ resumeId: 'resume-x', state, active });
});

test('shows what a Session runs with, and nothing for other assignees', () => {
  const runtimeBinding = { version: 1, credential: { source: 'vault', credentialSlug: 'main' }, model: 'm' } as const;
  expect(
    projectIssueAssigneeSession({ assignee: '@resume-x', identity: { ...identity, runtimeBinding }, workspace, headlessActive: false }),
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
  expect(projectIssueAssigneeSession({ assignee: '@human', identity, headlessActive: false })).toBeUndefined();
});
