import { gunzipSync } from 'node:zlib';
import { errorCode } from '@corvask/base/error-code.ts';
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { readWorkspaceBytesNow } from '../workspace-files.ts';
import type { ManagedFileSnapshot, ManagedSnapshot } from './managed-files.ts';

/** Of all files together. The skills and templates of the system have a hundredth of it. */
export const MAX_SNAPSHOT_BYTES = 32 << 20;
const MAX_FILES = 10_000;

/** Undefined when there is none, or one of another form. A few kilobytes may unpack to more than the system has memory. */
export function readSnapshot({ workspace, path }: { workspace: string; path: string }): ManagedSnapshot | undefined {
  const packed = readWorkspaceBytesNow(workspace, path, { maxBytes: MAX_SNAPSHOT_BYTES });
  if (packed === undefined) return undefined;
  let text: string;
  try {
    text = gunzipSync(packed, { maxOutputLength: MAX_SNAPSHOT_BYTES }).toString();
  } catch (error) {
    if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') return undefined;
    throw error;
  }
  const stored = parseForeignJson(text);
  if (!isRecord(stored) || stored['schemaVersion'] !== 1 || !isRecord(stored['files'])) return undefined;
  const files = Object.entries(stored['files']);
  const areFiles = files.length <= MAX_FILES && files.every((entry): entry is [string, ManagedFileSnapshot] => isManagedFile(entry[1]));
  return areFiles ? new Map(files) : undefined;
}

const kinds: readonly unknown[] = ['file', 'missing', 'other'] satisfies ManagedFileSnapshot['kind'][];

/** Its values are plain ones, so that the whole is no larger than it looks. */
const isManagedFile = (value: unknown): value is ManagedFileSnapshot =>
  isRecord(value) &&
  kinds.includes(value['kind']) &&
  typeof value['fingerprint'] === 'string' &&
  Object.values(value).every((field) => typeof field !== 'object') &&
  (value['kind'] !== 'file' || typeof value['content'] === 'string');
