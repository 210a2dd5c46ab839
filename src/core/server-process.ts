import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { format } from 'node:util';
import { lockOptionsFromEnv } from '@corvask/guardian-runtime/runtime-lock.ts';
import { surviveLostOutput } from '@corvask/base/lost-output.ts';
import { rootsFromEnv } from './paths.ts';
import { StopList } from './stop-list.ts';

export interface ServerProcessOptions {
  env: NodeJS.ProcessEnv;
  /** The supervisor kills the process five seconds after asking it to stop. */
  stopBudgetMs: number;
  /** Called with the reason when the process is asked to end, by a signal or because its supervisor is gone. */
  onStop?: (reason: string) => void;
}

/**
 * The life of a server process: `start` brings it up, and a signal takes it down in order at any moment, also half-way
 * through the start. So does the end of the process that supervises it, for which no signal comes. Settles once the
 * process is up; a failed start takes down what was up already.
 */
export async function runServerProcess<T>(
  start: (stops: StopList) => Promise<T>,
  { env, stopBudgetMs, onStop }: ServerProcessOptions,
): Promise<T> {
  surviveLostOutput();
  escapeLineBreaks();
  const stops = new StopList();
  const isSupervised = lockOptionsFromEnv(env).guardianPid !== undefined;
  const starting = Promise.resolve().then(() => {
    if (isSupervised) assertHomeExists(rootsFromEnv(env).home);
    return start(stops);
  });
  const stop = async (reason: string) => {
    if (stops.isStopRequested) return; // a second signal changes nothing: the stop goes on in its order
    onStop?.(reason);
    await stops.stop(starting, stopBudgetMs);
    process.exit(0);
  };
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void stop(signal));
  // The system closes the message channel when the process at its other end is gone, however that ended. It may have done so already.
  const onSupervisorGone = () => void stop('the supervisor is gone');
  if (process.connected) process.once('disconnect', onSupervisorGone);
  else if ('connected' in process) onSupervisorGone();
  try {
    return await starting;
  } catch (error) {
    if (stops.isStopRequested) return new Promise(() => undefined); // `stop` ends the process
    await stops.stop(starting, stopBudgetMs);
    throw error;
  }
}

/** The supervisor has its lock in the home. When the home was moved since then, the start must not create an empty one in its place. */
function assertHomeExists(home: string): void {
  if (!existsSync(join(home, 'state'))) throw new Error(`${home} is gone: it was moved, or its drive was disconnected`);
}

// oxlint-disable-next-line no-control-regex
const controlCharacters = /[\u0000-\u0008\u000a-\u001f\u007f-\u009f\u2028\u2029]+/g;

/** What is logged holds words of brokers and agents: a line break in them must not begin a line that says something else. */
function escapeLineBreaks(): void {
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    const write = console[level].bind(console);
    console[level] = (...values: unknown[]) => write('%s', format(...values).replace(controlCharacters, ' '));
  }
}

/** The port that a variable names. One that is no port ends the start: the caller that set it would look for the process there. */
export function portFromEnv(env: NodeJS.ProcessEnv, name: string, missing: number): number {
  const port = Number(env[name] || missing);
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error(`${name} is no port number: ${env[name]}`);
  return port;
}
