// Newer releases of this application: the page asks for them, the updater loads and checks them, the owner says when to install.
import { setTimeout as delay } from 'node:timers/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { RELEASES_PAGE } from '@corvask/base/download-host.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { app, ipcMain, shell, type BrowserWindow } from 'electron';
import updaterPackage from 'electron-updater';
import { channelForVersion, resolveAutoUpdateCapability } from './auto-update-policy.ts';
import type { UpdateCheckResult, UpdaterStatus } from './renderer-bridge.ts';

type Installing = Extract<UpdaterStatus, { phase: 'installing' }>;

export interface AutoUpdateHooks {
  /** Records the attempt, stops the services and releases the home. Calls `report` as each stage begins. */
  beforeInstall: (version: string, report: (stage: 'stopping-services' | 'releasing-runtime') => void) => Promise<void>;
  onInstallHandoff?: (version: string) => void;
  onInstallFailure?: (error: unknown) => void | Promise<void>;
}

/** Time for the page to show the stage before the services behind it end. */
const PAINT_MS = 150;
/** How long the release server may send nothing during a check or a download. The toolkit's requests have no time limit. */
const SILENCE_MS = 60_000;
/** The window toolkit's words for the bar on the application's icon. */
const NO_PROGRESS = -1;
const UNKNOWN_PROGRESS = 2;

const semanticVersion = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;
const releaseUrlOf = (version: string): string => `${RELEASES_PAGE}/tag/v${version}`;

