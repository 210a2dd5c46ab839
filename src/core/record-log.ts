// Records whose number only grows: one a line, appended and never rewritten, in files that are cut into portions. An index beside
// them finds single records without reading the files. It is rebuilt from them whenever it does not fit, so it may be deleted.
import { createHash } from 'node:crypto';
import { constants, existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { FileWriteError, syncDirectory, syncFile } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { addNewest } from '@corvask/base/forget-oldest.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { JsonLinesWriter, type JsonLinesOptions } from '@corvask/base/json-lines.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { StructuredLogger } from './logger.ts';
import { notReadableText } from './stored-file.ts';
import { RecordIndex, type IndexedRecordPlace, type RecordPlace } from './record-index.ts';
import {
  blankCutLine,
  eraseLine,
  fileSize,
  isFileReplaced,
  mayOpen,
  OpenFiles,
  readPiece,
  PIECE_BYTES,
  portionCount,
  portionPath,
  type Portion,
} from './record-portions.ts';

export interface RecordLogOptions<T> extends JsonLinesOptions {
  /** The first portion, such as "runs.jsonl"; the next ones are "runs.2.jsonl" and so on. */
  path: string;
  /** Gives undefined for a line that this release does not know; it stays in the file. */
  parse: (line: unknown) => T | undefined;
  id: (record: T) => string;
  /** Lists are ordered by this, as a rule epoch milliseconds. */
  at: (record: T) => number;
  /** The lists that the record belongs to besides that of all. */
  lists?: (record: T) => readonly string[];
  /** Tells apart what `lists` depends on besides the record, such as the version of another file. For another one, the lists are made anew. */
  basis?: () => string | undefined;
  /** To be raised whenever `at` or `lists` gives something else for records that are there already. */
  indexVersion?: number;
  /** A record that the disk refuses is dropped. Otherwise it can still be found, and is written with the next one. */
  dropsFailedWrites?: boolean;
  /**
   * For logs that take many records in a row and never remove one or change its lists: the index goes to the disk every few minutes, which
   * spares it most writes. Meanwhile another process that opens the log makes an index of its own in memory.
   */
  indexesLate?: boolean;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  /** Called while much is indexed, with the share of the files that is done. */
  onProgress?: ((done: number) => void) | undefined;
  portionBytes?: number;
}

/** What every paged read takes and gives. */
export interface PageRequest {
  page?: number | undefined;
  pageSize?: number | undefined;
}

export interface Page<T> {
  entries: T[];
  total: number;
  page: number;
  pageSize: number;
  totalPages: number;
}

export interface ListPageRequest<T> extends Omit<RecordQuery, 'until'> {
  isWanted?: ((record: T) => boolean) | undefined;
}

/** Part of a list. `before` names the record after which the list goes on; at the end of the list there is none. */
export interface ListPage<T> {
  items: T[];
  before?: string | undefined;
}

export interface RecordQuery {
  /** One of the lists that the records name; without it all records are meant. */
  list?: string | undefined;
  /** Only what comes after this record, which is named by its id. */
  before?: string | undefined;
  /** Only records whose `at` is not above that. */
  until?: number | undefined;
  limit: number;
}

/** A record that the index may not have yet. Its `record` is undefined when it was removed. */
interface UnindexedRecord<T> {
  readonly record: T | undefined;
  isWritten: boolean;
}

const PORTION_BYTES = 64 * 1024 * 1024;
/** With more than this to index, the index gets more memory until it is done. */
const BULK_BYTES = 8 * PIECE_BYTES;
const RECORDS_PER_READ = 500;
const MAX_RECENTLY_READ = 1000;

/** A changed record is put again: the last line of an id counts. Reads give it at once, before it is in the file. */
export class RecordLog<T extends object> {
  readonly #options: RecordLogOptions<T>;
  readonly #index: RecordIndex;
  readonly #unindexed = new Map<string, UnindexedRecord<T>>();
  /** The ids of records that the disk has refused so far. */
  readonly #unwritten = new Set<string>();
  #appendsUnderway = 0;
  readonly #indexingQueue = new WriteQueue();
  /** Records that were read lately, each with its place, so that frequent ones are not read again. */
  readonly #recentlyRead = new Map<string, { portion: number; start: number; record: T }>();
  readonly #portions: Portion[] = [];
  /** False when part of the log is unreadable. A record that seems missing may exist: don't create it again. */
  hasAllRecords = true;
  /** Lines that are no JSON, as far as the files were read. */
  #damagedLines = 0;
  /** What the index had before it was made anew. */
  #previousIndex = { records: 0, bytes: 0 };
  #hasToldLoss = false;
  #isEndChecked = false;
  /** The first portion that the index may not have whole. */
  #portionToIndex = 0;
  #isReindexing = false;
  /** The next indexing, as long as it has not begun: all calls until then share it. */
  #nextIndexing: Promise<void> | undefined;
  #writer: JsonLinesWriter;

  private constructor(options: RecordLogOptions<T>) {
    this.#options = options;
    const { path, indexVersion = 1, log } = options;
    mkdirSync(dirname(path), { recursive: true });
    this.#index = new RecordIndex({
      path: path.replace(/\.jsonl$/, '.index'),
      version: indexVersion,
      onUnusable: (err) => log.warn('record_log.index_made_anew', { path, err }),
      onDamaged: (err) => this.#reindex(err),
      commitsLate: options.indexesLate,
    });
    for (let number = 0; number < portionCount(path); number += 1) {
      const portion = portionPath(path, number);
      const isReadable = mayOpen(portion, constants.O_RDONLY);
      this.hasAllRecords &&= isReadable;
      if (!isReadable) log.tellOwner('record_log.not_readable', notReadableText(portion, 'it is no file, or one of another user'));
      this.#portions.push({ path: isReadable ? portion : '', indexed: this.#index.sizeOf(number) });
    }
    if (this.#index.basis !== this.#currentBasis()) this.#clearIndex('the lists depend on something that has changed');
    if (this.#lastPortion.path === '' || !mayOpen(this.#lastPortion.path, constants.O_WRONLY)) this.#beginPortion();
    this.#writer = new JsonLinesWriter(this.#lastPortion.path, options);
  }

  /** Settles once everything that the files hold can be found. */
  static async open<T extends object>(options: RecordLogOptions<T>): Promise<RecordLog<T>> {
    const log = new RecordLog(options);
    await log.#indexNewLines();
    return log;
  }

  get(id: string): T | undefined {
    const unindexed = this.#unindexed.get(id);
    return unindexed === undefined ? this.#recordAt(this.#index.find(id)) : unindexed.record;
  }

  /** To be awaited before something that seems missing is created: a damaged part of the log or its index may be read anew at this moment. */
  async catchUp(): Promise<void> {
    await this.#indexNewLines();
  }

  /** The newest first. With equal times, records that the index may not have come first. */
  newest({ list = '', before, until, limit }: RecordQuery): T[] {
    const at = (record: T) => this.#at(record);
    const isListed = (record: T) => this.#listsOf(record).has(list);
    const unindexed = [...this.#unindexed.values()].toReversed();
    const last = before === undefined ? { at: until ?? Infinity, seq: Infinity, place: -1 } : this.#placeOf(before, unindexed);
    if (last === undefined) return [];
    const newer = unindexed.flatMap(({ record }, place) => {
      const isLater = record !== undefined && (at(record) < last.at || (at(record) === last.at && place > last.place));
      return isLater && isListed(record) ? [record] : [];
    });
    const stored = this.#recordsAt(this.#index.newest(list, last, limit + unindexed.length));
    const indexed = stored.filter((record) => !this.#unindexed.has(this.#options.id(record)) && isListed(record));
    return (newer.length === 0 ? indexed : [...newer, ...indexed].toSorted((a, b) => at(b) - at(a))).slice(0, limit);
  }

  /** The place of a record in the order of its current `at`, which may differ from the indexed one. */
  #placeOf(id: string, unindexed: readonly UnindexedRecord<T>[]): { at: number; seq: number; place: number } | undefined {
    const unindexedRecord = this.#unindexed.get(id);
    if (unindexedRecord?.record !== undefined)
      return { at: this.#at(unindexedRecord.record), seq: Infinity, place: unindexed.indexOf(unindexedRecord) };
    const indexed = this.#index.find(id);
    return indexed && { ...indexed, place: Infinity };
  }

  /** The records whose `at` is above the given one, the oldest first: for callers that have had all before. */
  since(at: number, { list = '', limit }: Pick<RecordQuery, 'list' | 'limit'>): T[] {
    const unindexed = [...this.#unindexed.values()].flatMap(({ record }) =>
      record !== undefined && this.#at(record) > at && this.#listsOf(record).has(list) ? [record] : [],
    );
    const indexed = this.#recordsAt(this.#index.since(list, at, limit)).filter((record) => !this.#unindexed.has(this.#options.id(record)));
    return [...indexed, ...unindexed].toSorted((a, b) => this.#at(a) - this.#at(b)).slice(0, limit);
  }

  /** Page 1 holds the newest records, a page past the last holds none. */
  page(list: string | undefined, request: PageRequest): Page<T> {
    const page = Math.max(1, request.page ?? 1);
    const pageSize = Math.max(1, request.pageSize ?? 100);
    const skip = Math.min((page - 1) * pageSize, Number.MAX_SAFE_INTEGER); // the index takes no larger number
    const entries =
      this.#unindexed.size === 0
        ? this.#recordsAt(this.#index.newest(list ?? '', undefined, pageSize, skip))
        : this.newest({ list, limit: skip + pageSize }).slice(skip);
    const total = this.count(list);
    return { entries, total, page, pageSize, totalPages: Math.max(1, Math.ceil(total / pageSize)) };
  }

  /** All of a list, the newest first: for work that has to see each. Memory holds a page of them at a time. */
  *each(list?: string, before?: string, perRead = RECORDS_PER_READ): Generator<T> {
    for (let page = this.newest({ list, before, limit: perRead }); page.length > 0;) {
      yield* page;
      page = this.newest({ list, before: this.#options.id(page.at(-1)!), limit: perRead });
    }
  }

  /** Whether a record stands in all of these lists. */
  isIn(lists: readonly (string | undefined)[], record: T | undefined): boolean {
    return record !== undefined && lists.every((list = '') => this.#listsOf(record).has(list));
  }

  /** The newest of a list that are wanted. Those left out don't count towards the limit. */
  pageOf({ list, before, limit, isWanted = () => true }: ListPageRequest<T>): ListPage<T> {
    const items: T[] = [];
    for (const record of this.each(list, before, Math.min(limit + 1, RECORDS_PER_READ))) {
      if (!isWanted(record)) continue;
      if (items.length >= limit) return { items, before: this.#options.id(items.at(-1) ?? record) };
      items.push(record);
    }
    return { items };
  }

  /** The ids of a whole list, the newest first. The records themselves are not read. */
  ids(list = ''): string[] {
    const unindexed = [...this.#unindexed].filter(([, { record }]) => record !== undefined && this.#listsOf(record).has(list));
    const indexed = this.#index.newest(list, undefined, -1).filter(({ id }) => !this.#unindexed.has(id));
    return [...unindexed.map(([id]) => id).toReversed(), ...indexed.map(({ id }) => id)];
  }

  count(list = ''): number {
    let count = this.#index.count(list);
    for (const [id, { record }] of this.#unindexed) {
      const stored = this.#recordAt(this.#index.find(id));
      count += Number(this.isIn([list], record)) - Number(this.isIn([list], stored));
    }
    return count;
  }

  /** Settles once the record is in the file. */
  put(record: T): Promise<void> {
    return this.#write(this.#options.id(record), record);
  }

  /** Puts a record that is not there yet. */
  async addMissing(record: T): Promise<void> {
    const id = this.#options.id(record);
    if (!this.#unindexed.has(id) && this.#index.find(id) === undefined) await this.put(record);
  }

  /** Writes what the disk has refused so far. */
  async flush(): Promise<void> {
    const refused = [...this.#unwritten];
    this.#unwritten.clear();
    await Promise.all(refused.map((id) => this.#append(id)));
    await this.#indexNewLines();
  }

  /** Settles once a power cut can take nothing of what was written. */
  async sync(): Promise<void> {
    for (const { path } of this.#portions) if (existsSync(path)) await syncFile(path);
    await syncDirectory(dirname(this.#options.path));
  }

  /** For lists that depend on more than the record: to be called after each such change, with the lists that it stood in before. */
  updateLists(id: string, before: readonly string[]): void {
    const place = this.#index.find(id);
    const stored = this.#recordAt(place);
    if (place === undefined || stored === undefined) return;
    this.#index.inOneStep(place.portion, this.#portions[place.portion]!.indexed, () =>
      this.#index.put(place, this.#listsOf(stored), { place, lists: new Set(['', ...before]) }),
    );
    this.#index.setBasis(this.#currentBasis());
  }

  /** Removes a record, and its text from the file. False when there is none. */
  async remove(id: string): Promise<boolean> {
    if (this.get(id) === undefined) return false;
    await this.#write(id, undefined);
    return true;
  }

  async close(): Promise<void> {
    await this.#writer.idle();
    await this.#indexingQueue.run(() => this.#index.close());
  }

  async #write(id: string, record: T | undefined): Promise<void> {
    this.#unindexed.delete(id); // the newest are the last
    this.#unindexed.set(id, { record, isWritten: false });
    if (this.#lastPortion.indexed >= (this.#options.portionBytes ?? PORTION_BYTES) && this.#appendsUnderway === 0) this.#beginPortion();
    this.#unwritten.add(id);
    await this.flush();
  }

  async #append(id: string): Promise<void> {
    const unindexed = this.#unindexed.get(id);
    if (unindexed === undefined) return;
    if (!this.#isEndChecked) blankCutLine(this.#lastPortion.path, this.#lastPortion.indexed);
    this.#isEndChecked = true;
    this.#appendsUnderway += 1;
    try {
      await this.#writer.append(unindexed.record ?? { removed: id });
      unindexed.isWritten = true;
    } catch (error) {
      if (error instanceof FileWriteError && !this.#options.dropsFailedWrites) this.#unwritten.add(id);
      else if (this.#unindexed.get(id) === unindexed) this.#unindexed.delete(id); // as the option says, or since it has no JSON form
      throw error;
    } finally {
      this.#appendsUnderway -= 1;
    }
  }

  get #lastPortion(): Portion {
    return this.#portions.at(-1)!;
  }

  #beginPortion(): void {
    this.#portions.push({ path: portionPath(this.#options.path, this.#portions.length), indexed: 0 });
    this.#writer = new JsonLinesWriter(this.#lastPortion.path, this.#options);
  }

  /** 0 for a record without a valid time, which another program may have written. */
  #at(record: T): number {
    return this.#options.at(record) || 0;
  }

  #listsOf(record: T): Set<string> {
    return new Set(['', ...(this.#options.lists?.(record) ?? [])]);
  }

  #currentBasis(): number {
    const text = this.#options.basis?.();
    return text === undefined ? 0 : createHash('sha256').update(text).digest().readUIntBE(0, 6);
  }

  #clearIndex(reason: unknown): void {
    this.#options.log.warn('record_log.index_made_anew', { path: this.#options.path, reason });
    this.#previousIndex = {
      records: Math.max(this.#previousIndex.records, this.#index.count('')),
      bytes: Math.max(this.#previousIndex.bytes, this.#indexedBytes()),
    };
    this.#damagedLines = 0;
    this.#index.clear();
    this.#index.setBasis(this.#currentBasis());
    this.#recentlyRead.clear();
    this.#portionToIndex = 0;
    for (const portion of this.#portions) portion.indexed = 0;
  }

  /** Brings the index up to the end of the files, to which other processes may have written. Gives other work its turns. */
  #indexNewLines(): Promise<void> {
    this.#nextIndexing ??= this.#indexingQueue.run(async () => {
      this.#nextIndexing = undefined;
      const written = [...this.#unindexed].filter(([, { isWritten }]) => isWritten);
      if (!(await this.#indexPortions())) return; // the unindexed records stay in memory, where they are found
      for (const [id, unindexed] of written) if (this.#unindexed.get(id) === unindexed) this.#unindexed.delete(id);
    });
    return this.#nextIndexing;
  }

  async #indexPortions(): Promise<boolean> {
    try {
      if (this.#portions.slice(this.#portionToIndex).some(isFileReplaced)) this.#clearIndex('another file is in the place of the log');
      // The last line of an id counts, so no portion may be read after a later one.
      const unread = this.#portions.findIndex(({ path, indexed }, number) => number >= this.#portionToIndex && fileSize(path) > indexed);
      if (unread >= 0 && this.#portions.slice(unread + 1).some(({ indexed }) => indexed > 0)) {
        this.#clearIndex('an earlier portion has more than it had');
      }
      const isMuch = sum(this.#portions.slice(this.#portionToIndex).map(({ path, indexed }) => fileSize(path) - indexed)) > BULK_BYTES;
      if (isMuch) this.#index.setBulkMode(true);
      for (; ; this.#portionToIndex += 1) {
        while (this.#indexPiece(this.#portionToIndex)) {
          this.#tellProgress();
          await setImmediate();
        }
        if (this.#portionToIndex === this.#portions.length - 1) break;
      }
      if (isMuch) this.#index.setBulkMode(false);
      this.#tellLoss();
      return true;
    } catch (err) {
      this.#options.log.warn('record_log.not_indexed', { path: this.#options.path, err });
      const goesOn = errorCode(err) === 'ERR_SQLITE_ERROR' && this.#index.restartInMemory();
      for (const [number, portion] of this.#portions.entries()) portion.indexed = this.#index.sizeOf(number);
      this.#portionToIndex = 0;
      return goesOn && this.#indexPortions();
    }
  }

  /** Of the files that can be read. */
  #indexedBytes(): number {
    return sum(this.#portions.map(({ path, indexed }) => (path === '' ? 0 : indexed)));
  }

  #tellLoss(): void {
    const { path, log } = this.#options;
    const { records, bytes } = this.#previousIndex;
    // Counting reads much of the index, for which a start from a slow disk would wait longest: only one that was made anew can lack something.
    const missing = Math.max(this.#damagedLines, records === 0 ? 0 : records - this.#index.count(''));
    if (!this.hasAllRecords || this.#hasToldLoss || (missing <= 0 && this.#indexedBytes() >= bytes)) return;
    this.#hasToldLoss = true;
    const what = missing > 0 ? `${missing} ${missing === 1 ? 'record is' : 'records are'}` : 'the latest changes of its records are';
    log.tellOwner('record_log.damaged', `${path} is damaged or an older copy: ${what} missing. A backup may have them.`);
  }

  /** Indexes the next piece of a portion. False at its end. */
  #indexPiece(number: number): boolean {
    const portion = this.#portions[number]!;
    const { bytes, isEnd } = readPiece(portion.path, portion.indexed);
    if (bytes.length === 0) return false;
    this.#index.inOneStep(number, portion.indexed + bytes.length, () => {
      for (let start = 0; start < bytes.length;) {
        const lineEnd = bytes.indexOf(0x0a, start);
        const end = lineEnd < 0 ? bytes.length : lineEnd;
        const text = bytes.toString('utf8', start, end);
        const line = jsonValue(text);
        if (line === undefined && text.trim() !== '') this.#damagedLines += 1;
        this.#indexLine(line, {
          portion: number,
          start: portion.indexed + start,
          length: end - start,
        });
        start = end + 1;
      }
    });
    portion.indexed += bytes.length;
    return !isEnd;
  }

  #indexLine(line: unknown, where: Omit<RecordPlace, 'id' | 'at'>): void {
    const removed = isRecord(line) && Object.keys(line).length === 1 ? line['removed'] : undefined;
    const record = typeof removed === 'string' ? undefined : this.#options.parse(line);
    if (typeof removed !== 'string' && record === undefined) return;
    const id = record === undefined ? String(removed) : this.#options.id(record);
    const place = this.#index.find(id);
    if (place !== undefined) this.#recentlyRead.delete(id); // a caller that got this object may have changed it
    const stored = this.#recordAt(place);
    const before = place && { place, lists: stored === undefined ? new Set(['']) : this.#listsOf(stored) };
    if (record !== undefined) {
      this.#index.put({ ...where, id, at: this.#at(record) }, this.#listsOf(record), before);
    } else if (before !== undefined) {
      this.#index.remove(before);
      if (stored !== undefined) eraseLine(this.#portions[before.place.portion]!.path, before.place);
    }
  }

  #recordAt(place: IndexedRecordPlace | undefined): T | undefined {
    return place && this.#recordsAt([place])[0];
  }

  /** The records at these places. When the files were replaced meanwhile, they are indexed anew. */
  #recordsAt(places: readonly IndexedRecordPlace[]): T[] {
    using files = new OpenFiles();
    let isSound = true;
    const records = places.flatMap((place) => {
      const { id, portion, start, length } = place;
      const recent = this.#recentlyRead.get(id);
      if (recent?.portion === portion && recent.start === start) return [recent.record];
      const line = jsonValue(files.text(this.#portions[portion]?.path, start, length));
      const record = line === undefined ? undefined : this.#options.parse(line);
      isSound &&= line !== undefined && (record === undefined || this.#options.id(record) === id);
      if (record === undefined || this.#options.id(record) !== id) return [];
      addNewest(this.#recentlyRead, id, { portion, start, record }, MAX_RECENTLY_READ);
      return [record];
    });
    if (!isSound) this.#reindex('a line is not where it was');
    return records;
  }

  #reindex(reason: unknown): void {
    if (this.#isReindexing) return;
    this.#isReindexing = true;
    void this.#indexingQueue
      .run(() => this.#clearIndex(reason))
      .then(() => this.#indexNewLines())
      .finally(() => (this.#isReindexing = false));
  }

  #tellProgress(): void {
    const { onProgress } = this.#options;
    if (onProgress === undefined) return;
    const [done, all] = [this.#portions.map(({ indexed }) => indexed), this.#portions.map(({ path }) => fileSize(path))].map(sum);
    onProgress(Math.min(1, done! / Math.max(1, all!)));
  }
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
