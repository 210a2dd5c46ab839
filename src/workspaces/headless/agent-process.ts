import type { ChildProcessByStdio } from 'node:child_process';
import { once } from 'node:events';
import { basename } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { Clock } from '@corvask/base/clock.ts';
import { startEndingFirst } from '@corvask/base/memory-order.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { trackWork } from '#src/core/tracked-work.ts';
import { sessionProcessStop } from '../sessions/process-stop.ts';
import { launchError } from './agent-launch.ts';
import type { RunOutput } from './run-output.ts';
import { supervise, type RunInterruption, type RunLimits } from './supervision.ts';

const KILL_GRACE_MS = 5000;
/** How long the children of an agent that has ended may keep its output open. */
const OUTPUT_GRACE_MS = 2000;

export interface AgentProcessOptions extends RunLimits {
  cwd: string;
  /** The whole environment of the process. */
  env: NodeJS.ProcessEnv;
  /** What the process reads; without it, it has no input. */
  input?: string | undefined;
  /** Gets the process id as soon as there is one. */
  ready?: ((pid: number) => void) | undefined;
}

export interface AgentExit {
  /** Null for one that was ended by a signal. */
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

/**
 * Runs an agent, and settles when it has ended and its output was read. Throws an `AgentLaunchError` when it
 * did not start, and a `SessionTerminationError` when it cannot be ended.
 */
export async function runAgentProcess(
  argv: readonly string[],
  { cwd, env, input, ready, output, ...limits }: AgentProcessOptions & { output: RunOutput; clock: Clock },
): Promise<AgentExit & RunInterruption> {
  const [program = '', ...args] = argv;
  let child: ChildProcessByStdio<Writable | null, Readable, Readable>;
  try {
    // In a process group of its own, so that its children are found after it has ended.
    const options = { cwd, env, detached: process.platform !== 'win32' };
    child = startEndingFirst(() =>
      input === undefined
        ? spawnChild(program, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] })
        : spawnChild(program, args, { ...options, stdio: ['pipe', 'pipe', 'pipe'] }),
    );
  } catch (error) {
    throw launchError(program, cwd, error);
  }
  const { pid, stdin, stdout, stderr } = child;
  if (pid === undefined) throw launchError(program, cwd, (await once(child, 'error'))[0]);

  stdin?.on('error', () => undefined).end(input); // one that ends without having read it says why
  const name = `output of ${basename(program)} in ${cwd}`;
  stdout.on('data', (bytes: Buffer) => trackWork(name, () => output.stdout(bytes)));
  stderr.on('data', (bytes: Buffer) => output.stderr(bytes));
  const exited = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<AgentExit>();
  const closeOutput = () => [stdout, stderr].forEach((stream) => stream.destroy());
  let cancelGrace: (() => void) | undefined;
  child.once('exit', () => {
    exited.resolve();
    // What has been written by then is read first.
    cancelGrace = limits.clock.after(OUTPUT_GRACE_MS, () => setImmediate(closeOutput));
  });
  child.once('close', (exitCode, signal) => ended.resolve({ exitCode, signal }));
  const stop = sessionProcessStop(pid, KILL_GRACE_MS);
  try {
    return await supervise({ exited: exited.promise, ended: ended.promise, stop, announce: () => ready?.(pid) }, limits);
  } finally {
    cancelGrace?.();
    closeOutput();
  }
}
