// The reports that agents leave for the owner: a log of entries, and beside it what he has read of them.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { InvalidFileError, loadJsonFile, jsonText } from '@corvask/base/json-file.ts';
import { fileStamp, OwnFile } from '@corvask/base/own-file.ts';
import { readJsonLinesBackwards } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { InboxOrigin } from './inbox-origin.ts';
import type { StructuredLogger } from './logger.ts';
import { readStored, foreignChangeListener } from './stored-file.ts';
import { RecordLog } from './record-log.ts';
import { portionsOf } from './record-portions.ts';

/** From where an entry comes. */
export interface InboxAuthor {
  workspaceId: string;
  workspaceLabel?: string | undefined;
  origin?: InboxOrigin | undefined;
}

export interface InboxInput extends InboxAuthor {
  /** Markdown that may refer to files of the workspace. */
  body: string;
  /** By path, what those files were when the entry was written. */
  fileRevisions?: Record<string, string> | undefined;
}

/** For texts of agents and brokers in a report of our own, where they must not act as Markdown: "&rdquo;" would end their quotation. */
export const withoutMarkdown = (text: string): string => text.replace(/[*[\]`<>]|~~|&(?=#?\w+;)/g, ' ');

export interface InboxEntry extends InboxInput {
  id: string;
  /** Epoch milliseconds, like `readAt`, which unread entries lack. */
  ts: number;
  readAt?: number;
}

export interface InboxQuery {
  workspaceId?: string | undefined;
  unread?: boolean | undefined;
  /** Only what the runs of that Issue have reported. */
  issue?: { workspaceId: string; issueId: string } | undefined;
  /** Only entries older than this one, which has to fit the query itself. */
  before?: string | undefined;
  limit?: number | undefined;
}

interface InboxPage {
  entries: InboxEntry[];
  hasMore: boolean;
  /** The entry after which the list goes on. */
  before?: string;
  /** Of all that are unread, when these were asked for. */
  unread?: number;
}

export interface InboxReader {
  /** The newest first. */
  read(query?: Omit<InboxQuery, 'issue'>): Promise<InboxPage>;
  get(id: string): Promise<InboxEntry | null>;
}

export type InboxStore = Awaited<ReturnType<typeof createInboxStore>>;

type ReadMarks = ReadonlyMap<string, number>;

const entriesPath = (home: string) => join(home, 'data', 'inbox', 'entries.jsonl');
const marksPath = (home: string) => join(home, 'data', 'inbox', 'read-state.json');

/** For processes that only look. Marks that cannot be read count as none: the entries are what matters. */
export const createInboxReader = ({ home }: { home: string }): InboxReader =>
  readerOf(home, async () => {
    try {
      return marksIn(await loadJsonFile(marksPath(home)));
    } catch (error) {
      if (error instanceof InvalidFileError) return new Map();
      throw error;
    }
  });

/** The one store that writes. Marks that cannot be used are set aside with a warning, and everything is unread then. */
export async function createInboxStore({
  home,
  log,
  onProgress,
}: {
  home: string;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  onProgress?: (done: number) => void;
}) {
  let marks = marksIn(await readStored(marksPath(home), (content) => content, log));
  const marksFile = new OwnFile(marksPath(home), foreignChangeListener(log));
  const listsOf = (entry: InboxEntry) => [
    listNames.workspace(entry.workspaceId),
    ...(marks.has(entry.id) ? [] : [listNames.unread]),
    ...(entry.origin?.issueId ? [listNames.issue(entry.origin.issueWorkspaceId ?? entry.workspaceId, entry.origin.issueId)] : []),
  ];
  const entries = await RecordLog.open<InboxEntry>({
    path: entriesPath(home),
    parse: (line) => (isEntry(line) ? line : undefined),
    id: ({ id }) => id,
    at: () => 0, // in the order of their arrival, whatever the clock said then
    indexVersion: 2,
    lists: listsOf,
    basis: () => fileStamp(marksPath(home)),
    sync: true,
    dropsFailedWrites: true, // an agent whose report was refused sends it again
    log,
    onProgress,
  });
  const writes = new WriteQueue();
  const appended = new Set<(entry: InboxEntry) => void>();
  const removed = new Set<(id: string) => void>();

  const changeMarks = async (ids: readonly string[], change: (next: Map<string, number>, id: string) => void) => {
    const next = new Map(marks);
    /** Of a deleted entry only the mark is left. */
    const changed = ids.flatMap((id) => {
      const entry = entries.get(id);
      return entry === undefined ? [] : [[id, listsOf(entry)] as const];
    });
    for (const id of ids) change(next, id);
    await marksFile.replace(jsonText({ version: 1, read: Object.fromEntries(next) }));
    marks = next;
    for (const [id, before] of changed) entries.updateLists(id, before);
  };
  /** A listener that fails changes nothing: the entry is stored already. */
  const notifyListeners = <T>(listeners: Iterable<(news: T) => void>, news: T) => {
    for (const listener of listeners) {
      try {
        listener(news);
      } catch (err) {
        log.warn('inbox.listener_failed', { err });
      }
    }
  };

  return {
    /** The newest first. */
    async read({ workspaceId, unread, issue, before, limit = 100 }: InboxQuery = {}): Promise<InboxPage> {
      const lists = [
        issue && listNames.issue(issue.workspaceId, issue.issueId),
        unread && listNames.unread,
        workspaceId && listNames.workspace(workspaceId),
      ];
      const [list, ...others] = lists.filter((name) => Boolean(name)) as string[];
      if (before !== undefined && !entries.isIn([list, ...others], entries.get(before))) return { entries: [], hasMore: false };
      const page = entries.pageOf({ list, before, limit, isWanted: (entry) => entries.isIn(others, entry) });
      return {
        entries: page.items.map((entry) => withReadMark(entry, marks)),
        hasMore: page.before !== undefined,
        ...(page.before !== undefined && { before: page.before }),
        ...(unread && others.length === 0 && { unread: entries.count(listNames.unread) }),
      };
    },

    async get(id: string): Promise<InboxEntry | null> {
      const entry = entries.get(id);
      return entry === undefined ? null : withReadMark(entry, marks);
    },

    async append(input: InboxInput): Promise<InboxEntry> {
      if (!input.workspaceId) throw new Error('InboxStore.append: workspaceId is required');
      if (typeof input.body !== 'string' || input.body.trim() === '') throw new Error('InboxStore.append: non-empty body is required');
      const entry: InboxEntry = { ...input, id: randomUUID(), ts: Date.now() };
      await writes.run(() => entries.put(entry));
      notifyListeners(appended, entry);
      return entry;
    },

    /** These give false when there is no such entry. */
    markRead: (id: string, readAt: number = Date.now()): Promise<boolean> =>
      writes.run(async () => {
        if (entries.get(id) === undefined) return false;
        await changeMarks([id], (next) => next.set(id, readAt));
        return true;
      }),
    markUnread: (id: string): Promise<boolean> =>
      writes.run(async () => {
        if (entries.get(id) === undefined) return false;
        if (marks.has(id)) await changeMarks([id], (next) => next.delete(id));
        return true;
      }),
    /** Marks what is unread of this entry and all before it: what came later, the owner hasn't seen. */
    markReadUpTo: (id: string, readAt: number = Date.now()): Promise<boolean> =>
      writes.run(async () => {
        if (entries.get(id) === undefined) return false;
        const older = Array.from(entries.each(listNames.unread, id), (entry) => entry.id);
        await changeMarks(marks.has(id) ? older : [id, ...older], (next, one) => next.set(one, readAt));
        return true;
      }),

    /** Gives false when there was no such entry. */
    async delete(id: string): Promise<boolean> {
      const isDeleted = await writes.run(async () => {
        if (entries.get(id) === undefined || !(await entries.remove(id))) return false;
        // The entry is deleted, even when its mark can't be.
        if (marks.has(id))
          await changeMarks([id], (next) => next.delete(id)).catch((err: unknown) => log.warn('inbox.mark_left_over', { err }));
        return true;
      });
      if (isDeleted) notifyListeners(removed, id);
      return isDeleted;
    },

    close: (): Promise<void> => entries.close(),

    /** Both call the listener once the file has changed, and give the way to stop listening. */
    onAppended(listener: (entry: InboxEntry) => void): () => void {
      appended.add(listener);
      return () => void appended.delete(listener);
    },
    onRemoved(listener: (id: string) => void): () => void {
      removed.add(listener);
      return () => void removed.delete(listener);
    },
  };
}

const listNames = {
  unread: 'unread',
  workspace: (workspaceId: string) => `in ${workspaceId}`,
  issue: (workspaceId: string, issueId: string) => `issue ${workspaceId} ${issueId}`,
};

function readerOf(home: string, readMarks: () => Promise<ReadMarks>): InboxReader {
  async function* newestFirst() {
    for (const path of portionsOf(entriesPath(home))) {
      for await (const value of readJsonLinesBackwards(path)) if (isEntry(value)) yield value;
    }
  }
  return {
    async read({ workspaceId, unread = false, before, limit = 100 } = {}) {
      const marks = await readMarks();
      const entries: InboxEntry[] = [];
      let reached = before === undefined;
      for await (const entry of newestFirst()) {
        if (workspaceId !== undefined && entry.workspaceId !== workspaceId) continue;
        if (unread && marks.has(entry.id)) continue;
        if (!reached) {
          reached = entry.id === before;
          continue;
        }
        if (entries.length >= limit) return { entries, hasMore: true };
        entries.push(withReadMark(entry, marks));
      }
      return { entries, hasMore: false };
    },
    async get(id) {
      for await (const entry of newestFirst()) if (entry.id === id) return withReadMark(entry, await readMarks());
      return null;
    },
  };
}

function withReadMark(entry: InboxEntry, marks: ReadMarks): InboxEntry {
  const readAt = marks.get(entry.id);
  return readAt === undefined ? entry : { ...entry, readAt };
}

const isEntry = (value: unknown): value is InboxEntry =>
  isRecord(value) && typeof value['id'] === 'string' && typeof value['workspaceId'] === 'string' && typeof value['body'] === 'string';

function marksIn(content: unknown): Map<string, number> {
  const read = isRecord(content) && isRecord(content['read']) ? Object.entries(content['read']) : [];
  return new Map(read.filter((mark): mark is [string, number] => typeof mark[1] === 'number' && mark[1] > 0));
}
