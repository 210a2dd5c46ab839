// Whether this application can replace itself, and by which releases.
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Tells the updater where the releases are; the packager puts it among the resources. */
export const UPDATER_METADATA_FILE = 'app-update.yml';

export type AutoUpdateCapability =
  | { enabled: true; configPath: string }
  | { enabled: false; reason: 'not-packaged'; configPath: null }
  | { enabled: false; reason: 'missing-config'; configPath: string };

export function resolveAutoUpdateCapability(isPackaged: boolean, resources: string): AutoUpdateCapability {
  if (!isPackaged) return { enabled: false, reason: 'not-packaged', configPath: null };
  const configPath = join(resources, UPDATER_METADATA_FILE);
  return existsSync(configPath) ? { enabled: true, configPath } : { enabled: false, reason: 'missing-config', configPath };
}

/** Intel Macs have feeds of their own: one feed can't name the files of both kinds of Mac. */
export function channelForVersion(version: string, platform: NodeJS.Platform, arch: string): string {
  const channel = /^\d+\.\d+\.\d+-([0-9A-Za-z-]+)/.exec(version)?.[1] ?? 'latest';
  return platform === 'darwin' && arch === 'x64' ? `${channel}-intel` : channel;
}
