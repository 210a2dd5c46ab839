import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { SessionRegistry } from '../session-registry.ts';
import type { SessionExecutionRecord } from '../sessions/execution.ts';
import { ResumeRegistry } from '../sessions/resume-registry.ts';
import { WorkspaceSessionRuntimeStore } from '../sessions/session-dossiers.ts';
import { ResumeClaims } from '../sessions/resume-claims.ts';
import { createSessionPresence } from './session-presence.ts';

const issue = (assignee: string, more = '') => `---\ntitle: Work\nassignee: "${assignee}"\n${more}---\nDo it.\n`;

const refreshSessionTitles = () => Promise.reject(new Error('no titles'));

/** The workspaces "desk" and "lab"; the Sessions resume-one to resume-three belong to the desk. */
async function openPresence(files: Record<string, string> = {}) {
  const home = await tempHome({ 'desk/a': '', 'lab/a': '', ...files });
  const { logger: log } = recordedLogger();
  const workspaces = ['desk', 'lab'].map((id) => ({ id, tag: id, dir: home.path(id), createdAt: '' }));
  const registry = { get: (id: string) => workspaces.find((one) => one.id === id), list: () => workspaces };
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.path('desk'), directory: '.nerith/sessions' }]);
  const resumeRegistry = await ResumeRegistry.load({ path: home.path('state/resume.json'), dossiers, log });
  for (const resumeId of ['resume-one', 'resume-two', 'resume-three'])
    await resumeRegistry.ensure({ resumeId, wsId: 'desk', agent: 'claude' });
  const headlessTasks = await HeadlessTaskRegistry.load(home.path('state/tasks.json'), log);
  const executions = new Map<string, SessionExecutionRecord>();
  const claims = new ResumeClaims({ current: (resumeId) => executions.get(resumeId) ?? null });
  const presence = createSessionPresence({ registry, sessionRegistry, resumeRegistry, headlessTasks, claims, refreshSessionTitles });
  return {
    presence,
    executions,
    sessionRegistry,
    resumeRegistry,
    headlessTasks,
    claims,
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

const session = { wsId: 'desk', resumeId: 'resume-one' };

test('a Session is put aside, deleted and brought back, but never while it works', async () => {
  await using it = await openPresence();
  const { setSessionPresence, deleteSessionPresence, setSessionDisplayName } = it.presence;
  await expect(setSessionPresence({ ...session, presence: 'deleted' })).rejects.toMatchObject({ code: 'invalid_transition' });
  expect((await deleteSessionPresence(session)).presence).toBe('deleted');
  expect((await deleteSessionPresence(session)).presence).toBe('deleted');
  await setSessionPresence({ ...session, presence: 'archived' });
  expect((await setSessionPresence({ ...session, presence: 'active' })).presence).toBeUndefined();

  it.executions.set('resume-one', {} as SessionExecutionRecord);
  await expect(deleteSessionPresence(session)).rejects.toMatchObject({ code: 'busy' });
  expect(await setSessionDisplayName({ ...session, displayName: ' Ada ' })).toMatchObject({ displayName: 'Ada' });
  it.executions.clear();
  it.claims.claim('resume-one');
  await expect(setSessionPresence({ ...session, presence: 'archived' })).rejects.toMatchObject({ code: 'busy' });
  it.claims.release('resume-one');
  await setSessionPresence({ ...session, presence: 'archived' });
  expect(it.claims.has('resume-one')).toBe(false);
});

test.for([
  [{ wsId: 'desk', resumeId: 'nobody' }, 'not_found'],
  [{ wsId: 'lab', resumeId: 'resume-one' }, 'wrong_workspace'],
] as const)('%j: %s', async ([who, code]) => {
  await using it = await openPresence();
  await expect(it.presence.setSessionPresence({ ...who, presence: 'archived' })).rejects.toMatchObject({ code });
  await expect(it.presence.setSessionDisplayName({ ...who, displayName: 'x' })).rejects.toMatchObject({ code });
  await expect(it.presence.deleteSessionPresence(who)).rejects.toMatchObject({ code });
});

test('the directory lists all Sessions, and says which belong to the chat desk or to an Issue, wherever that is', async () => {
  await using it = await openPresence({
    'desk/.nerith/issues/chat.md': issue('@resume-one', 'connectorDesk: telegram\n'),
    'lab/.nerith/issues/there.md': issue('@resume-three'),
  });
  const trigger = { kind: 'issue', workspaceId: 'desk', issueId: 'chat' } as const;
  await it.headlessTasks.create({ resumeId: 'resume-two', wsId: 'desk', agent: 'claude', prompt: '', startedAt: 1, trigger });
  const listed = await it.presence.sessionDirectory('desk', 50);
  expect(listed?.workspace).toEqual({ id: 'desk', tag: 'desk' });
  expect(listed?.sessions.map(({ resumeId }) => resumeId).toSorted()).toEqual(['resume-one', 'resume-three', 'resume-two']);
  const marks = listed?.sessions.flatMap(({ resumeId, rosterVisibility, issueAttached }) =>
    rosterVisibility || issueAttached ? [resumeId] : [],
  );
  expect(marks?.toSorted()).toEqual(['resume-one', 'resume-two']);
  expect((await it.presence.sessionDirectory('desk', 50, 'resume-three'))?.sessions).toMatchObject([
    { resumeId: 'resume-three', issueAttached: true },
  ]);
  expect((await it.presence.sessionDirectory('lab', 50, 'resume-three'))?.sessions).toEqual([]);
  expect((await it.presence.sessionDirectory('desk', 2))?.sessions).toHaveLength(2);
  expect(await it.presence.sessionDirectory('gone', 50)).toBeUndefined();
});

test('those present are limited only after the others are left out, and whoever is at work belongs to them', async () => {
  await using it = await openPresence();
  const row = { id: 'one', agent: 'claude', name: 'c1', createdAt: '', lastActiveAt: '', state: 'running' } as const;
  await it.sessionRegistry.create({ ...row, wsId: 'desk', resumeId: 'resume-one' });
  await it.presence.setSessionPresence({ wsId: 'desk', resumeId: 'resume-three', presence: 'archived' });
  const present = await it.presence.presentSessions('desk', 1);
  expect(present?.sessions.map(({ resumeId }) => resumeId)).toEqual(['resume-two', 'resume-one']);
});
