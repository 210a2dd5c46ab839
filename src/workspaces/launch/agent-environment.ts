// The environment of every process that runs in a workspace: the runtime's own without what would mislead a child.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { PAGE_LISTENER_VARIABLE } from '@corvask/base/web-port.ts';
import { NO_SESSION } from '@corvask/base/started-for-home.ts';
import { filledVariable, pathListSeparator, runtimeProfileFromEnv, splitPathList } from '#src/core/runtime-profile.ts';
import { isRegularFile } from './agent-detection.ts';
import { resolveBashPath, windowsBashSupportPaths } from './workspace-bash.ts';

const SELF_VERSION = '0.1.0';

const STRIP_EXACT = [
  'TERM_PROGRAM',
  'TERM_PROGRAM_VERSION',
  'BRIVORA_MCP_URL',
  'BRIVORA_TOOL_URL',
  'BRIVORA_TOOL_SOCKET',
  'BRIVORA_TERMINAL_THEME',
  'BRIVORA_WORKSPACE_CLI_BIN_PATH',
  // An agent that starts a system of its own would end this one, and every Node would write into this installation.
  'BRIVORA_TAKEOVER',
  'NODE_COMPILE_CACHE',
  // Of the agent in whose terminal the runtime was started.
  'VD_WS_ID',
  'VD_RUN_ID',
  'VD_SESSION_ID',
  'BRIVORA_RESUME_ID',
  'BRIVORA_SIGNATURE',
  'BRIVORA_CALLER',
  // Agents reach the trading accounts and the owner's chat through the runtime.
  'BRIVORA_UTA_URL',
  'BRIVORA_UTA_PORT',
  'BRIVORA_UTA_SOCKET',
  'BRIVORA_CONNECTOR_URL',
  'BRIVORA_CONNECTOR_PORT',
  'BRIVORA_CONNECTOR_SOCKET',
  PAGE_LISTENER_VARIABLE,
  // They tie git to one repository, wherever it is called: what agents commit would land there.
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'OPENCODE_CONFIG_CONTENT',
  'COLORFGBG',
  'NO_COLOR',
];
const STRIP_PREFIXES = ['VSCODE_', 'CLAUDE_CODE_', 'ITERM_', 'WT_', 'KITTY_', 'ALACRITTY_', 'TERMINUS_', 'WEZTERM_', 'GHOSTTY_'];

const shouldStrip = (name: string, value: string): boolean =>
  STRIP_EXACT.includes(name) ||
  STRIP_PREFIXES.some((prefix) => name.startsWith(prefix)) ||
  (value === '0' && (name === 'FORCE_COLOR' || name === 'CLICOLOR'));

/** `extra` wins over everything else; its `BRIVORA_WORKSPACE_CLI_BIN_PATH` becomes the first entry of PATH. */
export function buildSpawnEnv(parent: NodeJS.ProcessEnv, extra: Readonly<Record<string, string>>, cwd: string): Record<string, string> {
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(parent)) {
    if (value !== undefined && !shouldStrip(name, value)) env[name] = value;
  }
  env['TERM'] = 'xterm-256color';
  env['COLORTERM'] = 'truecolor';
  env['TERM_PROGRAM'] = 'brivora-workspaces';
  env['TERM_PROGRAM_VERSION'] = SELF_VERSION;
  env['LANG'] ||= 'en_US.UTF-8';
  if (!env['LC_ALL']) env['LC_CTYPE'] ||= 'en_US.UTF-8';
  env['PWD'] = cwd;
  // Files of the workspace decide what runs, also when the owner starts it. So it may change nothing that is the owner's alone.
  env['BRIVORA_RESUME_ID'] = NO_SESSION;
  Object.assign(env, extra);

  const path = buildCliPath(env);
  for (const name of Object.keys(env)) {
    if (name.toUpperCase() === 'PATH') delete env[name];
  }
  env['PATH'] = path;
  delete env['BRIVORA_WORKSPACE_CLI_BIN_PATH'];
  return env;
}

const POSIX_USER_BIN_DIRS = [
  '.local/bin',
  '.bun/bin',
  '.npm-global/bin',
  '.grok/bin',
  '.cursor/bin',
  'Library/pnpm',
  '.yarn/bin',
  '.cargo/bin',
  '.volta/bin',
];
const POSIX_SYSTEM_BIN_DIRS = [
  '/opt/homebrew/bin',
  '/opt/homebrew/sbin',
  '/usr/local/bin',
  '/usr/local/sbin',
  '/usr/bin',
  '/bin',
  '/usr/sbin',
  '/sbin',
];
const WINDOWS_HOME_BIN_DIRS = ['.cursor/bin', '.local/bin', 'bin', '.grok/bin'];

/** The system's shims and the installation's tools, then the inherited PATH, then the usual homes of agent CLIs it lacks. */
export function buildCliPath(env: NodeJS.ProcessEnv, { platform = process.platform }: { platform?: NodeJS.Platform } = {}): string {
  const inherited = splitPathList(env['PATH'] ?? env['Path'], platform);
  const { managedPiPath, managedPiNodePath, managedToolchainPath } = runtimeProfileFromEnv(env, { platform });
  const runnablePi = managedPiPath !== undefined && managedPiNodePath === undefined && isRegularFile(managedPiPath);
  const home = env['USERPROFILE'] || env['HOME'] || homedir();
  const candidates = [
    env['BRIVORA_WORKSPACE_CLI_BIN_PATH'] ?? '',
    ...(runnablePi ? [dirname(managedPiPath)] : []),
    ...managedToolchainPath,
    ...(platform === 'win32' ? windowsBashSupportPaths(resolveBashPath(env, platform)) : []),
    ...splitPathList(env['BRIVORA_EXTRA_AGENT_PATH'], platform),
    ...inherited,
    ...(platform === 'win32'
      ? windowsUserAgentBinPaths(env, home)
      : [env['PNPM_HOME'] ?? '', ...POSIX_USER_BIN_DIRS.map((directory) => join(home, directory)), ...POSIX_SYSTEM_BIN_DIRS]),
  ];
  const entries = new Set(candidates.map((candidate) => candidate.trim()).filter((candidate) => candidate !== ''));
  return [...entries].filter((entry) => inherited.includes(entry) || existsSync(entry)).join(pathListSeparator(platform));
}

/** Where the installers of agent CLIs put them for one Windows user. */
function windowsUserAgentBinPaths(env: NodeJS.ProcessEnv, home: string): string[] {
  const local = filledVariable(env, 'LOCALAPPDATA') ?? join(home, 'AppData', 'Local');
  return [
    join(filledVariable(env, 'BUN_INSTALL') ?? join(home, '.bun'), 'bin'),
    join(filledVariable(env, 'APPDATA') ?? join(home, 'AppData', 'Roaming'), 'npm'),
    join(local, 'pnpm'),
    ...WINDOWS_HOME_BIN_DIRS.map((directory) => join(home, directory)),
    join(local, 'agy', 'bin'),
    join(local, 'Microsoft', 'WinGet', 'Links'),
  ];
}
