// On Windows an agent CLI is often a batch launcher, and a batch launcher runs only through the command interpreter, which
// parses every argument again. Here such a command line becomes one that starts the real program, whenever that can be done.
import { readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, relative, resolve } from 'node:path';
import { isSea } from 'node:sea';
import { ifPossible } from '@corvask/base/error-code.ts';
import { findFileIn, isRegularFile, windowsExtensions } from './agent-detection.ts';
import { resolveBashPath } from './workspace-bash.ts';

export interface ResolvedLaunchCommand {
  argv: string[];
  /** The arguments pass through the command interpreter: hand over no prompt, and check the rest with `assertShellSafe`. */
  viaShell: boolean;
  mode: 'direct' | 'node-shim' | 'bash-shim' | 'cmd-shim';
}

export interface LaunchCommandOptions {
  platform?: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  cwd?: string;
  /** What runs the script of a stock launcher; by default this process's own executable. */
  interpreter?: string;
  /** This process is a single-file executable, which cannot run scripts. */
  standalone?: boolean;
}

const direct = (argv: readonly string[]): ResolvedLaunchCommand => ({ argv: [...argv], viaShell: false, mode: 'direct' });

export function resolveLaunchCommand(command: readonly string[], options: LaunchCommandOptions): ResolvedLaunchCommand {
  const { platform = process.platform, env, cwd, standalone = isSea() } = options;
  const [name, ...args] = command;
  if (platform !== 'win32' || !name) return direct(command);

  const file = findLauncher(name, env, cwd);
  if (file === undefined) return direct(command);
  if (!isBatch(file)) return direct([file, ...args]);

  const interpreter = options.interpreter ?? (standalone ? lookupExactOnWindowsPath('node.exe', env) : process.execPath);
  const stock = resolveStockNpmShim(file, args, interpreter);
  if (stock !== undefined) return { argv: stock, viaShell: false, mode: stock[0] === interpreter ? 'node-shim' : 'direct' };

  const twin = file.slice(0, -extensionOf(file).length);
  const bash = resolveBashPath(env, platform);
  if (bash !== undefined && isRegularFile(twin) && isRegularFile(bash)) {
    return { argv: [bash, twin.replaceAll('\\', '/'), ...args], viaShell: false, mode: 'bash-shim' };
  }
  const shell = env['ComSpec'] || env['COMSPEC'] || 'cmd.exe';
  // Without a word before the path, the interpreter would take away the path's first and the last argument's last quote.
  return { argv: [shell, '/d', '/c', 'call', file, ...args], viaShell: true, mode: 'cmd-shim' };
}

/** A command with a text that the Windows command interpreter would not take as it stands. */
class UnsafeShellArgumentError extends Error {
  override name = 'UnsafeShellArgumentError';
}

/** Throws when a command that goes through the command interpreter has a text in it that could change what runs. */
export function assertShellSafe({ argv, viaShell }: ResolvedLaunchCommand): void {
  const [launcher = '', ...args] = argv.slice(4);
  if (!viaShell || ![launcher, ...args].some((text) => /[&|<>^%\r\n]/.test(text))) return;
  throw new UnsafeShellArgumentError(
    `${launcher} is a batch file, and its path or one of its arguments holds a character that Windows would read as a command (& | < > ^ % or a line end). ` +
      'Install the agent as an .exe, or install Git for Windows, and start again.',
  );
}

/** The file that Windows would run for a name, when it is one that has to be looked into; undefined leaves the name as it is. */
function findLauncher(name: string, env: NodeJS.ProcessEnv, cwd: string | undefined): string | undefined {
  if (/[/\\]/.test(name)) {
    const candidate = cwd === undefined || /^(\/|[A-Za-z]:[/\\])/.test(name) ? name : resolve(cwd, name);
    return isBatch(name) && isRegularFile(candidate) ? candidate : undefined;
  }
  if (extensionOf(name) === '') return lookupOnWindowsPath(name, env);
  return isBatch(name) ? lookupExactOnWindowsPath(name, env) : undefined;
}

/** With its dot and in lower case; empty when the last component has none. */
function extensionOf(path: string): string {
  const component = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const dot = component.lastIndexOf('.');
  return dot < 0 ? '' : component.slice(dot).toLowerCase();
}

const isBatch = (path: string): boolean => ['.cmd', '.bat'].includes(extensionOf(path));

const windowsPath = (env: NodeJS.ProcessEnv): string[] => (env['PATH'] ?? env['Path'] ?? '').split(';').filter((entry) => entry !== '');

const lookupExactOnWindowsPath = (name: string, env: NodeJS.ProcessEnv): string | undefined => findFileIn(windowsPath(env), [name]);

const rank = (extension: string): number => (/^\.(exe|com)$/.test(extension) ? 0 : /^\.(cmd|bat)$/.test(extension) ? 1 : 2);

/** Within one directory a real executable goes before a batch file. */
function lookupOnWindowsPath(name: string, env: NodeJS.ProcessEnv): string | undefined {
  const extensions = windowsExtensions(env).toSorted((a, b) => rank(a) - rank(b));
  return findFileIn(
    windowsPath(env),
    extensions.map((extension) => name + extension),
  );
}

const shimEntry = /"%(?:dp0%|~dp0)\\([^"\r\n]+\.(?:js|cjs|mjs|exe|com))"\s+%\*/gi;

/**
 * The direct command line behind a batch launcher as package managers write them: one program below the launcher's own
 * directory, given all arguments. Anything else is no stock launcher, since it may do more than start that program.
 */
function resolveStockNpmShim(launcher: string, args: readonly string[], interpreter: string | undefined): string[] | undefined {
  const text = ifPossible(() => readFileSync(launcher, 'utf8')) ?? '';
  const entries = new Set(Array.from(text.matchAll(shimEntry), (match) => match[1] ?? ''));
  const [path = ''] = entries;
  if (entries.size !== 1 || /[&|<>^%]/.test(path)) return undefined;

  const root = resolve(dirname(launcher));
  const allowed = basename(root).toLowerCase() === '.bin' ? dirname(root) : root;
  const entry = resolve(root, path.replaceAll('\\', '/'));
  const inside = relative(allowed, entry);
  if (inside === '' || inside.startsWith('..') || inside.includes(':') || isAbsolute(inside) || !isRegularFile(entry)) return undefined;

  if (/\.(exe|com)$/i.test(entry)) return [entry, ...args];
  return interpreter === undefined ? undefined : [interpreter, entry, ...args];
}
