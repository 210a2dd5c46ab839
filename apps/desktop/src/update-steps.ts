// What the shell itself does around an update: before the installer takes over, when that fails, and at the next start.
import { join } from 'node:path';
import { errorDetails, errorMessage } from '@corvask/base/error-code.ts';
import { app, dialog, Notification } from 'electron';
import { assertReplaceable, forgetKeptAppImage, keepAppImage, relaunch, restoreAppImage } from './app-image.ts';
import type { AutoUpdateHooks } from './auto-update.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { inspectPreviousUpdateAttempt, recordUpdateAttempt, UPDATE_ATTEMPT_FILE } from './update-attempt.ts';

type Diagnostics = Pick<DesktopDiagnostics, 'path' | 'write'>;

const attemptPath = (): string => join(app.getPath('userData'), UPDATE_ATTEMPT_FILE);

/** Tells the owner when the installer never took over. An update that went well is only written down. */
export async function reportPreviousUpdate(diagnostics: Diagnostics, appImage?: string): Promise<void> {
  const running = app.getVersion();
  try {
    forgetKeptAppImage(appImage);
    const previous = await inspectPreviousUpdateAttempt(attemptPath(), running);
    if (previous.kind === 'none' || previous.kind === 'pending') return;
    const { fromVersion, toVersion } = previous.attempt;
    const versions = `${fromVersion} -> ${toVersion}`;
    if (previous.kind === 'succeeded') {
      diagnostics.write('updater', `completed ${versions}`);
      return;
    }
    diagnostics.write('updater', `handoff did not complete ${versions}; evidence=${previous.archivedPath}`);
    const text = [
      `The previous update to Brivora ${toVersion} did not complete. Brivora is still running ${running}.`,
      'You can retry from Settings, or install the release manually.',
      `Diagnostic log:\n${diagnostics.path}`,
    ];
    dialog.showErrorBox('Brivora update did not finish', text.join('\n\n'));
  } catch (error) {
    diagnostics.write('updater', `could not inspect previous update attempt: ${errorDetails(error)}`);
  }
}

interface UpdateStepsOptions {
  diagnostics: Diagnostics;
  /** Ends every process that the shell has started. */
  stop: () => Promise<void>;
  release: () => Promise<void>;
  /** Whether the shell has begun to stop: then it can only end, or start anew. */
  isQuitting: () => boolean;
  /** The file that the application is, where it is one. */
  appImage?: string | undefined;
  /** The home of another window, where the installer would end that one too. */
  otherWindow?: (() => Promise<string | undefined>) | undefined;
}

export const updateSteps = ({ diagnostics, stop, release, isQuitting, appImage, otherWindow }: UpdateStepsOptions): AutoUpdateHooks => ({
  async beforeInstall(toVersion, report) {
    assertReplaceable(appImage);
    const otherHome = await otherWindow?.();
    if (otherHome !== undefined)
      throw new Error(`Another window of Brivora is open, on ${otherHome}. Close it first, since the installer would end it.`);
    const fromVersion = app.getVersion();
    await recordUpdateAttempt(attemptPath(), { fromVersion, toVersion });
    diagnostics.write('updater', `starting ${fromVersion} -> ${toVersion}`);
    report('stopping-services');
    await stop();
    report('releasing-runtime');
    await release();
  },
  onInstallHandoff(version) {
    diagnostics.write('updater', `handing ${version} to the native installer`);
    keepAppImage(appImage);
    if (!Notification.isSupported()) return;
    const body = `Installing ${version}. Brivora will reopen automatically; this can take up to a minute.`;
    new Notification({ title: 'Brivora is updating', body }).show();
  },
  onInstallFailure(error) {
    restoreAppImage(appImage);
    diagnostics.write('updater', `installer handoff failed: ${errorDetails(error)}`);
    const mustRestart = isQuitting();
    const text = [
      errorMessage(error),
      mustRestart ? 'Brivora will restart on the current version.' : 'Brivora is still running on the current version.',
      `Diagnostic log:\n${diagnostics.path}`,
    ];
    dialog.showErrorBox('Brivora update failed', text.join('\n\n'));
    if (!mustRestart) return;
    relaunch(appImage);
    app.exit(1);
  },
});
