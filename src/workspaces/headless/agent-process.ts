import type { ChildProcessByStdio } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { SessionTerminationError, sessionProcessStop } from '../sessions/process-stop.ts';
import { launchError } from './agent-launch.ts';
import type { RunOutput } from './run-output.ts';

const STOP_GRACE_MS = 5000;
/** How long what an agent leaves behind may hold its output open. */
const OUTPUT_GRACE_MS = 2000;

export interface AgentProcessOptions {
  cwd: string;
  /** The whole environment of the process. */
  env: NodeJS.ProcessEnv;
  /** Without it, the agent takes as long as it takes. */
  timeoutMs?: number | undefined;
  /** Ends the agent with all that it started; a text as its reason is told in the result. */
  signal?: AbortSignal | undefined;
  /** Told the id as soon as the process exists. */
  ready?: ((pid: number) => void) | undefined;
}

export interface AgentEnd {
  /** Null for one that was ended by a signal. */
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  /** It took too long. */
  killed: boolean;
  interruptionReason?: string;
}

/**
 * Runs an agent without any input, and settles when it has ended and its output was read. Throws an `AgentLaunchError` when it
 * did not start, and a `SessionTerminationError` when it cannot be ended.
 */
export async function runAgentProcess(
  argv: readonly string[],
  { cwd, env, timeoutMs, signal, ready, output, clock }: AgentProcessOptions & { output: RunOutput; clock: Clock },
): Promise<AgentEnd> {
  const [program = '', ...args] = argv;
  // In a process group of its own, so that its children are found after it has ended.
  const options = { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] as ['ignore', 'pipe', 'pipe'], detached: process.platform !== 'win32' };
  let child: ChildProcessByStdio<null, Readable, Readable>;
  try {
    child = spawnChild(program, args, options);
  } catch (error) {
    throw launchError(program, cwd, error);
  }
  const { pid } = child;
  if (pid === undefined) throw launchError(program, cwd, (await once(child, 'error'))[0]);

  child.stdout.on('data', (bytes: Buffer) => output.stdout(bytes));
  child.stderr.on('data', (bytes: Buffer) => output.stderr(bytes));
  const closed = once(child, 'close') as Promise<[number | null, NodeJS.Signals | null]>;
  const closeOutput = () => [child.stdout, child.stderr].forEach((stream) => stream.destroy());

  const stop = sessionProcessStop(pid, STOP_GRACE_MS);
  const unstoppable = Promise.withResolvers<never>();
  let stopping: Promise<void> | undefined;
  const terminate = () => {
    stopping ??= stop().catch((cause: unknown) => {
      throw new SessionTerminationError(errorMessage(cause), stop, { cause });
    });
    stopping.catch(unstoppable.reject);
  };
  let killed = false;
  let interruptionReason: string | undefined;
  const interrupt = () => {
    interruptionReason = typeof signal?.reason === 'string' ? signal.reason : 'interrupted';
    terminate();
  };
  const limit = () => {
    killed = true;
    terminate();
  };
  let cancelTimer = timeoutMs === undefined ? undefined : clock.after(timeoutMs, limit);
  child.once('exit', () => {
    cancelTimer?.();
    // What has been written by then is read first.
    cancelTimer = clock.after(OUTPUT_GRACE_MS, () => setImmediate(closeOutput));
  });
  signal?.addEventListener('abort', interrupt, { once: true });
  try {
    ready?.(pid);
    const [exitCode, endedBy] = await Promise.race([closed, unstoppable.promise]);
    await stopping;
    return { exitCode, signal: endedBy, killed, ...(interruptionReason !== undefined && { interruptionReason }) };
  } catch (error) {
    terminate();
    await stopping; // that it cannot be ended counts before anything else
    throw error;
  } finally {
    signal?.removeEventListener('abort', interrupt);
    cancelTimer?.();
    closeOutput();
  }
}
