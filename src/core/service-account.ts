// Reverse proxies run as system users, and some add nothing at all to the requests that they pass on. The owner and his programs
// have a login on the machine, or are this very user.
import { readFileSync } from 'node:fs';

/** One end of a connection of this machine, as `net.Socket` has it. */
export interface ConnectionEnd {
  remotePort?: number | undefined;
  localPort?: number | undefined;
}

/** Those of packages, those that the system makes for a service as it starts, and "nobody". */
const isServiceUser = (uid: number): boolean => uid !== process.getuid?.() && ((uid > 0 && uid < 1000) || (uid >= 61_184 && uid <= 65_534));

const known = new WeakMap<ConnectionEnd, boolean>();

/**
 * Whether the program at the other end runs as a system user, or has let go: then nobody can tell any more, and it gets no answer.
 * Only Linux tells, and takes some milliseconds for it.
 */
export function isServiceAccount(socket: ConnectionEnd): boolean {
  let found = known.get(socket);
  if (found === undefined) {
    found = process.platform === 'linux' && lookUp(socket);
    known.set(socket, found);
  }
  return found;
}

/** One end of a connection: its own port, the other one, its user, and its file, which is 0 once its program has closed it. */
const listedEnd = /:([\dA-F]{4}) [\dA-F]+:([\dA-F]{4}) (?:\S+ +){4}(\d+) +\d+ (\d+)/g;
const freshMs = 100;
/** Whether the one at that end is no owner, as the system told last: connections that come together are looked up together. */
const ends = new Map<string, boolean>();
let readAt = Number.NEGATIVE_INFINITY;

function lookUp({ remotePort, localPort }: ConnectionEnd): boolean {
  if (remotePort === undefined || localPort === undefined) return false;
  const theirEnd = `${remotePort} ${localPort}`;
  if (performance.now() - readAt > freshMs) ends.clear();
  if (!ends.has(theirEnd)) read('/proc/net/tcp');
  if (!ends.has(theirEnd)) read('/proc/net/tcp6');
  return ends.get(theirEnd) ?? ends.has(`${localPort} 0`); // where not even our listener is told of, nothing is known
}

function read(path: string): void {
  let table: string;
  try {
    table = readFileSync(path, 'latin1');
  } catch {
    return;
  }
  const found = new Map<string, boolean>();
  for (const [, own = '', other = '', uid, file] of table.matchAll(listedEnd)) {
    const end = `${Number.parseInt(own, 16)} ${Number.parseInt(other, 16)}`;
    found.set(end, found.get(end) || file === '0' || isServiceUser(Number(uid)));
  }
  for (const [end, isOther] of found) ends.set(end, isOther);
  readAt = performance.now();
}
