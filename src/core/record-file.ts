import { jsonText, readJsonOrSetAside } from '@corvask/base/json-file.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from './logger.ts';

export interface RecordFileOptions<T> {
  path: string;
  /** Begins the name of every line logged about this file. */
  name: string;
  logger: StructuredLogger;
  version: number;
  /** The member that holds the list. */
  key: string;
  /** Gives undefined for a row that this release does not know; such a row stays in the file. */
  parse: (row: unknown) => T | undefined;
  mode?: number;
  /** Whether the text ends with a line end (default true). */
  lineEnd?: boolean;
}

/**
 * A growing list of records in one JSON file that only this process writes. Memory is ahead of the file: a write that
 * fails is logged, and the next one carries everything. The whole file is written each time, but only what changed is
 * turned into text again, so that a change to a long list costs little more than the write.
 */
export class RecordFile<T extends object> {
  readonly records: readonly T[];
  readonly #rows: unknown[];
  /** The text of each `blockSize` rows, empty where one of them has changed. */
  readonly #blocks: (Buffer | undefined)[] = [];
  readonly #options: RecordFileOptions<T>;
  readonly #file: SnapshotFile;

  private constructor(options: RecordFileOptions<T>, rows: unknown[], records: T[]) {
    this.records = records;
    this.#rows = rows;
    this.#options = options;
    this.#file = new SnapshotFile(options.path, () => this.#content(), options.mode === undefined ? {} : { mode: options.mode });
  }

  /** Only a missing file is an empty list; one that cannot be used is set aside with a warning. */
  static async open<T extends object>(options: RecordFileOptions<T>): Promise<RecordFile<T>> {
    const { path, name, key, logger, parse } = options;
    const schema = z.looseObject({ [key]: z.array(z.unknown()) });
    const stored = await readJsonOrSetAside(path, schema, { [key]: [] }, (message) => logger.warn(`${name}.set_aside`, { message }));
    const records: T[] = [];
    const rows = (stored[key] as unknown[]).map((row) => {
      const record = parse(row);
      if (record !== undefined) records.push(record);
      return record ?? row;
    });
    if (records.length < rows.length) logger.warn(`${name}.unknown_records`, { path, count: rows.length - records.length });
    return new RecordFile(options, rows, records);
  }

  async add(record: T): Promise<void> {
    (this.records as T[]).push(record);
    this.#rows.push(record);
    await this.save(record);
  }

  /** To be called after every change to records, with those that changed. */
  async save(...changed: T[]): Promise<void> {
    for (const record of changed) this.#blocks[Math.floor(this.#rows.lastIndexOf(record) / blockSize)] = undefined;
    try {
      await this.#file.save();
    } catch (err) {
      this.#options.logger.warn(`${this.#options.name}.flush_failed`, { err });
    }
  }

  #content(): Buffer[] {
    const { version, key, lineEnd = true } = this.#options;
    // The frame is what an empty list looks like; the rows go between its brackets.
    const frame = jsonText({ version, [key]: [] });
    const end = frame.lastIndexOf(']');
    for (let index = 0; index * blockSize < this.#rows.length; index += 1) this.#blocks[index] ??= this.#blockText(index);
    const tail = `${this.#rows.length > 0 ? '\n  ' : ''}${frame.slice(end)}`;
    return [
      Buffer.from(frame.slice(0, end)),
      ...this.#blocks.filter((block) => block !== undefined),
      Buffer.from(lineEnd ? tail : tail.trimEnd()),
    ];
  }

  #blockText(index: number): Buffer {
    const rows = this.#rows.slice(index * blockSize, (index + 1) * blockSize);
    // As a list of its own, a block has the indentation that its rows need but for one step, and brackets around them.
    const list = JSON.stringify(rows, null, 2).slice(1, -2).replaceAll('\n', '\n  ');
    return Buffer.from(index === 0 ? list : `,${list}`);
  }
}

const blockSize = 250;
