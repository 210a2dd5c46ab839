/*
 * Plans, applies and recovers upgrades with real git repositories in a temporary home: a source
 * with three tagged releases, and a workspace cloned from it that stands on the first. Most tests
 * change the workspace or publish a release, ask for a plan, hand its digest to apply, and compare
 * the files, the receipt's version and the git status. Template, activity and git object are
 * shared with the code under test, so a test steers it by changing them in place. An interrupted
 * upgrade is imitated by a journal written by hand or by a git call that throws.
 */
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { expect, test } from 'vitest';
import { commitAll } from '../git-commit.ts';
import { createGit, GitError } from '../git.ts';
import { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import { legacyTemplate, type TemplateMeta } from '../lifecycle/template-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { createSourceReleases } from './source-releases.ts';
import { createSourceUpgrades } from './source-upgrades.ts';
import { createWorkspaceUpdates } from './workspace-updates.ts';

/**
 * The fixture's v1.1.0 and v1.2.0 leave this at 1.0.0. Releases made with publish() raise it, so
 * that a test can read from harness.json which release the files really come from.
 */
const manifest = (version: string) => ({
  manifestVersion: 1,
  version,
  capabilities: { studio: { command: ['node'], ports: ['web'], entryPort: 'web', readinessPath: '/' } },
});

/** A workspace on release 1.0.0 of a repository whose template also names 1.1.0; v1.2.0 is an unverified tag. */
async function sourcedWorkspace() {
  const home = await tempHome({ 'source/harness.json': manifest('1.0.0'), 'source/rules.md': 'one\n' });
  // With HOME in the temporary directory, git doesn't pick up the .gitconfig of whoever runs the
  // tests.
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  const source = home.path('source');
  await git.run(['init', '-q', '--initial-branch=main'], source);
  // Null deletes a file. Names that aren't given stay as the release before left them.
  const release = async (tag: string, files: Record<string, string | null>) => {
    for (const [name, content] of Object.entries(files)) {
      if (content === null) await rm(home.path('source', name));
      else await writeFile(home.path('source', name), content);
    }
    const commit = await commitAll(git, source, { message: tag });
    // An annotated tag has an object of its own, so ls-remote lists it twice: first with the tag's
    // hash, then with "^{}" and the commit's. The lookup has to end up with the second.
    await git.run(['tag', '-a', '-m', tag, tag], source);
    return commit;
  };
  // One after the other, since a release builds on the files of the one before: v1.2.0 still has
  // the new.md of v1.1.0.
  const commits = [
    await release('v1.0.0', {}),
    await release('v1.1.0', { 'rules.md': 'two\n', 'new.md': 'new\n' }),
    await release('v1.2.0', { 'rules.md': 'three\n' }),
  ] as const;
  const dir = home.path('ws');
  await git.run(['clone', '-q', source, dir], home.root);
  // The clone has brought the objects of the three releases, and they stay. Branch and files go
  // back to the first, so merge() below needs no fetch.
  await git.run(['reset', '-q', '--hard', commits[0]], dir);
  const receipt = { schemaVersion: 1, template: 'verdane-v2', repository: source, version: '1.0.0', commit: commits[0] };
  await mkdir(home.path('ws/.nerith'));
  const receiptPath = home.path('ws/.nerith/harness-source.json');
  await writeFile(receiptPath, JSON.stringify(receipt));
  // The receipt is committed with the files. A revert of an upgrade therefore brings back the
  // former version too.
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
    // Hands out the same object at each call, so a test can set busy after the upgrades were
    // created.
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
      // An exclude file inside .git leaves the status clean, which a new .gitignore would not. The
      // pattern fits a file new.md as well as a directory of that name.
      await write('.git/info/exclude', '/new.md\n');
      // For "new.md/inside.md" this makes new.md a directory, right where release 1.1.0 has a
      // file.
      await mkdir(dirname(home.path('ws', name)), { recursive: true });
      await write(name, 'ignored\n');
    },
    // Undefined for whatever can't be read as a file, be it absent or a directory.
    read: (name: string) => readFile(home.path('ws', name), 'utf8').catch(() => undefined),
    version: async () => (JSON.parse(await readFile(receiptPath, 'utf8')) as { version: string }).version,
    /** One that the template vouches for. */
    async publish(tag: string, files: Record<string, string | null>) {
      const content = JSON.stringify(manifest(tag.slice(1)));
      // The template is changed in place, so the next plan knows the release: the tag "v1.3.0" is
      // listed as version 1.3.0.
      template.source?.versions.push({ version: tag.slice(1), commit: await release(tag, { 'harness.json': content, ...files }) });
    },
    source,
    template,
    // Stops before the commit: the merged files are staged and the merge is still open.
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
  // False leaves out tags that the template doesn't name, so the newest release is 1.1.0 although
  // v1.2.0 exists.
  const plan = await its.upgrades.plan('w', false);
  expect(plan).toMatchObject({ toVersion: '1.1.0', blocked: false, changedPaths: ['new.md', 'rules.md'], manifestVersion: 1 });
  const reviewed = { planDigest: plan.planDigest, targetVersion: '1.1.0' };
  await its.write('later.md', 'later\n');
  await commitAll(its.git, its.dir, { message: 'later work' });
  await its.write('.nerith/issue.md', 'done\n'); // on the owner's page, which commits nothing
  // The digest was made before the later commit, so it no longer fits. The refusal carries the
  // plan as it is now.
  await expect(its.upgrades.apply('w', false, reviewed)).rejects.toMatchObject({ code: 'stale_plan', plan: { toVersion: '1.1.0' } });
  const { planDigest } = await its.upgrades.plan('w', false);
  expect(await its.upgrades.apply('w', false, { ...reviewed, planDigest })).toMatchObject({ fromVersion: '1.0.0', toVersion: '1.1.0' });
  // The space before the M says that the edit is still unstaged: it neither blocked the upgrade
  // nor went into its commit. No release touches that file.
  expect([await its.read('rules.md'), await its.read('own.md'), await its.version(), await its.status()]).toEqual([
    'two\n',
    'own\n',
    '1.1.0',
    ' M .nerith/issue.md\n',
  ]);
  // Back to what was committed, so that the status further down can be empty.
  await its.write('.nerith/issue.md', 'open\n');
  await expect(its.upgrades.plan('w', false)).rejects.toMatchObject({ code: 'no_update' });
  const head = await its.git.run(['rev-parse', 'HEAD'], its.dir);
  // The installed release can be planned when it is named, but applying it is refused and adds no
  // commit.
  const again = await its.upgrades.plan('w', false, '1.1.0');
  await expect(its.upgrades.apply('w', false, { ...again, targetVersion: '1.1.0' })).rejects.toMatchObject({ code: 'no_update' });
  expect([await its.git.run(['rev-parse', 'HEAD'], its.dir), await its.status()]).toEqual([head, '']);
  expect(await its.upgrades.plan('w', true)).toMatchObject({ toVersion: 'v1.2.0', verified: false });
  await expect(its.upgrades.plan('w', false, 'v1.2.0')).rejects.toMatchObject({ code: 'unknown_release' });
});

