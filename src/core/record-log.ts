// Records whose number only grows: one a line, appended and never rewritten, in files that are cut into portions. An index beside
// them finds the few that somebody asks for; it is made anew from the files whenever it does not fit them, and may be deleted.
import { constants, existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { FileWriteError, syncDirectory, syncFile } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { JsonLinesWriter, type JsonLinesOptions } from '@corvask/base/json-lines.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { StructuredLogger } from './logger.ts';
import { notReadable } from './owner-notices.ts';
import { RecordIndex, type FoundPlace, type RecordPlace } from './record-index.ts';
import {
  blank,
  bytesOf,
  isAnother,
  isUsable,
  OpenFiles,
  pieceOf,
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
  /** What lists are ordered by, as a rule epoch milliseconds. */
  at: (record: T) => number;
  /** The lists that the record belongs to besides that of all. */
  lists?: (record: T) => readonly string[];
  /** To be raised whenever `at` or `lists` gives something else for records that are there already. */
  indexVersion?: number;
  /** What the disk refuses has not happened. Otherwise it counts all the same, and goes out with the next. */
  forgetsRefused?: boolean;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  /** Told while much is read in, with the share of the files that is done. */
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

export interface RecordQuery {
  /** One of the lists that the records name; without it all records are meant. */
  list?: string | undefined;
  /** Only what comes after this record, which is named by its id. */
  before?: string | undefined;
  /** Only records whose `at` is not above that. */
  until?: number | undefined;
  limit: number;
}

/** A record that the index may not have yet; one that was removed is undefined. */
interface Held<T> {
  readonly record: T | undefined;
  isWritten: boolean;
}

const PORTION_BYTES = 64 * 1024 * 1024;
/** From here on the index is given more memory for the while. */
const MUCH_BYTES = 8 * PIECE_BYTES;
const PAGE = 500;
const KNOWN = 1000;

/** A record that has changed is put again: the last line of an id counts. What was put is seen at once. */
export class RecordLog<T extends object> {
  readonly #options: RecordLogOptions<T>;
  readonly #index: RecordIndex;
  readonly #held = new Map<string, Held<T>>();
  /** What the disk did not take. */
  readonly #refused = new Set<string>();
  #goingOut = 0;
  readonly #reads = new WriteQueue();
  /** Records that were read lately, with where they lay. */
  readonly #known = new Map<string, { portion: number; start: number; record: T }>();
  readonly #portions: Portion[] = [];
  /** False while some of the records cannot be read: what is missing then must not be made anew. */
  isWhole = true;
  /** The portions before this one are in the index, all of them. */
  #reading = 0;
  #isReadAnew = false;
  /** A look at the files that has not begun: whoever wants one shares it. */
  #nextRead: Promise<void> | undefined;
  #writer: JsonLinesWriter;

  private constructor(options: RecordLogOptions<T>) {
    this.#options = options;
    const { path, indexVersion = 1, log } = options;
    mkdirSync(dirname(path), { recursive: true });
    this.#index = new RecordIndex({
      path: path.replace(/\.jsonl$/, '.index'),
      version: indexVersion,
      onUnusable: (err) => log.warn('record_log.index_made_anew', { path, err }),
      onDamaged: (err) => this.#readAnew(err),
    });
    for (let number = 0; number < portionCount(path); number += 1) {
      const portion = portionPath(path, number);
      const isReadable = isUsable(portion, constants.O_RDONLY);
      this.isWhole &&= isReadable;
      if (!isReadable) log.tellOwner('record_log.not_readable', notReadable(portion, 'it is no file, or one of another user'));
      this.#portions.push({ path: isReadable ? portion : '', indexed: this.#index.sizeOf(number) });
    }
    if (this.#last.path === '' || !isUsable(this.#last.path, constants.O_WRONLY)) this.#beginPortion();
    this.#writer = new JsonLinesWriter(this.#last.path, options);
  }

  /** Settles once everything that the files hold can be found. */
  static async open<T extends object>(options: RecordLogOptions<T>): Promise<RecordLog<T>> {
    const log = new RecordLog(options);
    await log.#readIn();
    return log;
  }

  get(id: string): T | undefined {
    const held = this.#held.get(id);
    return held === undefined ? this.#stored(this.#index.find(id)) : held.record;
  }

  /** The newest first; of one moment those first that the index may not have. */
  newest({ list = '', before, until, limit }: RecordQuery): T[] {
    const at = (record: T) => this.#at(record);
    const isListed = (record: T) => this.#listsOf(record).has(list);
    const held = [...this.#held.values()].toReversed();
    const last = before === undefined ? { at: until ?? Infinity, seq: Infinity, place: -1 } : this.#placeOf(before, held);
    if (last === undefined) return [];
    const newer = held.flatMap(({ record }, place) => {
      const isLater = record !== undefined && (at(record) < last.at || (at(record) === last.at && place > last.place));
      return isLater && isListed(record) ? [record] : [];
    });
    const stored = this.#read(this.#index.newest(list, last, limit + held.length));
    const others = stored.filter((record) => !this.#held.has(this.#options.id(record)) && isListed(record));
    return (newer.length === 0 ? others : [...newer, ...others].toSorted((a, b) => at(b) - at(a))).slice(0, limit);
  }

  /** Where a record stands now: it may have gone back since it was indexed, as the machine's clock does. */
  #placeOf(id: string, held: readonly Held<T>[]): { at: number; seq: number; place: number } | undefined {
    const own = this.#held.get(id);
    if (own?.record !== undefined) return { at: this.#at(own.record), seq: Infinity, place: held.indexOf(own) };
    const indexed = this.#index.find(id);
    return indexed && { ...indexed, place: Infinity };
  }

  /** Those whose `at` is above the given one, the oldest first: for whoever has seen all before. */
  since(at: number, { list = '', limit }: Pick<RecordQuery, 'list' | 'limit'>): T[] {
    const held = [...this.#held.values()].flatMap(({ record }) =>
      record !== undefined && this.#at(record) > at && this.#listsOf(record).has(list) ? [record] : [],
    );
    const others = this.#read(this.#index.since(list, at, limit)).filter((record) => !this.#held.has(this.#options.id(record)));
    return [...others, ...held].toSorted((a, b) => this.#at(a) - this.#at(b)).slice(0, limit);
  }

  /** Page 1 holds the newest records, a page past the last holds none. */
  page(list: string | undefined, request: PageRequest): Page<T> {
    const page = Math.max(1, request.page ?? 1);
    const pageSize = Math.max(1, request.pageSize ?? 100);
    const skip = (page - 1) * pageSize;
    const entries =
      this.#held.size === 0
        ? this.#read(this.#index.newest(list ?? '', undefined, pageSize, skip))
        : this.newest({ list, limit: skip + pageSize }).slice(skip);
    const total = this.count(list);
    return { entries, total, page, pageSize, totalPages: Math.max(1, Math.ceil(total / pageSize)) };
  }

  /** All of a list, the newest first: for work that has to see each. Memory holds a page of them at a time. */
  *each(list?: string, before?: string): Generator<T> {
    for (let page = this.newest({ list, before, limit: PAGE }); page.length > 0;) {
      yield* page;
      page = this.newest({ list, before: this.#options.id(page.at(-1)!), limit: PAGE });
    }
  }

  count(list = ''): number {
    let count = this.#index.count(list);
    for (const [id, { record }] of this.#held) {
      const stored = this.#stored(this.#index.find(id));
      for (const [version, change] of [
        [stored, -1],
        [record, 1],
      ] as const) {
        if (version !== undefined && this.#listsOf(version).has(list)) count += change;
      }
    }
    return count;
  }

  /** Settles once the record is in the file. */
  put(record: T): Promise<void> {
    return this.#write(this.#options.id(record), record);
  }

  /** Puts a record that is not there yet. */
  async add(record: T): Promise<void> {
    const id = this.#options.id(record);
    if (!this.#held.has(id) && this.#index.find(id) === undefined) await this.put(record);
  }

  /** Writes what the disk has refused so far. */
  async flush(): Promise<void> {
    const refused = [...this.#refused];
    this.#refused.clear();
    await Promise.all(refused.map((id) => this.#append(id)));
    await this.#readIn();
  }

  /** Settles once a power cut can take nothing of what was written. */
  async sync(): Promise<void> {
    for (const { path } of this.#portions) if (existsSync(path)) await syncFile(path);
    await syncDirectory(dirname(this.#options.path));
  }

  /** For lists that depend on more than the record: to be called after each such change, with the lists that it stood in before. */
  relist(id: string, before: readonly string[]): void {
    const place = this.#index.find(id);
    const stored = this.#stored(place);
    if (place === undefined || stored === undefined) return;
    this.#index.take(place.portion, this.#portions[place.portion]!.indexed, () =>
      this.#index.put(place, this.#listsOf(stored), { place, lists: new Set(['', ...before]) }),
    );
  }

  /** What the record said is gone from its file too. False when there is none. */
  async remove(id: string): Promise<boolean> {
    if (this.get(id) === undefined) return false;
    await this.#write(id, undefined);
    return true;
  }

  async close(): Promise<void> {
    await this.#writer.idle();
    await this.#reads.run(() => this.#index.close());
  }

  async #write(id: string, record: T | undefined): Promise<void> {
    this.#held.delete(id); // the newest are the last
    this.#held.set(id, { record, isWritten: false });
    if (this.#last.indexed >= (this.#options.portionBytes ?? PORTION_BYTES) && this.#goingOut === 0) this.#beginPortion();
    this.#refused.add(id);
    await this.flush();
  }

  async #append(id: string): Promise<void> {
    const held = this.#held.get(id);
    if (held === undefined) return;
    this.#goingOut += 1;
    try {
      await this.#writer.append(held.record ?? { removed: id });
      held.isWritten = true;
    } catch (error) {
      if (error instanceof FileWriteError && !this.#options.forgetsRefused) this.#refused.add(id);
      else if (this.#held.get(id) === held) this.#held.delete(id); // otherwise no line can be made of it
      throw error;
    } finally {
      this.#goingOut -= 1;
    }
  }

  get #last(): Portion {
    return this.#portions.at(-1)!;
  }

  #beginPortion(): void {
    this.#portions.push({ path: portionPath(this.#options.path, this.#portions.length), indexed: 0 });
    this.#writer = new JsonLinesWriter(this.#last.path, this.#options);
  }

  /** Others may have written what has no time. */
  #at(record: T): number {
    return this.#options.at(record) || 0;
  }

  #listsOf(record: T): Set<string> {
    return new Set(['', ...(this.#options.lists?.(record) ?? [])]);
  }

  #forgetIndex(reason: unknown): void {
    this.#options.log.warn('record_log.index_made_anew', { path: this.#options.path, reason });
    this.#index.clear();
    this.#known.clear();
    this.#reading = 0;
    for (const portion of this.#portions) portion.indexed = 0;
  }

  /** Brings the index up to the end of the files, whoever wrote there. Others get their turns meanwhile. */
  #readIn(): Promise<void> {
    this.#nextRead ??= this.#reads.run(async () => {
      this.#nextRead = undefined;
      const written = [...this.#held].filter(([, { isWritten }]) => isWritten);
      if (!(await this.#readPortions())) return; // what is held can still be found
      for (const [id, held] of written) if (this.#held.get(id) === held) this.#held.delete(id);
    });
    return this.#nextRead;
  }

  async #readPortions(): Promise<boolean> {
    try {
      if (this.#portions.slice(this.#reading).some(isAnother)) this.#forgetIndex('another file is in the place of the log');
      // The last line of an id counts, so no portion may be read after a later one.
      const unread = this.#portions.findIndex(({ path, indexed }, number) => number >= this.#reading && bytesOf(path) > indexed);
      if (unread >= 0 && this.#portions.slice(unread + 1).some(({ indexed }) => indexed > 0)) {
        this.#forgetIndex('an earlier portion has more than it had');
      }
      const isMuch = sum(this.#portions.slice(this.#reading).map(({ path, indexed }) => bytesOf(path) - indexed)) > MUCH_BYTES;
      if (isMuch) this.#index.hurry(true);
      for (; ; this.#reading += 1) {
        while (this.#readPiece(this.#reading)) {
          this.#tellProgress();
          await setImmediate();
        }
        if (this.#reading === this.#portions.length - 1) break;
      }
      if (isMuch) this.#index.hurry(false);
      return true;
    } catch (err) {
      this.#options.log.warn('record_log.not_indexed', { path: this.#options.path, err });
      const goesOn = errorCode(err) === 'ERR_SQLITE_ERROR' && this.#index.leaveDisk();
      for (const [number, portion] of this.#portions.entries()) portion.indexed = this.#index.sizeOf(number);
      this.#reading = 0;
      return goesOn && this.#readPortions();
    }
  }

  /** Gives whether there may be more. */
  #readPiece(number: number): boolean {
    const portion = this.#portions[number]!;
    const { bytes, isEnd } = pieceOf(portion.path, portion.indexed);
    if (bytes.length === 0) return false;
    this.#index.take(number, portion.indexed + bytes.length, () => {
      for (let start = 0; start < bytes.length;) {
        const lineEnd = bytes.indexOf(0x0a, start);
        const end = lineEnd < 0 ? bytes.length : lineEnd;
        this.#take(jsonValue(bytes.toString('utf8', start, end)), { portion: number, start: portion.indexed + start, length: end - start });
        start = end + 1;
      }
    });
    portion.indexed += bytes.length;
    return !isEnd;
  }

  #take(line: unknown, where: Omit<RecordPlace, 'id' | 'at'>): void {
    const removed = isRecord(line) && Object.keys(line).length === 1 ? line['removed'] : undefined;
    const record = typeof removed === 'string' ? undefined : this.#options.parse(line);
    if (typeof removed !== 'string' && record === undefined) return;
    const id = record === undefined ? String(removed) : this.#options.id(record);
    const place = this.#index.find(id);
    if (place !== undefined) this.#known.delete(id); // whoever got it may have changed it since
    const stored = this.#stored(place);
    const before = place && { place, lists: stored === undefined ? new Set(['']) : this.#listsOf(stored) };
    if (record !== undefined) {
      this.#index.put({ ...where, id, at: this.#at(record) }, this.#listsOf(record), before);
    } else if (before !== undefined) {
      this.#index.remove(before);
      if (stored !== undefined) blank(this.#portions[before.place.portion]!.path, before.place);
    }
  }

  #stored(place: FoundPlace | undefined): T | undefined {
    return place && this.#read([place])[0];
  }

  /** The records at these places. Somebody may have put other files there meanwhile, which are then read in. */
  #read(places: readonly FoundPlace[]): T[] {
    using files = new OpenFiles();
    let isSound = true;
    const records = places.flatMap((place) => {
      const { id, portion, start, length } = place;
      const known = this.#known.get(id);
      if (known?.portion === portion && known.start === start) return [known.record];
      const line = jsonValue(files.text(this.#portions[portion]?.path, start, length));
      const record = line === undefined ? undefined : this.#options.parse(line);
      isSound &&= line !== undefined && (record === undefined || this.#options.id(record) === id);
      if (record === undefined || this.#options.id(record) !== id) return [];
      this.#know(id, { portion, start, record });
      return [record];
    });
    if (!isSound) this.#readAnew('a line is not where it was');
    return records;
  }

  /** What is looked at again and again need not be read each time. */
  #know(id: string, known: { portion: number; start: number; record: T }): void {
    this.#known.delete(id);
    this.#known.set(id, known);
    if (this.#known.size > KNOWN) this.#known.delete(this.#known.keys().next().value!);
  }

  #readAnew(reason: unknown): void {
    if (this.#isReadAnew) return;
    this.#isReadAnew = true;
    void this.#reads
      .run(() => this.#forgetIndex(reason))
      .then(() => this.#readIn())
      .finally(() => (this.#isReadAnew = false));
  }

  #tellProgress(): void {
    const { onProgress } = this.#options;
    if (onProgress === undefined) return;
    const [done, all] = [this.#portions.map(({ indexed }) => indexed), this.#portions.map(({ path }) => bytesOf(path))].map(sum);
    onProgress(Math.min(1, done! / Math.max(1, all!)));
  }
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
