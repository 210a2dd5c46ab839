/*
 * Runs the templates' bootstrap scripts as child processes in temporary homes and checks their
 * exit status, their stderr and the repository they leave. One helper starts a script with the
 * arguments and environment that it reads; the other runs git in the result. The cases cover a
 * workspace made from files, a target that cannot be created, releases compared with what the
 * release script builds from the present files, and releases that carry symbolic links.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { releaseFiles } from '../../../scripts/release-template.ts';

const templates = import.meta.dirname;

/** Runs a template's script as the runtime does. */
function bootstrap(name: string, directory: string, env: NodeJS.ProcessEnv = {}) {
  const templateDir = join(templates, name);
  // The scripts skip the tag, here `desk`, and read the directory after it. `env` is spread last,
  // so a test can override any variable.
  return spawnSync(process.execPath, [join(templateDir, 'bootstrap.mjs'), 'desk', directory], {
    encoding: 'utf8',
    env: { ...process.env, VD_TEMPLATE_ROOT: templateDir, VD_TEMPLATE_FILES_DIR: join(templateDir, 'files'), ...env },
  });
}

const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

test('a chat workspace begins with its files and keeps secrets out of its history', async () => {
  await using home = await tempHome();
  const directory = home.path('chat-one');
  expect(bootstrap('chat', directory)).toMatchObject({ status: 0, stderr: '' });
  // The listing also shows that `gitignore` took its real name and that `instruction.md` was
  // removed.
  expect(readdirSync(directory).toSorted()).toEqual(['.git', '.gitignore', 'README.md', 'owner.md']);
  expect(readFileSync(join(directory, 'README.md'))).toEqual(readFileSync(join(templates, 'chat/README.md')));
  const ignored = [
    '.env',
    '.env.local',
    'research/node_modules/x',
    'owner.md',
    '.nerith/settings.json',
    '.claude/skills/a/SKILL.md',
    '.agents/a',
  ];
  // Git prints just the paths that it ignores, in the order given: the first three must come back,
  // the other four must not. A new ignored path belongs before `owner.md`, with the slice raised
  // to match.
  expect(
    spawnSync('git', ['check-ignore', '--no-index', ...ignored], { cwd: directory, encoding: 'utf8' })
      .stdout.trim()
      .split('\n'),
  ).toEqual(ignored.slice(0, 3));
  expect(git(directory, 'symbolic-ref', '--short', 'HEAD')).toBe('main');
});

test('a script that cannot go on says why in one sentence', async () => {
  await using home = await tempHome({ taken: 'a file' });
  // `taken` is a file, so creating the directory fails with EEXIST. The pattern allows one line,
  // hence no stack trace.
  const { status, stderr } = bootstrap('chat', home.path('taken'));
  expect(status).toBe(1);
  expect(stderr).toMatch(/^EEXIST[^\n]*\n$/);
});

test.for(['verdane-v2', 'auto-prediction'])('%s ships the release that its files make, and workspaces start from it', async (name) => {
  const { source } = JSON.parse(readFileSync(join(templates, name, 'template.json'), 'utf8'));
  const [{ version, commit }] = source.versions;
  await using home = await tempHome({ 'hooks/reference-transaction': '#!/bin/sh\nexit 1\n' });
  const directory = home.path('desk');
  // An owner has settings for his own repositories.
  chmodSync(home.path('hooks/reference-transaction'), 0o755);
  // Each setting would spoil the start if the script did not override it: the hook aborts
  // reference updates, `autocrlf` can alter the bytes compared below, and `never` forbids fetching
  // from a local path. The sha256 default would likewise make a repository that cannot take a sha1
  // commit.
  writeFileSync(home.path('gitconfig'), `[core]\nhooksPath = ${home.path('hooks')}\nautocrlf = true\n[protocol "file"]\nallow = never\n`);
  const env = {
    GIT_CONFIG_GLOBAL: home.path('gitconfig'),
    GIT_DEFAULT_HASH: 'sha256',
    BRIVORA_TEMPLATE_SOURCE_REPOSITORY: source.repository,
    BRIVORA_TEMPLATE_SOURCE_VERSION: version,
    BRIVORA_TEMPLATE_SOURCE_COMMIT: commit,
  };
  expect(bootstrap(name, directory, env)).toMatchObject({ status: 0, stderr: '' });
  const files = releaseFiles(name);
  expect(git(directory, 'ls-files').split('\n').toSorted()).toEqual([...files.keys()].toSorted());
  for (const [path, content] of files) {
    const advice = `${path} has changed: raise the version in the template's README.md and run scripts/release-template.ts`;
    expect(readFileSync(join(directory, path)).equals(content), advice).toBe(true);
  }
  expect(git(directory, 'rev-parse', 'HEAD')).toBe(commit);
  // The receipt is the sole difference from the commit. A tracked file under `.nerith` would make
  // git list the receipt by its full path instead.
  expect(git(directory, 'status', '--porcelain')).toBe('?? .nerith/');
  const receipt = JSON.parse(readFileSync(join(directory, '.nerith/harness-source.json'), 'utf8'));
  expect(receipt).toEqual({ schemaVersion: 1, template: name, repository: source.repository, version, commit });
  expect(JSON.parse(String(files.get('harness.json'))).version).toBe(version);
  expect(source.defaultVersion).toBe(version);
});

test('the links of a release lead nothing out of its workspace', async () => {
  await using home = await tempHome({ 'sealing.key': 'key', 'release/.nerith/x': '', 'linked/harness.json': '{}' });
  // One release links the receipt itself, the other its whole directory. The workspaces are
  // created beside the releases, so the relative targets lead to the same places from there.
  symlinkSync('../../sealing.key', home.path('release/.nerith/harness-source.json'));
  symlinkSync('../outside', home.path('linked/.nerith'));
  mkdirSync(home.path('outside'));
  for (const name of ['release', 'linked']) {
    const repository = home.path(name);
    git(repository, 'init', '-q');
    git(repository, 'add', '.');
    git(repository, '-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-qm', 'x');
    const env = { BRIVORA_TEMPLATE_SOURCE_REPOSITORY: repository, BRIVORA_TEMPLATE_SOURCE_COMMIT: git(repository, 'rev-parse', 'HEAD') };
    expect(bootstrap('verdane-v2', home.path(`desk-${name}`), env)).toMatchObject({ status: 0, stderr: '' });
    // Reading follows links, so this shows just that a receipt was written; the check after the
    // loop shows that nothing landed outside.
    expect(readFileSync(home.path(`desk-${name}/.nerith/harness-source.json`), 'utf8')).toContain(repository);
  }
  expect([readFileSync(home.path('sealing.key'), 'utf8'), readdirSync(home.path('outside'))]).toEqual(['key', []]);
});
