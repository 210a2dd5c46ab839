import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { jsonText } from '@corvask/base/json-file.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { foreignChangeListener, readStored, ownerNoticeLog } from './stored-file.ts';

/**
 * A small file in a home's `data` or `state` that is read at each use and replaced whole. A missing one reads as `initial`, as does one that
 * can't be used, unless there is an `inPlaceOfDamaged`: that is stored then.
 */
export function preferenceFile<T>(path: string, parse: (content: unknown) => T, initial: T, inPlaceOfDamaged?: T) {
  const log = ownerNoticeLog(resolve(path, '../..'));
  const write = async (value: T): Promise<T> => {
    await new OwnFile(path, foreignChangeListener(log)).replace(jsonText(value), { mode: 0o600 });
    return value;
  };
  const read = async (): Promise<T> => {
    const isThere = existsSync(path);
    const stored = await readStored(path, parse, log);
    if (stored !== undefined || !isThere || inPlaceOfDamaged === undefined) return stored ?? initial;
    return existsSync(path) ? inPlaceOfDamaged : write(inPlaceOfDamaged); // one of another user stays
  };
  return {
    read: () => inFileQueue(path, read),
    change: (edit: (stored: T) => T): Promise<T> => inFileQueue(path, async () => write(edit(await read()))),
  };
}
