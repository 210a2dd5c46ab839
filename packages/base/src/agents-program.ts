import { readdirSync, readlinkSync } from 'node:fs';
import { theirEndOf, type Connection } from './connection-user.ts';
import { linuxProcess } from './process-identity.ts';
import { sharedReading } from './shared-reading.ts';
import { startedForHome } from './started-for-home.ts';
import { turn } from './turns.ts';

const changesNothing = new Set(['GET', 'HEAD', 'OPTIONS']);
export const isMutation = ({ method = 'GET' }: { method?: string | undefined }): boolean => !changesNothing.has(method);

export const notForAgents =
  'This came from a program of a Session. Orders are sent, and settings changed, by the owner on his page: tell him what you would like.';

/**
 * Whether the program at the other end of a connection was started for a Session of this home, or of any home. Only Linux tells, and
 * one that hides where it comes from is not known: this keeps agents from what they do in good faith.
 */
export async function isAgents(connection: Connection, home?: string): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const end = await theirEndOf(connection);
  if (typeof end === 'string') return false;
  const reading = readings.get(home) ?? sharedReading(() => filesOfAgents(home));
  readings.set(home, reading);
  return (await reading()).has(`socket:[${end.file}]`);
}

const readings = new Map<string | undefined, () => Promise<ReadonlySet<string | undefined>>>();

/** What agents and the programs below them hold open. */
async function filesOfAgents(home: string | undefined): Promise<ReadonlySet<string | undefined>> {
  const agents = new Set(await startedForHome(home, (session) => session !== undefined));
  const files = new Set<string | undefined>();
  if (agents.size === 0) return files;
  const isOne = (pid: number): boolean => agents.has(pid) || (pid > 1 && isOne(linuxProcess(pid)?.parent ?? 0));
  for (const pid of readdirSync('/proc').map(Number)) {
    await turn();
    if (!(pid > 0) || !isOne(pid)) continue;
    agents.add(pid);
    for (const file of filesOf(pid)) files.add(file);
  }
  return files;
}

const filesOf = (pid: number): (string | undefined)[] =>
  (ifThere(() => readdirSync(`/proc/${pid}/fd`)) ?? []).map((name) => ifThere(() => readlinkSync(`/proc/${pid}/fd/${name}`)));

/** Processes end and close their files at any time. */
function ifThere<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
