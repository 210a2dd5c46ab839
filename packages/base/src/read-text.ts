import { readFileSync } from 'node:fs';
import { errorCode } from './error-code.ts';

/**
 * The text of a file, undefined when there is no such file. Reads in one go: what it reads is small or parsed at once, and
 * handing each step to another thread costs ten times as much.
 */
export async function readText(path: string): Promise<string | undefined> {
  try {
    return readFileSync(path, 'utf8');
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
