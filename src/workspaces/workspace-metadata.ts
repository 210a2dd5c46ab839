import { errorMessage } from '@corvask/base/error-code.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { readWorkspaceFile, writeWorkspaceFile } from './workspace-files.ts';

const WORKSPACE_METADATA_PATH = '.nerith/workspace.json';
const MAX_BYTES = 16_384;

/** How the owner calls a workspace. */
export const workspaceMetadataSchema = z.strictObject({
  displayName: z.string().trim().min(1).max(120).optional(),
  description: z.string().trim().min(1).max(1000).optional(),
});
export type WorkspaceMetadata = z.infer<typeof workspaceMetadataSchema>;

export type WorkspaceMetadataResult =
  | { ok: true; metadata: WorkspaceMetadata }
  | { ok: false; reason: 'absent' }
  | { ok: false; reason: 'invalid'; error: string };

const invalid = (error: string) => ({ ok: false, reason: 'invalid', error }) as const;

/** Never throws: a broken file must not hide its workspace. */
export async function readWorkspaceMetadata(workspace: string): Promise<WorkspaceMetadataResult> {
  let text: string | undefined;
  try {
    text = await readWorkspaceFile(workspace, WORKSPACE_METADATA_PATH);
  } catch (error) {
    return invalid(errorMessage(error));
  }
  if (text === undefined) return { ok: false, reason: 'absent' };
  if (Buffer.byteLength(text) > MAX_BYTES) return invalid(`workspace metadata file too large (max ${MAX_BYTES} bytes)`);
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch (error) {
    return invalid(`invalid JSON: ${errorMessage(error)}`);
  }
  const { data, error } = workspaceMetadataSchema.safeParse(content);
  return data === undefined ? invalid(errorMessage(error)) : { ok: true, metadata: data };
}

/** Gives what it wrote; throws for metadata that does not fit. */
export async function writeWorkspaceMetadata(workspace: string, metadata: unknown): Promise<WorkspaceMetadata> {
  const checked = workspaceMetadataSchema.parse(metadata);
  await writeWorkspaceFile(workspace, WORKSPACE_METADATA_PATH, jsonText(checked));
  return checked;
}
