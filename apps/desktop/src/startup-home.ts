// The first steps of a start: choose the home and acquire it.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { resolveBrivoraHome } from '@corvask/cli/server-control.ts';
import { SystemStoppedError, type LocalSystem } from '@corvask/supervisor/local-system.ts';
import { app, dialog } from 'electron';
import {
  createDesktopDataHomeController,
  resolveDesktopDataHome,
  type DesktopDataHomeController,
  type ResolvedDataHome,
} from './data-home-desktop.ts';
import { DATA_HOME_PREFERENCES_FILE } from './data-home.ts';
import { settleExistingOwner, type HomeChoice } from './existing-owner-startup.ts';
import { relocateLegacyData } from './relocate-data.ts';

interface StartupOptions {
  env: NodeJS.ProcessEnv;
  takeover: boolean;
  diagnostics: { write(source: string, text: string): void };
}

export const dataHomePreferencePath = (): string => join(app.getPath('userData'), DATA_HOME_PREFERENCES_FILE);
export const defaultDataHome = (): string => join(homedir(), '.brivora');

/** Null when this start is to end, by the owner's choice or after an error that was shown to him. */
export async function findStartupHome({ env, takeover, diagnostics }: StartupOptions): Promise<HomeChoice | null> {
  const preferencePath = dataHomePreferencePath();
  let resolved: ResolvedDataHome | null;
  try {
    resolved = await resolveDesktopDataHome({
      defaultHome: defaultDataHome(),
      explicitHome: env['BRIVORA_HOME']?.trim() ? resolveBrivoraHome({ env }) : undefined,
      legacyDataPresent: app.isPackaged && existsSync(join(app.getPath('userData'), 'data')),
      preferencePath,
      env,
    });
  } catch (error) {
    const text = `${errorMessage(error)}\n\nBrivora did not start or modify another data location.`;
    dialog.showErrorBox('Brivora — data location failed', text);
    return null;
  }
  if (resolved === null) return null;
  const launcherRoot = resolve(env['VD_LAUNCHER_ROOT']?.trim() || join(resolved.home, 'workspaces'));
  return settleExistingOwner({ resolved, launcherRoot, takeover }, { preferencePath, env, diagnostics });
}

/** Acquires the home for this shell and moves older data there. False when that failed, which a message has explained. */
export async function acquireStartupHome({ resolved, takeover }: HomeChoice, system: Pick<LocalSystem, 'acquireHome'>): Promise<boolean> {
  try {
    await system.acquireHome({ takeover });
  } catch (error) {
    if (error instanceof SystemStoppedError) return false; // by its owner
    const effect = 'The previous writer was not confirmed stopped, so Brivora did not unlock the data directory.';
    dialog.showErrorBox('Brivora — recovery failed', `${errorMessage(error)}\n\n${effect}`);
    return false;
  }
  if (takeover) console.log('[guardian] takeover → previous Brivora runtime stopped');
  return moveLegacyData(resolved);
}

/** What the settings page can do about the home of this start. */
export const dataHomeController = ({ resolved }: HomeChoice, requestRelaunch: () => void): DesktopDataHomeController =>
  createDesktopDataHomeController({
    currentHome: resolved.home,
    defaultHome: defaultDataHome(),
    source: resolved.source,
    selectionLock: resolved.selectionLock,
    preferencePath: dataHomePreferencePath(),
    initialPreferences: resolved.preferences,
    requestRelaunch,
  });

/** False when the data could not be moved. */
async function moveLegacyData({ home, selectedDefault }: ResolvedDataHome): Promise<boolean> {
  if (!app.isPackaged || !selectedDefault) return true;
  const profile = app.getPath('userData');
  try {
    await relocateLegacyData(profile, home);
    return true;
  } catch (error) {
    const what = `Could not move the user data store from\n${join(profile, 'data')}\nto\n${join(home, 'data')}`;
    const advice = 'Nothing was deleted. Please move the directory manually, then relaunch.';
    dialog.showErrorBox('Brivora — data relocation failed', [what, errorMessage(error), advice].join('\n\n'));
    return false;
  }
}
