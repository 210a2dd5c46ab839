// Append-only logs: one JSON value a line. A crash can cut the last line short; readers skip it and writers go on below it.
import { createReadStream, fstatSync } from 'node:fs';
import { mkdir, open, type FileHandle } from 'node:fs/promises';
import { dirname } from 'node:path';
import { FileWriteError, syncDirectory, writeFileAtomic } from './atomic-file.ts';
import { errorCode } from './error-code.ts';
import { parseForeignJson } from './foreign-json.ts';
import { withFileName, openForeignFile } from './read-text.ts';

export interface JsonLinesOptions {
  /** The mode of the file, also of one that is there already. */
  mode?: number;
  /** Put each batch on the disk before answering (default false). */
  sync?: boolean;
}

/** The writing side of one log. Lines asked for while a write runs go out together in the next one, in order. */
export class JsonLinesWriter {
  readonly path: string;
  readonly #options: JsonLinesOptions;
  #pending: { text: string; replaces: boolean; done: () => void; failed: (error: unknown) => void }[] = [];
  #running: Promise<void> | undefined;
  /** How long the file was after the last write; it ends with a line then. */
  #end: number | undefined;

  constructor(path: string, options: JsonLinesOptions = {}) {
    this.path = path;
    this.#options = options;
  }

  /** How long the file was after the last write of this writer. */
  get size(): number {
    return this.#end ?? 0;
  }

  /** Settles once the line is in the file; the value's text is made at once. */
  append(value: unknown): Promise<void> {
    return this.#enqueue([value], false);
  }

  /** Puts these lines in the place of everything asked for so far, in one step; lines asked for later come after them. */
  replace(values: readonly unknown[]): Promise<void> {
    return this.#enqueue(values, true);
  }

  #enqueue(values: readonly unknown[], replaces: boolean): Promise<void> {
    const text = values.map((value) => `${JSON.stringify(value)}\n`).join('');
    return new Promise((done, failed) => {
      this.#pending.push({ text, replaces, done, failed });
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
        const replaced = batch.findLastIndex(({ replaces }) => replaces);
        const text = batch.slice(Math.max(replaced, 0)).map((change) => change.text);
        await (replaced < 0 ? this.#append(text.join('')) : this.#replace(text.join('')));
        for (const { done } of batch) done();
      } catch (error) {
        const writeError = new FileWriteError(this.path, error);
        for (const { failed } of batch) failed(writeError);
      }
    }
    this.#running = undefined;
  }

  async #replace(text: string): Promise<void> {
    await writeFileAtomic(this.path, text, this.#options);
    this.#end = Buffer.byteLength(text);
  }

