// Packs a release for machines like this one: Node, the programs made of the sources, and what they read. Its directory can be
// served as it stands; the installer lies beside the archives.
//   node scripts/run.mjs node scripts/pack-release.ts published
import { createHash, hash } from 'node:crypto';
import { chmod, copyFile, mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { readText } from '@corvask/base/read-text.ts';
import { cliArchiveName } from '@corvask/cli/release-targets.ts';
import { filesBelow } from '@corvask/supervisor/interface-build.ts';
import { SERVER_SOURCES } from '@corvask/supervisor/program-build.ts';
import { create } from 'tar';
import { compareVersions } from '@corvask/base/version-order.ts';
import { getCurrentVersion } from '#src/core/version.ts';
import { makeAppHome } from './app-home.ts';

const root = resolve(import.meta.dirname, '..');
const { platform, arch } = process;

const programs = {
  ...SERVER_SOURCES,
  supervisor: 'packages/supervisor/src/start.ts',
  launcher: 'packages/cli/src/main.ts',
  'activate-release': 'packages/cli/src/activate-release.ts',
};

export interface PackedRelease {
  archive: string;
  sha256: string;
  /**
   * 16 hex digits made from the paths and contents of the packed files, while `sha256` covers the
   * archive's bytes.
   */
  contentIdentity: string;
}

/** The same sources make the same archive. */
export async function packRelease(directory: string, { version = getCurrentVersion() }: { version?: string } = {}): Promise<PackedRelease> {
  const name = cliArchiveName(version, platform, arch);
  const work = await mkdtemp(join(tmpdir(), 'brivora-release-'));
  try {
    const home = join(work, 'share/brivora');
    // The two can run at once because they fill separate directories, `bin` and `share/brivora`.
    await Promise.all([copyNode(work), makeAppHome(home, { version, programs })]);
    // Taken before release.json is written, since that file holds the result. Whoever computes it
    // again has to leave release.json out.
    const contentIdentity = await identityOf(work);
    await writeJson(join(home, 'release.json'), { version, contentIdentity, platform, arch });
    const packed = join(work, 'release.tar.gz');
    // The archive is written into the directory it packs from; naming `bin` and `share` keeps it
    // out of itself. The fixed time and `portable` leave out what differs between two runs.
    await create({ file: packed, cwd: work, gzip: true, portable: true, mtime: new Date(0) }, ['bin', 'share']);
    const archive = await readFile(packed);
    const sha256 = hash('sha256', archive);
    await writeFileAtomic(join(directory, name), archive);
    // Listed only after the archive is in place, so the list doesn't name a file that isn't there
    // yet.
    await listArchive(join(directory, 'SHA256SUMS'), name, sha256);
    await writeFileAtomic(join(directory, 'install.sh'), await readFile(join(root, 'scripts/release/install.sh')));
    return { archive: join(directory, name), sha256, contentIdentity };
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

async function copyNode(work: string): Promise<void> {
  await mkdir(join(work, 'bin'), { recursive: true });
  // The Node that runs this script is the one that ships, which is why a release fits only
  // machines like this one.
  for (const [from, name] of [
    [process.execPath, 'node'],
    [join(root, 'scripts/release/brivora'), 'brivora'],
  ] as const) {
    await copyFile(from, join(work, 'bin', name));
    // Set outright, so that both start as programs whatever mode their sources had.
    await chmod(join(work, 'bin', name), 0o755);
  }
}

async function identityOf(work: string): Promise<string> {
  const digest = createHash('sha256');
  // Sorted, because the digest depends on the order and a directory listing promises none.
  for (const file of (await filesBelow(work)).toSorted()) {
    // The path counts as well as the content, so a renamed file changes the identity.
    digest.update(`${file}\0${hash('sha256', await readFile(join(work, file)))}\n`);
  }
  return digest.digest('hex').slice(0, 16);
}

/**
 * The last two parts between hyphens are platform and architecture, and the rest is the version,
 * which may have hyphens itself: `brivora-cli-1.2.0-beta.1-linux-x64.tar.gz` gives `1.2.0-beta.1`.
 */
const versionOf = (line: string): string => /brivora-cli-(.+)-[^-]+-[^-]+\.tar\.gz$/.exec(line)?.[1] ?? '';

/** The installer takes the last one of a kind for the newest. */
async function listArchive(file: string, name: string, sha256: string): Promise<void> {
  // Packing the same version again replaces its line instead of adding a second. The two spaces
  // belong to the comparison, so that only the whole name matches.
  const lines = ((await readText(file)) ?? '').split('\n').filter((line) => line !== '' && !line.endsWith(`  ${name}`));
  // The sort is stable: lines that compare as equal keep their order, with the new one behind
  // them.
  const sorted = [...lines, `${sha256}  ${name}`].toSorted((a, b) => compareVersions(versionOf(a), versionOf(b)));
  await writeFileAtomic(file, `${sorted.join('\n')}\n`);
}

if (import.meta.main) {
  const [directory] = process.argv.slice(2);
  if (directory === undefined) {
    console.error('Usage: pack-release.ts DIRECTORY');
    process.exit(2);
  }
  const { archive, contentIdentity } = await packRelease(resolve(directory));
  console.log(`${archive}\ncontent ${contentIdentity}`);
}
