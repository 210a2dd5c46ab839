import type { Writable } from 'node:stream';
import { startEndingFirst } from '@corvask/base/memory-order.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { assertShellSafe, resolveLaunchCommand } from '../launch/launch-command.ts';
import { sessionProcessStop } from '../sessions/process-stop.ts';
import type { WebSessionInput, WebSessionProcess } from './web-transport.ts';

const STOP_GRACE_MS = 2000;

/** Starts the agent of a Web conversation. That there is no such program shows as an "error" event of the process. */
export function defaultSpawnProcess({ command, cwd, env }: Pick<WebSessionInput, 'command' | 'cwd' | 'env'>): WebSessionProcess {
  const launch = resolveLaunchCommand(command, { env, cwd });
  const [program, ...args] = launch.argv;
  if (!program) throw new Error('Web session command is empty');
  assertShellSafe(launch);
  // In a process group of its own, so that its children are found after it has ended.
  const options = { cwd, env, stdio: 'pipe', detached: process.platform !== 'win32' } as const;
  const child = startEndingFirst(() => spawnChild(program, args, options));
  const { pid } = child;
  if ((child.stdin as Writable | undefined) === undefined) {
    child.on('error', () => undefined); // comes later, and says the same
    throw new Error(`${program} could not start: this process has too many files open`);
  }
  return Object.assign(child, { terminateTree: pid === undefined ? async () => undefined : sessionProcessStop(pid, STOP_GRACE_MS) });
}
