// A runtime that is killed leaves its agents running. They are ended before anything else starts in their Sessions.
import { readdirSync, readFileSync } from 'node:fs';
import { processStartTime } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import type { SessionExecutionRecord } from './execution.ts';

const TOLERANCE_MS = 2000;

/** Throws when one cannot be ended. */
export async function endLeftProcess({ pid, resumeId, requestedAt, startedAt = requestedAt }: SessionExecutionRecord): Promise<void> {
  const left = new Set(launchedFor(resumeId).filter((candidate) => beganBetween(candidate, requestedAt, Infinity)));
  if (pid !== undefined && beganBetween(pid, requestedAt, startedAt)) left.add(pid);
  await Promise.all([...left].map((candidate) => terminateProcessTree(candidate, { graceMs: 2000 })));
}

/** Process ids are given out again: one that began at another time is somebody else's. */
function beganBetween(pid: number, from: number, to: number): boolean {
  const began = processStartTime(pid);
  return began !== undefined && began >= from - TOLERANCE_MS && began <= to + TOLERANCE_MS;
}

/**
 * Agents know their Session. This finds one whose runtime was killed before it could note the process, and one that outlived
 * the script that had launched it, whose process is the one that was noted.
 */
function launchedFor(resumeId: string): number[] {
  if (process.platform !== 'linux') return [];
  const found = readdirSync('/proc')
    .map(Number)
    .filter((pid) => {
      if (!(pid > 0)) return false;
      try {
        return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`BRIVORA_RESUME_ID=${resumeId}`);
      } catch {
        return false; // gone meanwhile, or another user's
      }
    });
  return found.includes(process.pid) ? [] : found; // started by hand in that Session, this runtime would end what started it
}
