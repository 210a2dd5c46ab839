// What an agent has added to its own records of conversations, which are files of JSON lines in one directory.
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import { readLinesBackwards } from '@corvask/base/json-lines.ts';

const TAIL_ENTRIES_PER_FILE = 6;

export interface TranscriptDelta {
  file: string;
  /** In bytes; 0 for a new file. */
  sizeBefore: number;
  sizeAfter: number;
  /** Its last entries; as text where they are no JSON. */
  tail: unknown[];
}

/** The sizes of the regular files with fitting names; what cannot be read is left out. */
export async function snapshotJsonlSizes(directory: string | null, names: RegExp | undefined): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  if (directory === null) return sizes;
  for (const name of await readdir(directory).catch(() => [])) {
    if (names !== undefined && !names.test(name)) continue;
    const stats = await stat(join(directory, name)).catch(() => undefined);
    if (stats?.isFile()) sizes.set(name, stats.size);
  }
  return sizes;
}

export async function collectJsonlDelta(
  directory: string | null,
  names: RegExp | undefined,
  before: ReadonlyMap<string, number>,
): Promise<TranscriptDelta[]> {
  const deltas: TranscriptDelta[] = [];
  for (const [file, sizeAfter] of await snapshotJsonlSizes(directory, names)) {
    const sizeBefore = before.get(file) ?? 0;
    if (sizeAfter <= sizeBefore) continue;
    const tail = await lastEntries(join(directory ?? '', file)).catch(() => undefined);
    if (tail !== undefined) deltas.push({ file, sizeBefore, sizeAfter, tail });
  }
  return deltas;
}

async function lastEntries(path: string): Promise<unknown[]> {
  const entries: unknown[] = [];
  for await (const line of readLinesBackwards(path)) {
    if (line.trim() === '') continue;
    entries.unshift(parsed(line));
    if (entries.length === TAIL_ENTRIES_PER_FILE) break;
  }
  return entries;
}

function parsed(line: string): unknown {
  try {
    return parseForeignJson(line);
  } catch {
    return line;
  }
}
