import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { addCredential, writeWorkspaceCreationDefaults } from '#src/core/credential-vault.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { createGit } from '../git.ts';
import { NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { readWorkspaceRuntimeSettings } from '../sessions/runtime-settings.ts';
import { TemplateRegistry } from './template-registry.ts';
import { createWorkspaceCreator, inspectWorkspaceStorage, orderCreateAdapters, type WorkspaceCreatorOptions } from './workspace-creator.ts';
import { openWorkspaceLists } from './workspace-lists.ts';

/**
 * Forty hexadecimal digits, the length of a full SHA-1 commit id.
 */
const COMMIT = 'c'.repeat(40);
/**
 * The script gets the tag and the directory as its arguments. Its `mkdirSync` is not recursive, so
 * it fails if the creator has already made the directory. `more` runs last and can use `tag` and
 * `dir`; it may hold `import` lines, since those are hoisted in a module.
 */
const bootstrap = (more = '') => `import { mkdirSync, writeFileSync } from 'node:fs';
import { execFileSync } from 'node:child_process';
const [tag, dir] = process.argv.slice(2);
mkdirSync(dir);
execFileSync('git', ['init', '-q'], { cwd: dir });
writeFileSync(dir + '/README.md', tag);
${more}`;

/** A home inside another repository, of an owner whose git signs each commit. */
async function desk(script = bootstrap(), change: Partial<WorkspaceCreatorOptions> = {}) {
  // A commit that followed this git configuration would fail: signing runs `/bin/false`, and git
  // may not guess an identity. The chat template names codex first, which is not among the
  // adapters below, and gives pi the model `small`.
  const home = await tempHome({
    '.gitconfig': '[commit]\ngpgSign = true\n[gpg]\nprogram = /bin/false\n[user]\nuseConfigOnly = true\n',
    'templates/chat/bootstrap.mjs': script,
    'templates/chat/template.json': {
      defaultAgents: ['codex', 'pi'],
      agentCredentials: { pi: { credentialSlug: 'openai-1', model: 'small' } },
    },
    'templates/source/bootstrap.mjs': bootstrap(
      `writeFileSync(dir + '/env', Object.entries(process.env).filter(([name]) => /^BRIVORA_T|^VD_/.test(name)).sort().join('\\n'));`,
    ),
    'templates/source/template.json': { source: { repository: 'repo', defaultVersion: '1', versions: [{ version: '1', commit: COMMIT }] } },
    ...Object.fromEntries(NERITH_HARNESS_SKILLS.map((name) => [`default/skills/${name}/SKILL.md`, name])),
    'default/nerith-harness.json': { version: '1' },
  });
  // `GIT_DIR` points at the outer repository. If it reached the script or the first commit
  // unchanged, git would work there instead of in the new workspace. `VD_OWN` shows that other
  // variables of the owner are passed on.
  const env = { PATH: process.env['PATH'], HOME: home.root, GIT_DIR: home.path('.git'), VD_OWN: 'kept' };
  const git = createGit({ env });
  await git.run(['init', '-q'], home.root);
  const { logger: log, taken } = recordedLogger();
  const launcherRoot = home.path('workspaces');
  const { registry, catalog } = await openWorkspaceLists({ launcherRoot, hasSessions: () => true, log });
  const prepared: string[] = [];
  const adapter = (id: string): CliAdapter => ({
    id,
    displayName: id,
    capabilities: {
      parallelPerCwd: true,
      resumeLast: false,
      resumeById: false,
      transcriptDiscovery: 'none',
      aiProvider: { credentialSource: 'runtime-or-workspace', wirePreference: ['openai-chat'] },
    },
    lifecycle: {
      // One adapter fails so that the tests can show that creation goes on without it. The others
      // note whether the directory was there when their turn came.
      async prepareWorkspace({ cwd }) {
        if (id === 'claude') throw new Error('no trust today');
        prepared.push(`${id} ${existsSync(cwd)}`);
      },
    },
    composeCommand: () => [],
  });
  // The order matters: the shell stands before pi here, so that a shell prepared last is the work
  // of the creator and not of this list.
  const adapters = new Map(['claude', 'shell', 'pi'].map((id) => [id, adapter(id)]));
  const creator = createWorkspaceCreator({
    launcherRoot,
    home: home.root,
    appHome: home.root,
    env,
    bootstrapEnv: { templateDir: '', launcherRepoRoot: '/repo', bootstrapTimeoutMs: 60_000 },
    templateRegistry: await TemplateRegistry.load({ directory: home.path('templates'), log }),
    adapters: { get: (id) => adapters.get(id), list: () => [...adapters.values()] },
    registry,
    catalog,
    git,
    initializeStickers: async () => undefined,
    log,
    ...change,
  });
  taken();
  return {
    home,
    git,
    registry,
    catalog,
    creator,
    prepared,
    taken,
    launcherRoot,
    // Rejects as long as the directory is missing, so it is of use only after a request that got
    // as far as the storage check, which makes it.
    left: () => readdir(home.path('workspaces/workspaces')),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}

test('a workspace is a repository of its own, with agents that can start at once', async () => {
  await using its = await desk();
  await addCredential({ vendor: 'openai', authType: 'api-key', apiKey: 'k', wires: { 'openai-chat': '' } }, its.home.root);
  // Three cases at once: pi has a default that competes with the template's, claude names a
  // credential that was never added, and grok has no adapter.
  await writeWorkspaceCreationDefaults(
    { pi: { credentialSlug: 'openai-1', model: 'large' }, claude: { credentialSlug: 'gone' }, grok: { credentialSlug: 'openai-1' } },
    its.home.root,
  );
  const created = await its.creator.create({ tag: 'desk', template: 'chat' });
  if (!created.ok) throw new Error(created.message);
  const { workspace } = created;
  expect(workspace).toMatchObject({
    tag: 'desk',
    template: 'chat',
    spawnedFromVersion: '0.0.0',
    id: expect.stringMatching(/^chat(-[a-z]+){3}$/) as string,
  });
  expect(its.registry.get(workspace.id)).toEqual(workspace);
  expect(its.catalog.get(workspace.id)).toMatchObject({ activeDir: workspace.dir, lifecycle: 'active' });

  // The one commit has the launcher as its author, in spite of the owner's configuration, and a
  // subject made of template name and tag.
  expect(await its.git.run(['log', '--pretty=%an: %s'], workspace.dir)).toBe('launcher: chat: desk\n');
  // What was put into the workspace is committed, and the steps after the commit leave no change
  // that git would show.
  expect(await its.git.run(['status', '--porcelain'], workspace.dir)).toBe('');
  // The outer repository still has no commit, so `GIT_DIR` did not lead the first one astray.
  await expect(its.git.run(['log'], its.home.root)).rejects.toThrow('does not have any commits yet');

  // The template's `small` wins over the `large` of the owner's defaults, and pi becomes the
  // default agent since codex is not there.
  const access = { accessMode: 'vault', credentialSlug: 'openai-1', wireShape: 'openai-chat', model: 'small' };
  const mode = { defaultAgent: 'pi', agents: { pi: access } };
  expect(await readWorkspaceRuntimeSettings(workspace.dir)).toMatchObject({
    ok: true,
    settings: { runtime: { interactive: mode, headless: mode } },
  });
  // Claude had its turn between these two, but threw before it could note anything.
  expect(its.prepared).toEqual(['pi true', 'shell true']);
  const lines = its.taken().filter(({ msg }) => /skipped|prepare/.test(String(msg)));
  // The first two lines tell of settings that were not seeded. The third comes from the failed
  // preparation, which logs `agent` and an error but no reason.
  expect(lines.map(({ agentId, agent, reason }) => [agentId ?? agent, reason])).toEqual([
    ['claude', 'credential_not_found'],
    ['grok', 'adapter_not_found'],
    ['claude', undefined],
  ]);
});

test('a source template is told which release it is to be made from', async () => {
  await using its = await desk();
  const created = await its.creator.create({ tag: 'rules', template: 'source' });
  if (!created.ok) throw new Error(created.message);
  // The request names no version, so the default `1` is looked up and its commit passed on. Each
  // line is a name and its value with a comma between, as an array entry turns into text.
  expect((await readFile(`${created.workspace.dir}/env`, 'utf8')).split('\n')).toEqual([
    `BRIVORA_TEMPLATE_SOURCE_COMMIT,${COMMIT}`,
    'BRIVORA_TEMPLATE_SOURCE_REPOSITORY,repo',
    'BRIVORA_TEMPLATE_SOURCE_VERSION,1',
    'VD_LAUNCHER_REPO_ROOT,/repo',
    'VD_OWN,kept',
    'VD_TEMPLATE_DIR,',
    `VD_TEMPLATE_FILES_DIR,${its.home.path('templates/source/files')}`,
    `VD_TEMPLATE_ROOT,${its.home.path('templates/source')}`,
  ]);
});

// A tag has one leading character and at most 32 more, so 34 is one too many. The chat template
// has no source and refuses any version; the source template knows only `1`.
test.for([
  [{ tag: '-desk' }, 'invalid_tag'],
  [{ tag: 'a'.repeat(34) }, 'invalid_tag'],
  [{ tag: 'taken' }, 'tag_in_use'],
  [{ template: 'none' }, 'unknown_template'],
  [{ sourceVersion: '1' }, 'unknown_source_version'],
  [{ template: 'source', sourceVersion: '2' }, 'unknown_source_version'],
] as const)('%j is refused as %s', async ([request, code]) => {
  await using its = await desk();
  await its.catalog.recordCreated({ id: 'x', tag: 'taken', dir: '/x', createdAt: '' });
  expect(await its.creator.create({ tag: 'a', template: 'chat', ...request })).toMatchObject({ ok: false, code });
  // The storage check makes this directory, so its absence shows that the refusal came before
  // that.
  expect(existsSync(its.home.path('workspaces/workspaces'))).toBe(false);
});

/**
 * The function is async so that the error arrives as a rejected promise, as it would from the real
 * `recordCreated`.
 */
const fails = (message: string) => async () => {
  throw new Error(message);
};

// Each row has a name, the script, options to replace and the expected refusal. The failures come
// at successive stages: the script, the injection, the commit, the template state and the
// catalogue. In the first row the script makes no directory at all, so cleaning up must also cope
// with nothing. Without `.git`, git has to fail with 128 rather than take the outer repository.
// The two storage rows carry no error code, only a text.
test.for([
  ['the script fails', 'process.exit(3)', {}, { code: 'bootstrap_failed', message: 'bootstrap script exited with code 3', exitCode: 3 }],
  [
    'the script says why',
    bootstrap('console.error("why"); process.exit(1)'),
    {},
    { code: 'bootstrap_failed', message: 'bootstrap script exited with code 1:\nwhy', stderr: 'why\n' },
  ],
  ['the disk is full', 'console.error("fatal: No space left on device"); process.exit(1)', {}, { code: 'insufficient_storage' }],
  [
    'there is no repository',
    bootstrap('import { rmSync } from "node:fs"; rmSync(dir + "/.git", { recursive: true })'),
    {},
    { code: 'injection_failed', message: expect.stringContaining('initial commit failed: git add exited 128') as string },
  ],
  [
    'a skill has no place',
    bootstrap('writeFileSync(dir + "/.claude", "")'),
    {},
    { code: 'injection_failed', message: expect.stringContaining('context injection failed: ') as string },
  ],
  [
    'the template state fails',
    bootstrap(`import { rmSync } from 'node:fs'; rmSync(process.env.HOME + '/default/nerith-harness.json')`),
    {},
    {
      code: 'injection_failed',
      message: expect.stringContaining('template baseline initialization failed: nerith-harness.json') as string,
    },
  ],
  [
    'the catalogue refuses',
    bootstrap(),
    { catalog: { hasId: () => false, recordCreated: fails('ENOSPC: full') } },
    { code: 'insufficient_storage' },
  ],
] as const)('nothing is left when %s', async ([, script, change, expected]) => {
  await using its = await desk(script, change);
  expect(await its.creator.create({ tag: 'desk', template: 'chat' })).toMatchObject({ ok: false, ...expected });
  expect(await its.left()).toEqual([]);
  // The registry is the real one even in the row that replaces the creator's catalogue.
  expect(its.registry.list()).toEqual([]);
});

// Both requests pass the early look at the tag, since neither is recorded yet, and both build a
// whole workspace. The catalogue takes them one after the other and refuses the second, whose
// directory is then removed.
test('of two requests for one tag, one gets it', async () => {
  await using its = await desk();
  const both = await Promise.all(['a', 'a'].map((tag) => its.creator.create({ tag, template: 'chat' })));
  expect(both.filter(({ ok }) => ok)).toHaveLength(1);
  expect(both.find(({ ok }) => !ok)).toMatchObject({ message: 'workspace registry update failed: workspace tag already in use: a' });
  expect(await its.left()).toHaveLength(1);
});

test('what a killed process had not finished is cleared away, and nothing else', async () => {
  await using its = await desk();
  const made = await its.creator.create({ tag: 'a', template: 'chat' });
  const whole = made.ok ? made.workspace.id : '';
  // `half` gets a mark below and stands for an interrupted workspace. The other directory never
  // gets one and must be left alone.
  for (const id of ['half', "owner's"]) await mkdir(its.home.path('workspaces/workspaces', id));
  // The directory of the marks exists already, because the `create` above made it. `gone` has a
  // mark without a directory, and the finished workspace has one that was not taken away in time.
  for (const id of ['half', 'gone', whole]) await writeFile(its.home.path('workspaces/state/unfinished-workspaces', id), '');
  const marks = its.home.path('workspaces/state/unfinished-workspaces');
  // Dates the mark back to 2001, far beyond the script's time limit of 60 seconds.
  await utimes(`${marks}/gone`, 1e9, 1e9);
  await its.creator.removeUnfinished();
  expect((await its.left()).toSorted()).toEqual([whole, "owner's"].toSorted());
  // The directory of `half` is gone, but its mark is too fresh to go with it.
  expect(await readdir(marks)).toEqual(['half']);

  await mkdir(its.home.path('workspaces/workspaces/half')); // by a script that outlived the process
  await utimes(`${marks}/half`, 1e9, 1e9);
  await its.creator.removeUnfinished();
  expect((await its.left()).toSorted()).toEqual([whole, "owner's"].toSorted());
  expect(await readdir(marks)).toEqual([]);
});

// `unknown` is not installed and drops out, codex moves to the front, and the shell goes behind
// pi. The others keep their order.
test('agents are prepared in the order of the template, the shell last', () => {
  expect(orderCreateAdapters(['codex', 'unknown'], ['claude', 'codex', 'shell', 'pi'])).toEqual(['codex', 'claude', 'pi', 'shell']);
});

test('room for a workspace is measured where it will lie', async () => {
  await using home = await tempHome({ file: '' });
  // The directory does not exist yet; the call makes it in order to measure there.
  const { availableBytes } = await inspectWorkspaceStorage(home.path('new'), 0);
  expect(availableBytes).toBeGreaterThan(0);
  // 2 ** 60 bytes are one exbibyte, more than the disk of a test machine has free.
  expect(await inspectWorkspaceStorage(home.path('new'), 2 ** 60)).toMatchObject({ ok: false });
  // A path below a plain file cannot be made. That says nothing about room, so the answer is yes,
  // with no number.
  expect(await inspectWorkspaceStorage(home.path('file/none'))).toEqual({ ok: true, availableBytes: null });
});
