import { spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { systemClock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';

/** True until the child has reported an exit code or a signal; a signal sent is no exit. One that could not be started never ran. */
export const childIsRunning = ({ pid, exitCode, signalCode }: ChildProcess): boolean =>
  pid !== undefined && exitCode === null && signalCode === null;

/** Signals one child, or ends its whole process tree on Windows, where grandchildren would keep their ports. */
function killTree(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') spawnSync('taskkill', ['/pid', String(child.pid), '/T', '/F']);
  else child.kill(signal);
}

/** Asks a child to end and, after the grace, ends it. */
export async function stopChild(
  child: ChildProcess,
  {
    graceMs,
    sendSignal = killTree,
    onForce,
  }: { graceMs: number; sendSignal?: (child: ChildProcess, signal: NodeJS.Signals) => void; onForce?: () => void },
): Promise<void> {
  if (!childIsRunning(child)) return;
  const exit = once(child, 'exit');
  sendSignal(child, 'SIGTERM');
  if ((await resultIfWithin(exit, graceMs, systemClock)) !== undefined || !childIsRunning(child)) return;
  onForce?.();
  sendSignal(child, 'SIGKILL');
  await exit;
}
