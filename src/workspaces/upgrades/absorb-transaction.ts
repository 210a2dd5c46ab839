// What the target of an absorb keeps until it is over: the replaced files, and a journal by which an interrupted absorb is undone.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { followInside } from '@corvask/base/inside-directory.ts';
import { foreignFileChunks } from '@corvask/base/read-text.ts';
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import * as z from 'zod';
import { excludeFromGit } from '../git-exclude.ts';
import {
  MAX_WORKSPACE_FILE_BYTES,
  readWorkspaceFile,
  removeUnfinishedWrites,
  removeWorkspaceFile,
  writeWorkspaceFile,
  type WorkspaceWriteOptions,
} from '../workspace-files.ts';
import { readAnyPath, type AbsorbEntry } from './absorb-plan.ts';
import { removeWithEmptyParents } from './managed-files.ts';

const ROOT = '.nerith/workspace-absorb';
const TRANSACTION_ROOT = `${ROOT}/transaction`;
const JOURNAL_REL = `${TRANSACTION_ROOT}/journal.json`;
const backupOf = (path: string): string => `${TRANSACTION_ROOT}/before/${path}`;

const journalSchema = z.object({
  version: z.literal(1),
  sourceWorkspaceId: z.string().min(1),
  targetWorkspaceId: z.string().min(1),
  /** The commit that the absorb begins from. */
  targetHead: z.string(),
  planDigest: z.string(),
  touchedPaths: z.array(
    z.object({
      path: z.string(),
      /** Whether the file was there before; then there is a copy of it. */
      existed: z.boolean(),
      /** The fingerprint of the new file. */
      written: z.string().optional(),
    }),
  ),
  preparedAt: z.string(),
});
export type WorkspaceAbsorbJournal = z.infer<typeof journalSchema>;

/** A workspace may have a hundred thousand files. */
const MAX_JOURNAL_VALUES = 500_000;

export async function readAbsorbJournal(workspace: string): Promise<WorkspaceAbsorbJournal | undefined> {
  const text = await readWorkspaceFile(workspace, JOURNAL_REL, { maxBytes: MAX_WORKSPACE_FILE_BYTES });
  if (text === undefined) return undefined;
  try {
    return journalSchema.parse(parseForeignJson(text, MAX_JOURNAL_VALUES));
  } catch (error) {
    throw new Error(`Workspace Absorb journal has an unsupported shape: ${errorMessage(error)}`, { cause: error });
  }
}

/** Copies a file into a workspace in one step, whatever its size. Gives false only when `onlyIf` kept it from writing. */
export const copyInto = (
  workspace: string,
  path: string,
  { from, ...options }: { from: string } & Pick<WorkspaceWriteOptions, 'mode' | 'sync' | 'onlyIf'>,
): Promise<boolean> => writeWorkspaceFile(workspace, path, foreignFileChunks(from), options);

export async function prepareTransaction(
  workspace: string,
  journal: Omit<WorkspaceAbsorbJournal, 'version' | 'preparedAt'>,
  before: ReadonlyMap<string, AbsorbEntry>,
): Promise<void> {
  await excludeFromGit(workspace, [`/${ROOT}/`]);
  try {
    for (const [path, { mode }] of before) await copyInto(workspace, backupOf(path), { from: join(workspace, path), mode });
    const stored: WorkspaceAbsorbJournal = { version: 1, ...journal, preparedAt: new Date().toISOString() };
    await writeWorkspaceFile(workspace, JOURNAL_REL, JSON.stringify(stored, null, 2));
  } catch (error) {
    await closeAbsorbTransaction(workspace); // the disk may be full
    throw error;
  }
}

/** The journal goes first: without it the rest means nothing. */
export async function closeAbsorbTransaction(workspace: string): Promise<void> {
  await removeWorkspaceFile(workspace, JOURNAL_REL);
  const directory = await followInside(workspace, TRANSACTION_ROOT).catch(() => undefined);
  if (directory !== undefined) await rm(directory, { recursive: true, force: true });
}

/**
 * Puts the replaced files back and removes the new ones. A file that was edited since stays, with the former one beside it.
 * Gives the paths of the edited files.
 */
export async function undoAbsorb(workspace: string, { touchedPaths, planDigest }: WorkspaceAbsorbJournal): Promise<string[]> {
  const edited: string[] = [];
  for (const { path, existed, written } of touchedPaths) {
    await removeUnfinishedWrites(workspace, path);
    const former = existed ? await readAnyPath(workspace, backupOf(path)) : undefined;
    if (former === 'other' || (existed && former === undefined)) throw new Error(`the copy of ${path} is missing`);
    const current = await readAnyPath(workspace, path);
    const print = current === 'other' ? current : current?.fingerprint;
    if (print === former?.fingerprint) continue;
    const isOurs = print === undefined || print === written;
    if (!isOurs) edited.push(path);
    if (former !== undefined) {
      const place = isOurs ? path : `${path}.before-absorb-${planDigest.slice(0, 8)}`;
      await copyInto(workspace, place, { from: join(workspace, backupOf(path)), mode: former.mode });
    } else if (isOurs) {
      await removeWithEmptyParents(workspace, path);
    }
  }
  return edited;
}
