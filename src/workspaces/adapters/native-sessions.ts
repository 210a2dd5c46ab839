// What the programs that keep a file or a directory for each conversation have in common.
import { open, readdir, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { NativeSessionFile } from '../cli-adapter.ts';
import { canonicalPath } from '@corvask/base/canonical-path.ts';

const SESSION_ID_RE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
export const isSessionId = (text: string): boolean => SESSION_ID_RE.test(text);

/** The names under which a program may know a workspace: the path that it was started with, and the one without links. */
export const workspaceSpellings = (cwd: string): string[] => [...new Set([resolve(cwd), canonicalPath(cwd)])];

/** A conversation with the time of its beginning and the size of its file or directory, undefined when there is none. */
export async function nativeSessionFile(
  agentSessionId: string,
  file: string,
  kind: 'file' | 'directory' = 'file',
): Promise<NativeSessionFile | undefined> {
  const stats = await stat(file).catch(() => undefined);
  if (stats === undefined || (kind === 'file' ? !stats.isFile() : !stats.isDirectory())) return undefined;
  // A file that was put back is younger than what it holds, and not every disk tells when one was made.
  const began = Math.min(stats.birthtimeMs || Infinity, stats.mtimeMs);
  return { agentSessionId, file, mtime: new Date(began).toISOString(), sizeBytes: stats.size };
}

/** As much holds what the program is told about itself, and the first prompt. */
const BEGINNING_BYTES = 1 << 20;

export async function readBeginning(_cwd: string, { file }: NativeSessionFile): Promise<string> {
  await using handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(BEGINNING_BYTES), 0, BEGINNING_BYTES, 0);
  return buffer.toString('utf8', 0, bytesRead);
}

/** The conversations that stand in these directories, each once; `read` gives the one behind an entry. */
export async function listSessions(
  directories: readonly string[],
  read: (directory: string, entry: string) => Promise<NativeSessionFile | undefined>,
): Promise<NativeSessionFile[]> {
  const sessions = new Map<string, NativeSessionFile>();
  for (const directory of directories) {
    const entries = await readdir(directory).catch(() => []);
    for (const session of await Promise.all(entries.map((entry) => read(directory, entry)))) {
      if (session !== undefined && !sessions.has(session.agentSessionId)) sessions.set(session.agentSessionId, session);
    }
  }
  return [...sessions.values()];
}
