// Reverse proxies run as system users, and some add nothing at all to the requests that they pass on. The owner and his programs
// have a login on the machine, or are this very user.
import { readFileSync } from 'node:fs';

/** One end of a connection of this machine, as `net.Socket` has it. */
export interface ConnectionEnd {
  remotePort?: number | undefined;
  localPort?: number | undefined;
}

/** Those of packages, those that the system makes for a service as it starts, and "nobody". */
const isServiceUser = (uid: number): boolean => (uid > 0 && uid < 1000) || (uid >= 61_184 && uid <= 65_534);

const known = new WeakMap<ConnectionEnd, boolean>();

/** Whether the program at the other end runs as a system user. Only Linux tells; it takes some milliseconds for each connection. */
export function isServiceAccount(socket: ConnectionEnd): boolean {
  let found = known.get(socket);
  if (found === undefined) {
    found = userOf(socket).some((uid) => uid !== process.getuid?.() && isServiceUser(uid));
    known.set(socket, found);
  }
  return found;
}

/** More than one when the same two ports are joined under several addresses. */
function userOf({ remotePort, localPort }: ConnectionEnd): number[] {
  if (process.platform !== 'linux' || remotePort === undefined || localPort === undefined) return [];
  const line = new RegExp(`:${inHex(remotePort)} [\\dA-F]+:${inHex(localPort)} (?:\\S+ +){4}(\\d+)`, 'g');
  for (const table of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const users = Array.from(readTable(table).matchAll(line), ([, uid]) => Number(uid));
    if (users.length > 0) return users;
  }
  return [];
}

const inHex = (port: number): string => port.toString(16).toUpperCase().padStart(4, '0');

function readTable(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return '';
  }
}
