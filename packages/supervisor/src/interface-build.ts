// Builds the browser interface from its sources.
import { existsSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { basename, join, relative, resolve } from 'node:path';
import { gzipSync } from 'node:zlib';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { withDirectoryLock } from '@corvask/base/directory-lock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import type { Metafile } from 'esbuild';
import { cacheDirectory, isCurrent, sourceRecordOf, withBundler, type SourceRecord } from './program-build.ts';

const PAGE = 'ui/index.html';
const SCRIPT = 'ui/src/main.tsx';
/** Copied unchanged. */
const PUBLIC = 'ui/public';

/**
 * Makes the interface unless it is there and no source has changed since; `onMake` is called first. Without one, the system runs all the
 * same.
 */
export async function buildInterface(appHome: string, onMake?: () => void): Promise<void> {
  if (!existsSync(resolve(appHome, SCRIPT))) return; // a release brings it along
  const recordFile = join(cacheDirectory(appHome), 'interface.json');
  const target = resolve(appHome, 'ui/dist');
  const isBuilt = async () => {
    const record = (await loadJsonFile(recordFile).catch(() => undefined)) as SourceRecord | undefined;
    return record !== undefined && existsSync(join(target, 'index.html')) && isCurrent(appHome, record);
  };
  try {
    if (await isBuilt()) return;
    onMake?.();
    await withDirectoryLock(`${recordFile}.lock`, async () => {
      if (!(await isBuilt())) await bundleInterface(appHome, target, recordFile);
    });
  } catch (error) {
    console.warn(`The pages for the browser could not be made: ${errorMessage(error)}`);
  }
}

async function bundleInterface(appHome: string, target: string, recordFile: string): Promise<void> {
  const started = Date.now();
  const { outputFiles, metafile } = await withBundler(({ build }) =>
    build({
      absWorkingDir: appHome,
      entryPoints: [SCRIPT],
      outdir: target,
      entryNames: '[name]-[hash]',
      assetNames: '[name]-[hash]',
      chunkNames: '[name]-[hash]',
      publicPath: '/',
      bundle: true,
      splitting: true,
      minify: true,
      platform: 'browser',
      format: 'esm',
      jsx: 'automatic',
      jsxImportSource: 'preact',
      loader: { '.woff2': 'file' },
      write: false,
      metafile: true,
      logLevel: 'silent',
    }),
  );
  const shipped = await filesBelow(resolve(appHome, PUBLIC));
  const bundledFiles = outputFiles.flatMap(({ path, contents }) => [
    { path, contents },
    // Phones get it over slow lines, and the server need not compress it each time.
    ...(/\.(js|css)$/.test(path) ? [{ path: `${path}.gz`, contents: gzipSync(contents, { level: 9 }) }] : []),
  ]);
  for (const { path, contents } of bundledFiles) await writeFileAtomic(path, contents);
  for (const path of shipped) await writeFileAtomic(join(target, path), await readFile(resolve(appHome, PUBLIC, path)));
  const mainFile = (ending: string) =>
    outputFiles.map(({ path }) => basename(path)).find((name) => name.startsWith('main-') && name.endsWith(ending));
  const script = mainFile('.js');
  const tags = [
    `<link rel="stylesheet" href="/${mainFile('.css')}" />`,
    // Named here, they are fetched at once instead of one after the other.
    ...importedBy(metafile.outputs, `ui/dist/${script}`).map((path) => `<link rel="modulepreload" href="/${basename(path)}" />`),
    `<script type="module" src="/${script}"></script>`,
  ].join('\n    ');
  const page = (await readFile(resolve(appHome, PAGE), 'utf8')).replace('<!-- styles and script -->', tags);
  await writeFileAtomic(join(target, 'index.html'), page); // last: it names the others
  const currentFiles = new Set(['index.html', ...shipped, ...bundledFiles.map(({ path }) => relative(target, path))]);
  for (const path of await filesBelow(target)) if (!currentFiles.has(path)) await rm(join(target, path));
  const sources = [...Object.keys(metafile.inputs), PAGE, ...shipped.map((path) => `${PUBLIC}/${path}`), import.meta.filename];
  const record = sourceRecordOf(appHome, sources, started);
  if (record !== undefined) await writeJson(recordFile, record);
}

/** The paths of all files in a directory and those below it, relative to it. */
export async function filesBelow(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => relative(directory, join(entry.parentPath, entry.name)));
}

/** What a script needs before it can run, and what that needs. */
function importedBy(outputs: Metafile['outputs'], script: string, collected = new Set<string>()): string[] {
  for (const { path, kind } of outputs[script]?.imports ?? []) {
    if (kind !== 'import-statement' || collected.has(path)) continue;
    collected.add(path);
    importedBy(outputs, path, collected);
  }
  return [...collected];
}
