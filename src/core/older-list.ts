// Older releases wrote some lists whole, each into one JSON file. Whenever there is such a file, after an update, a restore or
// some days with an older release, its rows go into the log that replaces it.
import { stat, statfs } from 'node:fs/promises';
import { fileExists, setAside } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { readLines } from '@corvask/base/json-lines.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import type { StructuredLogger } from './logger.ts';
import type { RecordLog } from './record-log.ts';

export interface OlderList<T extends object> {
  path: string;
  /** The member of the file that holds the list. */
  key: string;
  /** Gives undefined for a row that this release does not know. */
  convert: (row: unknown, version: unknown) => T | undefined;
  into: RecordLog<T>;
  log: Pick<StructuredLogger, 'info' | 'tellOwner'>;
  /** Called with the share of the file that is done. */
  onProgress?: ((done: number) => void) | undefined;
}

const BATCH_SIZE = 1000;

/**
 * Records that the log has already stay as they are, so an import that was cut off is simply repeated. The old file is kept
 * beside the log under another name. One that cannot be imported now waits for the next start.
 */
export async function importOlderList<T extends object>(list: OlderList<T>): Promise<void> {
  const { path, log } = list;
  if (!(await fileExists(path))) return;
  try {
    await importRows(list);
  } catch (error) {
    list.into.hasAllRecords = false;
    const reason = `${path} was written by an older release and could not be taken over yet: ${errorMessage(error)}`;
    log.tellOwner('list_takeover.put_off', `${reason} What it holds is missing until then. Brivora tries again at its next start.`);
  }
}

async function importRows<T extends object>({ path, key, convert, into, log, onProgress }: OlderList<T>): Promise<void> {
  const [{ size }, { bavail, bsize }] = await Promise.all([stat(path), statfs(path)]);
  // A disk that this filled would keep the next start from taking its locks.
  if (bavail * bsize < 2 * size) throw new Error(`The disk needs ${Math.ceil((2 * size) / 1e6)} MB of free room for that.`);
  const list = { version: undefined, isWhole: false, read: 0 };
  let records: T[] = [];
  let unknown = 0;
  const writeBatch = async () => {
    await Promise.all(records.map((record) => into.addMissing(record)));
    records = [];
  };
  for await (const row of rowsOf(path, key, list)) {
    const record = convert(row, list.version);
    if (record === undefined) unknown += 1;
    else records.push(record);
    if (records.length < BATCH_SIZE) continue;
    await writeBatch();
    onProgress?.(list.read / size);
  }
  await writeBatch();
  await into.sync();
  const kept = await setAside(path, list.isWhole ? 'taken-over' : 'unreadable');
  if (list.isWhole && unknown === 0) log.info('list_takeover.done', { path, kept });
  else log.tellOwner('list_takeover.set_aside', `${path} could only be read in part. It was kept as ${kept}.`);
}

/**
 * The rows of a list as far as they can be read, whatever the size of the file: each begins and ends with a line of its own. A file
 * of another form is read whole.
 */
async function* rowsOf(path: string, key: string, list: { version: unknown; isWhole: boolean; read: number }): AsyncGenerator<unknown> {
  /** All lines that belong to no row. */
  const frame: string[] = [];
  let row: string[] | undefined;
  for await (const line of readLines(path)) {
    list.read += line.length + 1;
    if (row === undefined && line === '    {') {
      list.version ??= membersOf(jsonValue(`${frame.join('')}]}`))['version'];
      row = [];
    }
    (row ?? frame).push(line);
    if (row === undefined || !/^ {4}\},?$/.test(line)) continue;
    yield jsonValue(row.join('\n').replace(/,$/, ''));
    row = undefined;
  }
  const frameValue = membersOf(jsonValue(frame.join('\n').replace(/,(\s*\])/, '$1')));
  const rows = frameValue[key];
  list.isWhole = row === undefined && Array.isArray(rows);
  list.version ??= frameValue['version'];
  if (Array.isArray(rows)) yield* rows;
}
