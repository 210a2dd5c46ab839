// The directories that a process works under. Its entry file reads them once and hands them on: nothing else looks for them.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export const defaultUserDataHome = join(resolve(homedir()), '.brivora');

export interface Roots {
  /** What belongs to the owner and outlives releases, as given in the environment. */
  home: string;
  /** What all homes of one operating-system user share. */
  sharedHome: string;
  /** What ships with a release. */
  appHome: string;
  /** The directory that holds the workspaces and their registries. */
  launcherRoot: string;
}

export function rootsFromEnv(env: NodeJS.ProcessEnv, cwd: string = process.cwd()): Roots {
  const home = env['BRIVORA_HOME'] ?? defaultUserDataHome;
  return {
    home,
    sharedHome: env['BRIVORA_GLOBAL_DIR'] || defaultUserDataHome,
    appHome: env['BRIVORA_APP_HOME'] ?? cwd,
    launcherRoot: resolve(env['VD_LAUNCHER_ROOT'] ?? join(home, 'workspaces')),
  };
}

export const dataPath = (home: string, ...segments: string[]): string => resolve(home, 'data', ...segments);
export const runtimePath = (home: string, ...segments: string[]): string => resolve(home, 'runtime', ...segments);
export const defaultPath = (appHome: string, ...segments: string[]): string => resolve(appHome, 'default', ...segments);
export const uiBundlePath = (appHome: string): string => resolve(appHome, 'ui/dist');
export const templatesPath = (appHome: string): string => resolve(appHome, 'src/workspaces/templates');
export const cliBinPath = (appHome: string): string => resolve(appHome, 'src/workspaces/cli/bin');
