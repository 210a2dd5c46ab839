// Packs a release for machines like this one: Node, the programs made of the sources, and what they read. Its directory can be
// served as it stands; the installer lies beside the archives.
//   node scripts/run.mjs node scripts/pack-release.ts published
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, copyFile, cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { readText } from '@corvask/base/read-text.ts';
import { cliArchiveName } from '@corvask/cli/release-targets.ts';
import { makeInterface } from '@corvask/supervisor/made-interface.ts';
import { programBuild, SEPARATE_PACKAGES, SERVER_SOURCES, withBundler } from '@corvask/supervisor/made-programs.ts';
import { create } from 'tar';
import { compareVersions, getCurrentVersion } from '#src/core/version.ts';
import { INSTALLABLE_BROKER_ENGINES, workspacePackEntry } from '#src/services/broker-packs/pack-layout.ts';

const root = resolve(import.meta.dirname, '..');
const { platform, arch } = process;

const programs = {
  ...SERVER_SOURCES,
  supervisor: 'packages/supervisor/src/start.ts',
  launcher: 'packages/cli/src/main.ts',
  'activate-release': 'packages/cli/src/activate-release.ts',
};
/** What the programs read where a checkout has it. */
const resources = ['default', 'src/workspaces/templates', 'src/workspaces/cli', 'ui/dist'];

export interface PackedRelease {
  archive: string;
  sha256: string;
  contentIdentity: string;
}

/** The same sources make the same archive. */
export async function packRelease(directory: string, { version = getCurrentVersion() }: { version?: string } = {}): Promise<PackedRelease> {
  const name = cliArchiveName(version, platform, arch);
  const work = await mkdtemp(join(tmpdir(), 'brivora-release-'));
  try {
    const home = join(work, 'share/brivora');
    await Promise.all([copyNode(work), copyResources(home), makeProgramFiles(home), copyPackages(home)]);
    await writeJson(join(home, 'package.json'), { name: 'brivora', version, type: 'module' });
    const contentIdentity = await identityOf(work);
    await writeJson(join(home, 'release.json'), { version, contentIdentity, platform, arch });
    const packed = join(work, 'release.tar.gz');
    await create({ file: packed, cwd: work, gzip: true, portable: true, mtime: new Date(0) }, ['bin', 'share']);
    const archive = await readFile(packed);
    const sha256 = createHash('sha256').update(archive).digest('hex');
    await writeFileAtomic(join(directory, name), archive);
    await listArchive(join(directory, 'SHA256SUMS'), name, sha256);
    await writeFileAtomic(join(directory, 'install.sh'), await readFile(join(root, 'scripts/release/install.sh')));
    return { archive: join(directory, name), sha256, contentIdentity };
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

async function copyNode(work: string): Promise<void> {
  await mkdir(join(work, 'bin'), { recursive: true });
  for (const [from, name] of [
    [process.execPath, 'node'],
    [join(root, 'scripts/release/brivora'), 'brivora'],
  ] as const) {
    await copyFile(from, join(work, 'bin', name));
    await chmod(join(work, 'bin', name), 0o755);
  }
}

async function copyResources(home: string): Promise<void> {
  await makeInterface(root);
  for (const path of resources) {
    await cp(join(root, path), join(home, path), { recursive: true, filter: (source) => !source.endsWith('.test.ts') });
  }
}

async function makeProgramFiles(home: string): Promise<void> {
  const options = programBuild(root, programs);
  const release = { external: [...SEPARATE_PACKAGES, 'esbuild'], define: { BRIVORA_STANDALONE: 'true' } };
  await withBundler(({ build }) => build({ ...options, ...release, outdir: join(home, 'programs'), write: true }));
  for (const engine of INSTALLABLE_BROKER_ENGINES) {
    const entry = workspacePackEntry(engine, root);
    if (!existsSync(entry)) continue;
    const source = relative(root, dirname(entry));
    const engineBuild = programBuild(root, { engine: entry });
    await withBundler(({ build }) => build({ ...engineBuild, outdir: join(home, source), write: true }));
    await writeFile(join(home, source, 'index.ts'), "export * from './engine.mjs';\n");
  }
}

/** The packages that stand by themselves, with all that they need. */
async function copyPackages(home: string): Promise<void> {
  const copied = new Set<string>();
  const copy = async (name: string, from: string): Promise<void> => {
    const found = await findPackage(name, from);
    if (found === undefined || copied.has(found.directory)) return;
    copied.add(found.directory);
    const { directory, manifest } = found;
    const isNeeded = (path: string) =>
      !/\.(?:map|d\.[cm]?ts)$/.test(path) && relative(directory, path).split(/[/\\]/)[0] !== 'node_modules';
    await cp(directory, join(home, relative(root, directory)), { recursive: true, filter: isNeeded });
    const needs = { ...manifest.dependencies, ...manifest.optionalDependencies, ...manifest.peerDependencies };
    for (const need of Object.keys(needs)) if (!manifest.peerDependenciesMeta?.[need]?.optional) await copy(need, directory);
  };
  for (const name of SEPARATE_PACKAGES) await copy(name, root);
}

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
  peerDependencies?: Record<string, string>;
  peerDependenciesMeta?: Record<string, { optional?: boolean }>;
}

/** Where Node would find it. Optional packages of other machines are nowhere. */
async function findPackage(name: string, from: string): Promise<{ directory: string; manifest: Manifest } | undefined> {
  for (let place = from; place.startsWith(root); place = dirname(place)) {
    const directory = join(place, 'node_modules', name);
    const text = await readText(join(directory, 'package.json'));
    if (text !== undefined) return { directory, manifest: JSON.parse(text) as Manifest };
  }
  return undefined;
}

async function identityOf(work: string): Promise<string> {
  const digest = createHash('sha256');
  const entries = await readdir(work, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => relative(work, join(entry.parentPath, entry.name)));
  for (const file of files.toSorted()) {
    const content = createHash('sha256').update(await readFile(join(work, file)));
    digest.update(`${file}\0${content.digest('hex')}\n`);
  }
  return digest.digest('hex').slice(0, 16);
}

const versionOf = (line: string): string => /brivora-cli-(.+)-[^-]+-[^-]+\.tar\.gz$/.exec(line)?.[1] ?? '';

/** The installer takes the last one of a kind for the newest. */
async function listArchive(file: string, name: string, sha256: string): Promise<void> {
  const lines = ((await readText(file)) ?? '').split('\n').filter((line) => line !== '' && !line.endsWith(`  ${name}`));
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