  async #append(text: string): Promise<void> {
    const file = await this.#open();
    try {
      const { size, mode } = fstatSync(file.fd); // the file is open: going through another thread would cost more than the answer
      const wantedMode = this.#options.mode ?? mode;
      if (this.#end === undefined && (mode & 0o7777) !== (wantedMode & 0o7777)) await file.chmod(wantedMode).catch(() => undefined); // some disks know no modes
      const bytes = Buffer.from(size === this.#end || (await endsWithLine(file, size)) ? text : `\n${text}`);
      try {
        await file.appendFile(bytes);
        if (this.#options.sync) await file.datasync();
        if (this.#options.sync && size === 0 && this.#end !== 0) await syncDirectory(dirname(this.path));
      } catch (error) {
        await file.truncate(size).catch(() => undefined); // a line whose write was reported as failed must not appear later
        throw error;
      }
      this.#end = size + bytes.length;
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

async function endsWithLine(file: FileHandle, size: number): Promise<boolean> {
  if (size === 0) return true;
  const { buffer } = await file.read(Buffer.alloc(1), 0, 1, size - 1);
  return buffer[0] === 0x0a;
}

/** The lines of a text file, one after another; none when it is missing. Memory holds one piece of the file at a time. */
export async function* readLines(path: string): AsyncGenerator<string> {
  for await (const lines of linePieces(path)) yield* lines;
}

/** The same from the last line to the first. Who stops early leaves the rest of the file unread. */
export async function* readLinesBackwards(path: string): AsyncGenerator<string> {
  for await (const lines of linePiecesBackwards(path)) yield* lines;
}

/** The values of a log in order. Blank lines are skipped; so are lines that are no JSON, after telling `onBadLine`. */
export async function* readJsonLines(path: string, onBadLine?: (line: string) => void): AsyncGenerator<unknown> {
  for await (const lines of linePieces(path)) yield* parseLines(lines, onBadLine);
}

/** The same of a log that another program keeps, without lines that are too large to be a record. */
export async function* readForeignJsonLines(path: string): AsyncGenerator<unknown> {
  for await (const lines of linePieces(path)) yield* parseLines(lines, undefined, (line) => parseForeignJson(line, MAX_VALUES));
}

/** The same from the newest value to the oldest. Who stops early leaves the rest of the file unread. */
export async function* readJsonLinesBackwards(path: string): AsyncGenerator<unknown> {
  for await (const lines of linePiecesBackwards(path)) yield* parseLines(lines);
}

function* parseLines(
  lines: readonly string[],
  onBadLine?: (line: string) => void,
  parse: (line: string) => unknown = JSON.parse,
): Generator<unknown> {
  for (const line of lines) {
    if (line.trim() === '') continue;
    let value: unknown;
    try {
      value = parse(line);
    } catch {
      onBadLine?.(line);
      continue;
    }
    yield value;
  }
}

const pieceBytes = 1 << 16;
/** No log of ours has such a line. In that of another program it counts as a blank one: it might not even fit into a text. */
const MAX_LINE = 64 << 20;
const MAX_VALUES = 500_000;

/** The lines as they come off the disk, many at once: waiting for each line would cost more than parsing it. */
async function* linePieces(path: string): AsyncGenerator<string[]> {
  /** What was read of the line that goes on in a later piece; joined once, since a line may be as long as the file. */
  let rest: string[] = [];
  let length = 0;
  try {
    for await (const chunk of createReadStream(path, { fd: openForeignFile(path), encoding: 'utf8', highWaterMark: pieceBytes })) {
      const [first = '', ...lines] = String(chunk).split('\n');
      length += first.length;
      if (length <= MAX_LINE) rest.push(first);
      else rest = [];
      const last = lines.pop();
      if (last === undefined) continue;
      yield [rest.join(''), ...lines];
      rest = [last];
      ({ length } = last);
    }
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw withFileName(error, path);
  }
  const last = rest.join('');
  if (last !== '') yield [last];
}

async function* linePiecesBackwards(path: string): AsyncGenerator<string[]> {
  try {
    await using file = await open(path);
    /** What was read of the line whose beginning comes with a later piece. */
    let rest: Buffer[] = [];
    let length = 0;
    for (let end = (await file.stat()).size; end > 0; end -= pieceBytes) {
      const start = Math.max(0, end - pieceBytes);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(end - start), 0, end - start, start);
      const piece = buffer.subarray(0, bytesRead);
      const lineEnd = piece.indexOf(0x0a);
      length += piece.length - (lineEnd + 1);
      if (length > MAX_LINE) rest = [];
      if (lineEnd === -1) {
        if (length <= MAX_LINE) rest.push(piece);
        continue;
      }
      const known = length <= MAX_LINE ? piece.length : piece.lastIndexOf(0x0a) + 1;
      const lines = Buffer.concat([piece.subarray(lineEnd + 1, known), ...rest.toReversed()]).toString();
      rest = [piece.subarray(0, lineEnd)];
      length = lineEnd;
      yield lines.split('\n').toReversed();
    }
    yield [Buffer.concat(rest.toReversed()).toString()];
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw withFileName(error, path);
  }
}
