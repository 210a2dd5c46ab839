/*
 * Exercises `openWorkspaceLists` against real files in a temporary home, where two lists describe
 * the same workspaces: a registry in `workspaces.json` and a catalogue in
 * `state/workspace-catalog.json`. Tests change workspaces through the catalogue, then read the
 * registry, the catalogue or the JSON on disk to see that both followed. Opening the same home
 * again stands for a restart, so whatever must last is checked on a second `open`. Later tests
 * edit, damage or copy the files between two openings and expect the lists to agree again with
 * each other and with the directories. The recorded log shows what the user is told about such
 * corrections.
 */
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { WorkspaceHandoff } from './workspace-catalog.ts';
import { openWorkspaceLists } from './workspace-lists.ts';
import type { WorkspaceMeta } from './workspace-registry.ts';

/**
 * The default `dir` lies outside the temporary home, so tests about moved or copied homes have to
 * pass a directory of their own. The tag is derived from the id, which lets a test provoke a tag
 * clash by overriding `tag` alone.
 */
const workspace = (id: string, createdAt = '2030-01-01T00:00:00.000Z'): WorkspaceMeta => ({
  id,
  tag: `tag-${id}`,
  dir: `/old/${id}`,
  createdAt,
  template: 'chat',
});
const handoff: WorkspaceHandoff = {
  preparedAt: '',
  reason: '',
  dirtyFiles: [],
  openIssueIds: [],
  scheduledIssueIds: [],
  resumeIds: [],
  sessionRecords: 0,
};

/**
 * Hands on the temporary home's disposer, so callers must bind the result with `await using` or
 * the home is not disposed of at the end of the test. `open` may be called repeatedly; each call
 * reads the files as they are at that moment.
 */
