// Files that agents have made, served as they are. None of them may act as a page of the owner's.
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { readForeignFile } from '@corvask/base/read-text.ts';
import type { Context } from 'hono';
import { HttpError } from '../core/http-error.ts';
import { MAX_WORKSPACE_FILE_BYTES } from '../workspaces/workspace-files.ts';

/** What the interface shows by itself; anything else is to be saved. */
const inlineTypes = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
  ['pdf', 'application/pdf'],
]);

/** Answers with a file, or with its size and age alone. `reference` is the name that was asked for. */
export function serveFile(c: Context, file: string, reference: string) {
  const { size, mtimeMs } = statSync(file);
  if (c.req.query('metadata') === '1') return c.json({ path: reference, size, modified: mtimeMs });
  if (size > MAX_WORKSPACE_FILE_BYTES) throw new HttpError(413, 'file_too_large');
  const type = inlineTypes.get(reference.slice(reference.lastIndexOf('.') + 1).toLowerCase());
  // A browser's own viewer of PDF files is bound by the policy as well, and stays blank. Scripts in such a file never see the page.
  const policy = type !== 'application/pdf' && { 'content-security-policy': "sandbox; default-src 'none'" };
  const name = encodeURIComponent(basename(reference));
  return c.body(new Uint8Array(readForeignFile(file, MAX_WORKSPACE_FILE_BYTES)), 200, {
    'content-type': type ?? 'application/octet-stream',
    'x-content-type-options': 'nosniff',
    ...policy,
    'cache-control': 'no-store',
    'content-disposition': `${type === undefined ? 'attachment' : 'inline'}; filename*=UTF-8''${name}`,
  });
}
