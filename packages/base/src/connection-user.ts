// Whose program is at the other end of a connection of this machine. Only Linux tells, and takes some milliseconds for it.
import { readFile } from 'node:fs/promises';
import { normalizeIp } from './ip-address.ts';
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

const known = new WeakMap<Connection, boolean | Promise<boolean>>([[parentProcess, true]]);

/**
 * Whether the program at the other end runs as the user of this process, or as root. One that has let go does not: nobody can tell
 * any more whose it was, and it gets no answer. Only the first question about a connection takes time.
 */
export function isOwnUser(connection: Connection): boolean | Promise<boolean> {
  if (process.platform !== 'linux') return true;
  let found = known.get(connection);
  if (found === undefined) {
    found = lookUp(connection).then((isOwn) => {
      known.set(connection, isOwn);
      return isOwn;
    });
    known.set(connection, found);
  }
  return found;
}

async function lookUp(connection: Connection): Promise<boolean> {
  const found = await theirEndOf(connection);
  if (typeof found === 'string') return found === 'nothing known';
  return found.file !== '0' && (found.uid === '0' || found.uid === String(process.getuid?.()));
}

/** The other end of a connection of the machine with itself, as Linux tells of it: its file is what the program holds open. */
export async function theirEndOf(connection: Connection): Promise<ConnectionEnd | 'none' | 'nothing known'> {
  const seen = knownEnds.get(connection);
  if (seen !== undefined) return seen;
  const { remoteAddress, remotePort, localAddress, localPort } = connection;
  if (remoteAddress === undefined || remotePort === undefined || localAddress === undefined || localPort === undefined) return 'none';
  const theirEnd = `${listed(remoteAddress, remotePort)} ${listed(localAddress, localPort)}`;
  let isListed = false;
  // A program may reach an IPv4 address by IPv6.
  for (const table of tables) {
    const { ends, listeners } = await table();
    await turn(); // thousands may have waited for the same reading, and each goes on with its request
    const found = ends.get(theirEnd);
    if (found !== undefined) {
      if (found.file !== '0') knownEnds.set(connection, found);
      return found;
    }
    isListed ||= listeners.has(portOf(localPort));
  }
  return isListed ? 'none' : 'nothing known'; // where not even our listener is told of
}

/** A connection has the same file for as long as it lives. */
const knownEnds = new WeakMap<Connection, ConnectionEnd>();

interface ConnectionEnd {
  uid: string | undefined;
  file: string | undefined;
}

/** The system's table, by the two ends of each connection. Thousands may ask for theirs at once. */
interface Connections {
  ends: ReadonlyMap<string, ConnectionEnd>;
  /** Their ports. */
  listeners: ReadonlySet<string>;
}

/** Without those whose program has let go, of which a busy machine has tens of thousands. */
const row = /^ *\d+: (\S+ \S+) (?!06)(..) \S+ \S+ \S+ +(\d+) +\d+ (\d+)/gm;

function tableOf(text: string): Connections {
  const ends = new Map<string, ConnectionEnd>();
  const listeners = new Set<string>();
  for (const [, both = '', state, uid, file] of text.matchAll(row)) {
    if (state === '0A') listeners.add(both.split(' ', 1)[0]?.slice(-4) ?? '');
    else ends.set(both, { uid, file });
  }
  return { ends, listeners };
}

const portOf = (port: number): string => port.toString(16).toUpperCase().padStart(4, '0');

/** One end of a connection of the machine with itself, as the system's table has it: the last byte of an address comes first. */
function listed(address: string, port: number): string {
  const plain = normalizeIp(address);
  const bytes = plain === '::1' ? '0'.repeat(24) + '01000000' : Buffer.from(plain.split('.').map(Number).toReversed()).toString('hex');
  return `${bytes.toUpperCase()}:${portOf(port)}`;
}

/** As it is after the call: an older table could have somebody else at the same ports. */
const tables = ['/proc/net/tcp', '/proc/net/tcp6'].map((path) =>
  sharedReading(() =>
    readFile(path, 'latin1').then(
      (text) => tableOf(text.replaceAll('0000000000000000FFFF0000', '')),
      () => tableOf(''),
    ),
  ),
);
