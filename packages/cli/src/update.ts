// `brivora update`: runs the installer again that has installed this release.
import { once } from 'node:events';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { resolveInstalledLayout } from './install-layout.ts';
import { installSourceUpdateChannel } from './install-record.ts';
import { readInstallSource } from './install-source.ts';
import { LauncherError } from './launcher-error.ts';
import { installerAddressError, installerCommand } from './remote-commands.ts';
import { shellQuote } from './ssh-arguments.ts';

/**
 * The channels that may be asked for by name. These fixed words go into the shell command
 * unquoted.
 */
const channels = new Set(['stable', 'beta', 'dev']);

/** Gives the status that the command ends with. A running system goes on with its release until it is started again. */
export async function updateRelease(channel: string | undefined, env: NodeJS.ProcessEnv): Promise<number> {
  const layout = resolveInstalledLayout({ env });
  if (layout === null) throw new LauncherError('EUPDATE', 'This launcher was not installed: update its checkout with git.');
  // Refused before the install source is read or a process started.
  if (channel !== undefined && !channels.has(channel)) throw new LauncherError('EUPDATE', `Unknown channel: ${channel}`);
  const source = await readInstallSource({ env });
  const problem = installerAddressError(source);
  if (problem !== null) throw new LauncherError('EINSTALLSOURCE', problem);
  const usual = installSourceUpdateChannel(source);
  // A channel that was asked for wins over the recorded one, whose `development` is called `dev`
  // on the command line.
  const channelName = channel ?? (usual === 'development' ? 'dev' : usual);
  const { kind, value } = source.selector;
  const { installerUrl } = source;
  // Without a channel from the set, the recorded selector is repeated instead, and its value is
  // quoted because `sh` will parse it. The install root is handed over so that the installer works
  // on the same place.
  const command = installerCommand({
    installerUrl,
    digest: null,
    environment: { BRIVORA_INSTALL_URL: installerUrl, BRIVORA_INSTALL_ROOT: layout.installRoot },
    options: channels.has(channelName) ? `--channel ${channelName}` : `--${kind} ${shellQuote(value)}`,
  });
  // Waits for `close`; a child that reports `error` makes `once` reject instead.
  const [code] = (await once(spawnChild('sh', ['-c', command], { env, stdio: 'inherit' }), 'close')) as [number | null];
  // The code is null when a signal ended the installer, and that must not pass for success.
  return code ?? 1;
}
