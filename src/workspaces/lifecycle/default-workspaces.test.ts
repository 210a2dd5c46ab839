import { readFile, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { preferencesPath, readPreferences, rememberRecentChatWorkspace, rememberVerdaneDefaultWorkspace } from '#src/core/preferences.ts';
import { SessionRegistry } from '../session-registry.ts';
import { createWorkspaceResolver } from './default-workspaces.ts';
import { createProjectWorkspaces } from './project-workspaces.ts';
import type { WorkspaceCreateResult, WorkspaceRequest } from './workspace-creator.ts';
import { openWorkspaceLists } from './workspace-lists.ts';
import type { WorkspaceMeta } from './workspace-registry.ts';

const workspace = (id: string, template = 'chat', createdAt = '2030-01-02T00:00:00.000Z'): WorkspaceMeta => ({
  id,
  tag: id,
  dir: `/${id}`,
  createdAt,
  template,
});

/** Workspaces that are made by writing them down. */
async function desks(...existing: WorkspaceMeta[]) {
  const home = await tempHome();
  const { logger: log } = recordedLogger();
  const { registry, catalog } = await openWorkspaceLists({ launcherRoot: home.root, hasSessions: () => true, log });
  for (const each of existing) await catalog.recordCreated(each);
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const refused = new Map<string, WorkspaceCreateResult | Error>();
  const create = async ({ tag, template }: WorkspaceRequest): Promise<WorkspaceCreateResult> => {
    const answer = refused.get(template);
    if (answer instanceof Error) throw answer;
    if (answer !== undefined) return answer;
    const made = { ...workspace(`${template}-${registry.list().length}`, template), tag };
    await catalog.recordCreated(made);
    return { ok: true, workspace: made };
  };
  const resolver = (kind: 'chat' | 'verdane' | 'auto-prediction') =>
    createWorkspaceResolver(kind, { registry, sessionRegistry, creator: { create } });
  const resolvers = { chat: resolver('chat'), verdane: resolver('verdane'), 'auto-prediction': resolver('auto-prediction') };
  const project = createProjectWorkspaces({ home: home.root, catalog, resolvers });
  return {
    home,
    registry,
    catalog,
    sessionRegistry,
    refused,
    resolvers,
    project,
    preferences: preferencesPath(home.root),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}

test('the workspace of a kind is the preferred one, else the one last worked in', async () => {
  await using its = await desks(
    workspace('quiet', 'chat', '2030-01-03T00:00:00.000Z'),
    workspace('busy'),
    workspace('other', 'verdane-v2'),
  );
  const { chat } = its.resolvers;
  expect(await chat.resolveOrCreate('busy')).toMatchObject({ workspace: { id: 'busy' } });
  expect(await chat.resolveOrCreate('other')).toMatchObject({ workspace: { id: 'quiet' } });
  const session = { resumeId: 'r', wsId: 'busy', agent: 'pi', name: 'p1', createdAt: '', state: 'paused' } as const;
  await its.sessionRegistry.create({ ...session, id: 'a', lastActiveAt: '2030-01-04T00:00:00.000Z' });
  await its.sessionRegistry.create({ ...session, id: 'b', resumeId: 's', lastActiveAt: 'never' });
  expect(await chat.resolveOrCreate()).toMatchObject({ workspace: { id: 'busy' } });
});

test('without one it is made, once for all who ask', async () => {
  await using its = await desks({ ...workspace('x', 'mine'), tag: 'chat' });
  const { chat, verdane } = its.resolvers;
  const answers = await Promise.all([chat.resolveOrCreate(), chat.resolveOrCreate('gone')]);
  expect(answers.map((answer) => answer.ok && answer.workspace.tag)).toEqual(['chat-2', 'chat-2']);
  its.refused.set('verdane-v2', new Error('no luck'));
  expect(await verdane.resolveOrCreate()).toEqual({ ok: false, code: 'create_failed', message: 'no luck' });
});

test('a new owner gets all three, and what fails is tried again', async () => {
  await using its = await desks();
  its.refused.set('verdane-v2', { ok: false, code: 'bootstrap_failed', message: 'no network' });
  const told: unknown[] = [];
  expect(await its.project.readProjectWorkspaceSetup()).toEqual({ schemaVersion: 1, pending: [], errors: {}, phase: 'idle' });
  const first = its.project.prepareProjectWorkspaces((...progress) => told.push(progress));
  expect((await its.project.readProjectWorkspaceSetup()).phase).toBe('preparing');
  await first;
  expect(told).toEqual([['chat'], ['verdane'], ['verdane', 'no network'], ['auto-prediction']]);
  expect(await its.project.readProjectWorkspaceSetup()).toEqual({
    schemaVersion: 1,
    pending: ['verdane'],
    errors: { verdane: 'no network' },
    phase: 'complete',
  });
  expect((await stat(its.home.path('workspace-setup.json'))).mode & 0o777).toBe(0o600);

  its.refused.clear();
  await Promise.all([its.project.prepareProjectWorkspaces(), its.project.prepareProjectWorkspaces()]);
  expect(await its.project.readProjectWorkspaceSetup()).toEqual({ schemaVersion: 1, pending: [], errors: {}, phase: 'complete' });
  expect(new Set(its.registry.list().map(({ template }) => template))).toEqual(new Set(['auto-prediction', 'chat', 'verdane-v2']));
  const { quickChat, verdane } = await readPreferences(its.preferences);
  expect([
    its.registry.get(quickChat.recentChatWorkspaceId ?? '')?.template,
    its.registry.get(verdane.defaultWorkspaceId ?? '')?.template,
  ]).toEqual(['chat', 'verdane-v2']);
});

test('a workspace that the owner has sent away stays away', async () => {
  await using its = await desks(workspace('desk'), workspace('old', 'verdane-v2'));
  await rememberRecentChatWorkspace('desk', its.preferences);
  await rememberVerdaneDefaultWorkspace('desk', its.preferences); // of another kind
  await its.catalog.markDeparted('desk');
  await writeFile(its.home.path('workspace-setup.json'), '{"schemaVersion":1,"pending":["chat"],"errors":{"chat":"x"}}');
  await its.project.prepareProjectWorkspaces();
  expect(await its.project.readProjectWorkspaceSetup()).toMatchObject({ pending: [], errors: {} });
  expect(new Set(its.registry.list().map(({ template }) => template))).toEqual(new Set(['auto-prediction', 'verdane-v2']));
  expect((await readPreferences(its.preferences)).verdane.defaultWorkspaceId).toBe('old');
});

test('a setup file that cannot be used is left alone', async () => {
  await using its = await desks();
  await writeFile(its.home.path('workspace-setup.json'), '{"schemaVersion":2}');
  await expect(its.project.prepareProjectWorkspaces()).rejects.toThrow('cannot be used');
  await expect(its.project.readProjectWorkspaceSetup()).rejects.toThrow('cannot be used');
  expect(await readFile(its.home.path('workspace-setup.json'), 'utf8')).toBe('{"schemaVersion":2}');
  expect(its.registry.list()).toEqual([]);
});
