import { fileExists } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { readBoundCatalog } from './pack-catalog.ts';
import { workspacePackEntry, workspacePacksAllowed, type InstallableBrokerEngine } from './pack-layout.ts';
import { withDefaults, type BrokerPackOptions } from './pack-options.ts';
import { BrokerPackApiVersionMismatchError } from './pack-records.ts';
import { resolveActiveBrokerPack } from './resolve-pack.ts';

export interface BrokerPackStatus {
  engine: InstallableBrokerEngine | 'mock';
  /** A usable pack is there. */
  installed: boolean;
  source: 'builtin' | 'downloaded' | 'workspace' | 'broken' | 'missing';
  version?: string;
  /** Whether installing again brings another pack; absent when that is unknown. */
  updateAvailable?: boolean;
  /** Why the pack is broken, or why it is unknown whether there is an update. */
  reason?: string;
}

/** The state of an engine's pack on this machine. Makes no requests and never fails: `reason` says what is wrong. */
export async function getBrokerPackLocalStatus(
  engine: InstallableBrokerEngine | 'mock',
  options: BrokerPackOptions,
): Promise<BrokerPackStatus> {
  const settings = withDefaults(options);
  const { home, env, appHome, version } = settings;
  if (engine === 'mock') return { engine, installed: true, source: 'builtin', version };
  let installed: { version: string; contentId: string } | undefined;
  try {
    installed = (await resolveActiveBrokerPack(engine, home))?.manifest;
    if (installed === undefined) {
      const hasSource = workspacePacksAllowed(env) && (await fileExists(workspacePackEntry(engine, appHome)));
      return hasSource ? { engine, installed: true, source: 'workspace', version } : { engine, installed: false, source: 'missing' };
    }
  } catch (error) {
    const outdated = error instanceof BrokerPackApiVersionMismatchError && { version: error.installedVersion, updateAvailable: true };
    return { engine, installed: false, source: 'broken', ...outdated, reason: errorMessage(error) };
  }
  const known = { engine, installed: true, source: 'downloaded', version: installed.version } as const;
  try {
    const published = (await readBoundCatalog(settings))?.catalog.packs.find((asset) => asset.engine === engine);
    const isCurrent = installed.version === version && (published === undefined || published.sha256.startsWith(installed.contentId));
    return { ...known, updateAvailable: !isCurrent };
  } catch (error) {
    return { ...known, reason: `Cannot check broker-pack update: ${errorMessage(error)}` };
  }
}
