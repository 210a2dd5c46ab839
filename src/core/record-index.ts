// Where the records of a log lie and in which lists they stand, in a database of its own. All of it can be made anew from the log.
import { closeSync, openSync, rmSync, statSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { errorCode } from '@corvask/base/error-code.ts';

export interface RecordPlace {
  id: string;
  at: number;
  /** The portion of the log, the first being 0, and the bytes of the line in it. */
  portion: number;
  start: number;
  length: number;
}

/** A place with its number in the index. */
export interface IndexedRecordPlace extends RecordPlace {
  seq: number;
}

export interface RecordIndexOptions {
  path: string;
  /** An index of another version is begun anew. */
  version: number;
  /** Called with the reason when the index file can't be used. The index begins anew. */
  onUnusable: (error: unknown) => void;
  /** Called when a query or a late commit has failed. Its records seem missing until the index is rebuilt. */
  onDamaged: (error: unknown) => void;
  /** Many changes go to the disk together, after minutes. */
  commitsLate?: boolean | undefined;
}

/** Lists are ordered by `at`, and where that is equal by the order in which the records came. */
const tables = `
  CREATE TABLE portions(number INTEGER PRIMARY KEY, size INTEGER NOT NULL);
  CREATE TABLE records(seq INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, at REAL NOT NULL, portion INTEGER, start INTEGER, length INTEGER);
  CREATE TABLE lists(name TEXT, at REAL, seq INTEGER, PRIMARY KEY(name, at, seq)) WITHOUT ROWID;`;

/** In the table of portions: the number of the file that the index was made in. */
const FILE_NUMBER_ROW = -1;
/** There, too: a number for what the lists depend on besides the records. */
const BASIS_ROW = -2;
const CACHE_KB = 4096;
const IN_MEMORY = ':memory:';
/** A commit writes whole pages, so small ones spare the disk. An index that was made with larger ones keeps them. */
const PAGE_BYTES = 1024;
/** Still some 10 KB for a single record in four lists, and hardly more for its neighbours with it. */
const CHANGES_PER_LATE_COMMIT = 1000;
const LATE_COMMIT_MS = 300_000;
/** While much is indexed, a change is a whole piece of the log. */
const CHANGES_PER_BULK_COMMIT = 50;

export class RecordIndex {
  readonly #options: RecordIndexOptions;
  /** The index file, or memory when the disk refuses it. */
  #path: string;
  #database: ReturnType<typeof openTables>;
  #isBulk = false;
  /** Queries see these changes. What a crash takes of them is indexed again. */
  #changesSinceCommit = 0;
  #lateCommit: NodeJS.Timeout | undefined;
  /** The lengths of the lists that were counted before. */
  readonly #counts = new Map<string, number>();

  constructor(options: RecordIndexOptions) {
    this.#options = options;
    this.#path = options.path;
    this.#database = this.#open();
  }

  #open() {
    const { version, onUnusable } = this.#options;
    const path = this.#path;
    try {
      return openTables(path, version);
    } catch (error) {
      onUnusable(error);
      removeFiles(path);
    }
    try {
      return openTables(path, version);
    } catch {
      this.#path = IN_MEMORY;
      return openTables(IN_MEMORY, version);
    }
  }

  /** Empties the index, such as after its file was damaged. */
  clear(): void {
    this.#counts.clear();
    this.#changesSinceCommit = 0;
    this.#database.close();
    removeFiles(this.#options.path);
    this.#database = this.#open();
  }

  /** Goes on in memory with an empty index, and deletes its file. False when it is in memory already. */
  restartInMemory(): boolean {
    if (this.#path === IN_MEMORY) return false;
    this.#path = IN_MEMORY;
    this.#isBulk = false;
    this.clear();
    return true;
  }

  /** Closes the files. Later queries find nothing, and what is put later is indexed at the next start. */
  close(): void {
    try {
      this.#commit();
    } catch {
      // The disk refuses these changes. The next start indexes them.
    }
    this.#counts.clear();
    this.#database.close();
    this.#database = openTables(IN_MEMORY, this.#options.version);
  }

  /** While much is indexed: more memory and fewer commits. What a crash loses is indexed again. */
  setBulkMode(isBulk: boolean): void {
    this.#isBulk = isBulk;
    this.#database.run(`PRAGMA cache_size = -${isBulk ? 32_768 : CACHE_KB}`);
    if (isBulk) return;
    this.#commit();
    this.#database.run('PRAGMA wal_checkpoint(TRUNCATE)');
  }

  /** What the lists were made with; 0 unless it was set. */
  get basis(): number {
    return this.sizeOf(BASIS_ROW);
  }

  setBasis(basis: number): void {
    this.#database.setSize.run(BASIS_ROW, basis);
  }

  /** How much of a portion is indexed. */
  sizeOf(portion: number): number {
    return Number(this.#database.size.get(portion)?.['size'] ?? 0);
  }

  find(id: string): IndexedRecordPlace | undefined {
    return this.#queryOr(() => this.#database.find.get(id) as IndexedRecordPlace | undefined, undefined);
  }

  /** Those that come after `before` in the list, or all, without the first `skip`. */
  newest(list: string, before: Pick<IndexedRecordPlace, 'at' | 'seq'> | undefined, limit: number, skip = 0): IndexedRecordPlace[] {
    const { at, seq } = before ?? { at: Infinity, seq: 0 };
    return this.#queryOr(() => this.#database.newest.all(list, at, seq, limit, skip) as unknown as IndexedRecordPlace[], []);
  }

  /** Those after a moment, the oldest first. */
  since(list: string, at: number, limit: number): IndexedRecordPlace[] {
    return this.#queryOr(() => this.#database.since.all(list, at, limit) as unknown as IndexedRecordPlace[], []);
  }

  count(list: string): number {
    const count = this.#counts.get(list) ?? this.#queryOr(() => Number(this.#database.count.get(list)?.['count'] ?? 0), 0);
    this.#counts.set(list, count);
    return count;
  }

  /** Gives `failed` when the index is damaged. */
  #queryOr<Answer>(ask: () => Answer, failed: Answer): Answer {
    try {
      return ask();
    } catch (error) {
      this.#options.onDamaged(error);
      return failed;
    }
  }

  /** Runs `changes` and notes that the portion is indexed up to `size`, as one step: all of it is kept or nothing. */
  inOneStep(portion: number, size: number, changes: () => void): void {
    if (this.#changesSinceCommit === 0) this.#database.begin.run();
    this.#changesSinceCommit += 1;
    try {
      this.#database.beginStep.run();
      changes();
      this.#database.setSize.run(portion, size);
      this.#database.endStep.run();
    } catch (error) {
      this.#counts.clear();
      if (!this.#database.undoStep()) this.#changesSinceCommit = 0;
      throw error;
    } finally {
      const changesPerCommit = this.#isBulk ? CHANGES_PER_BULK_COMMIT : this.#options.commitsLate ? CHANGES_PER_LATE_COMMIT : 1;
      if (this.#changesSinceCommit >= changesPerCommit) this.#commit();
      else this.#lateCommit ??= setTimeout(() => this.#commitLate(), LATE_COMMIT_MS).unref();
    }
  }

  #commitLate(): void {
    try {
      this.#commit();
    } catch (error) {
      this.restartInMemory(); // in the file, later changes would hide that these are missing
      this.#options.onDamaged(error);
    }
  }

  #commit(): void {
    clearTimeout(this.#lateCommit);
    this.#lateCommit = undefined;
    if (this.#changesSinceCommit === 0) return;
    this.#changesSinceCommit = 0;
    try {
      this.#database.commit.run();
    } catch (error) {
      this.#counts.clear();
      this.#database.giveUp();
      throw error;
    }
  }

  /** `before` tells where and in which lists the record has stood up to now. */
  put(place: RecordPlace, lists: ReadonlySet<string>, before?: { place: IndexedRecordPlace; lists: ReadonlySet<string> }): void {
    const { id, at, portion, start, length } = place;
    let seq = before?.place.seq;
    if (seq === undefined) seq = Number(this.#database.add.run(id, at, portion, start, length).lastInsertRowid);
    else this.#database.move.run(at, portion, start, length, seq);
    const hasMoved = before?.place.at !== at;
    for (const list of before?.lists ?? []) if (hasMoved || !lists.has(list)) this.#removeFromList(list, before!.place);
    for (const list of lists) if (hasMoved || !before.lists.has(list)) this.#addToList(list, at, seq);
  }

  remove({ place, lists }: { place: IndexedRecordPlace; lists: ReadonlySet<string> }): void {
    this.#database.remove.run(place.seq);
    for (const list of lists) this.#removeFromList(list, place);
  }

  #addToList(list: string, at: number, seq: number): void {
    this.#recount(list, Number(this.#database.enter.run(list, at, seq).changes));
  }

  #removeFromList(list: string, { at, seq }: IndexedRecordPlace): void {
    this.#recount(list, -Number(this.#database.leave.run(list, at, seq).changes));
  }

  #recount(list: string, change: number): void {
    const count = this.#counts.get(list);
    if (count !== undefined) this.#counts.set(list, count + change);
  }
}

function openTables(path: string, version: number) {
  if (path !== IN_MEMORY) closeSync(openSync(path, 'a', 0o600)); // SQLite gives its other files the same mode
  const wasClosed = !statSync(`${path}-wal`, { throwIfNoEntry: false })?.size;
  const database = new DatabaseSync(path);
  try {
    // A new index doesn't wait for the disk. If a power cut leaves only part of it, it is made anew.
    database.exec(`PRAGMA page_size = ${PAGE_BYTES}; PRAGMA synchronous = OFF; PRAGMA journal_mode = WAL`);
    database.exec(`PRAGMA busy_timeout = 1000; PRAGMA cache_size = -${CACHE_KB}`);
    const storedVersion = Number(database.prepare('PRAGMA user_version').get()?.['user_version']);
    if (storedVersion !== 0 && storedVersion !== version) throw new Error(`it is of version ${storedVersion}`);
    const inode = path === IN_MEMORY ? 0 : Number(BigInt.asUintN(32, statSync(path, { bigint: true }).ino));
    if (storedVersion === 0) {
      database.exec(`BEGIN; ${tables} INSERT INTO portions VALUES(${FILE_NUMBER_ROW}, ${inode}); PRAGMA user_version = ${version}; COMMIT`);
    }
    database.exec('PRAGMA synchronous = NORMAL'); // what a power cut loses from here on is indexed again
    // A copy made while the system ran can mix pages of several moments. Only the file's number shows for sure that it is a copy.
    const madeIn = database.prepare('SELECT size FROM portions WHERE number = ?').get(FILE_NUMBER_ROW)?.['size'];
    if (madeIn !== inode) throw new Error('it is a copy');
    // Such a copy may have been put back into the place of the original.
    if (!wasClosed && !isSound(database)) throw new Error('its parts do not fit each other');
    const place = 'records.seq, records.id, records.at, records.portion, records.start, records.length';
    return {
      close: () => database.close(),
      run: (sql: string) => database.exec(sql),
      giveUp: () => database.isTransaction && database.exec('ROLLBACK'), // after some errors it has done so itself
      /** False when the error has undone everything since the last commit. */
      undoStep: () => {
        if (database.isTransaction) database.exec('ROLLBACK TO step; RELEASE step');
        return database.isTransaction;
      },
      begin: database.prepare('BEGIN IMMEDIATE'),
      beginStep: database.prepare('SAVEPOINT step'),
      endStep: database.prepare('RELEASE step'),
      commit: database.prepare('COMMIT'),
      size: database.prepare('SELECT size FROM portions WHERE number = ?'),
      setSize: database.prepare('INSERT INTO portions VALUES(?, ?) ON CONFLICT DO UPDATE SET size = excluded.size'),
      find: database.prepare(`SELECT ${place} FROM records WHERE id = ?`),
      add: database.prepare('INSERT INTO records(id, at, portion, start, length) VALUES(?, ?, ?, ?, ?)'),
      move: database.prepare('UPDATE records SET at = ?, portion = ?, start = ?, length = ? WHERE seq = ?'),
      remove: database.prepare('DELETE FROM records WHERE seq = ?'),
      enter: database.prepare('INSERT OR IGNORE INTO lists VALUES(?, ?, ?)'),
      leave: database.prepare('DELETE FROM lists WHERE name = ? AND at = ? AND seq = ?'),
      newest: database.prepare(
        `SELECT ${place} FROM lists CROSS JOIN records USING(seq)
         WHERE name = ? AND (lists.at, lists.seq) < (?, ?) ORDER BY lists.at DESC, lists.seq DESC LIMIT ? OFFSET ?`,
      ),
      since: database.prepare(
        `SELECT ${place} FROM lists CROSS JOIN records USING(seq) WHERE name = ? AND lists.at > ? ORDER BY lists.at, lists.seq LIMIT ?`,
      ),
      count: database.prepare('SELECT count(*) AS count FROM lists WHERE name = ?'),
    };
  } catch (error) {
    database.close();
    throw error;
  }
}

function isSound(database: DatabaseSync): boolean {
  const { quick_check: found } = database.prepare('PRAGMA quick_check(1)').get() ?? {};
  const counted = database.prepare("SELECT (SELECT count(*) FROM records) = (SELECT count(*) FROM lists WHERE name = '') AS fits").get();
  return found === 'ok' && counted?.['fits'] === 1;
}

function removeFiles(path: string): void {
  for (const end of ['', '-wal', '-shm']) {
    try {
      rmSync(path + end, { force: true });
    } catch (error) {
      if (errorCode(error) === undefined) throw error;
    }
  }
}
