import { spawn } from 'node:child_process';
import { once } from 'node:events';

export interface ProgramOptions {
  args?: readonly string[];
  /** Besides the PATH. */
  env?: Record<string, string | undefined>;
  cwd?: string;
  /** The id of another user whose program it is; only root can start it. */
  user?: number | undefined;
  /** What root's shell does first, such as `ulimit -n 256`, or a mount that only the program has. */
  before?: string | undefined;
  /** What the program prints once it is up. */
  readyLine: string;
}

export type Program = Awaited<ReturnType<typeof startProgram>>;

/** Runs a script as a process, with a message channel. Settles when it is up or has ended; it is killed at the end of its scope. */
export async function startProgram(script: string, { args = [], env = {}, cwd, user, before, readyLine }: ProgramOptions) {
  const line = [process.execPath, script, ...args];
  if (before !== undefined) {
    const asUser = user === undefined ? '' : `setpriv --reuid=${user} --regid=${user} --clear-groups `;
    line.unshift('unshare', '--mount', 'sh', '-c', `${before} && exec ${asUser}"$@"`, 'sh');
  }
  const child = spawn(line[0]!, line.slice(1), {
    cwd,
    ...(user !== undefined && before === undefined && { uid: user, gid: user }),
    env: { PATH: process.env['PATH'], ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
  let output = '';
  const ready = Promise.withResolvers<void>();
  const collect = (chunk: Buffer) => {
    output += chunk.toString();
    if (output.includes(readyLine)) ready.resolve();
  };
  child.stdout?.on('data', collect);
  child.stderr?.on('data', collect);
  // What a killed program has started may hold its output open.
  const ended = once(child, 'exit') as Promise<[status: number | null, signal: NodeJS.Signals | null]>;
  const closed = once(child, 'close');
  await Promise.race([ready.promise, closed]);
  return {
    child,
    pid: child.pid ?? 0,
    ended,
    /** All that it has printed so far. */
    output: () => output,
    /** Gives how the program ended. */
    stop(signal: NodeJS.Signals = 'SIGTERM') {
      child.kill(signal);
      return ended;
    },
    async [Symbol.asyncDispose]() {
      child.kill('SIGKILL');
      await ended;
    },
  };
}
