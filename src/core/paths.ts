// The two roots that every process works under. Read once, at the start: a later change of the environment moves nothing.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export const defaultUserDataHome = join(resolve(homedir()), '.brivora');
/** What belongs to the owner and outlives releases, as given in the environment. */
export const userDataHome = process.env['BRIVORA_HOME'] ?? defaultUserDataHome;
/** What all homes of one operating-system user share. */
export const userSharedHome = process.env['BRIVORA_GLOBAL_DIR'] || defaultUserDataHome;
/** What ships with a release. */
export const appResourcesHome = process.env['BRIVORA_APP_HOME'] ?? process.cwd();

export const dataPath = (...segments: string[]): string => resolve(userDataHome, 'data', ...segments);
export const runtimePath = (...segments: string[]): string => resolve(userDataHome, 'runtime', ...segments);
export const defaultPath = (...segments: string[]): string => resolve(appResourcesHome, 'default', ...segments);
export const uiBundlePath = (): string => resolve(appResourcesHome, 'ui/dist');
export const templatesPath = (): string => resolve(appResourcesHome, 'src/workspaces/templates');
export const cliBinPath = (): string => resolve(appResourcesHome, 'src/workspaces/cli/bin');

/** The directory that holds the workspaces and their registries. */
export const resolveLauncherRoot = (env: NodeJS.ProcessEnv = process.env, home: string = env['BRIVORA_HOME'] ?? userDataHome): string =>
  resolve(env['VD_LAUNCHER_ROOT'] ?? join(home, 'workspaces'));
