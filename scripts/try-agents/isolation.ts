import { execFileSync } from 'node:child_process';

const NOBODY = 65534;
const BRING_LOOPBACK_UP = ['sh', '-c', 'ip link set lo up && exec "$@"', 'sh'];

/** Whom the agents run as: several refuse to run as root, and with all that the system allows them, none should. */
export const ordinaryUser = process.getuid?.() === 0 ? NOBODY : process.getuid?.();

/** A command line that runs another one as an ordinary user, or as `uid`, with no network but loopback. Linux only. */
export function isolated(command: readonly string[], uid = ordinaryUser): string[] {
  const user = String(uid);
  if (process.getuid?.() === 0) {
    const identity = ['setpriv', '--reuid', user, '--regid', user, '--clear-groups'];
    return ['unshare', '--net', ...BRING_LOOPBACK_UP, ...identity, ...command];
  }
  const identity = ['unshare', '--user', '--map-user', user, '--map-group', String(process.getgid?.())];
  return ['unshare', '--map-root-user', '--net', ...BRING_LOOPBACK_UP, ...identity, ...command];
}

/** Throws a sentence when this system cannot do that. */
export function checkIsolation(): void {
  const [command = '', ...args] = isolated(['true']);
  try {
    execFileSync(command, args, { stdio: 'pipe' });
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    throw new Error(`Agents are tried without a network, which needs Linux with unshare, setpriv and ip. ${reason}`, { cause: error });
  }
}
