import { readFile } from 'node:fs/promises';
import { errorCode } from './error-code.ts';

/** The text of a file, undefined when there is no such file. */
export async function readText(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw namingFile(error, path);
  }
}

/** The same error with the file in its message: the platform leaves it out when a file opens but cannot be read. */
export function namingFile(error: unknown, path: string): unknown {
  if (error instanceof Error && !error.message.includes(path)) error.message += ` '${path}'`;
  return error;
}
