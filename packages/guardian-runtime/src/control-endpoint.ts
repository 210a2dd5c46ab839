// Where the supervisor of a home can be asked how it is, and told to stop. Both sides work out the address from the home alone.
import { hash } from 'node:crypto';
import { lstat, mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

export const GUARDIAN_CONTROL_PROTOCOL = 1;

/** A longer path cannot be the address of a socket everywhere. */
export const MAX_SOCKET_PATH = 96;

/**
 * Where the supervisor may be, the usual place first. Some disks, such as those made for cameras, hold files only, and some homes have a
 * path that is too long for a socket.
 */
export function guardianControlEndpoints(home: string, platform: string = process.platform): string[] {
  const canonical = resolve(home);
  const id = hash('sha256', canonical).slice(0, 20);
  if (platform === 'win32') return [`\\\\.\\pipe\\brivora-guardian-${id}`];
  const inside = join(canonical, 'state/guardian-control.sock');
  const outside = join(sharedDirectory(), `${id}.sock`);
  return Buffer.byteLength(inside) <= MAX_SOCKET_PATH ? [inside, outside] : [outside];
}

/** The temporary directory, or the usual one where the path of the other is too long for a socket in it. */
export const socketsParent = (): string => (process.platform !== 'win32' && Buffer.byteLength(tmpdir()) > 50 ? '/tmp' : tmpdir());

/** A temporary directory that all systems of this user share, whatever homes they run. */
const sharedDirectory = (): string => join(socketsParent(), `brivora-guardian-${process.getuid?.() ?? 'user'}`);

/**
 * Whether no other user can have put the endpoint there. In the shared temporary directory any user can make a directory
 * first, and would then tell the owner's programs where to send his orders.
 */
export async function isOwnEndpoint(endpoint: string, { make = false }: { make?: boolean } = {}): Promise<boolean> {
  const directory = dirname(endpoint);
  if (directory !== sharedDirectory()) return true;
  if (make) await mkdir(directory, { mode: 0o700 }).catch(() => undefined); // whatever is there instead is looked at below
  const found = await lstat(directory).catch(() => undefined);
  if (!found?.isDirectory()) return false;
  // On Windows the temporary directory is the user's own.
  return process.platform === 'win32' || (found.uid === process.getuid?.() && (found.mode & 0o777) === 0o700);
}
