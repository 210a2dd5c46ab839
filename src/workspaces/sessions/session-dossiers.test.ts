/*
 * Runs the dossier store against real files in a temporary home, because much of what it promises
 * shows only on disk: file mode, exact text, links that are not followed, and files left untouched
 * after a failure. Most tests open a store with a single fixed place through one helper; the last
 * builds its places from a registry and a catalog, as they change when a workspace departs.
 * Expected dossiers come from the same builder that writes the prepared files.
 */
import { mkdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import { dossierPlaces, WorkspaceSessionRuntimeStore } from './session-dossiers.ts';

const owner = { wsId: 'w1', resumeId: 'resume-a', agent: 'claude' };
const native: SessionRuntimeBinding = { version: 1, credential: { source: 'native' } };
const vault: SessionRuntimeBinding = { version: 1, credential: { source: 'vault', credentialSlug: 'work' }, model: 'opus' };
/**
 * The smallest valid dossier for the owner above; later members override it, which is also how the
 * damaged ones are made.
 */
const dossier = (more: object) => ({ version: 1, resumeId: 'resume-a', agent: 'claude', ...more });

/**
 * The file w1/x is there so that the workspace directory exists before anything is stored.
 * Disposal is handed on to the home, so each test needs `await using`.
 */
async function openDossiers(files: Record<string, unknown> = {}) {
  const home = await tempHome({ 'w1/x': '', ...files });
  const file = home.path('w1/.nerith/sessions/resume-a.json');
  const dossiers = new WorkspaceSessionRuntimeStore(() => [{ root: home.path('w1'), directory: '.nerith/sessions' }]);
  return { home, dossiers, file, text: () => readFile(file, 'utf8'), [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('a Session keeps the access that it began with until somebody changes it', async () => {
  await using at = await openDossiers();
  const { dossiers, text, file } = at;
  // Taking away a name that was never there must not create a file.
  expect(await dossiers.setDisplayName(owner, ' ')).toBeUndefined();
  expect(dossiers.readDossier(owner)).toBeUndefined();
  await dossiers.ensure(owner, vault);
  const first = await stat(file);
  // The mask strips the file type, leaving the permissions: the owner alone may read and write.
  expect(first.mode & 0o777).toBe(0o600);
  // A clone is another object with equal content, so bindings have to be compared by value. The
  // inode checked next shows that the file was not replaced.
  await dossiers.ensure(owner, structuredClone(vault));
  expect((await stat(file)).ino).toBe(first.ino);
  await expect(dossiers.ensure(owner, native)).rejects.toMatchObject({ code: 'binding_conflict' });
  // Both changes start at once. The queue runs them in turn and each reads the dossier within its
  // own turn; otherwise the later write could lose the name or the new access.
  expect(await Promise.all([dossiers.setDisplayName(owner, ' Bob '), dossiers.replace(owner, native)])).toEqual(['Bob', undefined]);
  expect(await text()).toBe(`${JSON.stringify(dossier({ ai: native, displayName: 'Bob' }), null, 2)}\n`);
  // One character over the limit of 120. A name given here is refused, whereas one found in a file
  // is cut.
  await expect(dossiers.setDisplayName(owner, 'x'.repeat(121))).rejects.toMatchObject({ code: 'too_long' });
  await dossiers.setDisplayName(owner, undefined);
  expect(dossiers.readDossier(owner)).toEqual(dossier({ ai: native }));
});

// The last column is part of the expected message. Only a fault confined to `ai` is told as 'AI
// config'. A dossier of another Session or agent fits the schema and fails the owner comparison
// after it. The last one exceeds 65,536 bytes and is refused before it is parsed.
test.for<[string, unknown, string]>([
  ['no JSON', '{', 'Session dossier'],
  ['a list', [], 'Session dossier'],
  ['of another version', dossier({ version: 2 }), 'Session dossier'],
  ['of another Session', dossier({ resumeId: 'resume-b' }), 'Session dossier'],
  ['of another agent', dossier({ agent: 'pi' }), 'Session dossier'],
  ['with an access that is none', dossier({ ai: null }), 'Session AI config'],
  ['far too large', dossier({ displayName: 'x'.repeat(70_000) }), 'too large'],
])('a dossier %s is told and left as it is, until the owner chooses an access anew', async ([, content, message]) => {
  await using at = await openDossiers({ 'w1/.nerith/sessions/resume-a.json': content });
  const { dossiers, text } = at;
  const before = await text();
  expect(() => dossiers.readDossier(owner)).toThrow(message);
  const attempts = [dossiers.ensure(owner, native), dossiers.setDisplayName(owner, 'B')];
  // Both calls read before they write, so the damage stops them and the file keeps its text.
  for (const attempt of await Promise.allSettled(attempts)) {
    expect(attempt).toMatchObject({ status: 'rejected', reason: { message: expect.stringContaining(message) } });
  }
  expect(await text()).toBe(before);
  if (message === 'too large') return; // what has grown there is no damage
  // An error coded 'unusable' is overlooked here, so the new dossier starts from nothing but the
  // owner and the chosen access.
  await dossiers.replace(owner, native);
  expect(dossiers.readDossier(owner)).toEqual(dossier({ ai: native }));
});

test('what others wrote is taken as far as it makes sense', async () => {
  await using at = await openDossiers({
    'w1/.nerith/sessions/resume-a.json': dossier({ displayName: 'x'.repeat(150), ai: { ...vault, model: '' }, more: 1 }),
  });
  const { displayName, ai } = at.dossiers.readDossier(owner) ?? {};
  // A name of 150 characters is cut to 120, and an empty model counts as none.
  expect([displayName?.length, ai?.model]).toEqual([120, undefined]);
  // A name of the wrong type is dropped by itself; it does not make the rest of the dossier
  // unusable.
  await writeFile(at.file, JSON.stringify(dossier({ displayName: 5 })));
  expect(at.dossiers.readDossier(owner)).toEqual(dossier({}));
});

test('no id and no link leads out of the workspace', async () => {
  await using at = await openDossiers({ 'elsewhere/sessions/x': '' });
  const { home, dossiers } = at;
  // The id becomes a file name, so an empty one, a parent directory, either kind of slash and a
  // NUL are refused before a path is built.
  for (const resumeId of ['', '..', 'a/b', 'a\\b', 'a\0']) {
    expect(() => dossiers.readDossier({ ...owner, resumeId })).toThrow('invalid Session resumeId');
  }
  await rm(home.path('w1/.nerith'), { recursive: true, force: true });
  // The link's target already has a sessions directory, so a write that followed it would find a
  // place to land.
  await symlink(home.path('elsewhere'), home.path('w1/.nerith'));
  await expect(dossiers.ensure(owner, native)).rejects.toThrow('refused to escape workspace');
});

test('dossiers are found where a workspace is, was and will be', async () => {
  await using home = await tempHome();
  const workspaces: Record<string, { activeDir: string; departedDir?: string }> = {
    active: { activeDir: home.path('active') },
    departed: { activeDir: home.path('gone'), departedDir: home.path('departed') },
  };
  const placesOf = dossierPlaces({
    launcherRoot: home.root,
    registry: { get: (id) => (id === 'active' ? { dir: home.path('active') } : undefined) },
    catalog: { get: (id) => workspaces[id] ?? null },
  });
  // The order matters: reading takes the first dossier found, and writing uses the first place.
  // For 'active', registry and catalog name the same directory, which is listed once.
  const directories = (wsId: string) => placesOf(wsId).map(({ root, directory }) => join(root, directory));
  expect(directories('active')).toEqual([home.path('active/.nerith/sessions')]);
  expect(directories('departed')).toEqual([home.path('departed/.nerith/sessions'), home.path('gone/.nerith/sessions')]);
  expect(directories('workspace-manager')).toEqual([home.path('state/workspace-manager-sessions')]);

  const dossiers = new WorkspaceSessionRuntimeStore(placesOf);
  // Neither registry nor catalog knows this workspace, so there is no place to write to.
  await expect(dossiers.ensure({ ...owner, wsId: 'unknown' }, native)).rejects.toMatchObject({ code: 'workspace_unavailable' });
  const departed = { ...owner, wsId: 'departed' };
  await mkdir(home.path('departed'));
  await mkdir(home.path('gone/.nerith/sessions'), { recursive: true });
  await writeFile(home.path('gone/.nerith/sessions/resume-a.json'), JSON.stringify(dossier({ ai: vault })));
  // The dossier is found in the second place, 'gone', and written to the first, 'departed'. The
  // access has to come along, or the new file would hide it from later reads.
  await dossiers.setDisplayName(departed, 'Bob');
  expect(JSON.parse(await readFile(home.path('departed/.nerith/sessions/resume-a.json'), 'utf8'))).toEqual(
    dossier({ ai: vault, displayName: 'Bob' }),
  );
  await dossiers.ensure({ ...owner, wsId: 'workspace-manager' }, native);
  expect(dossiers.readDossier({ ...owner, wsId: 'workspace-manager' })).toEqual(dossier({ ai: native }));
});
