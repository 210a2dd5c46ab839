import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import type { RequestSource } from './caller.ts';
import { otherEndNow, otherEndOf, type Connection } from './connection-user.ts';
import { readUnlessHidden, linuxPids, linuxProcess } from './process-identity.ts';
import { sharedReading } from './shared-reading.ts';
import { pidsStartedForHome } from './started-for-home.ts';
import { turn } from './turns.ts';

const readOnlyMethods = new Set(['GET', 'HEAD', 'OPTIONS']);
export const isMutation = ({ method = 'GET' }: { method?: string | undefined }): boolean => !readOnlyMethods.has(method);

const ownerOnlyMessage =
  'This came from a program of a Session. Here the owner speaks: he sends orders, changes settings and talks to Sessions on his page. Tell him what you would like, or use the commands that you have.';

const unknownProgramMessage =
  'It could not be found out which program asked for this, so nothing was changed. Ask again, and keep the connection open until the answer is there.';

/**
 * Why the program that sends a request may change nothing, if so: it was started for a Session, of this home or another, or it can't be found
 * out. Only Linux tells, and one that hides where it comes from is not found: this keeps agents from what they do in good faith.
 */
export async function refusalOfChange(request: Pick<RequestSource, 'headers' | 'socket'>): Promise<string | undefined> {
  try {
    if (await isFromAgent(request)) return ownerOnlyMessage;
    // A program that has ended meanwhile was not among those of the agents.
    return (await otherEndNow(request.socket)) === 'closed' ? unknownProgramMessage : undefined;
  } catch {
    return unknownProgramMessage;
  }
}

/**
 * Browsers alone say that a page of this door asks. For a WebSocket Chromium names nothing but the page's origin, by which the door has let
 * it in.
 */
const isOwnPage = ({ origin, upgrade, ...headers }: RequestSource['headers']): boolean =>
  headers['sec-fetch-site'] === 'same-origin' || (upgrade !== undefined && origin !== undefined);

/**
 * A browser that an agent's program has opened, for a login or to show a page, is the owner's all the same, and he may have no other. One
 * that is remote-controlled stays the agent's.
 */
async function isFromAgent({ headers, socket }: Pick<RequestSource, 'headers' | 'socket'>): Promise<boolean> {
  if (agentFreeConnections.has(socket)) return false;
  const end = await otherEndOf(socket);
  if (typeof end === 'string') return false;
  const pid = (await filesOfAgents()).get(`socket:[${end.file}]`);
  if (pid === undefined) {
    await waitForEndingProcesses();
    agentFreeConnections.add(socket);
  }
  return pid !== undefined && (!isOwnPage(headers) || isControlled(pid));
}

/** Connections of programs that no agent has started. A page keeps its own, and each look goes over all processes. */
const agentFreeConnections = new WeakSet<Connection>();

/** A program may hold a million open, and the owner waits for the answer. */
const MAX_OPEN_FILES = 5000;

/** What agents and the programs below them hold open, and which of them does. */
const filesOfAgents = sharedReading(async (): Promise<ReadonlyMap<string | undefined, number>> => {
  const agents = new Set(await pidsStartedForHome(undefined, (session) => session !== undefined));
  const files = new Map<string | undefined, number>();
  const otherProcesses = new Set([0, 1]);
  const isAgent = (pid: number): boolean => {
    if (agents.has(pid) || otherProcesses.has(pid)) return agents.has(pid);
    const isBelowAgent = isAgent(linuxProcess(pid)?.parent ?? 0);
    (isBelowAgent ? agents : otherProcesses).add(pid);
    return isBelowAgent;
  };
  if (agents.size === 0 || isAgent(process.pid)) return files; // started by hand in such a Session, so are all its peers
  for (const pid of linuxPids()) {
    await turn();
    if (!isAgent(pid)) continue;
    for (const name of (readUnlessHidden(() => readdirSync(`/proc/${pid}/fd`)) ?? []).slice(0, MAX_OPEN_FILES)) {
      await turn();
      files.set(
        readUnlessHidden(() => readlinkSync(`/proc/${pid}/fd/${name}`)),
        pid,
      );
    }
  }
  return files;
});

/** A program that hangs while it ends holds up no change for longer. */
const ENDING_MS = 500;

/** Those that have been waited for in vain: one whose first thread has ended lives on with the others. By id and start. */
let lingering = new Set<string>();

/** Waits for them: they show no files any more, while their connections are open for another moment. */
const waitForEndingProcesses = sharedReading(async () => {
  const deadline = performance.now() + ENDING_MS;
  const left = new Set<string>();
  for (const pid of linuxPids()) {
    await turn();
    for (let ending = linuxProcess(pid); ending?.isEnding; ending = linuxProcess(pid)) {
      const id = `${pid} ${ending.startTicks}`;
      if (lingering.has(id)) left.add(id);
      if (left.has(id) || performance.now() >= deadline) break;
      await delay(2);
      if (performance.now() >= deadline) left.add(id);
    }
  }
  lingering = left;
});

/** What browsers are started with by the programs that control them. */
const remoteControlFlags = /\0--?(?:headless|remote-debugging|enable-automation|marionette|juggler|inspector-pipe)/;

/** The process that speaks for a browser is a child of the one that was started. */
const isControlled = (pid: number): boolean =>
  pid > 1 &&
  (remoteControlFlags.test(readUnlessHidden(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) ?? '') ||
    isControlled(linuxProcess(pid)?.parent ?? 0));
