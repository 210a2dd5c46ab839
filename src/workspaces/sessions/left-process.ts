// A runtime that is killed leaves its agents running, and agents leave what they have started apart from themselves. Found again, it is ended.
import { processStartTime } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { startedForHome } from '@corvask/base/started-for-home.ts';
import type { SessionExecutionRecord } from './execution.ts';

const TOLERANCE_MS = 2000;

/** Throws when one cannot be ended. `home` is the data home whose execution it is. */
export async function endLeftProcess(record: SessionExecutionRecord, home: string): Promise<void> {
  const left = process.platform === 'linux' ? await launchedFor(record, home) : notedIn(record);
  await Promise.all(left.map((pid) => terminateProcessTree(pid, { graceMs: 2000 })));
}

/**
 * Agents know their home and their Session, which holds whatever became of the clock since. This also finds one whose runtime was
 * killed before it could note the process, and one that outlived the script that had launched it. Trials know no Session.
 */
const launchedFor = ({ pid: noted, resumeId }: SessionExecutionRecord, home: string): Promise<number[]> =>
  startedForHome(home, (session, pid) => session === resumeId || (session === undefined && pid === noted));

/** Process ids are given out again: one that began at another time is somebody else's. */
function notedIn({ pid, requestedAt, startedAt = requestedAt }: SessionExecutionRecord): number[] {
  const began = pid === undefined ? undefined : processStartTime(pid);
  const isIt = began !== undefined && began >= requestedAt - TOLERANCE_MS && began <= startedAt + TOLERANCE_MS;
  return isIt && pid !== undefined ? [pid] : [];
}
