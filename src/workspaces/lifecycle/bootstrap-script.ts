// Runs the script of a template that makes a workspace's directory.
import { randomUUID } from 'node:crypto';
import { isSea } from 'node:sea';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { resolveBashPath } from '../launch/workspace-bash.ts';
import { sessionProcessStop } from '../sessions/process-stop.ts';
import { BOOTSTRAP_FLAG } from './bootstrap-role.ts';

export interface ScriptRunResult {
  /** The script ended by itself, with exit code 0. */
  ok: boolean;
  stdout: string;
  stderr: string;
  /** Null when it could not be started, or when a signal ended it. */
  exitCode: number | null;
  /** Why it could not be started: "ENOENT", "ENOSPC", ... */
  errorCode?: string | undefined;
}

export interface BootstrapScript {
  /** A module, which this process's own executable runs, or a shell script. */
  script: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
}

const OUTPUT_LIMIT = 16 * 1024 * 1024;
const GRACE_MS = 2000;

export const WINDOWS_BASH_HINT =
  'hint: this template ships a bash bootstrap script. The templates that come with Brivora (chat, verdane) need no bash, only those of other authors do. To use this one, install Git for Windows, so that bash is on the PATH, or run Brivora inside WSL2.';

/** How this process's executable runs a script module instead of the runtime. */
export function resolveMjsBootstrapInvocation(
  script: string,
  args: readonly string[],
  { execPath = process.execPath, entry = process.argv[1] ?? '', singleFile = isSea(), desktop = 'electron' in process.versions } = {},
): { command: string; args: string[] } {
  const role = [BOOTSTRAP_FLAG, script, ...args];
  if (singleFile) return { command: execPath, args: role };
  // The desktop application's own archive holds the entry that knows the role.
  if (desktop && /\.asar[/\\]/.test(entry)) return { command: execPath, args: [entry, ...role] };
  return { command: execPath, args: [script, ...args] };
}

/** Never throws: whatever happens is a result. Nothing that the script started is left running. */
export async function runBootstrapScript({ script, args, env, timeoutMs }: BootstrapScript): Promise<ScriptRunResult> {
  const shellScript = !script.endsWith('.mjs');
  const windowsShell = shellScript && process.platform === 'win32';
  const output: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] };
  const text = (name: 'stdout' | 'stderr') => Buffer.concat(output[name]).toString();
  const run = randomUUID();
  const scriptEnv = { ...env, BRIVORA_BOOTSTRAP_RUN: run };
  try {
    const { command, args: all } = shellScript
      ? windowsShell
        ? { command: resolveBashPath(env, process.platform) ?? 'bash', args: [script, ...args] }
        : { command: script, args }
      : resolveMjsBootstrapInvocation(script, args);
    const child = spawnChild(command, all, {
      env: shellScript ? scriptEnv : { ...scriptEnv, ELECTRON_RUN_AS_NODE: '1' },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
    });
    for (const name of ['stdout', 'stderr'] as const) {
      let received = 0;
      child[name].on('data', (chunk: Buffer) => {
        received += chunk.length;
        if (received <= OUTPUT_LIMIT) output[name].push(chunk);
      });
    }
    const closed = new Promise<void>((done) => child.once('close', () => done()));
    const exited = new Promise<number | null>((done, fail) => child.once('exit', done).once('error', fail));
    if (child.pid === undefined) await exited; // throws the reason
    const stop = sessionProcessStop(child.pid ?? 0, GRACE_MS, `BRIVORA_BOOTSTRAP_RUN=${run}`);
    let timedOut = false;
    const timer = setTimeout(() => {
      timedOut = true;
      stop().catch(() => undefined); // asked again below
    }, timeoutMs);
    const exitCode = await exited;
    clearTimeout(timer);
    // Processes that the script left behind could write on into the directory, and keep the output open for ever.
    await stop();
    await Promise.race([closed, delay(GRACE_MS, undefined, { ref: false })]);
    child.stdout.destroy();
    child.stderr.destroy();
    const stderr = timedOut ? `[timed out after ${timeoutMs}ms]\n${text('stderr')}` : text('stderr');
    return { ok: exitCode === 0 && !timedOut, stdout: text('stdout'), stderr, exitCode };
  } catch (error) {
    const message = errorMessage(error);
    const hint = windowsShell && message.includes('ENOENT') ? [WINDOWS_BASH_HINT] : [];
    const stderr = [message, ...hint, text('stderr')].join('\n');
    return { ok: false, stdout: text('stdout'), stderr, exitCode: null, errorCode: errorCode(error) };
  }
}
