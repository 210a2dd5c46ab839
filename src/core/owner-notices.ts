// What the owner has to know of his files: which of them could not be used, and where they are kept. The interface shows it until he
// has closed it.
import { join } from 'node:path';
import { setAside } from '@corvask/base/atomic-file.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { InvalidFileError, loadJsonFile, readJson, writeJson } from '@corvask/base/json-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import type { StructuredLogger } from './logger.ts';

const fileSchema = z.object({ version: z.literal(1), notices: z.array(z.object({ at: z.number(), text: z.string() })) });
export type OwnerNotice = z.infer<typeof fileSchema>['notices'][number];
export type OwnerNotices = Awaited<ReturnType<typeof openOwnerNotices>>;

/** No failure reaches whoever tells something: it is in the log as well. */
export async function openOwnerNotices(home: string) {
  const path = join(home, 'data', 'notices.json');
  const empty = { version: 1 as const, notices: [] };
  let { notices } = await readJson(path, fileSchema, empty).catch(() => empty);
  const writes = new WriteQueue();
  const keep = (next: OwnerNotice[]) => {
    notices = next;
    return writes.run(() => writeJson(path, { version: 1, notices })).catch(() => undefined);
  };
  return {
    list: (): readonly OwnerNotice[] => notices,
    tell: (text: string): void => {
      if (!notices.some((notice) => notice.text === text)) void keep([...notices, { at: Date.now(), text }]);
    },
    clear: () => keep([]),
  };
}

/** For files that only this process replaces. */
export const tellOfOthers = (log: Pick<StructuredLogger, 'tellOwner'>) => ({
  onOther: (message: string): void => log.tellOwner('store.changed_by_others', message),
});

/**
 * What a store's file holds, undefined when there is none. One that is of no use is kept under another name, and the owner is told;
 * a failure of the disk throws, since the file may be fine.
 */
export async function readStored<T>(
  path: string,
  parse: (content: unknown) => T,
  log: Pick<StructuredLogger, 'tellOwner'>,
): Promise<T | undefined> {
  let reason: unknown;
  try {
    const content = await loadJsonFile(path);
    return content === undefined ? undefined : parse(content);
  } catch (error) {
    if (!(error instanceof InvalidFileError) && errorCode(error) !== undefined) throw error;
    reason = error instanceof InvalidFileError ? error.cause : error;
  }
  const kept = await setAside(path);
  log.tellOwner('store.set_aside', `${path} could not be used: ${errorMessage(reason)}. It was kept as ${kept}.`);
  return undefined;
}
