// Templates that workspaces stay connected with have a history of their own, which ships as a git bundle. After a change of
// their files or of the Studio, raise the version in the template's README.md and run:
// node scripts/release-template.ts verdane-v2 auto-prediction
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

const workspaces = join(import.meta.dirname, '../src/workspaces');
const templateDir = (template: string) => join(workspaces, 'templates', template);
/** What a release calls a file of the template, where it is not the same. */
const releasedAs = new Map([
  ['gitignore', ['.gitignore']],
  ['instruction.md', ['AGENTS.md', 'CLAUDE.md']],
]);

/**
 * The `m` flag lets the line stand anywhere in the README, and the first match counts: `version:
 * 1.4.0` gives `1.4.0`. Without such a line the result is an empty string.
 */
const versionOf = (readme: string): string => /^version: *(\S+)/m.exec(readme)?.[1] ?? '';

/** All files of the release that the sources make now. */
export function releaseFiles(template: string): Map<string, Buffer> {
  const source = join(templateDir(template), 'files');
  const files = new Map<string, Buffer>();
  // Names come relative to `files`, and `releasedAs` is asked for the whole of it: `gitignore` at
  // the top becomes `.gitignore`, while `docs/gitignore` keeps its name.
  for (const name of readdirSync(source, { recursive: true, encoding: 'utf8' })) {
    if (statSync(join(source, name)).isDirectory()) continue;
    for (const path of releasedAs.get(name) ?? [name]) files.set(path.replaceAll('\\', '/'), readFileSync(join(source, name)));
  }
  // Set after the loop, so this README replaces one that lies in `files`.
  const readme = readFileSync(join(templateDir(template), 'README.md'));
  files.set('README.md', readme);
  for (const name of readdirSync(join(workspaces, 'studio'))) {
    const content = readFileSync(join(workspaces, 'studio', name));
    // The version is spread in last and wins over one that `harness.json` names itself, so the
    // README stays the only place to raise it.
    if (name === 'harness.json') {
      files.set(
        name,
        Buffer.from(`${JSON.stringify({ ...JSON.parse(content.toString()), version: versionOf(readme.toString()) }, null, 2)}\n`),
      );
    } else if (!name.endsWith('.ts')) files.set(`studio/${name}`, content);
  }
  return files;
}

function release(template: string): string {
  const bundle = join(templateDir(template), 'source.bundle');
  const files = releaseFiles(template);
  const version = versionOf(String(files.get('README.md')));
  const repository = mkdtempSync(join(tmpdir(), 'release-'));
  // A git that fails throws and ends the release. The output is trimmed because hashes are
  // compared and passed on as arguments.
  const git = (...args: string[]) => {
    const person = { GIT_AUTHOR_NAME: 'Brivora', GIT_AUTHOR_EMAIL: 'templates@brivora.invalid' };
    const env = { ...process.env, ...person, GIT_COMMITTER_NAME: person.GIT_AUTHOR_NAME, GIT_COMMITTER_EMAIL: person.GIT_AUTHOR_EMAIL };
    return execFileSync('git', args, { cwd: repository, env, encoding: 'utf8' }).trim();
  };
  try {
    git('init', '--quiet', '--template=', '--initial-branch=main');
    // Brings back the earlier commits and tags, but no files: the work tree and the index stay
    // empty, so a file that the sources dropped is missing from the new tree too. `main` is the
    // current branch, which git fetches into only with `--update-head-ok`.
    if (existsSync(bundle)) git('fetch', '--quiet', '--update-head-ok', bundle, 'refs/*:refs/*');
    for (const [path, content] of files) {
      mkdirSync(dirname(join(repository, path)), { recursive: true });
      writeFileSync(join(repository, path), content);
    }
    // The files as they are, whatever this machine's git would make of them.
    git('-c', 'core.autocrlf=false', 'add', '--all', '--force');
    // A tree's hash depends on names, modes and contents alone, so equal files give an equal hash
    // whenever they are released.
    const tree = git('write-tree');
    const releases = git('tag', '--list').split('\n').filter(Boolean);
    if (releases.includes(version)) {
      if (git('rev-parse', `${version}^{tree}`) === tree) return `${template} ${version} is released already`;
      throw new Error(`${template} has changed since ${version}: raise the version in its README.md`);
    }
    const commit = git('commit-tree', tree, ...(releases.length > 0 ? ['-p', 'main'] : []), '-m', `Release ${version}`);
    // `commit-tree` moves no branch, and the bundle takes `main` as it stands, so this has to come
    // first.
    git('update-ref', 'refs/heads/main', commit);
    git('tag', version, commit);
    git('bundle', 'create', '--quiet', bundle, 'HEAD', 'main', '--tags');
    const metadataFile = join(templateDir(template), 'template.json');
    const metadata = JSON.parse(readFileSync(metadataFile, 'utf8')) as { source?: { versions: object[] } };
    // Newest first.
    const versions = [{ version, commit }, ...(metadata.source?.versions ?? [])];
    const source = { repository: 'bundled:source.bundle', defaultVersion: version, versions };
    writeFileSync(metadataFile, `${JSON.stringify({ ...metadata, source }, null, 2)}\n`);
    return `${template} ${version} is ${commit}`;
  } finally {
    // Runs after the early return and after an error as well.
    rmSync(repository, { recursive: true, force: true });
  }
}

if (import.meta.main) for (const template of process.argv.slice(2)) console.log(release(template));
