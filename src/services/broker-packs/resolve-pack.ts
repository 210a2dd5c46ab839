import { readFile, realpath } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { brokerPackActivePath, brokerPackReleasesRoot, type InstallableBrokerEngine } from './pack-layout.ts';
import {
  assertReleaseId,
  parseActivePointer,
  parseInstalledManifest,
  type BrokerPackPointer,
  type InstalledBrokerPackManifest,
} from './pack-records.ts';

export interface ResolvedBrokerPack {
  /** The release directory. */
  root: string;
  /** The module to load. */
  entry: string;
  manifest: InstalledBrokerPackManifest;
}

/** The pack in force; undefined when none is installed. A pack that is there but not sound is a failure. */
export async function resolveActiveBrokerPack(
  engine: InstallableBrokerEngine,
  home: string,
): Promise<(ResolvedBrokerPack & { pointer: BrokerPackPointer }) | undefined> {
  const active = await loadJsonFile(brokerPackActivePath(engine, home));
  if (active === undefined) return undefined;
  const pointer = parseActivePointer(active, engine);
  return { ...(await resolveBrokerPackRelease(engine, pointer.release, home)), pointer };
}

/** Nothing outside the release is ever read or loaded, neither by "..", nor through a link. */
export async function resolveBrokerPackRelease(
  engine: InstallableBrokerEngine,
  release: string,
  home: string,
): Promise<ResolvedBrokerPack> {
  assertReleaseId(engine, release);
  const releases = brokerPackReleasesRoot(engine, home);
  const root = resolve(releases, release);
  assertInside(root, releases, 'release');
  const [realReleases, realRoot, manifestPath, packagePath] = (await Promise.all(
    [releases, root, join(root, 'broker-pack.json'), join(root, 'package.json')].map((path) => realpath(path)),
  )) as [string, string, string, string];
  assertInside(realRoot, realReleases, 'release');
  assertInside(manifestPath, realRoot, 'manifest');
  assertInside(packagePath, realRoot, 'package');

  const manifest = parseInstalledManifest(JSON.parse(await readFile(manifestPath, 'utf8')), engine);
  const identity = JSON.parse(await readFile(packagePath, 'utf8')) as { name?: unknown; version?: unknown } | null;
  if (identity?.name !== `@corvask/uta-broker-${engine}` || identity.version !== manifest.version) {
    throw new Error(`Installed broker pack ${engine} has an invalid package identity`);
  }

  const entry = resolve(root, manifest.entry);
  assertInside(entry, root, 'entry');
  assertInside(await realpath(entry), realRoot, 'entry');
  return { root, entry, manifest };
}

/** Compares texts alone: both have to be resolved before, with their links. */
export const isPathBelow = (path: string, root: string): boolean => path.startsWith(root + sep);

function assertInside(path: string, root: string, label: string): void {
  if (!isPathBelow(path, root)) throw new Error(`Broker-pack ${label} escapes its allowed directory`);
}
