import { closeSync, constants, fstatSync, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { CodedError, errorCode } from './error-code.ts';

/**
 * The text of a file, undefined when there is no such file. Reads in one go: what it reads is small or parsed at once, and
 * handing each step to another thread costs ten times as much.
 */
export async function readText(path: string): Promise<string | undefined> {
  try {
    if (!statSync(path).isFile()) throw new UnfitFileError(path, 'not_a_file', 0); // a pipe would hold up the process for ever
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw withFileName(error, path);
  }
}

/** The same error with the file in its message: the platform leaves it out when a file opens but cannot be read. */
export function withFileName(error: unknown, path: string): unknown {
  if (error instanceof Error && !error.message.includes(path)) error.message += ` '${path}'`;
  return error;
}

/** Something in a file's place that is not read: a directory, pipe or device, or more than the reader takes. */
export class UnfitFileError extends CodedError<'not_a_file' | 'file_too_large'> {
  override name = 'UnfitFileError';
  readonly bytes: number;
  constructor(path: string, code: UnfitFileError['code'], bytes: number) {
    super(code, code === 'not_a_file' ? `${path} is not a regular file` : `${path} is too large to be read (${bytes} bytes)`);
    this.bytes = bytes;
  }
}

/** A file that others may have put there. Nothing makes it wait, and it throws when there is no such file. */
export function readForeignFile(path: string, maxBytes: number): Buffer {
  const file = openForeignFile(path);
  try {
    const stats = fstatSync(file);
    if (stats.size > maxBytes) throw new UnfitFileError(path, 'file_too_large', stats.size);
    return readUpTo(file, maxBytes, path, stats.size);
  } catch (error) {
    throw withFileName(error, path);
  } finally {
    closeSync(file);
  }
}

/** A file may grow while it is read: never more than one byte too many is taken in. */
function readUpTo(file: number, maxBytes: number, path: string, expected: number): Buffer {
  const pieces: Buffer[] = [];
  let size = 0;
  for (;;) {
    const piece = Buffer.allocUnsafe(Math.min(maxBytes + 1 - size, Math.max(expected - size, 0) + 1));
    const length = readSync(file, piece);
    if (length === 0) return pieces.length === 1 && pieces[0] ? pieces[0] : Buffer.concat(pieces);
    size += length;
    if (size > maxBytes) throw new UnfitFileError(path, 'file_too_large', size);
    pieces.push(piece.subarray(0, length));
  }
}

/** Gives the number of an open file to read from, and throws for anything but a file. */
export function openForeignFile(path: string): number {
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)); // a pipe would else wait for its writer
  if (fstatSync(file).isFile()) return file;
  closeSync(file);
  throw new UnfitFileError(path, 'not_a_file', 0);
}

const CHUNK_BYTES = 1 << 20;

/** What such a file holds, whatever its size, a piece at a time. */
export function* foreignFileChunks(path: string): Generator<Buffer, void, undefined> {
  const file = openForeignFile(path);
  try {
    const { size } = fstatSync(file);
    for (;;) {
      const chunk = Buffer.allocUnsafe(Math.min(size + 1, CHUNK_BYTES));
      const length = readSync(file, chunk);
      if (length === 0) return;
      yield chunk.subarray(0, length);
    }
  } finally {
    closeSync(file);
  }
}

export const readForeignText = (path: string, maxBytes: number): string => readForeignFile(path, maxBytes).toString();
