import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { expect, test } from 'vitest';
import { commitAll } from '../git-commit.ts';
import { createGit } from '../git.ts';
import { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import { legacyTemplate, type TemplateMeta } from '../lifecycle/template-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { createSourceUpgrades } from './source-upgrades.ts';
import { createWorkspaceUpdates } from './workspace-updates.ts';

const manifest = (version: string) => ({
  manifestVersion: 1,
  version,
  capabilities: { studio: { command: ['node'], ports: ['web'], entryPort: 'web', readinessPath: '/' } },
});

/** A workspace on release 1.0.0 of a repository whose template also names 1.1.0; v1.2.0 is an unverified tag. */
async function sourcedWorkspace() {
  const home = await tempHome({ 'source/harness.json': manifest('1.0.0'), 'source/rules.md': 'one\n' });
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  const source = home.path('source');
  await git.run(['init', '-q', '--initial-branch=main'], source);
  const release = async (tag: string, files: Record<string, string>) => {
    for (const [name, content] of Object.entries(files)) await writeFile(home.path('source', name), content);
    const commit = await commitAll(git, source, { message: tag });
    await git.run(['tag', '-a', '-m', tag, tag], source);
    return commit;
  };
  const commits = [
    await release('v1.0.0', {}),
    await release('v1.1.0', { 'rules.md': 'two\n', 'new.md': 'new\n' }),
    await release('v1.2.0', { 'rules.md': 'three\n' }),
  ] as const;
  const dir = home.path('ws');
  await git.run(['clone', '-q', source, dir], home.root);
  await git.run(['reset', '-q', '--hard', commits[0]], dir);
  const receipt = { schemaVersion: 1, template: 'verdane-v2', repository: source, version: '1.0.0', commit: commits[0] };
  await mkdir(home.path('ws/.nerith'));
  const receiptPath = home.path('ws/.nerith/harness-source.json');
  await writeFile(receiptPath, JSON.stringify(receipt));
  await commitAll(git, dir, { message: 'begin' });

  const template: TemplateMeta = {
    ...legacyTemplate(''),
    name: 'verdane-v2',
    templateDir: home.root,
    source: {
      repository: source,
      defaultVersion: '1.0.0',
      versions: [
        { version: '1.0.0', commit: commits[0] },
        { version: '1.1.0', commit: commits[1] },
      ],
    },
  };
  const workspace: WorkspaceMeta = { id: 'w', tag: 'w', dir, createdAt: '', template: 'verdane-v2' };
  const activity = { busy: false, sessions: [], headless: [] };
  const registry = { get: (id: string) => (id === 'w' ? workspace : undefined), list: () => [workspace] };
  const upgrades = createSourceUpgrades({
    registry,
    templates: { get: (name) => (name === template.name ? template : undefined) },
    git,
    guard: new WorkspaceOperationGuard(),
    activity: () => activity,
    log: recordedLogger().logger,
  });
  const write = (name: string, content: string) => writeFile(home.path('ws', name), content);
  return {
    home,
    git,
    dir,
    commits,
    activity,
    upgrades,
    updates: createWorkspaceUpdates({ home: home.root, registry, sourceUpgrades: upgrades }),
    write,
    /** A file of the owner that git is to leave out. */
    async ignored(name: string) {
      await write('.git/info/exclude', '/new.md\n');
      await mkdir(dirname(home.path('ws', name)), { recursive: true });
      await write(name, 'ignored\n');
    },
    read: (name: string) => readFile(home.path('ws', name), 'utf8').catch(() => undefined),
    version: async () => (JSON.parse(await readFile(receiptPath, 'utf8')) as { version: string }).version,
    merge: (nth: 1 | 2) => git.run(['merge', '-q', '--no-ff', '--no-commit', commits[nth]], dir),
    status: () => git.run(['status', '--porcelain'], dir),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}

type Its = Awaited<ReturnType<typeof sourcedWorkspace>>;

test('moves a workspace to a release and keeps what was done there', async () => {
  await using its = await sourcedWorkspace();
  await its.write('own.md', 'own\n');
  await its.write('.nerith/issue.md', 'open\n');
  await commitAll(its.git, its.dir, { message: 'own work' });
  const plan = await its.upgrades.plan('w', false);
  expect(plan).toMatchObject({ toVersion: '1.1.0', blocked: false, changedPaths: ['new.md', 'rules.md'], manifestVersion: 1 });
  const reviewed = { planDigest: plan.planDigest, targetVersion: '1.1.0' };
  await its.write('later.md', 'later\n');
  await commitAll(its.git, its.dir, { message: 'later work' });
  await its.write('.nerith/issue.md', 'done\n'); // on the owner's page, which commits nothing
  await expect(its.upgrades.apply('w', false, reviewed)).rejects.toMatchObject({ code: 'stale_plan', plan: { toVersion: '1.1.0' } });
  const { planDigest } = await its.upgrades.plan('w', false);
  expect(await its.upgrades.apply('w', false, { ...reviewed, planDigest })).toMatchObject({ fromVersion: '1.0.0', toVersion: '1.1.0' });
  expect([await its.read('rules.md'), await its.read('own.md'), await its.version(), await its.status()]).toEqual([
    'two\n',
    'own\n',
    '1.1.0',
    ' M .nerith/issue.md\n',
  ]);
  await its.write('.nerith/issue.md', 'open\n');
  await expect(its.upgrades.plan('w', false)).rejects.toMatchObject({ code: 'no_update' });
  const head = await its.git.run(['rev-parse', 'HEAD'], its.dir);
  const again = await its.upgrades.plan('w', false, '1.1.0');
  await expect(its.upgrades.apply('w', false, { ...again, targetVersion: '1.1.0' })).rejects.toThrow('git commit exited 1');
  expect([await its.git.run(['rev-parse', 'HEAD'], its.dir), await its.status()]).toEqual([head, '']);
  expect(await its.upgrades.plan('w', true)).toMatchObject({ toVersion: 'v1.2.0', verified: false });
  await expect(its.upgrades.plan('w', false, 'v1.2.0')).rejects.toMatchObject({ code: 'unknown_release' });
});

test.for<[blocker: string, prepare: (its: Its) => Promise<unknown> | void]>([
  ['active_runtime', (its) => void (its.activity.busy = true)],
  ['working_tree_changes', (its) => its.write('rules.md', 'edited\n')],
  ['working_tree_changes', (its) => its.write('new.md', 'not known to git\n')],
  ['working_tree_changes', (its) => its.ignored('new.md')],
  ['working_tree_changes', (its) => its.ignored('new.md/inside.md')],
  [
    'merge_conflicts',
    async (its) => {
      await its.write('rules.md', 'edited\n');
      await commitAll(its.git, its.dir, { message: 'own rules' });
    },
  ],
])('%s stands in the way', async ([blocker, prepare]) => {
  await using its = await sourcedWorkspace();
  await prepare(its);
  const files = async () => [await its.read('rules.md'), await its.read('new.md'), await its.read('new.md/inside.md'), await its.version()];
  const before = await files();
  const { blockers, planDigest } = await its.upgrades.plan('w', false);
  expect(blockers).toEqual([blocker]);
  await expect(its.upgrades.apply('w', false, { planDigest, targetVersion: '1.1.0' })).rejects.toThrow();
  expect(await files()).toEqual(before);
});

const JOURNAL = '.nerith/transactions/harness-source-upgrade.json';

test.for<[what: string, cutOff: (its: Its) => Promise<unknown>, left: Record<string, string | undefined>]>([
  ['an upgrade that was cut off before its commit', (its) => its.merge(1), {}],
  [
    'one whose merge was killed half-way',
    async (its) => {
      await its.write('rules.md', 'two\n');
      await its.write('new.md', 'new\n');
    },
    {},
  ],
  [
    'one after which the owner has gone on working',
    async (its) => {
      await its.merge(1);
      await its.write('rules.md', 'edited\n');
      await its.write('own.md', 'own\n');
      await its.git.run(['add', 'own.md'], its.dir);
    },
    { 'rules.md': 'edited\n', 'own.md': 'own\n' },
  ],
  ['nothing of a merge of somebody else', (its) => its.merge(2), { 'rules.md': 'three\n', 'new.md': 'new\n' }],
])('undoes %s', async ([, cutOff, left]) => {
  await using its = await sourcedWorkspace();
  const fromReceipt = JSON.parse((await its.read('.nerith/harness-source.json')) ?? '') as object;
  const target = { version: '1.1.0', commit: its.commits[1], verified: true };
  await mkdir(its.home.path('ws/.nerith/transactions'), { recursive: true });
  await its.write(JOURNAL, JSON.stringify({ schemaVersion: 1, workspaceId: 'w', fromReceipt, target, planDigest: '', preparedAt: '' }));
  await cutOff(its);
  await its.write('.nerith/harness-source.json', JSON.stringify({ ...fromReceipt, version: '1.1.0' }));
  await its.upgrades.recover();
  for (const [name, content] of Object.entries({ 'rules.md': 'one\n', 'new.md': undefined, [JOURNAL]: undefined, ...left })) {
    expect(await its.read(name)).toBe(content);
  }
  expect(await its.version()).toBe('1.0.0');
  if (Object.keys(left).length === 0) expect(await its.status()).toBe('');
});

test('an upgrade is noted although an editor asks git for news as soon as it is there', async () => {
  await using its = await sourcedWorkspace();
  const { planDigest } = await its.upgrades.plan('w', false);
  const { run } = its.git;
  its.git.run = async (args, ...more) => {
    const answer = await run(args, ...more);
    if (args.includes('commit')) await its.write('.git/index.lock', '');
    return answer;
  };
  await its.upgrades.apply('w', false, { planDigest, targetVersion: '1.1.0' });
  await rm(its.home.path('ws/.git/index.lock'));
  expect([await its.version(), await its.status(), await its.read(JOURNAL)]).toEqual(['1.1.0', '', undefined]);
});

test('a journal that nobody can read holds up no upgrade, and a merge that fails leaves nothing', async () => {
  await using its = await sourcedWorkspace();
  await mkdir(its.home.path('ws', JOURNAL), { recursive: true });
  expect(await its.upgrades.plan('w', false)).toMatchObject({ blocked: false });
  await rm(its.home.path('ws', JOURNAL), { recursive: true });
  await its.git.run(['rm', '-q', 'rules.md'], its.dir);
  await commitAll(its.git, its.dir, { message: 'no rules' });
  const { planDigest } = await its.upgrades.plan('w', false);
  await expect(its.upgrades.apply('w', false, { planDigest, targetVersion: '1.1.0' })).rejects.toThrow('git merge exited 1');
  expect([await its.status(), await its.read('new.md'), await its.version()]).toEqual(['', undefined, '1.0.0']);
});

test('updates by itself only to what the template vouches for, and only where the owner wants it', async () => {
  await using its = await sourcedWorkspace();
  await mkdir(its.home.path('data'));
  const preferences = its.home.path('data/update-preferences.json');
  await writeFile(preferences, JSON.stringify({ autoUpdateVerdane: false }));
  await its.updates.check();
  expect([its.updates.list()[0]?.phase, await its.version()]).toEqual(['disabled', '1.0.0']);
  await writeFile(preferences, '{}');
  await Promise.all([its.updates.check(), its.updates.check()]);
  expect(its.updates.list()).toMatchObject([{ phase: 'updated', fromVersion: '1.0.0', toVersion: '1.1.0' }]);
  await its.updates.check();
  expect(its.updates.list()).toMatchObject([{ phase: 'blocked', toVersion: 'v1.2.0', reason: 'unverified_release' }]);
  expect(await its.version()).toBe('1.1.0');
});
