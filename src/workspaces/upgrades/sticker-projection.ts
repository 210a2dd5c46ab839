// Puts a sticker pack into a workspace, or takes its skill out again: as previewed, and under a journal.
import { rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { foreignWork } from '#src/core/foreign-work.ts';
import { excludeFromGit } from '../git-exclude.ts';
import { removeWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import { contentOf, entryAt, readLocalFile } from './managed-files.ts';
import { JOURNAL_PATH } from './sticker-journal.ts';
import { sha256, STICKER_FILE, stickerPackIdSchema, stickerSkillText, type StickerPack, type StickerPacks } from './sticker-packs.ts';

const STATE_PATH = '.nerith/stickers.json';
const SKILL_PATHS = ['.agents', '.claude'].map((agent) => `${agent}/skills/nerith-stickers/SKILL.md`);

const isOwned = (path: string): boolean =>
  SKILL_PATHS.includes(path) || (path.startsWith('sticker/') && STICKER_FILE.test(path.slice('sticker/'.length)));

const stateSchema = z.object({
  schemaVersion: z.literal(1),
  enabled: z.boolean(),
  packId: stickerPackIdSchema,
  revision: z.string(),
  /** The digest of each file that the pack has put into the workspace. */
  files: z.record(z.string().refine(isOwned, 'Invalid sticker state'), z.string()),
});
export type StickerProjectionState = z.infer<typeof stateSchema>;

export interface StickerSelection {
  enabled: boolean;
  packId: string;
}

/** Null stands for no file. */
type Contents = ReadonlyMap<string, Buffer | null>;

export interface StickerProjectionPlan {
  digest: string;
  /** Files that are not as the workspace got them; those that it never got from a pack can't be replaced at all. */
  conflicts: { path: string; owned: boolean }[];
  pack: StickerPack;
  next: StickerProjectionState;
  before: Contents;
  desired: Contents;
}

async function read(workspace: string, path: string): Promise<Buffer | null> {
  const file = await readLocalFile(workspace, path);
  if (file.kind === 'other') throw new Error('Sticker paths must be regular files without symlinks');
  return file.kind === 'missing' ? null : contentOf(file);
}

/** Writes or removes the files, in order. */
async function write(workspace: string, contents: Contents): Promise<void> {
  for (const [path, bytes] of contents) {
    await read(workspace, path); // refuses links
    if (bytes !== null) await writeWorkspaceFile(workspace, path, bytes);
    else await removeWorkspaceFile(workspace, path);
    if (bytes === null && SKILL_PATHS.includes(path)) await rmdir(join(workspace, dirname(path))).catch(() => undefined); // not empty
  }
}

const hasSameBytes = (a: Buffer | null, b: Buffer | null): boolean => (a === null || b === null ? a === b : a.equals(b));
const encoded = (contents: Contents) => Object.fromEntries([...contents].map(([path, bytes]) => [path, bytes?.toString('base64') ?? null]));

const decoded = (content: string | null | undefined) => (typeof content === 'string' ? Buffer.from(content, 'base64') : null);

async function readState(workspace: string): Promise<StickerProjectionState | null> {
  const stored = await read(workspace, STATE_PATH);
  return stored === null ? null : stateSchema.parse(parseForeignJson(stored.toString()));
}

/** Undoes an interrupted change; throws when one of its files was changed since. */
async function undoInterruptedChange(workspace: string): Promise<void> {
  const journal = entryAt(join(workspace, JOURNAL_PATH)) && (await foreignWork('readStickerJournal', workspace));
  if (journal === undefined) return;
  const before = new Map(Object.entries(journal.before).map(([path, content]) => [path, decoded(content)]));
  const after = new Map(Object.entries(journal.after));
  for (const [path, former] of before) {
    if (path !== STATE_PATH && !isOwned(path)) throw new Error('Invalid sticker recovery path');
    const bytes = await read(workspace, path);
    if (!hasSameBytes(bytes, former) && !hasSameBytes(bytes, decoded(after.get(path)))) {
      throw new Error('Sticker recovery needs review: files changed during interruption');
    }
  }
  await write(workspace, before);
  await removeWorkspaceFile(workspace, JOURNAL_PATH);
}

/** Callers hold the workspace's operation lease meanwhile. */
export function createStickerProjections(packs: Pick<StickerPacks, 'get' | 'defaultPack'>) {
  async function preview(workspace: string, { enabled, packId }: StickerSelection): Promise<StickerProjectionPlan> {
    const current = await readState(workspace);
    const { pack, images } = await packs.get(packId);
    const owned = new Map(Object.entries(current?.files ?? {}));
    const desired = new Map<string, Buffer | null>();
    if (enabled) {
      for (const path of owned.keys()) desired.set(path, null);
      for (const [file, bytes] of images) desired.set(`sticker/${file}`, bytes);
      for (const path of SKILL_PATHS) desired.set(path, Buffer.from(stickerSkillText(pack)));
    } else {
      for (const path of SKILL_PATHS) desired.set(path, null);
    }
    const files = new Map(enabled ? [] : owned);
    for (const [path, bytes] of desired) {
      if (bytes === null) files.delete(path);
      else files.set(path, sha256(bytes));
    }
    const recordedPack = enabled || current === null ? { packId: pack.id, revision: pack.revision } : current;
    const next = {
      schemaVersion: 1 as const,
      enabled,
      packId: recordedPack.packId,
      revision: recordedPack.revision,
      files: Object.fromEntries(files),
    };

    const before = new Map<string, Buffer | null>();
    for (const path of [...desired.keys(), STATE_PATH]) before.set(path, await read(workspace, path));
    const conflicts = [...desired].flatMap(([path, bytes]) => {
      const local = before.get(path) ?? null;
      const untouched = local === null || hasSameBytes(local, bytes) || owned.get(path) === sha256(local);
      return untouched ? [] : [{ path, owned: owned.has(path) }];
    });
    desired.set(STATE_PATH, Buffer.from(jsonText(next)));
    const digest = sha256(
      JSON.stringify({ selection: { enabled, packId }, revision: pack.revision, before: encoded(before), after: encoded(desired) }),
    );
    return { digest, conflicts, pack, next, before, desired };
  }

  async function apply(workspace: string, selection: StickerSelection, digest: string, restore = false): Promise<StickerProjectionState> {
    await undoInterruptedChange(workspace);
    const plan = await preview(workspace, selection);
    if (plan.digest !== digest) throw new Error('Files changed; review the sticker update again');
    if (plan.conflicts.some(({ owned }) => !owned || !restore)) {
      throw new Error('Local files conflict; preserve them or explicitly restore managed files');
    }
    await excludeFromGit(workspace, [`/${JOURNAL_PATH}`]);
    await writeWorkspaceFile(workspace, JOURNAL_PATH, JSON.stringify({ before: encoded(plan.before), after: encoded(plan.desired) }));
    try {
      await write(workspace, plan.desired);
      await removeWorkspaceFile(workspace, JOURNAL_PATH);
    } catch (error) {
      await undoInterruptedChange(workspace);
      throw error;
    }
    return plan.next;
  }

  return {
    status: readState,
    preview,
    apply,
    recover: undoInterruptedChange,

    /** Compares the workspace with the sticker files that it got. */
    async inspect(workspace: string): Promise<{ state: StickerProjectionState | null; changed: string[]; skillPresent: boolean }> {
      const state = await readState(workspace);
      const changed: string[] = [];
      for (const [path, digest] of Object.entries(state?.files ?? {})) {
        const currentBytes = await read(workspace, path);
        if (currentBytes === null || sha256(currentBytes) !== digest) changed.push(path);
      }
      const skills = await Promise.all(SKILL_PATHS.map((path) => read(workspace, path)));
      return { state, changed, skillPresent: skills.every((skill) => skill !== null) };
    },

    /** Gives a new workspace the default pack. */
    async initialize(workspace: string): Promise<void> {
      if ((await readState(workspace)) !== null) return;
      const selection = { enabled: true, packId: await packs.defaultPack() };
      await apply(workspace, selection, (await preview(workspace, selection)).digest);
    },
  };
}