// Release 1.1.0 changes rules.md and adds new.md. A row puts something in the way of that and
// names the one blocker that the plan has to report.
test.for<[blocker: string, prepare: (its: Its) => Promise<unknown> | void]>([
  ['active_runtime', (its) => void (its.activity.busy = true)],
  ['working_tree_changes', (its) => its.write('rules.md', 'edited\n')],
  ['working_tree_changes', (its) => its.write('new.md', 'not known to git\n')],
  ['working_tree_changes', (its) => its.ignored('new.md')],
  ['working_tree_changes', (its) => its.ignored('new.md/inside.md')],
  [
    'merge_conflicts',
    async (its) => {
      // Both sides now replace the same line, "one": here with "edited", in the release with
      // "two".
      await its.write('rules.md', 'edited\n');
      await commitAll(its.git, its.dir, { message: 'own rules' });
    },
  ],
  [
    'merge_conflicts',
    async (its) => {
      // Deleted here and changed in the release, which git counts as a conflict too.
      await rm(its.home.path('ws/rules.md'));
      await commitAll(its.git, its.dir, { message: 'no rules' });
    },
  ],
  ...['--assume-unchanged', '--skip-worktree'].map((hiding): [string, (its: Its) => Promise<unknown>] => [
    'working_tree_changes',
    async (its) => {
      // With either flag git diff no longer reports the file, so the edit has to be found by
      // comparing its hash with the committed one.
      await its.git.run(['update-index', hiding, 'rules.md'], its.dir);
      await its.write('rules.md', 'hidden from git\n');
    },
  ]),
])('%s stands in the way', async ([blocker, prepare]) => {
  await using its = await sourcedWorkspace();
  await prepare(its);
  const files = async () => [await its.read('rules.md'), await its.read('new.md'), await its.read('new.md/inside.md'), await its.version()];
  const before = await files();
  const { blockers, planDigest } = await its.upgrades.plan('w', false);
  expect(blockers).toEqual([blocker]);
  // Digest and target come from the plan just made, which leaves the blocker as the reason to
  // refuse.
  await expect(its.upgrades.apply('w', false, { planDigest, targetVersion: '1.1.0' })).rejects.toThrow();
  expect(await files()).toEqual(before);
});

