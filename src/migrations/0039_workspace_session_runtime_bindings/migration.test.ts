import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { migrateWorkspaceSessionRuntimeBindings } from './migration.ts';

const native = { version: 1, credential: { source: 'native' } };
const identity = (resumeId: string, wsId: string, more: object = {}) => ({
  resumeId,
  wsId,
  agent: 'claude',
  createdAt: 1,
  updatedAt: 2,
  ...more,
});

/** A home whose workspaces lie in it: "active", "departed" and "purged". */
async function oldHome(records: unknown[], version = 2) {
  const home = await tempHome({
    'state/resume-identities.json': { version, records },
    'active/README.md': '',
    'departed/README.md': '',
    'purged/README.md': '',
  });
  const catalogue = [
    { id: 'w1', activeDir: home.path('elsewhere') },
    { id: 'w2', activeDir: home.path('gone'), departedDir: home.path('departed'), lifecycle: 'departed' },
    { id: 'w3', activeDir: home.path('purged'), lifecycle: 'purged' },
    'no row',
  ];
  await writeFile(home.path('state/workspace-catalog.json'), JSON.stringify({ version: 7, workspaces: catalogue }));
  await writeFile(home.path('workspaces.json'), JSON.stringify({ workspaces: [{ id: 'w1', dir: home.path('active') }] }));
  return home;
}
const json = async (path: string) => JSON.parse(await readFile(path, 'utf8')) as unknown;

test('bindings move into private dossiers where each workspace lies, and nothing else is lost', async () => {
  const vault = {
    credential: { wireShape: 'anthropic', credentialSlug: 's', source: 'vault', extra: 1 },
    version: 1,
    model: '',
    reasoningEffort: 'high',
  };
  const records = [
    identity('a', 'w1', { runtimeBinding: vault, lifecycle: 'retired' }),
    identity('b', 'w2', { runtimeBinding: native }),
    identity('c', 'w3', { runtimeBinding: { ...native, model: 'm' } }),
    identity('d', 'workspace-manager', { runtimeBinding: native }),
    identity('e', 'nowhere', { agentSessionId: 'n' }),
  ];
  await using home = await oldHome(records);
  expect(await migrateWorkspaceSessionRuntimeBindings(home.root, { backupRoot: home.path('backup') })).toEqual({
    migrated: true,
    sessions: 4,
  });
  expect(await readFile(home.path('active/.nerith/sessions/a.json'), 'utf8')).toBe(
    `${JSON.stringify({ version: 1, resumeId: 'a', agent: 'claude', ai: { version: 1, credential: { source: 'vault', credentialSlug: 's', wireShape: 'anthropic' }, reasoningEffort: 'high' } }, null, 2)}\n`,
  );
  expect((await stat(home.path('active/.nerith/sessions/a.json'))).mode & 0o777).toBe(0o600);
  expect(await json(home.path('departed/.nerith/sessions/b.json'))).toMatchObject({ ai: native });
  expect(await json(home.path('purged/.nerith/sessions/c.json'))).toMatchObject({ ai: { model: 'm' } });
  expect(await json(home.path('state/workspace-manager-sessions/d.json'))).toMatchObject({ resumeId: 'd' });
  expect(await json(home.path('state/resume-identities.json'))).toEqual({
    version: 1,
    records: [
      identity('a', 'w1', { lifecycle: 'retired' }),
      identity('b', 'w2'),
      identity('c', 'w3'),
      identity('d', 'workspace-manager'),
      identity('e', 'nowhere', { agentSessionId: 'n' }),
    ],
  });
  expect(await json(home.path('backup/state/resume-identities.json'))).toEqual({ version: 2, records });

  await rm(home.path('backup'), { recursive: true });
  expect(await migrateWorkspaceSessionRuntimeBindings(home.root, { backupRoot: home.path('backup') })).toEqual({
    migrated: false,
    sessions: 0,
  });
  expect(await readdir(home.root)).not.toContain('backup');
});

test('a workspace that is gone keeps nobody from starting', async () => {
  await using home = await oldHome([identity('a', 'w1', { runtimeBinding: native }), identity('b', 'lost', { runtimeBinding: native })]);
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await migrateWorkspaceSessionRuntimeBindings(home.root)).toMatchObject({ migrated: true });
  expect(warn.mock.calls).toEqual([[expect.stringContaining('Session b was left out: its workspace lost is not there')]]);
  expect(await json(home.path('active/.nerith/sessions/a.json'))).toMatchObject({ ai: native });
  expect(await json(home.path('state/resume-identities.json'))).toMatchObject({ version: 1, records: [{}, { resumeId: 'b' }] });
});

test('a dossier with another content is never overwritten', async () => {
  await using home = await oldHome([identity('a', 'w1', { runtimeBinding: native })]);
  await migrateWorkspaceSessionRuntimeBindings(home.root);
  const other = identity('a', 'w1', { runtimeBinding: { ...native, model: 'm' } });
  await writeFile(home.path('state/resume-identities.json'), JSON.stringify({ version: 2, records: [other] }));
  await expect(migrateWorkspaceSessionRuntimeBindings(home.root)).rejects.toThrow('Session a already owns a different Workspace AI config');
});

test.for([
  [[identity('a', 'w1')], 3, 'has an unsupported shape'],
  [[{ ...identity('a', 'w1'), updatedAt: '2' }], 2, 'contains an invalid record'],
  [[identity('a', 'w1', { runtimeBinding: null })], 2, 'contains an invalid Session runtime binding'],
  [[identity('a', 'w1', { runtimeBinding: { ...native, reasoningEffort: 'some' } })], 2, 'contains an invalid Session runtime binding'],
  [[identity('../a', 'w1', { runtimeBinding: native })], 2, 'invalid Session resumeId for Workspace storage: ../a'],
] as const)('%j in version %i: %s', async ([records, version, reason]) => {
  await using home = await oldHome([...records], version);
  await expect(migrateWorkspaceSessionRuntimeBindings(home.root)).rejects.toThrow(reason);
});

test('a home without identities has nothing to migrate', async () => {
  await using home = await tempHome();
  expect(await migrateWorkspaceSessionRuntimeBindings(home.root)).toEqual({ migrated: false, sessions: 0 });
});
