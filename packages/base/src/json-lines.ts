// Append-only logs: one JSON value a line. A crash can cut the last line short; readers skip it and writers go on below it.
import { createReadStream } from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { syncDirectory } from './atomic-file.ts';
import { errorCode } from './error-code.ts';

export interface JsonLinesOptions {
  mode?: number;
  /** Put each batch on the disk before answering (default false). */
  sync?: boolean;
}

/** The writing side of one log. Lines asked for while a write runs go out together in the next one, in order. */
export class JsonLinesWriter {
  readonly path: string;
  readonly #options: JsonLinesOptions;
  /** A change without text empties the log. */
  #pending: { text?: string; done: () => void; failed: (error: unknown) => void }[] = [];
  #running: Promise<void> | undefined;
  #endsWithLine = false;

  constructor(path: string, options: JsonLinesOptions = {}) {
    this.path = path;
    this.#options = options;
  }

  /** Settles once the line is in the file; the value's text is made at once. */
  append(value: unknown): Promise<void> {
    return this.#ask({ text: `${JSON.stringify(value)}\n` });
  }

  /** Empties the log of everything asked for so far; lines asked for later stay. */
  clear(): Promise<void> {
    return this.#ask({});
  }

  #ask(change: { text?: string }): Promise<void> {
    return new Promise((done, failed) => {
      this.#pending.push({ ...change, done, failed });
      this.#running ??= this.#drain();
    });
  }

  /** Settles once everything asked for so far is written or has failed. */
  async idle(): Promise<void> {
    await this.#running;
  }

  async #drain(): Promise<void> {
    await Promise.resolve(); // lets calls of the same turn join the first batch
    while (this.#pending.length > 0) {
      const batch = this.#pending;
      this.#pending = [];
      try {
        const cleared = batch.findLastIndex(({ text }) => text === undefined);
        const lines = batch.slice(cleared + 1).map(({ text }) => text);
        await this.#write(lines.join(''), cleared >= 0);
        for (const { done } of batch) done();
      } catch (error) {
        this.#endsWithLine = false;
        for (const { failed } of batch) failed(error);
      }
    }
    this.#running = undefined;
  }

  async #write(text: string, clear: boolean): Promise<void> {
    const file = await this.#open();
    try {
      let created = false;
      if (clear) {
        await file.truncate();
      } else if (!this.#endsWithLine) {
        const { size } = await file.stat();
        created = size === 0;
        const last = Buffer.alloc(1);
        if (size > 0) await file.read(last, 0, 1, size - 1);
        if (size > 0 && last[0] !== 0x0a) await file.appendFile('\n');
      }
      await file.appendFile(text);
      this.#endsWithLine = true;
      if (this.#options.sync && text !== '') await file.datasync();
      if (this.#options.sync && created) await syncDirectory(dirname(this.path));
    } finally {
      await file.close();
    }
  }

  async #open() {
    const mode = this.#options.mode ?? 0o666;
    try {
      return await open(this.path, 'a+', mode);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      await mkdir(dirname(this.path), { recursive: true });
      return open(this.path, 'a+', mode);
    }
  }
}

/** The lines of a text file, one after another; none when it is missing. Memory holds one piece of the file at a time. */
export async function* readLines(path: string, start = 0): AsyncGenerator<string> {
  for await (const lines of linePieces(path, start)) yield* lines;
}

/** The values of a log in order. Blank lines are skipped; so are lines that are no JSON, after telling `onBadLine`. */
export async function* readJsonLines(path: string, onBadLine?: (line: string) => void): AsyncGenerator<unknown> {
  for await (const lines of linePieces(path, 0)) {
    for (const line of lines) {
      if (line.trim() === '') continue;
      let value: unknown;
      try {
        value = JSON.parse(line);
      } catch {
        onBadLine?.(line);
        continue;
      }
      yield value;
    }
  }
}

/** The lines as they come off the disk, many at once: waiting for each line would cost more than parsing it. */
async function* linePieces(path: string, start: number): AsyncGenerator<string[]> {
  let rest = '';
  try {
    for await (const chunk of createReadStream(path, { encoding: 'utf8', start, highWaterMark: 1 << 16 })) {
      const lines = (rest + String(chunk)).split('\n');
      rest = lines.pop() ?? '';
      yield lines;
    }
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw error;
  }
  if (rest !== '') yield [rest];
}
