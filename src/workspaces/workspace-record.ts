/*
 * Turns a JSON file into a value checked by a schema, or into the reason why there is none, so
 * that callers branch on `ok` instead of catching errors.
 */
import { errorMessage } from '@corvask/base/error-code.ts';
import type * as z from 'zod';
import { readWorkspaceFile } from './workspace-files.ts';

export type UnreadRecord = { ok: false; reason: 'absent' } | { ok: false; reason: 'invalid'; error: string };

const invalid = (error: string) => ({ ok: false, reason: 'invalid', error }) as const;

/** Reads a small JSON file of a workspace. Never throws: a broken file must not hide its workspace. */
export async function readWorkspaceRecord<S extends z.ZodType>(
  workspace: string,
  path: string,
  schema: S,
  { name, maxBytes }: { name: string; maxBytes: number },
): Promise<{ ok: true; value: z.output<S> } | UnreadRecord> {
  try {
    const text = await readWorkspaceFile(workspace, path);
    if (text === undefined) return { ok: false, reason: 'absent' };
    // Counts bytes, not characters: `é` counts as two.
    if (Buffer.byteLength(text) > maxBytes) return invalid(`${name} file too large (max ${maxBytes} bytes)`);
    const { data, error } = schema.safeParse(JSON.parse(text));
    return data === undefined ? invalid(errorMessage(error)) : { ok: true, value: data };
  } catch (error) {
    // Errors from reading land here too, such as a path that leads out; only a parse error gets
    // the prefix.
    return invalid(`${error instanceof SyntaxError ? 'invalid JSON: ' : ''}${errorMessage(error)}`);
  }
}
