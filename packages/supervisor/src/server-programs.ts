// What the servers are started from: one file each, made of their sources. Finding and loading modules one by one takes most
// of a start, and more with each module that is added.
import { existsSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { readText } from '@corvask/base/read-text.ts';
import type { ServerName } from './child-environment.ts';

const entries: Record<ServerName, string> = {
  uta: 'services/uta/src/main.ts',
  connector: 'services/connector/src/main.ts',
  nerith: 'src/main.ts',
};

/** Lists the sources of the programs as they were when the programs were made. */
const recordName = 'sources.txt';

/** Gives the file to start a server with. It is made anew when a source has changed; where none can be made it is the source itself. */
export async function serverPrograms(appHome: string): Promise<(name: ServerName) => string> {
  const output = resolve(appHome, 'node_modules/.cache/servers');
  const names = (Object.keys(entries) as ServerName[]).filter((name) => existsSync(resolve(appHome, entries[name])));
  const source = (name: ServerName) => resolve(appHome, entries[name]);
  try {
    if (!(await isCurrent(appHome, names, output))) await bundle(appHome, names, output);
  } catch (error) {
    console.warn(`[guardian] the servers start from their sources, which takes longer: ${errorMessage(error)}`);
    return source;
  }
  return (name) => (names.includes(name) ? join(output, `${name}.mjs`) : source(name));
}

async function isCurrent(appHome: string, names: readonly ServerName[], output: string): Promise<boolean> {
  const recorded = (await readText(join(output, recordName))) ?? '';
  const paths = recorded.split('\n').map((line) => line.split('\t')[0] ?? '');
  return names.every((name) => paths.includes(entries[name])) && versionsOf(appHome, paths) === recorded;
}

/** A line a file, which changes whenever the file does. */
const versionsOf = (appHome: string, paths: readonly string[]): string =>
  paths
    .map((path) => {
      const found = statSync(resolve(appHome, path), { throwIfNoEntry: false });
      return `${path}\t${found?.size}\t${found?.mtimeMs}`;
    })
    .join('\n');

async function bundle(appHome: string, names: readonly ServerName[], output: string): Promise<void> {
  const { build, stop } = await import('esbuild');
  const started = Date.now();
  const { outputFiles, metafile } = await build({
    absWorkingDir: appHome,
    entryPoints: names.map((name) => ({ in: entries[name], out: name })),
    outdir: output,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    // Under a name of its own: libraries in the same file may import the function too.
    banner: { js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);" },
    external: ['@lydell/node-pty'], // has parts that are no JavaScript
    write: false,
    metafile: true,
    logLevel: 'silent',
  }).finally(stop); // its own process would stay as long as this one
  await rm(join(output, recordName), { force: true });
  for (const { path, contents } of outputFiles) await writeFileAtomic(path, contents);
  const paths = [...Object.keys(metafile.inputs), import.meta.filename];
  // What was changed meanwhile may or may not be in the programs.
  if (paths.some((path) => statSync(resolve(appHome, path)).mtimeMs >= started)) return;
  await writeFileAtomic(join(output, recordName), versionsOf(appHome, paths));
}