async function launcher(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  const { logger: log, taken } = recordedLogger();
  // Ids that begin with `copy` count as having no sessions. The case with both lists damaged
  // relies on this to have `workspaces/copy` left out.
  const open = (launcherRoot = home.root) => openWorkspaceLists({ launcherRoot, hasSessions: (id) => !id.startsWith('copy'), log });
  const readList = async (file: string) => JSON.parse(await readFile(home.path(file), 'utf8')) as { workspaces: Record<string, unknown>[] };
  return { home, log, taken, open, readList, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

const REGISTRY = 'workspaces.json';
const CATALOG = 'state/workspace-catalog.json';

test('a fresh home gets empty files, and what is added is there after a restart', async () => {
  await using root = await launcher();
  const first = await root.open();
  expect(await root.readList(REGISTRY)).toEqual({ version: 1, workspaces: [] });
  expect(await root.readList(CATALOG)).toEqual({ version: 1, workspaces: [] });

  // The four calls start without waiting for each other, so the second `a` must be refused
  // although the first may still be being written. Turning each rejection into its message keeps
  // `Promise.all` from failing and puts the error at its place in the results.
  const added = ['a', 'b', 'a', 'c'].map((id, index) =>
    first.catalog.recordCreated(workspace(id, `203${index}`)).then(
      () => undefined,
      (error: Error) => error.message,
    ),
  );
  expect(await Promise.all(added)).toEqual([undefined, undefined, 'workspace id is permanently reserved: a', undefined]);
  // The id `d` is new here, so only the separate check on tags can refuse this call.
  await expect(first.catalog.recordCreated({ ...workspace('d'), tag: 'tag-a' })).rejects.toThrow('workspace tag already in use: tag-a');
  await first.catalog.markDeparted('b');
  expect((await root.readList(REGISTRY)).workspaces.map(({ id }) => id)).toEqual(['a', 'c']);

  const { registry, catalog } = await root.open();
  // `c`, created 2033, comes before `a`, created 2030, whereas the file holds them in the order
  // they were added: a, c.
  expect(registry.list().map(({ id }) => id)).toEqual(['c', 'a']);
  expect([registry.hasTag('tag-a'), registry.hasTag('tag-b')]).toEqual([true, false]);
  expect(catalog.get('a')).toMatchObject({ activeDir: '/old/a', lifecycle: 'active', template: 'chat' });
  await expect(catalog.recordCreated(workspace('a'))).rejects.toThrow('workspace id is permanently reserved: a');
});

// Each row gives the file to spoil, its content and a part of the expected message. Entries are
// counted from zero, so the stray `1` after a good workspace is entry 1. A `dir` of undefined
// disappears in JSON, which makes that entry one without a directory.
test.for([
  [REGISTRY, [], 'unsupported version undefined'],
  [REGISTRY, { version: 2, workspaces: [] }, 'unsupported version 2'],
  [REGISTRY, { version: 1 }, 'workspaces must be an array'],
  [REGISTRY, { version: 1, workspaces: [workspace('a'), 1] }, 'entry 1 is not an object'],
  [REGISTRY, { version: 1, workspaces: [{ ...workspace('a'), dir: undefined }] }, 'entry 0 has wrong shape'],
  [CATALOG, { workspaces: [] }, 'unsupported shape'],
  [CATALOG, { version: 1, workspaces: [{ ...workspace('a'), activeDir: '/a', updatedAt: '', lifecycle: 'lost' }] }, 'invalid record'],
  [CATALOG, '{', 'JSON'],
] as const)('%s with %j is kept aside, and the other one tells which workspaces there are', async ([file, content, message]) => {
  const other = file === REGISTRY ? CATALOG : REGISTRY;
  // Carries both `dir` and `activeDir`, so the same record is valid in whichever of the two files
  // is left intact.
  const known = { ...workspace('k'), activeDir: '/k', updatedAt: '', lifecycle: 'active' };
  await using root = await launcher({ [file]: content, [other]: { version: 1, workspaces: [known] } });
  // Has to be read before opening, because opening moves the unreadable content elsewhere and the
  // kept copy is compared with it character for character.
  const before = await readFile(root.home.path(file), 'utf8');
  const { registry, catalog } = await root.open();
  expect([registry.list().map(({ id }) => id), catalog.list().map(({ id }) => id)]).toEqual([['k'], ['k']]);
  const told = root.taken().find(({ msg }) => msg === 'store.set_aside');
  expect(told?.['message']).toContain(message);
  const kept = /kept as (.*)\.\n/.exec(String(told?.['message']))?.[1] ?? '';
  expect(await readFile(kept, 'utf8')).toBe(before);
});

test('a workspace outside of this home lies where workspaces.json has it', async () => {
  // The two lists disagree on purpose: the catalogue says `/old/a`, the registry `/new drive/a`.
  // Neither is inside the home, and the registry's answer has to win.
  const known = { ...workspace('a'), activeDir: '/old/a', updatedAt: '', lifecycle: 'active' };
  await using root = await launcher({
    [REGISTRY]: { version: 1, workspaces: [{ ...workspace('a'), dir: '/new drive/a' }] },
    [CATALOG]: { version: 1, workspaces: [known] },
  });
  expect((await root.open()).registry.get('a')?.dir).toBe('/new drive/a');
  expect((await root.readList(REGISTRY)).workspaces).toMatchObject([{ dir: '/new drive/a' }]);
});

test('members that do not fit are dropped where they may be missing', async () => {
  // `reason`, `handoff` and `legacyImported` have the wrong type but are optional, so only these
  // members are lost and the record stays. An unknown `lifecycle`, by contrast, gets the whole
  // catalogue set aside.
  const record = {
    ...workspace('a'),
    activeDir: '/a',
    updatedAt: '',
    lifecycle: 'departed',
    reason: 1,
    handoff: 'x',
    legacyImported: 'yes',
  };
  await using root = await launcher({
    [REGISTRY]: { version: 1, workspaces: [{ ...workspace('b'), template: 5, extra: 1 }] },
    [CATALOG]: { version: 1, workspaces: [record] },
  });
  const { registry, catalog } = await root.open();
  // `toEqual` ignores members that are undefined, so this fails if `extra` or the numeric template
  // survives, not if `template` is simply absent.
  expect(registry.get('b')).toEqual({ ...workspace('b'), template: undefined });
  expect(catalog.get('a')).toMatchObject({ reason: undefined, handoff: undefined, legacyImported: undefined });
});

test('a workspace goes through its life in the catalogue, in the order of the changes', async () => {
  await using root = await launcher();
  const { catalog } = await root.open();
  const meta = workspace('a');
  // Nothing is awaited between the calls, so they must be applied in the order they were made: the
  // later ones need the record that the first creates. The absorption comes last and leaves
  // `updatedAt` at 2032, while `departedAt` stays 2031 and the lifecycle stays departed.
  await Promise.all([
    catalog.recordCreated(meta),
    catalog.beginOffboarding({ meta, departedDir: '/gone/a', reason: 'done', handoff }),
    catalog.markDeparted('a', '2031'),
    catalog.markAbsorbed({ id: 'a', targetWorkspaceId: 'b', commit: 'c0ffee', at: '2032' }),
  ]);
  expect((await root.readList(CATALOG)).workspaces[0]).toMatchObject({
    lifecycle: 'departed',
    departedAt: '2031',
    updatedAt: '2032',
    absorbCommit: 'c0ffee',
    reason: 'done',
    handoff,
  });
  await catalog.beginRestoring('a');
  await catalog.markActive({ ...meta, tag: 'tag-a-2' }, '2033');
  const back = (await root.readList(CATALOG)).workspaces[0] ?? {};
  expect(back).toMatchObject({ lifecycle: 'active', tag: 'tag-a-2', restoredAt: '2033', departedDir: '/gone/a' });
  // Becoming active again clears the members about the absorption, though `departedDir` is kept.
  expect(Object.keys(back).filter((name) => name.startsWith('absorb'))).toEqual([]);

  // Offboarding an id that was never recorded creates its record, unlike `markPurged` below, which
  // rejects an unknown id.
  await catalog.beginOffboarding({ meta: workspace('new'), departedDir: '/gone/new', reason: '', handoff });
  expect(catalog.list({ lifecycle: ['active', 'purged'] }).map(({ id }) => id)).toEqual(['a']);
  expect(catalog.list({ lifecycle: 'offboarding' }).map(({ id }) => id)).toEqual(['new']);
  await expect(catalog.markPurged('other')).rejects.toThrow('workspace catalog record not found: other');
});

test('a change that cannot be written has not happened', async () => {
  await using root = await launcher();
  const { registry, catalog } = await root.open();
  await catalog.recordCreated(workspace('a'));
  for (const file of [REGISTRY, CATALOG]) {
    await rm(root.home.path(file));
    // A directory with something in it now occupies the path of the list, so no file can be put
    // there, whatever the permissions.
    await mkdir(root.home.path(file, 'in the way'), { recursive: true });
  }
  await expect(catalog.recordCreated(workspace('b'))).rejects.toThrow('Could not write');
  await expect(catalog.beginPurging('a')).rejects.toThrow('Could not write');
  // What is held in memory must match the last successful write: `a` is still active, and neither
  // the id nor the tag of `b` has been taken.
  expect([registry.hasId('a'), registry.hasId('b'), registry.hasTag('tag-b')]).toEqual([true, false, false]);
  expect(catalog.get('a')?.lifecycle).toBe('active');
});

test('a home that was copied names its own directories, not those of the old one', async () => {
  await using root = await launcher({ 'old/workspaces/a/file': '', 'old/departed-workspaces/b/file': '' });
  const old = await root.open(root.home.path('old'));
  await old.catalog.recordCreated({ ...workspace('a'), dir: root.home.path('old/workspaces/a') });
  // Joined to the workspaces directory, this id would lead out of it. Its directory lies outside
  // the old home and must therefore stay as it is in the copy.
  await old.catalog.recordCreated({ ...workspace('../a'), dir: '/elsewhere' });
  const meta = { ...workspace('b'), dir: root.home.path('old/workspaces/b') };
  await old.catalog.beginOffboarding({ meta, departedDir: root.home.path('old/departed-workspaces/b'), reason: '', handoff });

  // The copied lists still name paths under `old`; opening the copy is what rewrites them. For `b`
  // that includes `activeDir`, although only its departed directory exists.
  await cp(root.home.path('old'), root.home.path('new'), { recursive: true });
  await root.open(root.home.path('new'));
  expect((await root.readList('new/workspaces.json')).workspaces.map(({ dir }) => dir)).toEqual([
    root.home.path('new/workspaces/a'),
    '/elsewhere',
  ]);
  expect((await root.readList('new/state/workspace-catalog.json')).workspaces.at(-1)).toMatchObject({
    activeDir: root.home.path('new/workspaces/b'),
    departedDir: root.home.path('new/departed-workspaces/b'),
  });
});

test('a list from another computer costs none of either, and its new workspaces are there after the next start', async () => {
  await using root = await launcher({ 'workspaces/b/README.md': '' });
  const { catalog: first } = await root.open();
  await first.recordCreated(workspace('a'));
  // Replaces the registry behind the back of the open lists. `b` has a directory in this home,
  // `left behind` has none.
  await writeFile(root.home.path(REGISTRY), JSON.stringify({ version: 1, workspaces: ['b', 'left behind'].map((id) => workspace(id)) }));
  // This write meets the foreign content. It must keep `a` and `c` without losing `b`, which only
  // the replaced file names and which shows up at the next opening.
  await first.recordCreated(workspace('c'));
  expect(root.taken().at(-1)?.['message']).toContain('Workspaces that it knows alone appear with the next start.');
  // The second round shows that the merged result is stable and not merged differently on each
  // start.
  for (let start = 1; start <= 2; start += 1) {
    const { registry: next, catalog } = await root.open();
    expect(
      [next, catalog].map((store) =>
        store
          .list()
          .map(({ id }) => id)
          .toSorted(),
      ),
    ).toEqual([
      ['a', 'b', 'c'],
      ['a', 'b', 'c'],
    ]);
  }
  const { catalog } = await root.open();
  await catalog.markDeparted('b');
  await mkdir(root.home.path('departed-workspaces'));
  // Once `b` is marked as departed and its directory moved, neither the directories nor the
  // earlier foreign list may bring it back.
  await rename(root.home.path('workspaces/b'), root.home.path('departed-workspaces/b'));
  expect((await root.open()).registry.hasId('b')).toBe(false);
});

/** A home as it is in use: one workspace that has always been there, one that has departed and one that came back. */
async function usedLauncher() {
  const directories = ['workspaces/old', 'departed-workspaces/gone', 'workspaces/back', 'workspaces/copy'];
  const note = { schemaVersion: 1, workspaceId: 'gone', workspaceTag: 'tag-gone', ...handoff, preparedAt: '2031', reason: 'done' };
  // Besides the three workspaces there are directories that must not become entries: `copy` has no
  // sessions, `half` is named under `unfinished-workspaces`, and `old.leftover-1` is a remnant
  // beside `old`.
  const root = await launcher({
    ...Object.fromEntries(directories.map((directory) => [`${directory}/.nerith/issues/a.md`, ''])),
    'departed-workspaces/gone/.nerith/offboarding.json': note,
    'workspaces/back/.nerith/template-upgrade/state.json': { schemaVersion: 1, template: 'verdane-v2', appliedVersion: '1' },
    'workspaces/half/.nerith/x': '',
    'workspaces/old.leftover-1/.nerith/x': '',
    'state/unfinished-workspaces/half': '',
  });
  const places = { activeDir: root.home.path('workspaces/gone'), departedDir: root.home.path('departed-workspaces/gone') };
  const metas = ['old', 'back'].map((id) => ({ ...workspace(id), dir: root.home.path('workspaces', id) }));
  const records = metas.map(({ dir: activeDir, ...meta }) => ({ ...meta, activeDir, lifecycle: 'active', updatedAt: '2030' }));
  const gone = { ...workspace('gone'), ...places, lifecycle: 'departed', updatedAt: '2031', departedAt: '2031', reason: 'done', handoff };
  // The lists can be written only now, since their absolute paths contain the root that `launcher`
  // has just created.
  await writeFile(root.home.path(REGISTRY), JSON.stringify({ version: 1, workspaces: metas }));
  await writeFile(root.home.path(CATALOG), JSON.stringify({ version: 1, workspaces: [...records, gone] }));
  await root.open();
  // Proves that the starting point needs no correction, so a notice in a later test comes from the
  // change made there.
  expect(root.taken().filter(({ level }) => level === 'warn')).toEqual([]);
  return root;
}

type Stored = { workspaces: Record<string, unknown>[] };
const without = (id: string) => (list: Stored) => ({ ...list, workspaces: list.workspaces.filter((entry) => entry['id'] !== id) });
const withLifecycle = (id: string, lifecycle: string) => (list: Stored) => ({
  ...list,
  workspaces: list.workspaces.map((entry) => (entry['id'] === id ? { ...entry, lifecycle } : entry)),
});
const damaged = () => '';

// Each row maps a file to a function that alters its parsed list, followed by a part of the
// notice. With `back` missing from both lists its tag is unknown, so the notice falls back to the
// id, “back”. For `gone` the tag survives a damaged catalogue because `offboarding.json` in its
// directory has it.
test.for<[what: string, files: Record<string, (list: Stored) => unknown>, notice: string]>([
  ['an older registry', { [REGISTRY]: without('back') }, '“tag-back” is active.'],
  [
    'an older registry from before a departure',
    { [REGISTRY]: ({ workspaces }) => ({ version: 1, workspaces: [...workspaces, workspace('gone')] }) },
    '“tag-gone” has departed.',
  ],
  ['an older catalogue from before a return', { [CATALOG]: withLifecycle('back', 'departed') }, '“tag-back” is active.'],
  ['a catalogue from the middle of a purge', { [CATALOG]: withLifecycle('back', 'purging') }, '“tag-back” is active.'],
  ['an older catalogue from before a departure', { [CATALOG]: withLifecycle('gone', 'active') }, '“tag-gone” has departed.'],
  ['an older catalogue that lacks the newest', { [CATALOG]: without('back') }, '“tag-back” is active.'],
  [
    'two lists that are both from before the newest workspace',
    { [REGISTRY]: without('back'), [CATALOG]: without('back') },
    '“back” is active.',
  ],
  ['a damaged catalogue', { [CATALOG]: damaged }, '“tag-gone” has departed.'],
  ['both damaged', { [REGISTRY]: damaged, [CATALOG]: damaged }, 'workspaces/copy was left out'],
])('%s: each workspace is where its directory is', async ([, files, notice]) => {
  await using root = await usedLauncher();
  for (const [file, change] of Object.entries(files)) {
    const changed = change(await root.readList(file));
    // A change that returns a string is written as it is, which allows content that is not JSON at
    // all.
    await writeFile(root.home.path(file), typeof changed === 'string' ? changed : JSON.stringify(changed));
  }
  const before = root.taken().length;
  for (let start = 1; start <= 2; start += 1) {
    const { registry, catalog } = await root.open();
    expect(
      registry
        .list()
        .map(({ id }) => id)
        .toSorted(),
    ).toEqual(['back', 'old']);
    expect(
      catalog
        .list()
        .map(({ id, lifecycle }) => `${id} ${lifecycle}`)
        .toSorted(),
    ).toEqual(['back active', 'gone departed', 'old active']);
    // The registry does not hold `gone`, so with a damaged catalogue these values have to come
    // from the note in its directory, where `preparedAt` is 2031 and the reason is `done`.
    expect(catalog.get('gone')).toMatchObject({
      departedDir: root.home.path('departed-workspaces/gone'),
      departedAt: '2031',
      reason: 'done',
    });
  }
  const notices = root
    .taken()
    .slice(before)
    .filter(({ msg }) => msg === 'workspaces.lists_corrected');
  // One notice for two starts: the first corrects the files and the second finds nothing left to
  // correct.
  expect(notices).toEqual([expect.objectContaining({ message: expect.stringContaining(notice) })]);
});
