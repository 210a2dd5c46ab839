import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readFile, readdir, rm, stat, symlink, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { commitPaths } from '../git-commit.ts';
import { openLifecycle } from '../lifecycle/lifecycle-fixture.ts';
import type { WorkspaceLifecycleOptions } from '../lifecycle/workspace-lifecycle.ts';
import { assertActive } from '../service/headless-runs.ts';
import { readAnyPath, type AbsorbResolution } from './absorb-plan.ts';
import { prepareTransaction } from './absorb-transaction.ts';

type Desk = Awaited<ReturnType<typeof openLifecycle>>;

const SOURCE = {
  'notes/a.md': 'theirs',
  'same.md': 'same',
  'data/both.csv': '1',
  'data/theirs.csv': '1',
  'data/ours.csv': '1',
  'run.sh': 'go',
  'README.md': 'own',
  '.claude/skill.md': 'own',
  '.gitignore': 'cache\n',
  'sub/.env': 'x',
};
const TARGET = { 'same.md': 'same', 'data/both.csv': '2', 'data/theirs.csv': '2', 'data/ours.csv': '2', '.gitignore': 'notes\n' };
const RESOLUTIONS: Record<string, AbsorbResolution> = { 'data/both.csv': 'both', 'data/theirs.csv': 'source', 'data/ours.csv': 'target' };

