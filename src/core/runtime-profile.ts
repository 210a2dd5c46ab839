import { DESKTOP_DEV_PROFILE, DESKTOP_LAUNCHER, LAUNCH_PROFILES, type LaunchProfile } from '@corvask/base/launch-profile.ts';
import { rootsFromEnv } from './paths.ts';

/** What the environment tells of this launch and of the tools that came with the installation. No path is checked here. */
export interface RuntimeProfile {
  launcher: LaunchProfile;
  platform: NodeJS.Platform;
  arch: string;
  appHome: string;
  userDataHome: string;
  /** The Pi agent of the installation: an executable, or a script that `managedPiNodePath` runs. */
  managedPiPath: string | undefined;
  managedPiNodePath: string | undefined;
  managedGitDir: string | undefined;
  managedGitBin: string | undefined;
  managedShellPath: string | undefined;
  /** Directories for the PATH of every agent, in order. */
  managedToolchainPath: string[];
}

export type RuntimeProfileOptions = Partial<Pick<RuntimeProfile, 'platform' | 'arch' | 'appHome' | 'userDataHome'>>;

export function normalizeLauncher(profile: string | undefined, launcher: string | undefined): LaunchProfile {
  const known = LAUNCH_PROFILES.find((name) => name === profile?.trim());
  if (known !== undefined) return known;
  if (launcher?.trim() === DESKTOP_LAUNCHER) return DESKTOP_DEV_PROFILE;
  return launcher?.trim() === 'docker' ? 'docker' : 'dev';
}

export function runtimeProfileFromEnv(env: NodeJS.ProcessEnv, options: RuntimeProfileOptions = {}): RuntimeProfile {
  const { platform = process.platform, arch = process.arch } = options;
  const { appHome, home } = rootsFromEnv(env);
  return {
    launcher: normalizeLauncher(env['BRIVORA_RUNTIME_PROFILE'], env['BRIVORA_LAUNCHER']),
    platform,
    arch,
    appHome: options.appHome ?? appHome,
    userDataHome: options.userDataHome ?? home,
    managedPiPath: filledVariable(env, 'BRIVORA_MANAGED_PI_PATH'),
    managedPiNodePath: filledVariable(env, 'BRIVORA_MANAGED_PI_NODE_PATH'),
    managedGitDir: filledVariable(env, 'BRIVORA_MANAGED_GIT_DIR'),
    managedGitBin: filledVariable(env, 'BRIVORA_MANAGED_GIT_BIN'),
    managedShellPath: filledVariable(env, 'BRIVORA_MANAGED_SHELL_PATH'),
    managedToolchainPath: splitPathList(env['BRIVORA_MANAGED_TOOLCHAIN_PATH'], platform),
  };
}

/** A variable without the blanks around it, undefined when nothing is left. */
export const filledVariable = (env: NodeJS.ProcessEnv, name: string): string | undefined => env[name]?.trim() || undefined;

export const pathListSeparator = (platform: NodeJS.Platform): string => (platform === 'win32' ? ';' : ':');

/** The entries of a PATH-like text, trimmed and without empty ones. */
export const splitPathList = (list: string | undefined, platform: NodeJS.Platform): string[] =>
  (list ?? '')
    .split(pathListSeparator(platform))
    .map((entry) => entry.trim())
    .filter((entry) => entry !== '');
