// The agent CLIs to try, each in a folder of its own outside the repository.
import { execFile } from 'node:child_process';
import { chmod, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { agentPackages } from '#src/workspaces/agent-packages.ts';

const run = promisify(execFile);

/** By adapter. */
const PROGRAMS: Readonly<Record<string, { name?: string; version: string; with?: Record<string, string> }>> = {
  claude: { version: '2.1.358' },
  codex: { version: '0.177.3' },
  grok: { version: '1.0.41' },
  omp: { name: '@oh-my-pi/pi-coding-agent', version: '18.2.3', with: { bun: '1.5.0' } },
  opencode: { version: '1.19.5' },
  pi: { version: '0.84.2' },
};

export const programIds = Object.keys(PROGRAMS);

/** Not below /tmp, where some agents do not work as usual. Other users can read it, since agents run as one of them. */
export async function openCache(): Promise<string> {
  const cache = join('/var/tmp', `brivora-try-agents-${process.getuid?.() ?? 'user'}`);
  await mkdir(cache, { recursive: true });
  const { uid } = await lstat(cache);
  if (process.getuid && uid !== process.getuid()) throw new Error(`${cache} belongs to another user. Remove it and start again.`);
  await chmod(cache, 0o755);
  return cache;
}

/** Gives the directory of the program's executable. */
export async function installProgram(cache: string, id: string, chosen?: string): Promise<{ version: string; bin: string }> {
  const program = PROGRAMS[id];
  const name = program?.name ?? agentPackages[id];
  if (program === undefined || name === undefined)
    throw new Error(`There is no package for "${id}". Choose from: ${programIds.join(', ')}.`);
  const version = chosen ?? program.version;
  const directory = join(cache, `${id}-${version}`);
  const bin = join(directory, 'node_modules/.bin');
  if (await fileExists(directory)) return { version, bin };
  const unfinished = `${directory}.new`;
  await rm(unfinished, { recursive: true, force: true });
  await mkdir(unfinished);
  const dependencies = { ...program.with, [name]: version };
  await writeFile(join(unfinished, 'package.json'), JSON.stringify({ private: true, dependencies }));
  // Install scripts write into the home directory, and the user's own may hold the same agent.
  const userconfig = process.env['npm_config_userconfig'] ?? join(process.env['HOME'] ?? '', '.npmrc');
  const env = { ...process.env, HOME: unfinished, npm_config_userconfig: userconfig };
  await run('npm', ['install', '--no-audit', '--no-fund', '--loglevel=error'], { cwd: unfinished, env, maxBuffer: 1 << 26 });
  await rename(unfinished, directory);
  return { version, bin };
}
