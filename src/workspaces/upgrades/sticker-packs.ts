// Sets of small images that an agent may send in conversation: those that ship with the system, and those of the owner.
import { hash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { jsonText, readJson, writeJson } from '@corvask/base/json-file.ts';
import { movePath } from '@corvask/base/move-path.ts';
import * as z from 'zod';
import { dataPath, defaultPath } from '#src/core/paths.ts';
import { ownerNoticeLog, readStored } from '#src/core/stored-file.ts';

export const stickerPackIdSchema = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/);
export const STICKER_FILE = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,79}\.(png|webp)$/;
const stickerFileSchema = z.string().regex(STICKER_FILE);

const manifestSchema = z
  .object({
    schemaVersion: z.literal(1),
    id: stickerPackIdSchema,
    name: z.string().min(1).max(80),
    version: z.string().min(1).max(40),
    stickers: z
      .array(z.object({ file: stickerFileSchema, description: z.string().min(1).max(160) }))
      .min(1)
      .max(100),
  })
  // Some disks know only one of two names that differ in case.
  .refine(
    ({ stickers }) => new Set(stickers.map(({ file }) => file.toLowerCase())).size === stickers.length,
    'Duplicate sticker filenames',
  );
type StickerPackManifest = z.infer<typeof manifestSchema>;

export interface StickerPack extends StickerPackManifest {
  /** Changes with everything that agents get of the pack. */
  revision: string;
  source: 'builtin' | 'imported';
}

export interface LoadedStickerPack {
  pack: StickerPack;
  images: ReadonlyMap<string, Buffer>;
}

export interface StickerImage {
  file: string;
  bytes: Uint8Array;
  description?: string | undefined;
}

const MAX_IMAGE_BYTES = 512 * 1024;
const MAX_IMPORT_BYTES = 32 * 1024 * 1024;
const DEFAULT_PACK = 'nerith-color';

const settingsSchema = z.object({ defaultPackId: stickerPackIdSchema });

export const sha256 = (content: string | Uint8Array): string => hash('sha256', content);

function checkImage(file: string, bytes: Uint8Array): void {
  const head = Buffer.from(bytes.subarray(0, 12));
  const png = head.subarray(0, 8).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]));
  const webp = head.toString('latin1', 0, 4) === 'RIFF' && head.toString('latin1', 8, 12) === 'WEBP';
  if (bytes.length > MAX_IMAGE_BYTES) throw new Error('Each sticker must be at most 512 KiB');
  if (!(file.endsWith('.png') ? png : webp)) throw new Error('Expected PNG or WebP image bytes');
}

/** The skill that tells an agent which stickers it has. */
export const stickerSkillText = ({ stickers }: StickerPackManifest): string => `---
name: nerith-stickers
description: Optional expressive stickers for casual user conversation in a chat that supports image replies.
---

# Nerith stickers

Use a sticker when it adds to the conversation. Send at most one sticker per reply. No need to inspect images or use a sticker in every reply. Send a listed relative path as a double-bracket reference.

${stickers.map(({ file, description }) => `- [[sticker/${file}]] — ${description.replace(/[\r\n]/g, ' ')}`).join('\n')}
`;

const readManifest = async (directory: string): Promise<StickerPackManifest> =>
  manifestSchema.parse(JSON.parse(await readFile(join(directory, 'pack.json'), 'utf8')));

async function readImage(directory: string, file: string): Promise<Buffer> {
  const path = join(directory, file);
  if ((await stat(path)).size > MAX_IMAGE_BYTES) throw new Error('Each sticker must be at most 512 KiB');
  const bytes = await readFile(path);
  checkImage(file, bytes);
  return bytes;
}

interface PackDirectory {
  directory: string;
  source: StickerPack['source'];
}

async function loadPack({ directory, source }: PackDirectory): Promise<LoadedStickerPack> {
  const manifest = await readManifest(directory);
  const images = new Map<string, Buffer>();
  for (const { file } of manifest.stickers) images.set(file, await readImage(directory, file));
  const digests = [...images].map(([file, bytes]) => `${file}:${sha256(bytes)}`).join('\n');
  const revision = `${manifest.version}+${sha256(JSON.stringify(manifest) + stickerSkillText(manifest) + digests).slice(0, 12)}`;
  return { pack: { ...manifest, revision, source }, images };
}

async function subdirectories(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(ifMissing([]));
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .toSorted();
}

export type StickerPacks = ReturnType<typeof createStickerPacks>;

