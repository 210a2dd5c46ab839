// What processes are started from: one file each, made of their sources. Finding and loading modules one by one takes most
// of a start, and more with each module that is added.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { withDirectoryLock } from '@corvask/base/directory-lock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import { currentProcessStartedAt, processAlive } from '@corvask/base/process-identity.ts';
import type { BuildOptions } from 'esbuild';
import type { ServerName } from './server-environment.ts';

const serverSources: Record<ServerName, string> = {
  uta: 'services/uta/src/main.ts',
  connector: 'services/connector/src/main.ts',
  nerith: 'src/main.ts',
};

/** The servers and, beside them, what they start threads from. */
export const SERVER_SOURCES = {
  ...serverSources,
  'foreign-worker': 'src/foreign-worker.ts',
  'mirror-worker': 'src/workspaces/terminal/mirror-worker.ts',
};

/** Where a release brings its programs along. */
export const shippedProgram = (appHome: string, name: string): string => resolve(appHome, 'programs', `${name}.mjs`);

/** The desktop application's entries. */
export const DESKTOP_SOURCES = {
  desktop: 'apps/desktop/src/main.ts',
  demo: 'apps/desktop/src/demo.ts',
  'companion-preview': 'apps/desktop/src/companion-preview.ts',
};

/** What its windows run before the scripts of their pages: files beside the entries. */
export const PAGE_SCRIPT_SOURCES = {
  bridge: 'apps/desktop/src/bridge.ts',
  'companion-bridge': 'apps/desktop/src/companion-bridge.ts',
};

/** Packages that are not bundled into the programs. */
export const SEPARATE_PACKAGES = [
  '@lydell/node-pty', // has parts that are no JavaScript
  '@napi-rs/canvas', // too
  '@modelcontextprotocol/server', // loaded late: bundled into one file, the libraries that it shares would fail
  // The clients of the chat platforms: six times the code of all the rest, loaded only by a bot that is switched on.
  'grammy',
  '@slack/socket-mode',
  '@slack/web-api',
  '@larksuiteoapi/node-sdk',
];

/** What the desktop application finds in itself, or makes programs with. */
const DESKTOP_PACKAGES = ['electron', 'esbuild'];

/** Beside `node_modules`, which an install makes anew under a running system. */
export const cacheDirectory = (appHome: string): string => resolve(appHome, '.cache');

/** Gives the file to start a server with. `onMake` is called when they have to be made first. */
export async function serverPrograms(appHome: string, onMake?: () => void): Promise<(name: ServerName) => string> {
  if (existsSync(shippedProgram(appHome, 'nerith'))) return (name) => shippedProgram(appHome, name);
  return buildPrograms(appHome, SERVER_SOURCES, {}, onMake);
}

/**
 * Makes programs of the sources with these names and paths, unless they are there and no source has changed since. Each set
 * lies under the name of its content, so that a running system keeps its own while another one is made. Gives a function that
 * tells the path of a program by its name. Where none can be made, that is the path of the source.
 */
export async function buildPrograms<Name extends string>(
  appHome: string,
  entries: Record<Name, string>,
  pageScripts: Record<string, string> = {},
  onMake?: () => void,
): Promise<(name: Name) => string> {
  const root = join(cacheDirectory(appHome), 'programs');
  const names = (Object.keys(entries) as Name[]).filter((name) => existsSync(resolve(appHome, entries[name])));
  const source = (name: Name) => resolve(appHome, entries[name]);
  const builds = [programBuild(appHome, Object.fromEntries(names.map((name) => [name, entries[name]])))];
  if (Object.keys(pageScripts).length > 0) builds.push(pageScriptBuild(appHome, pageScripts));
  try {
    const recordFile = join(root, `${digest(names.map((name) => entries[name]).join())}.json`);
    let set = await currentSet(appHome, recordFile);
    if (set === undefined) onMake?.();
    // A system that starts at the same moment waits for these programs instead of building them too.
    set ??= await withDirectoryLock(`${recordFile}.lock`, async () => {
      const current = (await currentSet(appHome, recordFile)) ?? (await buildSet(appHome, builds, recordFile));
      await removeUnusedSets(root, current);
      return current;
    });
    const directory = join(root, set);
    await usersOf(directory);
    await writeJson(join(directory, `${userPrefix}${process.pid}.json`), { pid: process.pid, startedAt: currentProcessStartedAt() });
    return (name) => (names.includes(name) ? join(directory, `${name}.mjs`) : source(name));
  } catch (error) {
    console.warn(`[guardian] the servers start from their sources, which takes longer: ${errorMessage(error)}`);
    return source;
  }
}

async function currentSet(appHome: string, recordFile: string): Promise<string | undefined> {
  const record = (await loadJsonFile(recordFile).catch(() => undefined)) as ProgramRecord | undefined;
  if (record === undefined || !existsSync(join(recordFile, '..', record.set))) return undefined;
  return isCurrent(appHome, record) ? record.set : undefined;
}

