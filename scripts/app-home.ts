// What every release brings along: the programs made of the sources, and what they read, laid out as in a checkout.
import { existsSync } from 'node:fs';
import { cp, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { readText } from '@corvask/base/read-text.ts';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';
import { programBuild, SEPARATE_PACKAGES, withBundler } from '@corvask/supervisor/program-build.ts';
import { INSTALLABLE_BROKER_ENGINES, workspacePackEntry } from '#src/services/broker-packs/pack-layout.ts';

const root = resolve(import.meta.dirname, '..');
/** What the programs read where a checkout has it. */
const copiedPaths = ['default', 'src/workspaces/templates', 'src/workspaces/cli', 'ui/dist'];

/** Fills a directory that the programs take for their application's. `programs` names their sources. */
export async function makeAppHome(
  home: string,
  { version, programs }: { version: string; programs: Record<string, string> },
): Promise<void> {
  await Promise.all([copyResources(home), makeProgramFiles(home, programs), copyPackages(home)]);
  await writeJson(join(home, 'package.json'), { name: 'brivora', version, type: 'module' });
}

async function copyResources(home: string): Promise<void> {
  await buildInterface(root);
  for (const path of copiedPaths) {
    await cp(join(root, path), join(home, path), { recursive: true, filter: (source) => !source.endsWith('.test.ts') });
  }
}

async function makeProgramFiles(home: string, programs: Record<string, string>): Promise<void> {
  const release = { external: [...SEPARATE_PACKAGES, 'esbuild'], define: { BRIVORA_STANDALONE: 'true' } };
  const engines = INSTALLABLE_BROKER_ENGINES.map((engine) => workspacePackEntry(engine, root)).filter((entry) => existsSync(entry));
  await withBundler(({ build }) =>
    Promise.all([
      build({ ...programBuild(root, programs), ...release, outdir: join(home, 'programs'), write: true }),
      ...engines.map(async (entry) => {
        const source = relative(root, dirname(entry));
        await build({ ...programBuild(root, { engine: entry }), outdir: join(home, source), write: true });
        await writeFile(join(home, source, 'index.ts'), "export * from './engine.mjs';\n");
      }),
    ]),
  );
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