const JOURNAL = '.nerith/transactions/harness-source-upgrade.json';

// The last column holds what has to survive the recovery. Other files go back to release 1.0.0,
// even the "tw" of the full disk, since it is the beginning of the "two\n" that the merge was
// writing.
test.for<[what: string, cutOff: (its: Its) => Promise<unknown>, left: Record<string, string | undefined>]>([
  ['an upgrade that was cut off before its commit', (its) => its.merge(1), {}],
  [
    'one whose merge was killed half-way',
    async (its) => {
      // Files without an open merge or anything staged: git died after writing them and before it
      // noted them in the index.
      await its.write('rules.md', 'two\n');
      await its.write('new.md', 'new\n');
    },
    {},
  ],
  ['one whose merge met a full disk', (its) => its.write('rules.md', 'tw'), {}],
  [
    'one after which the owner has gone on working',
    async (its) => {
      await its.merge(1);
      // Neither the content of 1.1.0 nor a beginning of it, so it counts as the owner's work and
      // stays. The untouched new.md is still taken out.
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
  // In the last row new.md has the same content as in 1.1.0, so the files alone can't tell whose
  // merge it is.
  await cutOff(its);
  // As if the new receipt had been written before the cut-off. It has to go back to 1.0.0 even
  // where other files are kept.
  await its.write('.nerith/harness-source.json', JSON.stringify({ ...fromReceipt, version: '1.1.0' }));
  await its.upgrades.recover();
  // The spread comes last, so a row's own expectations replace the three defaults.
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
    // Matches the command "merge" itself, not "merge-tree" or "merge-base". The lock appears once
    // the merge is through, and from then on git commands that write the index fail.
    if (args.includes('merge')) await its.write('.git/index.lock', '');
    return answer;
  };
  await its.upgrades.apply('w', false, { planDigest, targetVersion: '1.1.0' });
  await rm(its.home.path('ws/.git/index.lock'));
  expect([await its.version(), await its.status(), await its.read(JOURNAL)]).toEqual(['1.1.0', '', undefined]);
});

test('a journal that nobody can read holds up no upgrade', async () => {
  await using its = await sourcedWorkspace();
  // A directory in the journal's place can't be read as a file.
  await mkdir(its.home.path('ws', JOURNAL), { recursive: true });
  expect(await its.upgrades.plan('w', false)).toMatchObject({ blocked: false });
});

test('a release that was looked at is taken although its repository is gone by then, and a broken template says so', async () => {
  await using its = await sourcedWorkspace();
  const plan = await its.upgrades.plan('w', false);
  // Nothing can be fetched from here on, so apply has to manage with the objects that the
  // workspace already has.
  await rename(its.source, `${its.source}-gone`);
  await its.upgrades.apply('w', false, { ...plan, targetVersion: '1.1.0' });
  expect(await its.version()).toBe('1.1.0');
  Object.assign(its.template, { source: undefined, problem: 'Its template.json cannot be read.' });
  await expect(its.upgrades.plan('w', false)).rejects.toThrow('Its template.json cannot be read.');
  // The registry compares names at each call, so the workspace's template is now unknown to it.
  its.template.name = 'other';
  await expect(its.upgrades.plan('w', false)).rejects.toThrow('The template verdane-v2 is no longer there');
});

test('whoever does not wait for the git server is told of a release once it has answered', async () => {
  await using its = await sourcedWorkspace();
  // The first call starts the request and answers from the template's own versions. Later ones
  // find that request's answer as soon as it is there.
  expect(its.upgrades.latestKnown('verdane-v2', '1.0.0', true)).toMatchObject({ version: '1.1.0' });
  await eventually(() => expect(its.upgrades.latestKnown('verdane-v2', '1.0.0', true)).toMatchObject({ version: 'v1.2.0' }));
});

test('of two templates with their releases beside them, each knows its own alone', async () => {
  await using home = await tempHome({ 'one/source/file': '', 'other/source/file': '' });
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  const templates = new Map<string, TemplateMeta>();
  for (const [name, tag] of [
    ['one', 'v3.0.0'],
    ['other', 'v1.1.0'],
  ] as const) {
    const source = home.path(name, 'source');
    await git.run(['init', '-q'], source);
    await commitAll(git, source, { message: tag });
    await git.run(['tag', tag], source);
    // Both name the same "bundled:source", which stands for a directory beside each template. Were
    // answers kept by that name, the second would be told of v3.0.0.
    const repository = { repository: 'bundled:source', defaultVersion: '1.0.0', versions: [] };
    templates.set(name, { ...legacyTemplate(''), name, templateDir: home.path(name), source: repository });
  }
  const { latestKnown } = createSourceReleases({ templates, git, log: recordedLogger().logger });
  await eventually(() => expect(latestKnown('one', '1.0.0', true)).toMatchObject({ version: 'v3.0.0' }));
  await eventually(() => expect(latestKnown('other', '1.0.0', true)).toMatchObject({ version: 'v1.1.0' }));
});

test('updates by itself only to what the template vouches for, and only where the owner wants it', async () => {
  await using its = await sourcedWorkspace();
  await mkdir(its.home.path('data'));
  const preferences = its.home.path('data/update-preferences.json');
  await writeFile(preferences, JSON.stringify({ autoUpdateVerdane: false }));
  await its.updates.check();
  expect([its.updates.list()[0]?.phase, await its.version()]).toEqual(['disabled', '1.0.0']);
  await writeFile(preferences, '{}');
  // Two checks at once must come to a single upgrade, with neither reporting the other as an
  // obstacle.
  await Promise.all([its.updates.check(), its.updates.check()]);
  expect(its.updates.list()).toMatchObject([{ phase: 'updated', fromVersion: '1.0.0', toVersion: '1.1.0' }]);
  await its.updates.check();
  // Now v1.2.0 is the newest, but merely a tag: it is reported and not installed.
  expect(its.updates.list()).toMatchObject([{ phase: 'blocked', toVersion: 'v1.2.0', reason: 'unverified_release' }]);
  expect(await its.version()).toBe('1.1.0');
});

/**
 * The unchanged lines between keep both ends apart for git. From ("a", "z"), an own ("mine", "z")
 * and a release's ("a", "y") merge into ("mine", "y").
 */
const lines = (first: string, last: string) => `${first}\n2\n3\n4\n5\n${last}\n`;

test('whatever became of its releases, a workspace has the one that it names, and all that was done there', async () => {
  await using its = await sourcedWorkspace();
  const { git, dir, upgrades } = its;
  /** Takes the newest release, or the named one, and gives what the workspace then has. */
  const take = async (version?: string) => {
    const { planDigest, toVersion, blockers } = await upgrades.plan('w', false, version);
    expect(blockers).toEqual([]);
    await upgrades.apply('w', false, { planDigest, targetVersion: toVersion });
    const { version: installed } = JSON.parse((await its.read('harness.json')) ?? '') as { version: string };
    // The receipt has to name the same release as the merged harness.json, with nothing left
    // uncommitted.
    expect([await its.version(), await its.status(), await its.read('own.md')]).toEqual([installed, '', 'own\n']);
    return [installed, await its.read('rules.md')];
  };
  await its.write('own.md', 'own\n');
  await commitAll(git, dir, { message: 'own work' });
  await its.publish('v1.3.0', { 'rules.md': lines('a', 'z') });
  expect(await take()).toEqual(['1.3.0', lines('a', 'z')]);
  await its.write('rules.md', lines('mine', 'z'));
  await commitAll(git, dir, { message: 'own rules' });

  await its.publish('v1.4.0', { 'rules.md': lines('a', 'y'), 'new.md': null, 'more.md': 'more\n' });
  expect(await take()).toEqual(['1.4.0', lines('mine', 'y')]);
  // The first parent of an upgrade's commit is the workspace's own, so this takes out what the
  // release brought. The history still holds 1.4.0, while files and receipt are back at 1.3.0.
  await git.run(['revert', '--no-edit', '-m', '1', 'HEAD'], dir);
  expect([await its.version(), await its.read('more.md')]).toEqual(['1.3.0', undefined]);
  // 1.4.0 brought more.md, which no longer differs from 1.3.0 here; that is how the revert shows.
  expect(await upgrades.plan('w', false)).toMatchObject({ toVersion: '1.4.0', wasTakenBack: true });
  await its.publish('v1.5.0', { 'last.md': 'last\n' });
  await its.updates.check();
  expect(its.updates.list()).toMatchObject([{ phase: 'blocked', reason: 'taken_back' }]);
  // Changes count from 1.3.0, not from the 1.4.0 in the history. So what 1.4.0 brought comes along
  // again: the "y", more.md, and the removal of new.md.
  expect(await take()).toEqual(['1.5.0', lines('mine', 'y')]);
  expect([await its.read('more.md'), await its.read('new.md')]).toEqual(['more\n', undefined]);

  // The way back is a merge as well: the difference from 1.5.0 to 1.3.0 is applied, and the
  // owner's first line stays.
  expect(await take('1.3.0')).toEqual(['1.3.0', lines('mine', 'z')]);
  expect([await its.read('more.md'), await its.read('new.md')]).toEqual([undefined, 'new\n']);
  expect(await take()).toEqual(['1.5.0', lines('mine', 'y')]);

  // An orphan branch keeps the files but has no parent, so 1.6.0 shares no commit with the
  // workspace. The installed release then serves as the base.
  await git.run(['checkout', '-q', '--orphan', 'anew'], its.source);
  await its.publish('v1.6.0', { 'rules.md': lines('a', 'x') });
  expect(await take()).toEqual(['1.6.0', lines('mine', 'x')]);

  await its.publish('v1.7.0', { 'rules.md': lines('b', 'w') });
  const { conflictedPaths, toCommit } = await upgrades.plan('w', false);
  expect(conflictedPaths).toEqual(['rules.md']);
  // Git exits with an error because of the conflict, yet leaves the merge open for the next two
  // lines to settle.
  await git.run(['merge', '-q', '--no-commit', toCommit], dir).catch(() => undefined);
  await its.write('rules.md', lines('mine, merged', 'w'));
  await commitAll(git, dir, { message: 'merge by hand' });
  // The receipt still says 1.6.0, but the history has 1.7.0 and the files it changed differ here
  // too. So 1.7.0 becomes the base, and the settled conflict doesn't come up again.
  expect(await take()).toEqual(['1.7.0', lines('mine, merged', 'w')]);
});

test("files keep names that are no UTF-8, and a release's odd names are taken back out after a kill", async () => {
  await using its = await sourcedWorkspace();
  // A lone 0xe9 is not valid UTF-8. Decoded as such and written back, the name would be another
  // one.
  const own = Buffer.concat([Buffer.from(`${its.dir}/caf`), Buffer.from([0xe9])]);
  await writeFile(own, 'own\n');
  await commitAll(its.git, its.dir, { message: 'own work' });
  // A control character, a quote, a backslash and a newline: the last three need escaping where
  // git reads one path per line.
  const odd = 'a\u0001"b\\\n';
  await its.publish('v1.3.0', { [odd]: 'odd\n' });
  const { planDigest, toVersion } = await its.upgrades.plan('w', false);
  const { run } = its.git;
  its.git.run = async (args, ...more) => {
    if (!args.includes('merge')) return run(args, ...more);
    // The new file is there, but the merge ends with an error, as after a kill.
    await its.write(odd, 'odd\n');
    throw new GitError('killed');
  };
  await expect(its.upgrades.apply('w', false, { planDigest, targetVersion: toVersion })).rejects.toThrow('killed');
  expect([await its.read(odd), await its.status()]).toEqual([undefined, '']);
  its.git.run = run;
  // The first digest still fits, because the failed attempt has left the workspace as it was.
  await its.upgrades.apply('w', false, { planDigest, targetVersion: toVersion });
  expect([await its.read(odd), await readFile(own, 'utf8'), await its.status()]).toEqual(['odd\n', 'own\n', '']);
});
