// What stands behind `--remote`.
import { DEFAULT_WEB_PORT } from '@corvask/base/web-port.ts';
import { LauncherError } from './launcher-error.ts';
import { parsePort, requireAbsoluteRemotePath, requireValue, validateSshDestination } from './ssh-arguments.ts';
import type { SshConnectionOptions } from './ssh-connect.ts';

export interface RemoteOptions extends SshConnectionOptions {
  mode: 'connect' | 'status' | 'stop';
  /** A source checkout on that machine to run; empty for the installed release. */
  appDir: string;
  /** Empty for the usual one there. */
  remoteHome: string;
  /** 0 chooses one. */
  localPort: number;
  /** Where the owner last reached this machine. */
  preferredLocalPort?: number | null;
  remotePort: number;
  remotePortExplicit: boolean;
  waitMs: number;
  assumeYes: boolean;
  planOnly: boolean;
  takeover: boolean;
}

const usage = (message: string) => new LauncherError('EUSAGE', message);

function parseWait(text: string | undefined): number {
  const seconds = Number(text);
  if (seconds >= 1 && seconds <= 600) return Math.round(seconds * 1000);
  throw usage('--wait must be a number of seconds between 1 and 600');
}

export function parseRemoteArgs(args: readonly string[]): RemoteOptions {
  const options: RemoteOptions = {
    destination: '',
    mode: 'connect',
    appDir: '',
    remoteHome: '',
    localPort: 0,
    remotePort: DEFAULT_WEB_PORT,
    remotePortExplicit: false,
    sshPort: null,
    identityFile: null,
    waitMs: 120_000,
    assumeYes: false,
    planOnly: false,
    takeover: false,
  };
  for (let index = 0; index < args.length; index += 1) {
    const flag = args[index] ?? '';
    const value = () => requireValue(args, (index += 1), flag);
    if (flag === '--' || flag === '--no-open') continue;
    if (flag === '--app-dir') options.appDir = requireAbsoluteRemotePath(value(), flag);
    else if (flag === '--home') options.remoteHome = requireAbsoluteRemotePath(value(), flag);
    else if (flag === '--local-port') options.localPort = parsePort(value(), flag, true);
    else if (flag === '--remote-port') Object.assign(options, { remotePort: parsePort(value(), flag), remotePortExplicit: true });
    else if (flag === '--ssh-port') options.sshPort = parsePort(value(), flag);
    else if (flag === '--identity') options.identityFile = value();
    else if (flag === '--wait') options.waitMs = parseWait(args[(index += 1)]);
    else if (flag === '--yes' || flag === '-y') options.assumeYes = true;
    else if (flag === '--plan') options.planOnly = true;
    else if (flag === '--takeover') options.takeover = true;
    else if (flag === '--status' || flag === '--stop') {
      const mode = flag === '--status' ? 'status' : 'stop';
      if (options.mode !== 'connect' && options.mode !== mode) throw usage('--status and --stop cannot be used together');
      options.mode = mode;
    } else if (flag.startsWith('-')) throw usage(`Unknown option: ${flag}`);
    else {
      validateSshDestination(flag);
      if (options.destination !== '') throw usage(`Unexpected argument: ${flag}`);
      options.destination = flag;
    }
  }
  if (options.destination === '') throw usage('Remote SSH destination is required (for example: me@desk.example)');
  if (options.mode !== 'connect' && (options.planOnly || options.takeover)) {
    throw usage(`--${options.mode} cannot be combined with --plan or --takeover`);
  }
  return options;
}