export interface SourceRecord {
  sources: string[];
  /** As the sources were then. */
  versions: string;
}

interface ProgramRecord extends SourceRecord {
  /** The directory that holds the programs. */
  set: string;
}

export const isCurrent = (appHome: string, { sources, versions }: SourceRecord): boolean => versionsOf(appHome, sources) === versions;

/** By how much the time of a file that was just written may lie behind the clock. */
const TICK_MS = 20;

/** Undefined when one of them has changed since `started`: it may or may not be in what was made. */
export const sourceRecordOf = (appHome: string, sources: string[], started: number): SourceRecord | undefined =>
  sources.every((path) => statSync(resolve(appHome, path)).mtimeMs < started - TICK_MS)
    ? { sources, versions: versionsOf(appHome, sources) }
    : undefined;

const userPrefix = 'used-by-';
const digest = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 16);

/** Changes whenever one of the files does. */
const versionsOf = (appHome: string, paths: readonly string[]): string =>
  digest(
    paths
      .map((path) => {
        const found = statSync(resolve(appHome, path), { throwIfNoEntry: false });
        return `${path} ${found?.size} ${found?.mtimeMs}`;
      })
      .join('\n'),
  );

let runningBundles = 0;

/** The bundler has a process of its own, which would stay as long as this one. It serves all who bundle at the same time. */
export async function withBundler<T>(task: (bundler: typeof import('esbuild')) => Promise<T>): Promise<T> {
  const bundler = await import('esbuild');
  runningBundles += 1;
  try {
    return await task(bundler);
  } finally {
    runningBundles -= 1;
    if (runningBundles === 0) await bundler.stop();
  }
}

/** How each of these sources becomes one file. */
export const programBuild = (appHome: string, sources: Record<string, string>) =>
  ({
    absWorkingDir: appHome,
    entryPoints: Object.entries(sources).map(([name, source]) => ({ in: source, out: name })),
    outdir: '/',
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    format: 'esm' as 'esm' | 'cjs',
    // Under a name of its own: libraries in the same file may import the function too.
    banner: { js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);" },
    external: [...SEPARATE_PACKAGES, ...DESKTOP_PACKAGES],
    // One letter beyond ASCII, such as in a comment, doubles what a start reads and keeps. Names stay, for reports of errors.
    minifyWhitespace: true,
    legalComments: 'external',
    lineLimit: 160,
    write: false,
    metafile: true,
    logLevel: 'silent',
  }) satisfies BuildOptions;

/** How they become scripts of pages, which can load nothing but the toolkit's own module. */
export const pageScriptBuild = (appHome: string, sources: Record<string, string>): ReturnType<typeof programBuild> => ({
  ...programBuild(appHome, sources),
  outExtension: { '.js': '.cjs' },
  format: 'cjs',
  banner: { js: '' },
});

/** Gives the name of the new set. */
async function buildSet(appHome: string, builds: readonly ReturnType<typeof programBuild>[], recordFile: string): Promise<string> {
  const started = Date.now();
  const made = await withBundler(({ build }) => Promise.all(builds.map((options) => build(options))));
  const outputFiles = made.flatMap((result) => result.outputFiles);
  const inputs = made.flatMap(({ metafile }) => Object.keys(metafile.inputs));
  const set = digest(outputFiles.map(({ path, hash }) => `${basename(path)} ${hash}`).join('\n'));
  for (const { path, contents } of outputFiles) await writeFileAtomic(join(recordFile, '..', set, basename(path)), contents);
  const record = sourceRecordOf(appHome, [...inputs, import.meta.filename], started);
  if (record !== undefined) await writeJson(recordFile, { set, ...record } satisfies ProgramRecord);
  return set;
}

/** Another system may be at its start, between making its programs and saying so. */
const minUnusedMs = 60 * 60_000;

async function removeUnusedSets(root: string, current: string): Promise<void> {
  for (const entry of readdirSync(root, { withFileTypes: true })) {
    const directory = join(root, entry.name);
    if (!entry.isDirectory() || entry.name === current || Date.now() - statSync(directory).mtimeMs < minUnusedMs) continue;
    if ((await usersOf(directory)) === 0) await rm(directory, { recursive: true, force: true });
  }
}

/** How many processes started from a set still run. Those that are gone are forgotten. */
async function usersOf(directory: string): Promise<number> {
  const users = readdirSync(directory).filter((name) => name.startsWith(userPrefix));
  const running = await Promise.all(
    users.map(async (name) => {
      const identity = await loadJsonFile(join(directory, name)).catch(() => undefined);
      if (identity !== undefined && processAlive(identity as { pid: number })) return true;
      await rm(join(directory, name), { force: true });
      return false;
    }),
  );
  return running.filter(Boolean).length;
}
