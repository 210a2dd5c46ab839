import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, readdir, readlink } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileExists, syncDirectory, syncTree } from '@corvask/base/atomic-file.ts';
import { movePath } from '@corvask/base/move-path.ts';
import { brokerPackReleasesRoot } from './pack-layout.ts';
import type { InstalledBrokerPackManifest } from './pack-records.ts';
import { resolveActiveBrokerPack, resolveBrokerPackRelease, type ResolvedBrokerPack } from './resolve-pack.ts';

/**
 * Makes an extracted pack a release and gives its id. A release that holds the same is used again; one that was damaged since
 * is left alone, for the trading service may have it loaded, and the pack gets an id beside it.
 */
export async function placeRelease(payload: string, manifest: InstalledBrokerPackManifest, home: string): Promise<string> {
  const { engine, version, contentId } = manifest;
  const isSame = async (release: ResolvedBrokerPack | undefined) =>
    release !== undefined &&
    (['contentId', 'entry', 'version'] as const).every((field) => release.manifest[field] === manifest[field]) &&
    (await hasFilesOf(payload, release.root));

  const active = await resolveActiveBrokerPack(engine, home).catch(() => undefined);
  if (active !== undefined && (await isSame(active))) return active.pointer.release;
  const preferred = `${version.replace(/[^\w.-]/g, '-')}-${contentId}`;
  if (await isSame(await resolveBrokerPackRelease(engine, preferred, home).catch(() => undefined))) return preferred;

  const releases = brokerPackReleasesRoot(engine, home);
  await mkdir(releases, { recursive: true });
  await syncTree(payload);
  const repair = `${preferred}-repair-${Date.now()}-${process.pid}`;
  for (const id of [preferred, ...Array.from({ length: 100 }, (_, attempt) => `${repair}-${attempt}`)]) {
    if (await fileExists(join(releases, id))) continue;
    await movePath(payload, join(releases, id));
    await syncDirectory(releases);
    return id;
  }
  throw new Error(`Unable to allocate a repair release for ${engine}`);
}

/** Whether every file of a fresh pack is in a release, byte for byte. The manifest differs: it tells when it was installed. */
async function hasFilesOf(fresh: string, release: string): Promise<boolean> {
  for (const entry of await readdir(fresh, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(fresh, path);
    if (entry.isDirectory() || name === 'broker-pack.json') continue;
    const contentOf = entry.isSymbolicLink() ? readlink : digestOf;
    if ((await contentOf(path)) !== (await contentOf(join(release, name)).catch(() => undefined))) return false;
  }
  return true;
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
