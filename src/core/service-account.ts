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
 * Only Linux tells; it takes some milliseconds for each connection.
 */
export function isServiceAccount(socket: ConnectionEnd): boolean {
  let found = known.get(socket);
  if (found === undefined) {
    found = process.platform === 'linux' && lookUp(socket);
    known.set(socket, found);
  }
  return found;
}

function lookUp({ remotePort, localPort }: ConnectionEnd): boolean {
  if (remotePort === undefined || localPort === undefined) return false;
  const [theirs, ours] = [remotePort, localPort].map((port) => `:${port.toString(16).toUpperCase().padStart(4, '0')} `);
  const theirEnd = new RegExp(`${theirs}[\\dA-F]+${ours}(?:\\S+ +){4}(\\d+) +\\d+ (\\d+)`, 'g');
  let tells = false;
  for (const path of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const table = readTable(path);
    const ends = Array.from(table.matchAll(theirEnd), ([, uid, inode]) => ({ uid: Number(uid), closed: inode === '0' }));
    if (ends.length > 0) return ends.some(({ uid, closed }) => closed || isServiceUser(uid));
    tells ||= table.includes(ours ?? '');
  }
  return tells;
}

function readTable(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return '';
  }
}