/** It never checks for releases by itself: the page decides when. */
export function configureAutoUpdate(window: BrowserWindow, hooks: AutoUpdateHooks, clock = systemClock): void {
  const version = app.getVersion();
  const capability = resolveAutoUpdateCapability(app.isPackaged, process.resourcesPath);
  const updater = capability.enabled ? updaterPackage.autoUpdater : undefined;
  let status: UpdaterStatus | null = null;
  let available: string | undefined;
  let downloaded: string | undefined;
  let checking: Promise<UpdateCheckResult> | undefined;
  let loading: Promise<unknown> | undefined;
  let install: { handedOff: boolean; failed: boolean } | undefined;

  const send = (next: UpdaterStatus): void => {
    status = next;
    if (window.isDestroyed()) return;
    window.setProgressBar(progressOf(next));
    window.webContents.send('brivora:updater:status', next);
  };

  let isSilent = false;
  let stopWaiting: (() => void) | undefined;
  const restartSilenceTimer = (): void => {
    stopWaiting?.();
    stopWaiting = clock.after(SILENCE_MS, () => {
      isSilent = true;
      void updater?.netSession.closeAllConnections();
      restartSilenceTimer(); // the updater may try another way
    });
  };
  /** For the page. Below its first line the updater tells of headers, code and whole answers; the log has all of it. */
  const problemOf = (error: unknown): string =>
    isSilent ? 'The server of the releases stopped answering.' : truncate(errorMessage(error).split('\n', 1).join(), 300);

  const check = async (): Promise<UpdateCheckResult> => {
    await loading; // a release found during a download would not be loaded
    isSilent = false;
    restartSilenceTimer();
    try {
      const found = await updater?.checkForUpdates();
      // A failed download is reported by the `error` event.
      loading = found?.downloadPromise?.catch(() => undefined).finally(() => stopWaiting?.());
      if (loading === undefined) stopWaiting?.();
    } catch (error) {
      stopWaiting?.();
      const message = problemOf(error);
      const isSameError = status?.phase === 'error' && status.message === message;
      if (install === undefined && !isSameError) send({ phase: 'error', message });
    } finally {
      checking = undefined;
    }
    return { supported: true };
  };

  const failInstall = async (error: unknown): Promise<void> => {
    if (install === undefined || install.failed) return;
    install.failed = true;
    send({ phase: 'error', message: errorMessage(error) });
    try {
      await hooks.onInstallFailure?.(error);
    } catch (problem) {
      console.error('[updater] install failure recovery failed:', problem);
    }
  };

  const installAndRestart = async (): Promise<{ ok: true }> => {
    if (install !== undefined) return { ok: true };
    if (updater === undefined || downloaded === undefined) throw new Error('No downloaded update is ready to install.');
    const installVersion = downloaded;
    install = { handedOff: false, failed: false };
    // A check that is still under way must not load a newer release in the place of this one.
    updater.autoDownload = false;
    try {
      const report = (stage: Installing['stage']) => send({ phase: 'installing', version: installVersion, stage });
      report('preparing');
      await delay(PAINT_MS);
      await hooks.beforeInstall(installVersion, report);
      report('handing-off');
      hooks.onInstallHandoff?.(installVersion);
      install.handedOff = true;
      // Silent, since the installer of Windows would else wait for its own window; and started again afterwards.
      updater.quitAndInstall(true, true);
      return { ok: true };
    } catch (error) {
      await failInstall(error);
      install = undefined;
      updater.autoDownload = true;
      throw error;
    }
  };

  handleUpdaterCall('get-status', () => status);
  handleUpdaterCall('check-for-updates', (): UpdateCheckResult | Promise<UpdateCheckResult> => {
    if (!capability.enabled) return { supported: false, reason: capability.reason };
    if (install !== undefined) return { supported: true };
    checking ??= check();
    return checking;
  });
  handleUpdaterCall('install-and-restart', installAndRestart);
  handleUpdaterCall('open-release', async (requestedVersion) => {
    const target = typeof requestedVersion === 'string' && requestedVersion !== '' ? requestedVersion : downloaded;
    if (target !== undefined && !semanticVersion.test(target)) throw new Error('invalid release version');
    await shell.openExternal(target === undefined ? RELEASES_PAGE : releaseUrlOf(target));
    return { ok: true };
  });

  if (!capability.enabled && capability.reason === 'missing-config') {
    console.warn(`[updater] disabled: update metadata not found at ${capability.configPath}`);
  }
  if (updater === undefined) return;

  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = false;
  updater.allowPrerelease = version.includes('-');
  updater.channel = channelForVersion(version, process.platform, process.arch);
  updater.allowDowngrade = false; // choosing a channel allows it

  updater.removeAllListeners(); // those of an earlier window, and the updater's own logging of errors, which the listener below replaces
  updater.on('update-available', ({ version: found }) => {
    console.log(`[updater] update available: ${found}`);
    if (install !== undefined) return;
    available = found;
    // Its download takes the place of what was ready; installing that now would remove the application and put nothing there.
    downloaded = undefined;
    send({ phase: 'available', version: found, releaseUrl: releaseUrlOf(found) });
  });
  updater.on('update-not-available', ({ version: latest }) => console.log(`[updater] no update available (latest=${latest})`));
  updater.on('download-progress', ({ percent }) => {
    restartSilenceTimer();
    console.log(`[updater] downloading ${percent.toFixed(1)}%`);
    send({ phase: 'downloading', ...(available !== undefined && { version: available }), percent });
  });
  updater.on('update-downloaded', ({ version: ready }) => {
    downloaded = ready;
    available = ready;
    send({ phase: 'downloaded', version: ready, releaseUrl: releaseUrlOf(ready) });
  });
  updater.on('error', (error) => {
    console.error(`[updater] ${install?.handedOff ? 'install handoff' : 'update check'} failed:`, error);
    if (install?.handedOff) void failInstall(error);
    else if (install === undefined) send({ phase: 'error', message: problemOf(error) });
  });
}

/** Replaces the handler of an earlier window, if there was one. */
function handleUpdaterCall(name: string, handler: (argument: unknown) => unknown): void {
  const channel = `brivora:updater:${name}`;
  ipcMain.removeHandler(channel);
  ipcMain.handle(channel, (_event, argument: unknown) => handler(argument));
}

function progressOf(status: UpdaterStatus): number {
  if (status.phase === 'installing') return UNKNOWN_PROGRESS;
  if (status.phase !== 'downloading' || status.percent === undefined) return NO_PROGRESS;
  return Math.min(Math.max(status.percent / 100, 0), 1);
}
