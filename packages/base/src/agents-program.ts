import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import type { RequestSource } from './caller.ts';
import { theirEndOf } from './connection-user.ts';
import { linuxProcess } from './process-identity.ts';
import { sharedReading } from './shared-reading.ts';
import { startedForHome } from './started-for-home.ts';
import { turn } from './turns.ts';

const changesNothing = new Set(['GET', 'HEAD', 'OPTIONS']);
export const isMutation = ({ method = 'GET' }: { method?: string | undefined }): boolean => !changesNothing.has(method);

export const notForAgents =
  'This came from a program of a Session. Orders are sent, and settings changed, by the owner on his page: tell him what you would like.';

/**
 * Whether a program that was started for a Session of this home, or of any home, sends a request. Only Linux tells, and one that hides
 * where it comes from is not known: this keeps agents from what they do in good faith.
 *
 * A browser that such a program has opened, for a login or to show a page, is the owner's all the same, and he may have no other. It
 * alone says that a page of this door asks. One that is remote-controlled stays the agent's.
 */
export async function isAgents({ headers, socket }: Pick<RequestSource, 'headers' | 'socket'>, home?: string): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const end = await theirEndOf(socket);
  if (typeof end === 'string') return false;
  const reading = readings.get(home) ?? sharedReading(() => filesOfAgents(home));
  readings.set(home, reading);
  const pid = (await reading()).get(`socket:[${end.file}]`);
  return pid !== undefined && (headers['sec-fetch-site'] !== 'same-origin' || isControlled(pid));
}

const readings = new Map<string | undefined, () => Promise<ReadonlyMap<string | undefined, number>>>();

/** A program may hold a million open, and the owner waits for the answer. */
const MOST_FILES = 5000;

/** What agents and the programs below them hold open, and which of them does. */
async function filesOfAgents(home: string | undefined): Promise<ReadonlyMap<string | undefined, number>> {
  const agents = new Set(await startedForHome(home, (session) => session !== undefined));
  const files = new Map<string | undefined, number>();
  const others = new Set([0, 1]);
  const isOne = (pid: number): boolean => {
    if (agents.has(pid) || others.has(pid)) return agents.has(pid);
    const found = isOne(linuxProcess(pid)?.parent ?? 0);
    (found ? agents : others).add(pid);
    return found;
  };
  if (agents.size === 0 || isOne(process.pid)) return files; // started by hand in such a Session, so are all its peers
  for (const pid of readdirSync('/proc').map(Number)) {
    await turn();
    if (!(pid > 0) || !isOne(pid)) continue;
    for (const name of (ifThere(() => readdirSync(`/proc/${pid}/fd`)) ?? []).slice(0, MOST_FILES)) {
      await turn();
      files.set(
        ifThere(() => readlinkSync(`/proc/${pid}/fd/${name}`)),
        pid,
      );
    }
  }
  return files;
}

/** What browsers are started with by the programs that control them. */
const control = /\0--?(?:headless|remote-debugging|enable-automation|marionette|juggler|inspector-pipe)/;

/** The process that speaks for a browser is a child of the one that was started. */
const isControlled = (pid: number): boolean =>
  pid > 1 &&
  (control.test(ifThere(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) ?? '') || isControlled(linuxProcess(pid)?.parent ?? 0));

/** Processes end and close their files at any time. */
function ifThere<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
