// The page's short way to the files of workspaces, past the runtime.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { followInside, listDir, PathTraversal, type DirectoryListing } from '@corvask/base/inside-directory.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { readForeignText, UnfitFileError } from '@corvask/base/read-text.ts';
import type { WorkspacePath, WorkspaceRead } from './renderer-bridge.ts';

/**
 * In bytes, not characters; a file of exactly this size still passes.
 */
const MAX_BYTES = 1_048_576;

/** Undefined for what no page of ours asks. */
function readWorkspacePath(request: unknown): WorkspacePath | undefined {
  const { id, path } = membersOf(request);
  // The empty path passes, because for a listing it means the workspace itself;
  // `readWorkspaceFile` refuses it on its own.
  const fits = typeof id === 'string' && id !== '' && id.length <= 128 && typeof path === 'string' && path.length <= 4096;
  return fits ? { id, path } : undefined;
}

/** Where a workspace lies, undefined for one that is not registered. */
async function findWorkspace(launcherRoot: string, id: string): Promise<string | undefined> {
  // Read anew for each request, so a change to the registry counts at once. A missing or broken
  // registry throws, and the callers deal with that.
  const registry: unknown = JSON.parse(await readFile(join(launcherRoot, 'workspaces.json'), 'utf8'));
  const { workspaces: rows } = membersOf(registry);
  // Rows without a string `dir` are passed over, and of several with the same id the first counts.
  const row = (Array.isArray(rows) ? rows : []).find((entry) => isRecord(entry) && entry['id'] === id && typeof entry['dir'] === 'string');
  return (row as { dir: string } | undefined)?.dir;
}

/**
 * Unlike `readWorkspaceFile`, this rejects when it fails.
 */
export async function listWorkspaceFiles(launcherRoot: string, request: unknown): Promise<DirectoryListing> {
  const file = readWorkspacePath(request);
  if (file === undefined) throw new Error('invalid workspace file request');
  const workspace = await findWorkspace(launcherRoot, file.id);
  if (workspace === undefined) throw new Error('workspace_not_found');
  return listDir(workspace, file.path);
}

/** Every failure is an answer. */
export async function readWorkspaceFile(launcherRoot: string, request: unknown): Promise<WorkspaceRead> {
  const file = readWorkspacePath(request);
  if (file === undefined || file.path === '') return { kind: 'invalid_path' };
  // Declared outside the `try`, since the `catch` tells by it how far the work came.
  let workspace: string | undefined;
  try {
    workspace = await findWorkspace(launcherRoot, file.id);
    if (workspace === undefined) return { kind: 'workspace_missing' };
    // Awaited inside the `try`, so that a path leading outside becomes an answer instead of a
    // rejection.
    return { kind: 'ok', content: readForeignText(await followInside(workspace, file.path), MAX_BYTES) };
  } catch (error) {
    if (error instanceof PathTraversal) return { kind: 'invalid_path' };
    if (error instanceof UnfitFileError && error.code === 'file_too_large') return { kind: 'too_large', sizeBytes: error.bytes };
    // ENOENT has two sources: without workspaces.json `workspace` is still undefined, while a
    // registered directory that is gone gives 'file_missing'.
    if (errorCode(error) === 'ENOENT') return { kind: workspace === undefined ? 'workspace_missing' : 'file_missing' };
    return { kind: 'error', message: errorMessage(error) };
  }
}
