// The system of another machine at an address of this one. The page is this machine's own: nothing that the other one sends is run at an
// address that the systems here trust.
import { resolve } from 'node:path';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';
import { isPortFree } from '@corvask/supervisor/probe-port.ts';
import { isStandaloneExecutable } from './installed-release.ts';
import { LauncherError } from './launcher-error.ts';
import { allocateLoopbackPort } from './runtime-client.ts';
import { connectSsh, type PrintText, type SshTunnelOptions } from './ssh-connect.ts';
import { WebRelay } from './web-relay.ts';

export interface RemotePageOptions extends Omit<SshTunnelOptions, 'onReady' | 'onLost'> {
  env: Record<string, string | undefined>;
  /** Opens the same page once more. */
  command: string;
  /** The id of the home that the page is for: another one's system may take the port. */
  projectId: string | undefined;
  /** 0 chooses one. */
  localPort: number;
  preferredLocalPort?: number | null;
  onReady?: (localPort: number) => unknown;
}

/** Settles with the status of `ssh` when the way there has ended. */
export async function openRemotePage(options: RemotePageOptions, print: PrintText): Promise<number> {
  const { env, command, projectId, destination, onReady, ...tunnel } = options;
  const port = await chooseLocalPort(options, print);
  // On this computer a system may never have started, which makes it as well.
  if (!isStandaloneExecutable()) await buildInterface(resolve(import.meta.dirname, '../../..'));
  let relay: WebRelay | undefined;
  try {
    const status = await connectSsh({
      ...tunnel,
      destination,
      onLost: () => print(`The connection to ${destination} is lost. It is being opened again ...`),
      async onReady(endpoint) {
        const machine = Buffer.from(destination).toString('hex');
        relay = new WebRelay({
          env,
          port,
          target: { machine, machineName: destination, project: '', projectName: '', id: projectId, endpoint },
        });
        const origin = await relay.listen();
        print(`Brivora remote runtime: ${destination}`);
        print(`SSH tunnel ready: ${origin}`);
        print('The SSH tunnel stays active until this command exits. Press Ctrl+C to close it.');
        await onReady?.(port);
      },
    });
    if (!tunnel.signal?.aborted) print(`${destination} was out of reach for too long. To go on, run: ${command}`);
    return status;
  } finally {
    await relay?.close();
  }
}

/** A port in use is not offered: the owner would see the page of another program there. */
async function chooseLocalPort(
  { localPort, preferredLocalPort }: Pick<RemotePageOptions, 'localPort' | 'preferredLocalPort'>,
  print: PrintText,
): Promise<number> {
  if (localPort !== 0) {
    if (await isPortFree(localPort)) return localPort;
    throw new LauncherError('EPORT', `Local port ${localPort} is in use by another program. Choose another one, or leave it out.`);
  }
  if (preferredLocalPort == null) return allocateLoopbackPort();
  if (await isPortFree(preferredLocalPort)) return preferredLocalPort;
  const port = await allocateLoopbackPort();
  print(`Remembered local port ${preferredLocalPort} is busy; using ${port} instead.`);
  return port;
}
