// Installs the broker pack of an engine. Until the last step, which replaces `active.json`, the pack before stays in force
// whole; the trading service loads the new one when it starts next.
import { mkdir, readFile, realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { temporarySibling } from '@corvask/base/atomic-file.ts';
import { acquireDirectoryLock, DirectoryLockedError, type DirectoryLock } from '@corvask/base/directory-lock.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { extract } from 'tar';
import { loadCatalog, type BrokerPackAsset } from './pack-catalog.ts';
import {
  BROKER_PACK_API_VERSION,
  BROKER_PACK_SCHEMA_VERSION,
  brokerPackActivePath,
  brokerPackEngineRoot,
  type InstallableBrokerEngine,
} from './pack-layout.ts';
import { withDefaults, type BrokerPackOptions } from './pack-options.ts';
import type { BrokerPackPointer, InstalledBrokerPackManifest } from './pack-records.ts';
import type { BrokerPackStatus } from './pack-status.ts';
import { placeRelease } from './place-release.ts';
import { downloadArchive } from './published-file.ts';
import { assertBrokerPackRequirements } from './requirements.ts';
import { isPathBelow } from './resolve-pack.ts';

/**
 * Two minutes for the archive; the catalogue is loaded outside this limit.
 */
const downloadTimeoutMs = 120_000;

/** Fails with a sentence for the owner; a second install of an engine fails while the first one runs. */
export async function installBrokerPack(engine: InstallableBrokerEngine, options: BrokerPackOptions): Promise<BrokerPackStatus> {
  const settings = withDefaults(options);
  const { home } = settings;
  const root = brokerPackEngineRoot(engine, home);
  // Taken before the `try`, so an install that finds the lock held never reaches the `finally`
  // that would release it.
  const lock = await acquireInstallLock(engine, root);
  // Declared out here for the `finally`; it stays undefined when no path could be had.
  let work: string | undefined;
  try {
    work = await temporarySibling(join(root, 'staging'));
    const { catalog, url } = await loadCatalog(settings);
    const asset = catalog.packs.find((pack) => pack.engine === engine);
    if (asset === undefined) throw new Error(`No ${engine} broker pack is published for ${catalog.platform}-${catalog.arch}`);
    // Comes before the download, so a system that cannot run the pack fails without fetching it.
    assertBrokerPackRequirements(asset);

    const payload = join(work, 'payload');
    // `recursive` also creates the work directory above, where the archive is written next.
    await mkdir(payload, { recursive: true });
    const archive = { url: new URL(asset.file, url), path: join(work, 'archive') };
    const digest = await downloadArchive(archive.url.href, archive.path, asset.size, downloadTimeoutMs);
    // Has to stand before the extraction, so that nothing is unpacked from bytes the catalogue
    // does not vouch for.
    if (digest !== asset.sha256) throw new Error(`Broker-pack checksum mismatch: expected ${asset.sha256}, got ${digest}`);
    // Strict: nothing that leads out of the payload, nothing but files, directories and links. The files are this user's.
    await extract({ file: archive.path, cwd: payload, strict: true, preserveOwner: false });
    await validateExtractedPackage(payload, asset);

    const manifest: InstalledBrokerPackManifest = {
      schemaVersion: BROKER_PACK_SCHEMA_VERSION,
      apiVersion: BROKER_PACK_API_VERSION,
      engine,
      version: asset.version,
      entry: asset.entry,
      contentId: digest.slice(0, 16),
      installedAt: new Date().toISOString(),
      sourceUrl: archive.url.origin + archive.url.pathname, // without a password that the address may hold
    };
    // Written after the extraction, so it replaces a file of that name that the archive may have
    // brought along.
    await writeJson(join(payload, 'broker-pack.json'), manifest);
    const release = await placeRelease(payload, manifest, home);
    const pointer: BrokerPackPointer = {
      schemaVersion: BROKER_PACK_SCHEMA_VERSION,
      engine,
      release,
      activatedAt: new Date().toISOString(),
    };
    // The switch itself. It must follow `placeRelease`, or the pointer could name a release that
    // is not there yet.
    await writeJson(brokerPackActivePath(engine, home), pointer);
    return { engine, installed: true, source: 'downloaded', version: asset.version, updateAvailable: false };
  } finally {
    // Errors in cleaning up are dropped, so they neither hide the real one nor turn a finished
    // install into a failure. The work directory goes while the lock is still held, before another
    // install can begin.
    if (work !== undefined) await rm(work, { recursive: true, force: true }).catch(() => undefined);
    await lock.release().catch(() => undefined);
  }
}

/**
 * Puts only a held lock into words for the owner; other errors, such as a directory that cannot be
 * written, pass through unchanged.
 */
async function acquireInstallLock(engine: InstallableBrokerEngine, root: string): Promise<DirectoryLock> {
  try {
    return await acquireDirectoryLock(join(root, '.install.lock'));
  } catch (error) {
    if (!(error instanceof DirectoryLockedError)) throw error;
    throw new Error(`Another ${engine} broker-pack install is already running`, { cause: error });
  }
}

/**
 * Checks that the unpacked files are the pack the catalogue promised. It runs before the release
 * is placed, so a mismatch leaves the active pack alone.
 */
async function validateExtractedPackage(payload: string, { engine, version, entry }: BrokerPackAsset): Promise<void> {
  const paths = [payload, join(payload, 'package.json'), join(payload, entry)];
  // `realpath` follows links and fails with ENOENT when a file is missing. The payload is resolved
  // too, since the home may itself lie behind a link and the comparison would then fail for good
  // packs.
  const [root, packageFile, entryFile] = (await Promise.all(paths.map((path) => realpath(path)))) as [string, string, string];
  if (!isPathBelow(packageFile, root)) throw new Error(`Broker-pack package metadata escapes the extracted package for ${engine}`);
  // Below means strictly below: an entry of '.' resolves to the payload itself and is refused.
  if (!isPathBelow(entryFile, root)) throw new Error(`Broker-pack entry escapes the extracted package for ${engine}`);
  // The file may hold a bare `null`, which then fails as a name mismatch and not as a TypeError.
  const identity = JSON.parse(await readFile(packageFile, 'utf8')) as { name?: unknown; version?: unknown } | null;
  if (identity?.name !== `@corvask/uta-broker-${engine}`) throw new Error(`Broker-pack package name mismatch for ${engine}`);
  if (identity.version !== version) throw new Error(`Broker-pack package version mismatch for ${engine}`);
}
