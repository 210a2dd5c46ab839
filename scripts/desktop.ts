// `npm run desktop`: makes the desktop application of the sources, opens its window, and ends when it does. With `-- demo` it shows
// prepared content instead of a system, with `-- companion-preview` the companion alone.
import { spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import { basename, dirname, join, resolve } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { DESKTOP_SOURCES, buildPrograms, PAGE_SCRIPT_SOURCES, serverPrograms } from '@corvask/supervisor/program-build.ts';
import { getCurrentVersion } from '#src/core/version.ts';

const args = process.argv.slice(2);
const isEntry = args[0] !== undefined && Object.hasOwn(DESKTOP_SOURCES, args[0]);
const entry = isEntry ? (args.shift() as keyof typeof DESKTOP_SOURCES) : 'desktop';
const root = resolve(import.meta.dirname, '..');
const [programOf] = await Promise.all([buildPrograms(root, DESKTOP_SOURCES, PAGE_SCRIPT_SOURCES), serverPrograms(root)]);
// Outside the application the package gives the path of its program, which it first fetches where it is missing.
const toolkit = createRequire(import.meta.url)('electron') as unknown as string;
const application = spawn(toolkit, [await applicationOf(programOf(entry)), ...args], { stdio: 'inherit' });
// The terminal sends Ctrl-C to the whole group; a signal sent to this process alone is passed on.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    if (signal !== 'SIGINT') application.kill(signal);
  });
}
application.on('exit', (code) => process.exit(code ?? 1));

/**
 * What the toolkit is to open. It takes version and name from the directory of an application; without them it would keep settings
 * and logs where every other application under development has its own.
 */
async function applicationOf(program: string): Promise<string> {
  if (entry !== 'desktop' || !program.endsWith('.mjs')) return program;
  const directory = dirname(program);
  const names = { name: 'brivora-development', productName: 'Brivora Development', version: getCurrentVersion() };
  await writeJson(join(directory, 'package.json'), { ...names, main: basename(program) });
  return directory;
}
