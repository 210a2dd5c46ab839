import { errorMessage } from '@corvask/base/error-code.ts';
import type * as z from 'zod';
import { readWorkspaceFile } from './workspace-files.ts';

/** The value, or why it cannot be used; neither where the workspace has no such file. */
export interface WorkspaceRecord<T> {
  value?: T;
  error?: string;
}

/** What a small JSON file of a workspace holds. Never throws: an agent can write anything into it. */
export async function readWorkspaceRecord<S extends z.ZodType>(
  workspace: string,
  path: string,
  schema: S,
  { name, maxBytes }: { name: string; maxBytes: number },
): Promise<WorkspaceRecord<z.output<S>>> {
  try {
    const text = await readWorkspaceFile(workspace, path);
    if (text === undefined) return {};
    if (Buffer.byteLength(text) > maxBytes) return { error: `${name} file too large (max ${maxBytes} bytes)` };
    const { data, error } = schema.safeParse(JSON.parse(text));
    return data === undefined ? { error: errorMessage(error) } : { value: data };
  } catch (error) {
    return { error: `${error instanceof SyntaxError ? 'invalid JSON: ' : ''}${errorMessage(error)}` };
  }
}
