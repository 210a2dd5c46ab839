// On Linux an installed application is one file, an AppImage. What runs of it lies in a directory that goes when the process ends.
import { accessSync, constants, existsSync, linkSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isInside } from '@corvask/base/inside-directory.ts';
import { app } from 'electron';

/**
 * The AppImage that this application runs from. An editor that is an AppImage itself leaves its own name in the environment of its
 * terminals. That name is removed here, or the updater would replace the editor.
 */
export function ownAppImage(env: NodeJS.ProcessEnv, program = process.execPath): string | undefined {
  const { APPIMAGE: file, APPDIR: mounted } = env;
  if (file && mounted && existsSync(mounted) && isInside(program, realpathSync(mounted))) return file;
  delete env['APPIMAGE'];
  return undefined;
}

/** Starts the application anew once this process has ended. `appImage` is undefined on other systems, and for a checkout. */
export const relaunch = (appImage: string | undefined): void => app.relaunch(appImage ? { execPath: appImage } : {});

const keptImagePath = (appImage: string): string => join(dirname(appImage), '.brivora-previous.AppImage');

/** To be asked before anything stops for an update. The owner may have moved the file, or an administrator have put it there. */
export function assertReplaceable(appImage: string | undefined): void {
  if (!appImage) return;
  try {
    accessSync(appImage);
    accessSync(dirname(appImage), constants.W_OK);
  } catch (error) {
    throw new Error(`${appImage} can't be replaced. Start Brivora from a directory that is yours, and install the update there.`, {
      cause: error,
    });
  }
}

/** The updater removes the file before it moves the new one there: with a full disk, none would be left. */
export function keepAppImage(appImage: string | undefined): void {
  if (!appImage) return;
  forgetKeptAppImage(appImage);
  try {
    linkSync(appImage, keptImagePath(appImage));
  } catch {
    // Some disks know no second names; the update goes on as it would without one.
  }
}

export function restoreAppImage(appImage: string | undefined): void {
  if (appImage && !existsSync(appImage) && existsSync(keptImagePath(appImage))) renameSync(keptImagePath(appImage), appImage);
}

export function forgetKeptAppImage(appImage: string | undefined): void {
  if (appImage) rmSync(keptImagePath(appImage), { force: true });
}
