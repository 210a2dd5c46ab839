// Which computer this is, for the locks of a home that may be carried from one to another.
import { execFileSync } from 'node:child_process';
import { hostname } from 'node:os';
import { ifPossible } from '@corvask/base/error-code.ts';

/** As a lock names the computer that it was taken on. */
interface ComputerRecord {
  hostname: string;
  /** Of a Mac, whose name follows the network. Others have none: copied machines often share what Linux knows of them. */
  computerId?: string;
}

let id: string | undefined;

export function thisComputer(): ComputerRecord {
  if (process.platform === 'darwin') id ??= hardwareId();
  return { hostname: hostname(), ...(id !== undefined && { computerId: id }) };
}

function hardwareId(): string | undefined {
  const text = ifPossible(() =>
    execFileSync('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }),
  );
  return /"IOPlatformUUID" = "([^"]+)"/.exec(text ?? '')?.[1];
}

/** Two ids decide alone; without them, the names do, up to their first dot. */
export const isSameComputer = (one: ComputerRecord, other: ComputerRecord): boolean =>
  one.computerId !== undefined && other.computerId !== undefined
    ? one.computerId === other.computerId
    : shortName(one.hostname) === shortName(other.hostname);

const shortName = (name: string) => name.split('.', 1)[0]!.toLowerCase();
