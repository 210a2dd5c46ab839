// The snapshots of one account, oldest first, in files of up to 50 lines. An index beside them tells which file spans which
// time; the files are the truth, and what a crash left out of the index is read from them again.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { JsonLinesWriter, readJsonLines } from '@corvask/base/json-lines.ts';
import { fileStamp } from '@corvask/base/own-file.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { accountDir } from '#src/core/account-dir.ts';
import type { AccountSnapshot } from './account-snapshot.ts';

export const CHUNK_SIZE = 50;

const chunkSchema = z.object({
  file: z.string(),
  count: z.number(),
  startTime: z.string(),
  endTime: z.string(),
  /** Of the file that the index knows. */
  stamp: z.string().optional(),
});
const indexSchema = z.object({ version: z.literal(1), chunks: z.array(chunkSchema) });
export type SnapshotIndex = z.infer<typeof indexSchema>;
type Chunk = z.infer<typeof chunkSchema>;

/** Throws for an account id that names no directory of its own. */
export function createSnapshotStore(accountId: string, home: string) {
  const directory = join(accountDir(accountId, home), 'snapshots');
  const path = (file: string) => join(directory, file);
  const indexPath = path('index.json');
  const inOrder = <T>(task: () => Promise<T>) => inQueue(directory, task);

  async function chunkFiles(): Promise<string[]> {
    const names = await readdir(directory).catch(ifMissing([]));
    return names.filter((name) => chunkNumber(name) > 0).toSorted((a, b) => chunkNumber(a) - chunkNumber(b));
  }

  async function readIndex(): Promise<Map<string, Chunk>> {
    const stored = await loadJsonFile(indexPath).catch(() => undefined);
    return new Map(indexSchema.safeParse(stored).data?.chunks.map((chunk) => [chunk.file, chunk]));
  }

  async function snapshotsOf(file: string): Promise<AccountSnapshot[]> {
    const found: AccountSnapshot[] = [];
    for await (const value of readJsonLines(path(file))) if (isSnapshot(value)) found.push(value);
    return found;
  }

  const chunkOf = (file: string, snapshots: AccountSnapshot[]): Chunk => ({
    file,
    count: snapshots.length,
    startTime: snapshots[0]?.timestamp ?? '',
    endTime: snapshots.at(-1)?.timestamp ?? '',
    stamp: fileStamp(path(file)),
  });

  /** The chunks as they are now, to be stored in the index: what it knows of and the files lack is told once. */
  async function currentChunks(): Promise<Chunk[]> {
    const [files, indexed] = await Promise.all([chunkFiles(), readIndex()]);
    const chunks: Chunk[] = [];
    for (const file of files) {
      const known = indexed.get(file);
      chunks.push(known !== undefined && known.stamp === fileStamp(path(file)) ? known : chunkOf(file, await snapshotsOf(file)));
    }
    const counts = new Map(chunks.map(({ file, count }) => [file, count]));
    const damaged = [...indexed.values()].filter(({ file, count }) => (counts.get(file) ?? 0) < count).map(({ file }) => path(file));
    if (damaged.length > 0) {
      const message = `Records of what the account ${accountId} was worth are missing, since these files are damaged, missing or older copies: ${damaged.join(', ')}. A backup may have them.`;
      await ownerNotices(home).tell(message);
    }
    return chunks;
  }

  const saveIndex = (chunks: Chunk[]) => {
    const index: SnapshotIndex = { version: 1, chunks };
    return writeFileAtomic(indexPath, JSON.stringify(index, null, 2), { mode: 0o600, sync: false });
  };

  return {
    append: (snapshot: AccountSnapshot): Promise<void> =>
      inOrder(async () => {
        const { timestamp } = snapshot;
        const chunks = await currentChunks();
        let last = chunks.at(-1);
        if (last === undefined || last.count >= CHUNK_SIZE) {
          last = chunkOf(chunkFile(chunkNumber(last?.file ?? '') + 1), []);
          chunks.push(last);
        }
        await new JsonLinesWriter(path(last.file), { mode: 0o600 }).append(snapshot);
        Object.assign(last, {
          count: last.count + 1,
          startTime: last.startTime || timestamp,
          endTime: timestamp,
          stamp: fileStamp(path(last.file)),
        });
        await saveIndex(chunks);
      }),

    /** Gives false when no snapshot has that time. */
    deleteByTimestamp: (timestamp: string): Promise<boolean> =>
      inOrder(async () => {
        const chunks = await currentChunks();
        for (const [position, { file, startTime, endTime }] of chunks.entries()) {
          if (timestamp < startTime || timestamp > endTime) continue;
          const snapshots = await snapshotsOf(file);
          const kept = snapshots.filter((snapshot) => snapshot.timestamp !== timestamp);
          if (kept.length === snapshots.length) continue;
          if (kept.length === 0) await rm(path(file), { force: true });
          else await writeFileAtomic(path(file), kept.map((snapshot) => `${JSON.stringify(snapshot)}\n`).join(''));
          await saveIndex(chunks.toSpliced(position, 1, ...(kept.length === 0 ? [] : [chunkOf(file, kept)])));
          return true;
        }
        return false;
      }),

    /** Newest first. Reads no more files than it takes. */
    async readRange(range: { startTime?: string; endTime?: string; limit?: number } = {}): Promise<AccountSnapshot[]> {
      const { startTime = '', endTime = '\uffff', limit = Infinity } = range;
      const [files, indexed] = await Promise.all([chunkFiles(), readIndex()]);
      const found: AccountSnapshot[] = [];
      for (const file of files.toReversed()) {
        const known = file === files.at(-1) ? undefined : indexed.get(file);
        if (known !== undefined && (known.endTime < startTime || known.startTime > endTime)) continue;
        for (const snapshot of (await snapshotsOf(file)).toReversed()) {
          if (snapshot.timestamp < startTime || snapshot.timestamp > endTime) continue;
          found.push(snapshot);
          if (found.length >= limit) return found;
        }
      }
      return found;
    },
  };
}

const chunkFile = (number: number): string => `chunk-${String(number).padStart(4, '0')}.jsonl`;
const chunkNumber = (file: string): number => Number(/^chunk-(\d{4,})\.jsonl$/.exec(file)?.[1] ?? 0);

const isSnapshot = (value: unknown): value is AccountSnapshot =>
  isRecord(value) && Date.parse(String(value['timestamp'])) > 0 && isRecord(value['account']);
