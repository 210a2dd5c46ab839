import { statSync } from 'node:fs';
import type * as z from 'zod';
import { setAside, writeFileAtomic, type WriteOptions } from './atomic-file.ts';
import { withDirectoryLock } from './directory-lock.ts';
import { errorCode, errorMessage } from './error-code.ts';
import { readText, UnfitFileError } from './read-text.ts';
import { inFileQueue } from './write-queue.ts';

/** A file that was read but does not hold what it should. Failures of the reading itself are raised as they come. */
export class InvalidFileError extends Error {
  override name = 'InvalidFileError';
  readonly path: string;
  constructor(path: string, cause: unknown) {
    super(`${path} cannot be used: ${errorMessage(cause)}`, { cause });
    this.path = path;
  }
}

/** The parsed content of a JSON file, undefined when there is no such file. */
export async function loadJsonFile(path: string): Promise<unknown> {
  try {
    const text = await readText(path);
    return text === undefined ? undefined : JSON.parse(text);
  } catch (error) {
    // More than a text can hold: from half a gigabyte on.
    const isTooLarge = ['ERR_STRING_TOO_LONG', 'ERR_FS_FILE_TOO_LARGE'].includes(errorCode(error) ?? '');
    throw error instanceof SyntaxError || error instanceof UnfitFileError || isTooLarge
      ? new InvalidFileError(path, isTooLarge ? new Error('it is too large to be read', { cause: error }) : error)
      : error;
  }
}

/** Reads a file with its schema. Only a missing file counts as `missing`; anything else that does not fit throws. */
export async function readJson<S extends z.ZodType>(path: string, schema: S, missing: z.output<S>): Promise<z.output<S>> {
  const value = await loadJsonFile(path);
  if (value === undefined) return missing;
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw new InvalidFileError(path, parsed.error);
  return parsed.data;
}

/** The form of every JSON file: two blanks of indentation and a line end. */
export const jsonText = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

/** A directory that lies in the file's place is kept under another name. */
export async function writeJson(path: string, value: unknown, options?: WriteOptions): Promise<void> {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) await setAside(path);
  await writeFileAtomic(path, jsonText(value), options);
}

/**
 * Reads, changes and writes a file as one step in the file's queue. `change` gives the new value, or undefined to leave the file as it is.
 * Gives the value that the file then has.
 */
export function updateJson<S extends z.ZodType>(
  path: string,
  schema: S,
  missing: z.output<S>,
  change: (current: z.output<S>) => Promise<z.output<S> | undefined> | z.output<S> | undefined,
): Promise<z.output<S>> {
  return inFileQueue(path, async () => {
    const current = await readJson(path, schema, missing);
    const next = await change(current);
    if (next === undefined) return current;
    await writeJson(path, next);
    return next;
  });
}

/** Runs `task` in the file's queue of this process, and alone among all processes that know the lock directory. */
export const exclusively = <T>(path: string, lock: string, task: () => Promise<T>): Promise<T> =>
  inFileQueue(path, () => withDirectoryLock(lock, task));
