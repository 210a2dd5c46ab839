/*
 * Reads and writes the owner's name and description of a workspace, with one schema for both
 * directions. Reading reports an absent or invalid file as a result, while writing throws.
 */
import { jsonText } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { writeWorkspaceFile } from './workspace-files.ts';
import { readWorkspaceRecord, type UnreadRecord } from './workspace-record.ts';

const WORKSPACE_METADATA_REL = '.nerith/workspace.json';

/** The owner's name for a workspace. */
export const workspaceMetadataSchema = z.strictObject({
  displayName: z.string().trim().min(1).max(120).optional(),
  description: z.string().trim().min(1).max(1000).optional(),
});
export type WorkspaceMetadata = z.infer<typeof workspaceMetadataSchema>;

export async function readWorkspaceMetadata(workspace: string): Promise<{ ok: true; metadata: WorkspaceMetadata } | UnreadRecord> {
  const limits = { name: 'workspace metadata', maxBytes: 16_384 };
  const read = await readWorkspaceRecord(workspace, WORKSPACE_METADATA_REL, workspaceMetadataSchema, limits);
  return read.ok ? { ok: true, metadata: read.value } : read;
}

/** Gives what it wrote; throws for metadata that does not fit. */
export async function writeWorkspaceMetadata(workspace: string, metadata: unknown): Promise<WorkspaceMetadata> {
  // Parsing also trims, so the file and the caller get ` x ` as `x`. It must come before the
  // write, so that bad metadata leaves the old file alone.
  const checked = workspaceMetadataSchema.parse(metadata);
  await writeWorkspaceFile(workspace, WORKSPACE_METADATA_REL, jsonText(checked));
  return checked;
}
