// A runtime that is killed leaves its agents running. They are ended before anything else starts in their Sessions.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { processStartTime } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { canonicalPath } from '../launch/user-paths.ts';
import type { SessionExecutionRecord } from './execution.ts';

const TOLERANCE_MS = 2000;

/** Throws when one cannot be ended. `home` is the data home whose execution it is. */
export async function endLeftProcess(record: SessionExecutionRecord, home: string): Promise<void> {
  const left = process.platform === 'linux' ? launchedFor(record, home) : notedIn(record);
  await Promise.all(left.map((pid) => terminateProcessTree(pid, { graceMs: 2000 })));
}

/**
 * Agents know their home and their Session, which holds whatever became of the clock since. This also finds one whose runtime was
 * killed before it could note the process, and one that outlived the script that had launched it. Trials know no Session.
 */
function launchedFor({ pid: noted, resumeId }: SessionExecutionRecord, home: string): number[] {
  const isOurs = (pid: number) => {
    const variables = variablesOf(pid);
    const session = variables.get('BRIVORA_RESUME_ID');
    return (session === resumeId || (session === undefined && pid === noted)) && isHome(variables.get('BRIVORA_HOME'), home);
  };
  const found = readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && isOurs(pid));
  return found.includes(process.pid) ? [] : found; // started by hand in that Session, this runtime would end what started it
}

function variablesOf(pid: number): Map<string, string> {
  try {
    const lines = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
    return new Map(lines.map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]));
  } catch {
    return new Map(); // gone meanwhile, or another user's
  }
}

/** The agents of the home that this one is a copy of have the same Sessions. One that was moved is no longer where they know it. */
const isHome = (known: string | undefined, home: string): boolean =>
  known !== undefined && (canonicalPath(known) === canonicalPath(home) || !existsSync(known));

/** Process ids are given out again: one that began at another time is somebody else's. */
function notedIn({ pid, requestedAt, startedAt = requestedAt }: SessionExecutionRecord): number[] {
  const began = pid === undefined ? undefined : processStartTime(pid);
  const isIt = began !== undefined && began >= requestedAt - TOLERANCE_MS && began <= startedAt + TOLERANCE_MS;
  return isIt && pid !== undefined ? [pid] : [];
}
