// Whether an agent CLI is installed, told from names and file metadata alone: this runs on every request that shows agents.
import { statSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { ifPossible } from '@corvask/base/error-code.ts';
import { filledVariable, pathListSeparator, runtimeProfileFromEnv } from '#src/core/runtime-profile.ts';

const DEFAULT_PATHEXT = '.COM;.EXE;.BAT;.CMD';

export interface AgentAvailability {
  installed: boolean;
  path: string | null;
  /** Changes when the executable is replaced or rewritten; absent when nothing was looked up. */
  fingerprint?: string | null;
}

export interface DetectionOptions {
  env: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

const missing: AgentAvailability = { installed: false, path: null, fingerprint: null };

/** The metadata of a regular file, links followed; undefined for anything else. */
function fileStats(path: string): Stats | undefined {
  const stats = ifPossible(() => statSync(path));
  return stats?.isFile() ? stats : undefined;
}

export const isRegularFile = (path: string): boolean => fileStats(path) !== undefined;

/** The first regular file with one of these names. The order of the directories counts before that of the names. */
export function findFileIn(directories: readonly string[], names: readonly string[]): string | undefined {
  for (const directory of directories) {
    const path = names.map((name) => join(directory, name)).find(isRegularFile);
    if (path !== undefined) return path;
  }
  return undefined;
}

/** What Windows adds to the name of a program to find it, in lower case. */
export const windowsExtensions = (env: NodeJS.ProcessEnv): string[] =>
  (env['PATHEXT'] ?? DEFAULT_PATHEXT)
    .split(';')
    .map((extension) => extension.trim().toLowerCase())
    .filter((extension) => extension !== '');

/** The first regular file of that name on PATH. A name with a separator or an extension is a path and is not searched for. */
export function findExecutableOnPath(name: string, options: DetectionOptions): string | undefined {
  const { env, platform = process.platform } = options;
  if (name === '') return undefined;
  if (/[/\\]|\.[^./\\]+$/.test(name)) return isRegularFile(name) ? name : undefined;
  const directories = (env['PATH'] ?? env['Path'] ?? '').split(pathListSeparator(platform)).filter((entry) => entry !== '');
  return findFileIn(directories, platform === 'win32' ? windowsExtensions(env).map((extension) => name + extension) : [name]);
}

function availabilityForPath(path: string): AgentAvailability {
  const stats = fileStats(path);
  if (stats === undefined) return missing;
  const { dev, ino, size, mtimeMs, ctimeMs } = stats;
  return { installed: true, path, fingerprint: [dev, ino, size, mtimeMs, ctimeMs].join(':') };
}

export function detectBinary(name: string, options: DetectionOptions): AgentAvailability {
  const path = findExecutableOnPath(name, options);
  return path === undefined ? missing : availabilityForPath(path);
}

/** Like `detectBinary`; for Pi, the copy that came with the installation goes first. */
export function detectAgentBinary(id: string, name: string, options: DetectionOptions): AgentAvailability {
  if (id === 'pi') {
    const { managedPiPath, managedPiNodePath } = runtimeProfileFromEnv(options.env, options);
    const managed = managedPiPath === undefined ? missing : availabilityForPath(managedPiPath);
    if (managed.installed && managedPiNodePath === undefined) return managed;
    const interpreter = managedPiNodePath === undefined ? missing : availabilityForPath(managedPiNodePath);
    if (managed.installed && interpreter.installed) {
      return { ...managed, fingerprint: `${managed.fingerprint}|node:${interpreter.fingerprint}` };
    }
  }
  return detectBinary(name, options);
}

/** What a scripted onboarding run pretends to be installed; undefined when the machine itself is to be asked. */
export function runtimeInstallOverride(id: string, env: NodeJS.ProcessEnv): AgentAvailability | undefined {
  if (env['BRIVORA_ONBOARDING_TEST'] !== '1') return undefined;
  const override = filledVariable(env, 'BRIVORA_AGENT_RUNTIME_INSTALLS')?.toLowerCase() ?? '';
  if (override === 'none' || override === 'all') return { installed: override === 'all', path: null };
  const [, rule, list = ''] = /^(only|missing):(.*)$/s.exec(override) ?? [];
  if (rule === undefined) return undefined;
  const listed = list.split(',').some((item) => item.trim() === id);
  return { installed: listed === (rule === 'only'), path: null };
}
