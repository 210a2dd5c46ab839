import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import * as z from 'zod';
import { readWorkspaceFile } from '../workspace-files.ts';

export const JOURNAL_PATH = '.nerith/sticker-transaction.json';
/** It holds all images of two packs. */
const MAX_BYTES = 128 << 20;

const contentsSchema = z.record(z.string(), z.base64().nullable());
const journalSchema = z.object({ before: contentsSchema, after: contentsSchema });
export type StickerJournal = z.infer<typeof journalSchema>;

/** Undefined when no change was cut off. */
export async function readStickerJournal(workspace: string): Promise<StickerJournal | undefined> {
  const text = await readWorkspaceFile(workspace, JOURNAL_PATH, { maxBytes: MAX_BYTES });
  return text === undefined ? undefined : journalSchema.parse(parseForeignJson(text));
}
