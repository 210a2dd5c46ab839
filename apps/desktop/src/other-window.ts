import { join } from 'node:path';
import { inspectBrivoraInstance } from '@corvask/guardian-runtime/existing-owner.ts';
import { readDataHomePreferences } from './data-home.ts';
import { dataHomePreferencePath, defaultDataHome } from './startup-home.ts';

/** The home that another window of the installed application has open, among those that its owner has used lately. */
export async function homeOfOtherWindow(ownPid = process.pid): Promise<string | undefined> {
  const { preferences } = await readDataHomePreferences(dataHomePreferencePath());
  for (const home of [defaultDataHome(), ...preferences.recentHomes]) {
    const rows = await inspectBrivoraInstance({ userDataHome: home, launcherRoot: join(home, 'workspaces') }).catch(() => []);
    const isOpen = rows.some(
      ({ state, owner }) => state === 'active' && owner.surface === 'desktop' && owner.elsewhere === undefined && owner.pid !== ownPid,
    );
    if (isOpen) return home;
  }
  return undefined;
}
