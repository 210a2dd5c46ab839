// Notices for the owner, such as which of his files could not be used, and where they are kept. The interface shows each until he
// closes it.
import { join } from 'node:path';
import { setAside } from '@corvask/base/atomic-file.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { exclusively, InvalidFileError, loadJsonFile, readJson, writeJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from './logger.ts';

const fileSchema = z.object({ version: z.literal(1), notices: z.array(z.object({ at: z.number(), text: z.string() })) });
export type OwnerNotice = z.infer<typeof fileSchema>['notices'][number];
export type OwnerNotices = ReturnType<typeof ownerNotices>;

/** The trading service writes notices, too. A notice that can't be stored throws nothing: it is in the log as well. */
export function ownerNotices(home: string) {
  const path = join(home, 'data', 'notices.json');
  const read = (): Promise<OwnerNotice[]> =>
    readJson(path, fileSchema, { version: 1, notices: [] }).then(
      ({ notices }) => notices,
      () => [],
    );
  const change = (make: (notices: OwnerNotice[]) => OwnerNotice[]): Promise<void> =>
    exclusively(path, join(home, 'data/state/notices.lock'), async () =>
      writeJson(path, { version: 1, notices: make(await read()) }),
    ).catch(() => undefined);
  return {
    /** Waits for the notices that this process is still storing. */
    list: () => exclusively(path, undefined, read),
    tell: (text: string): Promise<void> =>
      change((notices) => (notices.some((notice) => notice.text === text) ? notices : [...notices, { at: Date.now(), text }])),
    clear: () => change(() => []),
  };
}

/** In place of a log, for files that are read before there is one. */
export const withoutLog = (home: string): Pick<StructuredLogger, 'tellOwner'> => ({
  tellOwner(_, message) {
    console.warn(message);
    void ownerNotices(home).tell(message);
  },
});

/** Tells the owner when another program has changed a file that only this process should replace. */
export const noticeOfForeignChange = (log: Pick<StructuredLogger, 'tellOwner'>) => ({
  onForeignFile: (message: string): void => log.tellOwner('store.changed_by_others', message),
});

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
      log.tellOwner('store.not_readable', notReadable(path, error));
      return undefined;
    }
    await keepAside(path, error instanceof InvalidFileError ? error.cause : error, log);
    return undefined;
  }
}

export const notReadable = (path: string, error: unknown): string =>
  `${path} could not be read, so what it holds is missing: ${errorMessage(error)}. Give your user the right to read and write it, then start Brivora again.`;

/** Moves an unusable file to another name, so that a new one can take its place. */
export async function keepAside(path: string, reason: unknown, log: Pick<StructuredLogger, 'tellOwner'>): Promise<void> {
  const kept = await setAside(path);
  log.tellOwner('store.set_aside', `${path} could not be used: ${errorMessage(reason)}. It was kept as ${kept}.`);
}
