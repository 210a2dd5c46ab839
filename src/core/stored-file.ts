// How stores read their files: what can't be used is set aside, the owner is told, and the start goes on.
import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { setAside } from '@corvask/base/atomic-file.ts';
import { errorCode, errorMessage, ifMissing } from '@corvask/base/error-code.ts';
import { InvalidFileError, loadJsonFile } from '@corvask/base/json-file.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import type { StructuredLogger } from './logger.ts';
import { UnsealError } from './sealing.ts';

/** In place of a log, for files that are read before there is one. */
export const ownerNoticeLog = (home: string): Pick<StructuredLogger, 'tellOwner'> => ({
  tellOwner(_, message) {
    console.warn(message);
    void ownerNotices(home).tell(message);
  },
});

/** Tells the owner when another program has changed a file that only this process should replace. */
export const foreignChangeListener =
  (log: Pick<StructuredLogger, 'tellOwner'>) =>
  (message: string): void =>
    log.tellOwner('store.changed_by_others', message);

/** A file gets its place as soon as it is written. One that was put there later is a backup or a copy. */
export const PLACED_AT_ONCE_MS = 60_000;

/** When the file got its place. Copying keeps the time at which it was written, and on a Mac that at which it was made, too. */
export function placeTimeOf(path: string): number {
  const { birthtimeMs, ctimeMs } = statSync(path);
  return process.platform === 'darwin' ? ctimeMs : birthtimeMs;
}

/**
 * What a store's file holds, undefined when there is none. One that is of no use is kept under another name, and the owner is told.
 * One that the system does not let this user read may be fine, so it stays; callers write by way of `OwnFile`, or have it thrown.
 */
export async function readStored<T>(
  path: string,
  parse: (content: unknown) => T | Promise<T>,
  log: Pick<StructuredLogger, 'tellOwner'>,
  unreadable: 'told' | 'thrown' = 'told',
): Promise<T | undefined> {
  try {
    const content = await loadJsonFile(path);
    return content === undefined ? undefined : await parse(content);
  } catch (error) {
    if (!(error instanceof InvalidFileError) && errorCode(error) !== undefined) {
      if (unreadable === 'thrown') throw error;
      log.tellOwner('store.not_readable', notReadableText(path, error));
      return undefined;
    }
    await setAsideAndTell(path, error instanceof InvalidFileError ? error.cause : error, log);
    return undefined;
  }
}

export const notReadableText = (path: string, error: unknown): string =>
  `${path} could not be read, so what it holds is missing: ${errorMessage(error)}. Give your user the right to read and write it (after a start with sudo: sudo chown -R "$USER" "${dirname(path)}"), then start Brivora again.`;

/** Moves an unusable file to another name, so that a new one can take its place. Another process may have done so already. */
export async function setAsideAndTell(path: string, reason: unknown, log: Pick<StructuredLogger, 'tellOwner'>): Promise<void> {
  const kept = await setAside(path).catch(ifMissing(undefined));
  if (kept === undefined) return;
  const notice =
    reason instanceof UnsealError
      ? `${path} does not open with the key of this data folder, so what it held is missing. If the file “sealing.key” is another one than before, put the earlier key back. The file that did not open is kept as ${kept}.`
      : `A damaged file could not be read, so what it held is missing: ${path}. If you have a backup of it, stop Brivora, put it in its place, and start again. The damaged one is kept as ${kept}.`;
  log.tellOwner('store.set_aside', `${notice}\n${errorMessage(reason)}`);
}
