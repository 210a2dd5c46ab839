// The files of a record log: portions of lines, each under its number.
import { closeSync, constants, existsSync, fstatSync, openSync, readdirSync, readSync, statSync, writeSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import type { RecordPlace } from './record-index.ts';

export interface Portion {
  /** Empty for an unreadable file, which counts as missing until the next start. */
  readonly path: string;
  /** How much of it the index has. */
  indexed: number;
  /** The number of the file that was read. */
  inode?: number | undefined;
}

export const PIECE_BYTES = 1 << 20;

/** The files of a log that are there, the newest first: for processes that only look. */
export const portionsOf = (path: string): string[] =>
  existsSync(dirname(path)) ? Array.from({ length: portionCount(path) }, (_, number) => portionPath(path, number)).toReversed() : [];

export const portionPath = (path: string, number: number): string =>
  number === 0 ? path : path.replace(/\.jsonl$/, `.${number + 1}.jsonl`);

/** At least one. A single missing portion counts as empty; a number further off is a copy's, such as "runs.20261225.jsonl". */
export function portionCount(path: string): number {
  const portionName = new RegExp(`^${RegExp.escape(basename(path, '.jsonl'))}\\.(\\d+)\\.jsonl$`);
  const numbers = readdirSync(dirname(path)).map((name) => Number(portionName.exec(name)?.[1] ?? 1));
  return numbers.toSorted((a, b) => a - b).reduce((last, number) => (number <= last + 2 ? Math.max(last, number) : last), 1);
}

/** Whether a file was exchanged or cut since it was read. Notes which file is there now, so an exchange is told only once. */
export function isFileReplaced(portion: Portion): boolean {
  const { path, indexed, inode } = portion;
  const { ino, size = 0 } = statSync(path, { throwIfNoEntry: false }) ?? {};
  portion.inode = ino;
  if (size < indexed || (inode !== undefined && ino !== inode)) return true;
  using files = new OpenFiles();
  if (indexed === 0) return false;
  // What was read ends with a line, whose end may have come with the next one.
  const end = files.text(path, indexed - 1, Math.min(2, size - indexed + 1));
  return !end.includes('\n') && end !== '}';
}

/** Reads from several files, and closes them in the end. */
export class OpenFiles implements Disposable {
  readonly #files = new Map<string, number | undefined>();

  /** Empty when the file has no such bytes. */
  text(path: string | undefined, start: number, length: number): string {
    if (path === undefined) return '';
    if (!this.#files.has(path)) this.#files.set(path, openIfAllowed(path));
    const file = this.#files.get(path);
    const bytes = Buffer.allocUnsafe(length);
    return file !== undefined && readSync(file, bytes, 0, length, start) === length ? bytes.toString() : '';
  }

  [Symbol.dispose](): void {
    for (const file of this.#files.values()) if (file !== undefined) closeSync(file);
  }
}

/** Whether this user may read or write a file; one that is not there yet counts as his, a directory or a pipe does not. */
export function mayOpen(path: string, flags: number): boolean {
  try {
    const file = openSync(path, flags | (constants.O_NONBLOCK ?? 0)); // a pipe would else wait for its other end
    const found = fstatSync(file);
    closeSync(file);
    return !found.isDirectory() && !found.isFIFO();
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

export const fileSize = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

function openIfAllowed(path: string, flags = 'r'): number | undefined {
  try {
    return openSync(path, flags);
  } catch (error) {
    if (['ENOENT', 'EACCES', 'EPERM', 'EROFS'].includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}

/** Whole lines from `from` on, and whether the file ends there. A last line that a crash cut short is left out: the next write ends it. */
export function readPiece(path: string, from: number): { bytes: Buffer; isEnd: boolean } {
  const file = openIfAllowed(path);
  if (file === undefined) return { bytes: Buffer.alloc(0), isEnd: true };
  try {
    const remainingBytes = fstatSync(file).size - from;
    for (let size = PIECE_BYTES; ; size *= 2) {
      const buffer = Buffer.allocUnsafe(Math.max(0, Math.min(size, remainingBytes)));
      const bytes = buffer.subarray(0, readSync(file, buffer, 0, buffer.length, from));
      const isEnd = size >= remainingBytes;
      const lineEnd = bytes.lastIndexOf(0x0a) + 1;
      if (isEnd && jsonValue(bytes.toString('utf8', lineEnd)) !== undefined) return { bytes, isEnd };
      if (isEnd || lineEnd > 0) return { bytes: bytes.subarray(0, lineEnd), isEnd };
    }
  } finally {
    closeSync(file);
  }
}

/** Blanks what a killed writer has left of a line below `end`. Its write was never reported as done, so it is no loss. */
export function blankCutLine(path: string, end: number): void {
  using files = new OpenFiles();
  const length = fileSize(path) - end;
  const text = length > 0 ? files.text(path, end, length) : '';
  const isCut = text !== '' && !/[\n\0]/.test(text) && jsonValue(text) === undefined;
  if (isCut) eraseLine(path, { start: end, length });
}

/** Overwrites a line with blanks, so that all other lines keep their places. */
export function eraseLine(path: string, { start, length }: Pick<RecordPlace, 'start' | 'length'>): void {
  const file = openIfAllowed(path, 'r+');
  if (file === undefined) return;
  writeSync(file, Buffer.alloc(length, ' '), 0, length, start);
  closeSync(file);
}
