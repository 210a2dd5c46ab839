import { utimes } from 'node:fs/promises';

const EVERY_MS = 3_600_000;

/**
 * Gives a file in the temporary directory the time of now again and again, until the returned function is called: a Mac deletes there what
 * has not been used for three days.
 */
export function keepTemporary(path: string): () => void {
  const timer = setInterval(() => void utimes(path, new Date(), new Date()).catch(() => undefined), EVERY_MS).unref();
  return () => clearInterval(timer);
}
