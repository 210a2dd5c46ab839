// Ends the agents that a killed runtime has left running, with all that they have started.
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { NO_SESSION, runningAgentPids, pidsStartedForHome } from '@corvask/base/started-for-home.ts';
import type { SessionExecutionRecord } from './execution.ts';

/** Ends the agent that an earlier runtime has left running. Throws when it cannot be ended. `home` is the data home whose execution it is. */
export async function endOrphanedProcess(record: SessionExecutionRecord, home: string): Promise<void> {
  const pids = await (process.platform === 'linux' ? findOrphanedPids(record, home) : runningAgentPids(record, home));
  await Promise.all(pids.map((pid) => terminateProcessTree(pid, { graceMs: 2000 })));
}

/**
 * Finds agents by the home and the Session in their environment, whatever has become of the clock since. This also finds one whose
 * runtime was killed before it recorded the process id, and one that outlived the script that launched it. Trials have no Session
 * in their environment and are found by their process id.
 */
const findOrphanedPids = ({ pid: noted, resumeId }: SessionExecutionRecord, home: string): Promise<number[]> =>
  pidsStartedForHome(home, (session, pid) => session === resumeId || (session === NO_SESSION && pid === noted));
