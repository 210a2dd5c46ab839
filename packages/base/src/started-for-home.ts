import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalPath } from './canonical-path.ts';
import { originalHome } from './home-place.ts';
import { isRecord } from './is-record.ts';
import { loadJsonFile } from './json-file.ts';
import { readUnlessHidden, linuxPids, processStartTime } from './process-identity.ts';
import { terminateProcessTree } from './process-tree.ts';
import { turn } from './turns.ts';

/** The environment that a process was started with; empty for one that is gone or another user's. */
function variablesOf(pid: number): Map<string, string> {
  const text = readUnlessHidden(() => readFileSync(`/proc/${pid}/environ`, 'utf8')) ?? '';
  if (!text.includes('BRIVORA_')) return new Map(); // as nearly all are
  const lines = text.split('\0');
  return new Map(lines.map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]));
}

/** The agents of the home that this one is a copy of have the same Sessions. One that was moved is no longer where they know it. */
const isAgentsHome = (agentsHome: string | undefined, home: string | undefined): boolean =>
  agentsHome !== undefined && (home === undefined || canonicalPath(agentsHome) === canonicalPath(home) || !existsSync(agentsHome));

/** In place of a Session's id in the environment of what runs in a workspace without one, such as a trial, a Studio or git. */
export const NO_SESSION = 'none';

/**
 * The programs that were started in workspaces of a home, or of all homes, where the system tells (Linux). `session` is undefined for
 * all other programs.
 */
export async function pidsStartedForHome(
  home: string | undefined,
  matches: (session: string | undefined, pid: number) => boolean,
): Promise<number[]> {
  if (process.platform !== 'linux') return [];
  const pids: number[] = [];
  for (const pid of linuxPids()) {
    await turn();
    const variables = variablesOf(pid);
    if (matches(variables.get('BRIVORA_RESUME_ID'), pid) && isAgentsHome(variables.get('BRIVORA_HOME'), home)) pids.push(pid);
  }
  return pids.includes(process.pid) ? [] : pids; // started by hand in such a Session, this process would end what started it
}

/** What a runtime notes of an agent that it starts: when it was asked to, and when the agent ran. */
interface AgentProcessRecord {
  pid?: number | undefined;
  requestedAt: number;
  startedAt?: number | undefined;
  finishedAt?: number | undefined;
}

const TOLERANCE_MS = 2000;

/**
 * For systems that don't tell what a process was started for. Ids are used again: a process that began at another time is not the agent.
 * What a copied home has noted are the agents of its original.
 */
export async function runningAgentPids({ pid, requestedAt, startedAt = requestedAt }: AgentProcessRecord, home: string): Promise<number[]> {
  if (await originalHome(home)) return [];
  const began = pid === undefined ? undefined : processStartTime(pid);
  const isSameProcess = began !== undefined && began >= requestedAt - TOLERANCE_MS && began <= startedAt + TOLERANCE_MS;
  return isSameProcess && pid !== undefined ? [pid] : [];
}

/** The file beside the workspaces in which the runtime notes the agents that it starts. */
export const agentRecordsPath = (launcherRoot: string): string => join(launcherRoot, 'state/session-executions.json');

/** Ends the agents of a runtime that could not do so itself: they would work on, and no page would show or stop them. */
export async function endAgentsOf(home: string, launcherRoot: string): Promise<void> {
  const agents =
    process.platform === 'linux'
      ? await pidsStartedForHome(home, (session) => session !== undefined)
      : (await Promise.all((await readAgentProcessRecords(launcherRoot)).map((agent) => runningAgentPids(agent, home)))).flat();
  await Promise.allSettled(agents.map((pid) => terminateProcessTree(pid, { graceMs: 2000 })));
}

/** A file that can't be used is seen to by the next runtime. */
async function readAgentProcessRecords(launcherRoot: string): Promise<AgentProcessRecord[]> {
  const file = await loadJsonFile(agentRecordsPath(launcherRoot)).catch(() => undefined);
  const records: unknown[] = isRecord(file) && Array.isArray(file['records']) ? file['records'] : [];
  return records.filter((record): record is AgentProcessRecord => isRecord(record) && record['finishedAt'] === undefined);
}
