import { statSync } from 'node:fs';
import { join } from 'node:path';
import { ifPossible } from '@corvask/base/error-code.ts';

const existingPath = (path: string, kind: 'isFile' | 'isDirectory'): string | undefined =>
  ifPossible(() => statSync(path)[kind]()) ? path : undefined;
export const existingFile = (path: string): string | undefined => existingPath(path, 'isFile');
export const existingDir = (path: string): string | undefined => existingPath(path, 'isDirectory');

/** Describes to the children the tools that came with this installation; tools that are not there stay unmentioned. */
export function resolveManagedRuntimeEnv({
  appHome,
  launcherMode,
  packaged = false,
  platform = process.platform,
  arch = process.arch,
  execPath = process.execPath,
}: {
  appHome: string;
  launcherMode: string;
  /** Whether this is an installed desktop application, whose children must not depend on the owner's login shell. */
  packaged?: boolean;
  platform?: NodeJS.Platform;
  arch?: string;
  execPath?: string;
}): Record<string, string> {
  const windows = platform === 'win32';
  const exe = windows ? '.exe' : '';
  const vendorPath = (...segments: string[]) => join(appHome, 'vendor', ...segments);
  const key = `${platform}-${arch}`;
  const env: Record<string, string> = { BRIVORA_RUNTIME_PROFILE: launcherMode };
  const toolchain: string[] = [];

  const piScript = existingFile(vendorPath('pi/node_modules/@earendil-works/pi-coding-agent/dist/cli.js'));
  const pi = piScript ?? existingFile(vendorPath('pi', key, `pi${exe}`));
  if (pi !== undefined) env['BRIVORA_MANAGED_PI_PATH'] = pi;
  if (piScript !== undefined) env['BRIVORA_MANAGED_PI_NODE_PATH'] = execPath;

  const tools = existingDir(vendorPath('tools', key, 'bin'));
  if (tools !== undefined && ['fd', 'rg'].every((name) => existingFile(join(tools, name + exe)))) toolchain.push(tools);

  const git = windows ? existingDir(vendorPath('git', key)) : undefined;
  if (git !== undefined) {
    const firstExisting = (names: string[]) => names.map((name) => existingFile(join(git, name))).find((path) => path !== undefined);
    const gitBin = firstExisting(['cmd/git.exe', 'bin/git.exe', 'mingw64/bin/git.exe', 'clangarm64/bin/git.exe']);
    const bash = firstExisting(['bin/bash.exe', 'usr/bin/bash.exe']);
    env['BRIVORA_MANAGED_GIT_DIR'] = git;
    env['LOCAL_GIT_DIRECTORY'] = git;
    if (gitBin !== undefined) env['BRIVORA_MANAGED_GIT_BIN'] = gitBin;
    if (bash !== undefined) env['BRIVORA_MANAGED_SHELL_PATH'] = bash;
    for (const name of ['cmd', 'bin', 'usr/bin', 'mingw64/bin', 'clangarm64/bin']) {
      const directory = existingDir(join(git, name));
      if (directory !== undefined) toolchain.push(directory);
    }
  }
  if (!windows && packaged) {
    const shell = existingFile('/bin/bash') ?? existingFile('/bin/sh');
    if (shell !== undefined) env['BRIVORA_MANAGED_SHELL_PATH'] = shell;
  }
  if (toolchain.length > 0) env['BRIVORA_MANAGED_TOOLCHAIN_PATH'] = toolchain.join(windows ? ';' : ':');
  return env;
}
