// Whose program is at the other end of a connection. Only Linux tells, and takes some milliseconds for it.
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from './error-code.ts';
import { isLoopbackIp, normalizeIp } from './ip-address.ts';
import { isHiddenProcessError, readUnlessHidden } from './process-identity.ts';
import { sharedReading } from './shared-reading.ts';
import { turn } from './turns.ts';

/** A connection as `net.Socket` has it. */
export interface Connection {
  remoteAddress?: string | undefined;
  remotePort?: number | undefined;
  localAddress?: string | undefined;
  localPort?: number | undefined;
}

/** The process that has started this one and speaks to it over a channel of their own. */
export const parentProcess: Connection = { remoteAddress: '127.0.0.1' };

/** A program of this machine: its user, and the file by which it holds the connection. */
interface ConnectedProgram {
  uid: string;
  file: string;
}

/**
 * - `closed`: a program of this machine that has let go of the connection. It can't be found out any more which one it was.
 * - `elsewhere`: no program of this machine, but another computer or the desktop window.
 * - `not told`: the system doesn't list its connections.
 */
type OtherEnd = ConnectedProgram | 'closed' | 'elsewhere' | 'not told';

const otherEnds = new WeakMap<Connection, OtherEnd>([[parentProcess, 'elsewhere']]);

/**
 * Throws when the system's list can't be read just now, such as for want of open files. Only the first question about a connection takes
 * time.
 */
export const otherEndOf = async (connection: Connection): Promise<OtherEnd> => otherEnds.get(connection) ?? otherEndNow(connection);

/** The same as it is at this moment: a program that was there may have let go since. */
export async function otherEndNow(connection: Connection): Promise<OtherEnd> {
  if (process.platform !== 'linux') return 'not told';
  const end = connection === parentProcess ? 'elsewhere' : await findOtherEnd(connection);
  if (end !== 'closed') otherEnds.set(connection, end);
  return end;
}

/**
 * Whether the program at the other end runs as the user of this process, or as root. While that can't be found out it does not, and the
 * next request asks again. Where the system never tells, every program of this machine does.
 */
export function isOwnUser(connection: Connection): boolean | Promise<boolean> {
  if (connection === parentProcess || process.platform !== 'linux') return true;
  const end = otherEnds.get(connection);
  if (end !== undefined) return isOwn(end);
  return otherEndNow(connection).then(isOwn, (error: unknown) => {
    warnOnce(`It can't be found out whose programs connect, so all of them have to log in: ${errorMessage(error)}`);
    return false;
  });
}

/** Whether that has been found out, and is so. */
export function isKnownOwner(connection: Connection): boolean {
  const end = otherEnds.get(connection);
  return typeof end === 'object' && isOwn(end);
}

/**
 * The same for a program that this process has connected to. Waits until that one has taken the connection: before, nothing tells whose it
 * is. A service on another computer is whose its address says.
 */
export async function isOwnService(connection: Connection & { destroyed: boolean }): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  let end = await otherEndOf(connection);
  for (let pause = 1; end === 'closed' && !connection.destroyed; pause = Math.min(2 * pause, 100)) {
    await delay(pause);
    end = await otherEndNow(connection);
  }
  return end === 'elsewhere' || isOwn(end);
}

function isOwn(end: OtherEnd): boolean {
  if (end === 'not told') warnOnce('This system hides whose programs connect, so each program of this machine counts as the owner’s.');
  if (typeof end === 'string') return end === 'not told';
  return end.uid === '0' || (end.uid === String(process.getuid?.()) && !isSharedByStrangers());
}

/** Whether this process runs in a container that shows all users whom it does not know under this user's own id. */
function isSharedByStrangers(): boolean {
  isOwnIdShared ??= !knowsAllUsers() && String(process.getuid?.()) === idOfUnknownUsers();
  if (isOwnIdShared) warnOnce('This container does not tell users apart, so all programs have to log in.');
  return isOwnIdShared;
}

let isOwnIdShared: boolean | undefined;

/** Each line of the map ends with the number of users that it holds. */
const knowsAllUsers = (): boolean =>
  readFileSync('/proc/self/uid_map', 'utf8')
    .split('\n')
    .reduce((sum, line) => sum + Number(line.trim().split(/\s+/)[2] ?? 0), 0) >=
  2 ** 32 - 1;

