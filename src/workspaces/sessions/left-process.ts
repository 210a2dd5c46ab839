import { processStartTime } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import type { SessionExecutionRecord } from './execution.ts';

const TOLERANCE_MS = 2000;

/** Ends the agent that a runtime left running when it was killed; throws when it cannot be ended. */
export async function endLeftProcess({ pid, requestedAt, startedAt = requestedAt }: SessionExecutionRecord): Promise<void> {
  if (pid === undefined) return;
  const began = processStartTime(pid);
  // Process ids are given out again: one that began at another time is somebody else's.
  if (began === undefined || began < requestedAt - TOLERANCE_MS || began > startedAt + TOLERANCE_MS) return;
  await terminateProcessTree(pid, { graceMs: 2000 });
}
