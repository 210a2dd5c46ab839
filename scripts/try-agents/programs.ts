// The agent CLIs to try, each in a folder of its own outside the repository.
import { execFile } from 'node:child_process';
import { chmod, lstat, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { agentPackages, triedVersions } from '#src/workspaces/agent-packages.ts';

const run = promisify(execFile);

/** What is not as for the others, by adapter. */
const special: Readonly<Record<string, { name: string; with: Record<string, string> }>> = {
  omp: { name: '@oh-my-pi/pi-coding-agent', with: { bun: '1.5.0' } },
};

/** The day on which the newest versions were tried. What they need is taken as it was then, since packages of the last hours can lack parts. */
const triedOn = '2026-12-25';

export const programIds = Object.keys(triedVersions);

/** Not below /tmp, where some agents do not work as usual. Other users can read it, since agents run as one of them. */
export async function openCache(): Promise<string> {
  const cache = join('/var/tmp', `brivora-try-agents-${process.getuid?.() ?? 'user'}`);
  await mkdir(cache, { recursive: true });
  const { uid } = await lstat(cache);
  if (process.getuid && uid !== process.getuid()) throw new Error(`${cache} belongs to another user. Remove it and start again.`);
  await chmod(cache, 0o755);
  return cache;
}

/** Gives the directory of the program's executable. Without a choice it is the newest version that was tried. */
export async function installProgram(cache: string, id: string, chosen?: string): Promise<{ version: string; bin: string }> {
  const name = special[id]?.name ?? agentPackages[id];
  const version = chosen ?? triedVersions[id]?.[0];
  if (name === undefined || version === undefined)
    throw new Error(`There is no package for "${id}". Choose from: ${programIds.join(', ')}.`);
  const directory = join(cache, `${id}-${version}`);
  const bin = join(directory, 'node_modules/.bin');
  // Some programs are linked by their whole path when they are installed, so that the directory can't be renamed afterwards.
  const finished = join(directory, 'installed');
  if (await fileExists(finished)) return { version, bin };
  await rm(directory, { recursive: true, force: true });
  await mkdir(directory);
  const dependencies = { ...special[id]?.with, [name]: version };
  await writeFile(join(directory, 'package.json'), JSON.stringify({ private: true, dependencies }));
  // Install scripts write into the home directory, and the user's own may hold the same agent.
  const userconfig = process.env['npm_config_userconfig'] ?? join(process.env['HOME'] ?? '', '.npmrc');
  const env = { ...process.env, HOME: directory, npm_config_userconfig: userconfig };
  const age = chosen === undefined ? [`--before=${triedOn}`] : [];
  await run('npm', ['install', ...age, '--no-audit', '--no-fund', '--loglevel=error'], { cwd: directory, env, maxBuffer: 1 << 26 });
  await writeFile(finished, '');
  return { version, bin };
}