export function createStickerPacks({ home, appHome }: { home: string; appHome: string }) {
  const builtinRoot = defaultPath(appHome, 'stickers');
  const dataRoot = dataPath(home, 'stickers');
  const importedRoot = join(dataRoot, 'packs');
  const settingsFile = join(dataRoot, 'settings.json');

  const builtinPacks = async (): Promise<PackDirectory[]> =>
    (await subdirectories(builtinRoot)).map((name) => ({ directory: join(builtinRoot, name), source: 'builtin' }));

  /** The current revision of an imported pack, undefined when there is none. */
  async function importedPack(id: string): Promise<PackDirectory | undefined> {
    const pointer = join(importedRoot, id, 'current.json');
    const current = await readJson(pointer, z.object({ revision: z.string().regex(/^[0-9a-f]{64}$/) }).nullable(), null);
    return current === null ? undefined : { directory: join(importedRoot, id, 'revisions', current.revision), source: 'imported' };
  }

  /** Looks at this pack alone: others may be broken. */
  async function findPack(id: string): Promise<PackDirectory> {
    stickerPackIdSchema.parse(id);
    for (const pack of await builtinPacks()) {
      const manifest = await readManifest(pack.directory).catch(() => undefined);
      if (manifest?.id === id) return pack;
    }
    const importedOne = await importedPack(id);
    if (importedOne === undefined) throw new Error('Sticker pack not found');
    return importedOne;
  }

  const get = async (id: string): Promise<LoadedStickerPack> => loadPack(await findPack(id));

  return {
    get,

    /** Every pack that there is; one that is broken fails the list. */
    async catalog(): Promise<StickerPack[]> {
      const importedPacks = await Promise.all((await subdirectories(importedRoot)).map(importedPack));
      const packs: StickerPack[] = [];
      for (const each of [...(await builtinPacks()), ...importedPacks]) if (each !== undefined) packs.push((await loadPack(each)).pack);
      return packs;
    },

    async image(id: string, file: string): Promise<Buffer> {
      stickerFileSchema.parse(file);
      const { directory } = await findPack(id);
      const { stickers } = await readManifest(directory);
      if (!stickers.some((sticker) => sticker.file === file)) throw new Error('Sticker not found');
      return readImage(directory, file);
    },

    /** What new workspaces get. */
    defaultPack: async (): Promise<string> =>
      (await readStored(settingsFile, (content) => settingsSchema.parse(content), ownerNoticeLog(home)))?.defaultPackId ?? DEFAULT_PACK,

    async setDefault(id: string): Promise<void> {
      await get(id);
      await writeJson(settingsFile, { defaultPackId: id });
    },

    /** Makes a pack of the owner's images, or the next revision of one. Earlier revisions stay. */
    async importImages(
      images: readonly StickerImage[],
      { id, name, version }: { id: string; name: string; version: string },
    ): Promise<StickerPack> {
      stickerPackIdSchema.parse(id);
      if (images.length === 0 || images.length > 100) throw new Error('Select 1–100 images');
      for (const { file, bytes } of images) {
        stickerFileSchema.parse(file);
        checkImage(file, bytes);
      }
      if (images.reduce((total, { bytes }) => total + bytes.length, 0) > MAX_IMPORT_BYTES)
        throw new Error('Images must total at most 32 MiB');
      const stickers = images.map(({ file, description }) => ({
        file,
        description: description?.trim() || file.replace(/\.(png|webp)$/i, '').replace(/[_-]/g, ' '),
      }));
      const manifest = manifestSchema.parse({ schemaVersion: 1, id, name, version, stickers });
      for (const { directory } of await builtinPacks()) {
        if ((await readManifest(directory)).id === id) throw new Error('Choose a different ID for an imported pack');
      }

      const staging = join(dataRoot, `import-${randomUUID()}`);
      await mkdir(staging, { recursive: true });
      try {
        await writeFile(join(staging, 'pack.json'), jsonText(manifest));
        for (const { file, bytes } of images) await writeFile(join(staging, file), bytes);
        const { pack } = await loadPack({ directory: staging, source: 'imported' });
        const revision = sha256(pack.revision);
        const revisions = join(importedRoot, id, 'revisions');
        await mkdir(revisions, { recursive: true });
        await movePath(staging, join(revisions, revision)).catch(async (error: unknown) => {
          if (!(await fileExists(join(revisions, revision)))) throw error; // else it was imported before
        });
        await writeJson(join(importedRoot, id, 'current.json'), { revision });
        return pack;
      } finally {
        await rm(staging, { recursive: true, force: true });
      }
    },
  };
}