/** Workspace "from-source" is to be taken over into workspace "into". */
async function desk(change: Partial<WorkspaceLifecycleOptions> = {}) {
  const home = await tempHome();
  const it = await openLifecycle(home.root, change);
  await it.add('from-source', SOURCE);
  await it.add('into', TARGET);
  await chmod(join(it.active('from-source'), 'run.sh'), 0o755);
  const write = async (id: string, path: string, content: string) => {
    await mkdir(dirname(join(it.active(id), path)), { recursive: true });
    await writeFile(join(it.active(id), path), content);
  };
  const read = (path: string) => readFile(join(it.active('into'), path), 'utf8').catch(() => undefined);
  const apply = async (its: Pick<Desk, 'absorb'> = it, resolutions = RESOLUTIONS) => {
    const { planDigest } = await its.absorb.plan('into', 'from-source');
    return its.absorb.apply({ targetWorkspaceId: 'into', sourceWorkspaceId: 'from-source', planDigest, resolutions });
  };
  const status = () => it.git.run(['status', '--porcelain', '--untracked-files=all'], it.active('into'));
  it.taken();
  return {
    ...it,
    home,
    write,
    read,
    apply,
    status,
    open: () => openLifecycle(home.root),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}

test('a preview ends with its caller, and reads no file that is too large to be taken over', async () => {
  await using its = await desk();
  await expect(its.absorb.plan('into', 'from-source', AbortSignal.abort())).rejects.toThrow('aborted');
  await its.write('from-source', 'data.bin', '');
  await truncate(join(its.active('from-source'), 'data.bin'), 4 * 2 ** 40);
  await expect(its.absorb.plan('into', 'from-source')).rejects.toMatchObject({ code: 'file_too_large' });
  expect(its.guard.current('into')).toBeNull();
});

test('a file whose name is no UTF-8 is not left behind unsaid', async () => {
  await using its = await desk();
  const file = Buffer.concat([Buffer.from(`${its.active('from-source')}/caf`), Buffer.from([0xe9])]);
  await writeFile(file, 'own');
  await expect(its.absorb.plan('into', 'from-source')).rejects.toMatchObject({ code: 'unreadable_name' });
  await its.git.run(['add', '.'], its.active('from-source'));
  await rm(file);
  expect(await its.absorb.plan('into', 'from-source')).toMatchObject({ blocked: false });
});

test('while the Sessions of the source end, no turn that waited for one begins there; in the target it may', async () => {
  const begins: string[] = [];
  const stopWorkspace = async () => {
    for (const id of ['from-source', 'into']) {
      try {
        assertActive(its, { id });
        begins.push(id);
      } catch {}
    }
  };
  await using its = await desk({ executions: { stopWorkspace } });
  await its.apply();
  expect(begins).toEqual(['into']);
});

test("the owner's files are taken over in one commit, and every version of them is kept", async () => {
  await using its = await desk();
  await its.write('into', 'data/theirs.csv', 'not committed yet');
  await its.write('from-source', '.env', 'secret');
  await its.write('from-source', 'cache', 'x');
  await symlink('same.md', join(its.active('from-source'), 'link'));
  execFileSync('mkfifo', [join(its.active('from-source'), 'pipe')]);
  await its.write('from-source', 'long.txt', 'é'.repeat(700_000));
  await its.write('from-source', 'image', '\0');

  const plan = await its.absorb.plan('into', 'from-source');
  expect(plan.files.map(({ path, status, canUseSource }) => [path, status, canUseSource])).toEqual([
    ['data/both.csv', 'conflict', true],
    ['data/ours.csv', 'conflict', true],
    ['data/theirs.csv', 'conflict', true],
    ['image', 'ready', true],
    ['long.txt', 'ready', true],
    ['notes/a.md', 'ready', true],
    ['run.sh', 'ready', true],
    ['same.md', 'duplicate', true],
    ['sub/.env', 'ready', true],
  ]);
  const shown = new Map(plan.files.map((file) => [file.path, file]));
  expect(shown.get('data/both.csv')).toMatchObject({ operation: 'choose', sourcePreview: '1', targetPreview: '2', targetSize: 1 });
  expect(shown.get('image')).toMatchObject({ sourcePreview: null, sourceTruncated: false });
  expect(shown.get('long.txt')).toMatchObject({ sourcePreview: 'é'.repeat(8000), sourceTruncated: true, sourceSize: 1_400_000 });
  expect(plan).toMatchObject({
    importRoot: 'imports/tag-from-source-source',
    blocked: false,
    summary: { ready: 5, conflicts: 3, duplicates: 1, excluded: 5 },
  });

  const result = await its.apply();
  expect(result).toMatchObject({
    changedPaths: [
      'data/theirs.csv',
      'image',
      'imports/tag-from-source-source/data/both.csv',
      'long.txt',
      'notes/a.md',
      'run.sh',
      'sub/.env',
    ],
    skippedPaths: ['data/ours.csv', 'same.md'],
    departedDir: its.departed('from-source'),
  });
  expect(await Promise.all(['notes/a.md', 'data/ours.csv', 'data/theirs.csv', 'data/both.csv'].map(its.read))).toEqual([
    'theirs',
    '2',
    '1',
    '2',
  ]);
  expect((await stat(join(its.active('into'), 'run.sh'))).mode & 0o111).not.toBe(0);
  const into = its.active('into');
  expect(await its.git.run(['show', `${result.commit}^:data/theirs.csv`], into)).toBe('not committed yet');
  expect((await its.git.run(['log', '-1', '--pretty=%B'], into)).trim()).toBe(
    `workspace: absorb tag-from-source into tag-into\n\nBrivora-Absorb-Source: from-source\nBrivora-Absorb-Plan: ${plan.planDigest}`,
  );
  expect(await its.status()).toBe('');
  expect(existsSync(join(into, '.nerith/workspace-absorb/transaction'))).toBe(false);
  expect(its.catalog.get('from-source')).toMatchObject({
    lifecycle: 'departed',
    absorbedIntoWorkspaceId: 'into',
    absorbCommit: result.commit,
  });
  expect(await readFile(join(its.departed('from-source'), '.nerith/HANDOFF.md'), 'utf8')).toContain('Reason: Absorbed into tag-into\n');

  await its.lifecycle.restore('from-source');
  expect(its.catalog.get('from-source')?.absorbedIntoWorkspaceId).toBeUndefined();
});

test.for<[name: string, prepare: (its: Awaited<ReturnType<typeof desk>>) => unknown, code: string, message: string]>([
  ['a source at work', (its) => its.busy.add('from-source'), 'busy', 'The source Workspace still has live work.'],
  [
    'a target at work with staged changes',
    async (its) => {
      its.busy.add('into');
      await its.write('into', 'new', '');
      await its.git.run(['add', 'new'], its.active('into'));
    },
    'staged_changes',
    'The target Workspace still has live work. The target Workspace has staged Git changes.',
  ],
  [
    'a lease',
    (its) => void its.guard.acquireWhenAvailable('into', 'offboarding'),
    'busy',
    'One of these Workspaces is busy with another directory operation.',
  ],
  ['a new file', (its) => its.write('from-source', 'new', ''), 'stale_plan', 'One of the Workspaces changed after preview.'],
  ['a departed source', (its) => its.lifecycle.offboard({ id: 'from-source' }), 'not_found', 'Workspace is not active: from-source'],
])('%s refuses it', async ([, prepare, code, message]) => {
  await using its = await desk();
  const { planDigest } = await its.absorb.plan('into', 'from-source');
  await prepare(its);
  const request = { targetWorkspaceId: 'into', sourceWorkspaceId: 'from-source', planDigest, resolutions: RESOLUTIONS };
  await expect(its.absorb.apply(request)).rejects.toMatchObject({ code, message: expect.stringContaining(message) as string });
  await expect(its.absorb.apply({ ...request, sourceWorkspaceId: 'into' })).rejects.toMatchObject({ code: 'same_workspace' });
});

test('a plan of thousands of files can still be sent to who reviews it', async () => {
  await using its = await desk();
  for (let index = 0; index < 1200; index += 1) await its.write('from-source', `cells/${index}.csv`, `${index},`.repeat(3000));
  const plan = await its.absorb.plan('into', 'from-source');
  expect(plan.summary.ready).toBeGreaterThan(1200);
  expect(JSON.stringify(plan).length).toBeLessThan(10_000_000);
  expect(plan.files.find(({ status }) => status === 'conflict')).toMatchObject({ sourcePreview: '1', targetPreview: '2' });
});

test('what is no plain file in the target can only be kept beside, and every conflict needs a decision', async () => {
  await using its = await desk();
  const into = its.active('into');
  await rm(join(into, 'data'), { recursive: true });
  await mkdir(join(into, 'data/both.csv'), { recursive: true });
  await symlink('/tmp', join(into, 'notes'));
  await writeFile(join(into, 'imports'), '');
  const plan = await its.absorb.plan('into', 'from-source');
  expect(plan.importRoot).toBe('imported-tag-from-source-source');
  expect(plan.files.filter(({ status }) => status === 'conflict').map(({ path, canUseSource }) => [path, canUseSource])).toEqual([
    ['data/both.csv', false],
    ['notes/a.md', false],
  ]);
  await expect(its.apply(its, { 'data/both.csv': 'both' })).rejects.toMatchObject({
    code: 'unresolved_conflict',
    message: expect.stringContaining('notes/a.md') as string,
  });
  await expect(its.apply(its, { 'data/both.csv': 'source' })).rejects.toMatchObject({ code: 'invalid_resolution' });
  await its.apply(its, { 'data/both.csv': 'both', 'notes/a.md': 'both' });
  expect(await its.read('imported-tag-from-source-source/notes/a.md')).toBe('theirs');
});

test.for<[name: string, change: Partial<WorkspaceLifecycleOptions>, prepare: (its: Desk) => unknown]>([
  [
    'a Session of the source does not end',
    {
      executions: {
        stopWorkspace: async () => {
          throw new Error('unconfirmed');
        },
      },
    },
    (its) =>
      its.sessionRegistry.create({
        id: 'r',
        resumeId: 'r',
        wsId: 'from-source',
        agent: 'pi',
        name: 'p',
        createdAt: '',
        lastActiveAt: '',
        state: 'running',
      }),
  ],
  [
    'the commit fails',
    {},
    (its) =>
      writeFile(join(its.active('into'), '.git/MERGE_HEAD'), execFileSync('git', ['rev-parse', 'HEAD'], { cwd: its.active('into') })),
  ],
])('both workspaces are as they were when %s', async ([, change, prepare]) => {
  await using its = await desk(change);
  await prepare(its);
  await expect(its.apply()).rejects.toThrow();
  expect(
    its.registry
      .list()
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(['from-source', 'into']);
  expect(await readdir(its.active('into'))).toEqual(['.git', '.gitignore', '.nerith', 'data', 'same.md']);
  expect(await its.status()).toBe('');
  expect(await readFile(join(its.active('from-source'), 'notes/a.md'), 'utf8')).toBe('theirs');
});

test('a cut-off absorb is undone before the next one, and keeps what somebody has edited since', async () => {
  await using its = await desk();
  const into = its.active('into');
  const entry = async (id: string, path: string) => {
    const found = await readAnyPath(its.active(id), path);
    if (found === undefined || found === 'other') throw new Error(`no file: ${path}`);
    return found;
  };
  const replaced = ['data/ours.csv', 'data/theirs.csv'];
  const touchedPaths = await Promise.all(
    [...replaced, 'notes/a.md', 'run.sh'].map(async (path) => ({
      path,
      existed: replaced.includes(path),
      written: (await entry('from-source', path)).fingerprint,
    })),
  );
  const targetHead = (await its.git.run(['rev-parse', 'HEAD'], into)).trim();
  const before = new Map(await Promise.all(replaced.map(async (path) => [path, await entry('into', path)] as const)));
  const journal = { sourceWorkspaceId: 'from-source', targetWorkspaceId: 'into', targetHead, planDigest: 'digest-of-plan', touchedPaths };
  await prepareTransaction(into, journal, before);
  const notes = 'User files were reviewed and copied by Workspace Absorb plan digest-of-plan.';
  await its.lifecycle.offboard({ id: 'from-source', notes });
  for (const { path } of touchedPaths) await its.write('into', path, SOURCE[path as keyof typeof SOURCE]);
  await its.write('into', 'data/theirs.csv', 'edited');
  await its.write('into', 'run.sh', 'edited');
  await its.write('into', 'other', '');
  await commitPaths(its.git, into, ['other'], { message: "somebody else's" });

  const next = await its.open();
  await next.lifecycle.recover();
  await next.absorb.recover();
  const read = await Promise.all(
    ['data/ours.csv', 'data/theirs.csv', 'data/theirs.csv.before-absorb-digest-o', 'notes/a.md', 'run.sh'].map(its.read),
  );
  expect(read).toEqual(['2', 'edited', '2', undefined, 'edited']);
  expect(existsSync(join(into, 'notes'))).toBe(false);
  expect(next.registry.hasId('from-source')).toBe(true);
  expect(next.taken().find(({ msg }) => msg === 'workspace_absorb.rolled_back')).toMatchObject({ edited: ['data/theirs.csv', 'run.sh'] });
  await its.apply(next, { ...RESOLUTIONS, 'run.sh': 'source' });
  expect(next.catalog.get('from-source')?.absorbedIntoWorkspaceId).toBe('into');
});

test('a journal that an agent has written brings no other workspace back, and has git write no file', async () => {
  await using its = await desk();
  await its.lifecycle.offboard({ id: 'from-source' });
  await its.add('other');
  const written = its.home.path('written');
  const journal = { sourceWorkspaceId: 'from-source', targetWorkspaceId: 'into', planDigest: 'none', touchedPaths: [] };
  await prepareTransaction(its.active('into'), { ...journal, targetHead: `--output=${written}` }, new Map());
  await its.absorb.plan('into', 'other');
  expect([its.registry.hasId('from-source'), existsSync(`${written}..HEAD`)]).toEqual([false, false]);
});
