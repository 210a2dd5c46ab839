import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { readWorkspaceFile } from '../workspace-files.ts';

export const HARNESS_SOURCE_PATH = '.nerith/harness-source.json';

const receiptSchema = z.object({
  schemaVersion: z.literal(1),
  template: z.string(),
  /** As the template names it. */
  repository: z.string(),
  version: z.string(),
  commit: z.string().regex(/^[0-9a-f]{40}$/),
});
/** The release of its template's source that a workspace is on. The template's bootstrap script writes it, and each upgrade anew. */
export type HarnessSourceReceipt = z.infer<typeof receiptSchema>;

export const parseHarnessSource = (text: string): HarnessSourceReceipt | null => receiptSchema.safeParse(jsonValue(text)).data ?? null;

/** Null when the receipt is missing or invalid. */
export const readHarnessSource = async (workspace: string): Promise<HarnessSourceReceipt | null> =>
  parseHarnessSource((await readWorkspaceFile(workspace, HARNESS_SOURCE_PATH).catch(() => undefined)) ?? '');
