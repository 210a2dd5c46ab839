import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists, syncDirectory, syncTree } from '@corvask/base/atomic-file.ts';
import { movePath } from '@corvask/base/move-path.ts';
import { hasFilesOf } from '@corvask/base/same-files.ts';
import { brokerPackReleasesRoot } from './pack-layout.ts';
import type { InstalledBrokerPackManifest } from './pack-records.ts';
import { resolveActiveBrokerPack, resolveBrokerPackRelease, type ResolvedBrokerPack } from './resolve-pack.ts';

/**
 * Makes an extracted pack a release and gives its id. A release that holds the same is used again; one that was damaged since
 * is left alone, for the trading service may have it loaded, and the pack gets an id beside it.
 */
export async function placeRelease(payload: string, manifest: InstalledBrokerPackManifest, home: string): Promise<string> {
  const { engine, version, contentId } = manifest;
  const releaseMatches = async (release: ResolvedBrokerPack | undefined) =>
    release !== undefined &&
    (['contentId', 'entry', 'version'] as const).every((field) => release.manifest[field] === manifest[field]) &&
    (await hasFilesOf(payload, release.root, ['broker-pack.json'])); // which tells when it was installed

  const active = await resolveActiveBrokerPack(engine, home).catch(() => undefined);
  if (active !== undefined && (await releaseMatches(active))) return active.pointer.release;
  const preferred = `${version.replace(/[^\w.-]/g, '-')}-${contentId}`;
  if (await releaseMatches(await resolveBrokerPackRelease(engine, preferred, home).catch(() => undefined))) return preferred;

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
