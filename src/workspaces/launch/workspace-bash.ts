import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { filledVariable, splitPathList } from '#src/core/runtime-profile.ts';

/** The last component in lower case, for Windows paths on any host. */
const lastComponent = (path: string): string => (/([^/\\]*)[/\\]*$/.exec(path)?.[1] ?? '').toLowerCase();

const firstThatExists = (candidates: string[]): string | undefined => candidates.find((candidate) => existsSync(candidate));

const bashBelow = (gitRoot: string): string[] => [join(gitRoot, 'bin', 'bash.exe'), join(gitRoot, 'usr', 'bin', 'bash.exe')];

/**
 * The bash for workspace processes: the one the owner chose, the one that came with the installation or, on Windows, the one
 * of Git for Windows. Elsewhere it is undefined without those, since every system there has its own shell.
 */
export function resolveBashPath(env: NodeJS.ProcessEnv, platform: NodeJS.Platform = process.platform): string | undefined {
  const windows = platform === 'win32';
  const chosen =
    (windows ? filledVariable(env, 'BRIVORA_WORKSPACE_SHELL_PATH') : undefined) ?? filledVariable(env, 'BRIVORA_MANAGED_SHELL_PATH');
  if (chosen !== undefined || !windows) return chosen;

  const shell = filledVariable(env, 'SHELL');
  if (shell !== undefined && ['bash', 'bash.exe'].includes(lastComponent(shell))) return shell;

  const directories = splitPathList(env['PATH'] ?? env['Path'], platform)
    .map((entry) => entry.replace(/^"|"$/g, ''))
    .filter((entry) => entry !== '');
  const besideGit = directories
    .filter((directory) => existsSync(join(directory, 'git.exe')))
    .flatMap((directory) => bashBelow(['cmd', 'bin'].includes(lastComponent(directory)) ? dirname(directory) : directory));
  const onPath = directories.map((directory) => join(directory, 'bash.exe'));
  const programs = ['ProgramFiles', 'ProgramW6432', 'ProgramFiles(x86)'].map((name) => filledVariable(env, name));
  const local = filledVariable(env, 'LOCALAPPDATA');
  const installed = [...programs, local && join(local, 'Programs')].flatMap((root) => (root ? bashBelow(join(root, 'Git')) : []));
  return firstThatExists([...besideGit, ...onPath, ...installed]);
}

/** The directories of the Git for Windows tree around a bash that belong on PATH with it. */
export function windowsBashSupportPaths(bash: string | undefined): string[] {
  if (bash === undefined) return [];
  const directory = dirname(bash);
  if (lastComponent(directory) !== 'bin') return [directory];
  const parent = dirname(directory);
  const root = lastComponent(parent) === 'usr' ? dirname(parent) : parent;
  return [directory, join(root, 'usr', 'bin'), join(root, 'bin')];
}