const idOfUnknownUsers = (): string => readUnlessHidden(() => readFileSync('/proc/sys/kernel/overflowuid', 'utf8').trim()) ?? '65534';

const warnings = new Set<string>();

function warnOnce(warning: string): void {
  if (!warnings.has(warning)) console.warn(warning);
  warnings.add(warning);
}

async function findOtherEnd(connection: Connection): Promise<OtherEnd> {
  const { remoteAddress, remotePort, localAddress, localPort } = connection;
  if (remoteAddress === undefined || remotePort === undefined || localAddress === undefined || localPort === undefined) return 'closed';
  const isHere = isLoopbackIp(remoteAddress) || isLoopbackIp(localAddress) || normalizeIp(remoteAddress) === normalizeIp(localAddress);
  if (!isHere) return 'elsewhere';
  const [theirs, ours] = [tableAddress(remoteAddress, remotePort), tableAddress(localAddress, localPort)];
  const end = await listedEnd(`${theirs} ${ours}`);
  if (end === 'not told') return end;
  // A program that broke off has left its port to the next one, which the list names now. Only while our own end is open it is the same.
  if (end !== undefined) return end.file !== '0' && isStillOpen(connection) ? end : 'closed';
  // What the system redirects here from another port or from outside is not listed. It is there as long as our own end is open.
  const own = await listedEnd(`${ours} ${theirs}`);
  return typeof own === 'object' && own.state === ESTABLISHED ? 'elsewhere' : 'closed';
}

/** Asks the system itself: what a socket tells of its connection is as old as its last event. */
function isStillOpen(connection: Connection): boolean {
  const handle = Reflect.get(connection, '_handle') as { getpeername?: (address: object) => number } | null | undefined;
  return handle?.getpeername?.({}) === 0;
}

interface ListedEnd extends ConnectedProgram {
  state: string;
}

const ESTABLISHED = '01';

/** One end of a connection; undefined when it is not in the list. */
async function listedEnd(ends: string): Promise<ListedEnd | 'not told' | undefined> {
  let isTold = false;
  // A program may reach an IPv4 address by IPv6.
  for (const readTable of connectionTableReaders) {
    const connections = await readTable();
    await turn(); // thousands may have waited for the same reading, and each goes on with its request
    const end = connections.get(ends);
    if (end !== undefined) return end;
    isTold ||= connections.size > 0;
  }
  return isTold ? undefined : 'not told'; // where not even our own listener is in the list
}

/** Without those that nobody has taken yet, and those that both programs have let go of, of which a busy machine has tens of thousands. */
const connectionRow = /^ *\d+: (\S+ \S+) (?!0[26])(..) \S+ \S+ \S+ +(\d+) +\d+ (\d+)/gm;

/** The system's list, by the two ends of each connection. */
const tableOf = (text: string): ReadonlyMap<string, ListedEnd> =>
  new Map(Array.from(text.matchAll(connectionRow), ([, ends = '', state = '', uid = '', file = '']) => [ends, { state, uid, file }]));

/** An address and port as the list has them: four bytes at a time, the last one first. */
function tableAddress(address: string, port: number): string {
  const bytes = bytesOf(normalizeIp(address));
  const words = Array.from({ length: bytes.length / 4 }, (_, word) => bytes.slice(word * 4, word * 4 + 4).toReversed());
  return `${Buffer.from(words.flat()).toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase();
}

function bytesOf(address: string): number[] {
  if (!address.includes(':')) return address.split('.').map(Number);
  const [first = [], last = []] = address.split('::').map((part) =>
    part
      .split(':')
      .filter(Boolean)
      .flatMap((group) => [Number.parseInt(group, 16) >> 8, Number.parseInt(group, 16) & 0xff]),
  );
  return [...first, ...Array.from({ length: 16 - first.length - last.length }, () => 0), ...last];
}

/**
 * Read the system's lists of IPv4 and IPv6 connections, as they are after the call: an older list could have another program at the same
 * ports. A process finds its own network also where the system shows nothing but processes.
 */
const connectionTableReaders = ['/proc/self/net/tcp', '/proc/self/net/tcp6'].map((path) =>
  sharedReading(() =>
    readFile(path, 'latin1').then(
      (text) => tableOf(text.replaceAll('0000000000000000FFFF0000', '')),
      (error: unknown) => {
        if (isHiddenProcessError(error)) return tableOf('');
        throw error;
      },
    ),
  ),
);
