import { utimes } from 'node:fs/promises';

const EVERY_MS = 3_600_000;

/** A Mac clears its temporary directory of what has not been used for three days. Gives a file there the time of now, until it is told to stop. */
export function keepTemporary(path: string): () => void {
  const timer = setInterval(() => void utimes(path, new Date(), new Date()).catch(() => undefined), EVERY_MS).unref();
  return () => clearInterval(timer);
}
