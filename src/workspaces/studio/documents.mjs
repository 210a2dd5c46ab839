// Reads files that agents write. What cannot be read is named, and hides nothing else.
import { constants } from 'node:fs';
import { lstat, open, readdir } from 'node:fs/promises';

const largestFile = 4 * 1024 * 1024;

/** The text of a regular file, or undefined if there is none. A link, a pipe or a huge file is refused. */
export async function readText(path) {
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const file = await open(path, flags).catch((error) => {
    if (error.code === 'ENOENT') return undefined;
    throw new Error(error.code === 'ELOOP' ? 'is a link' : `cannot be read (${error.code})`);
  });
  if (!file) return undefined;
  try {
    const stats = await file.stat();
    if (!stats.isFile()) throw new Error('is no regular file');
    if (stats.size > largestFile) throw new Error('is larger than 4 MB');
    return (await file.readFile('utf8')).replace(/^\uFEFF/, '');
  } finally {
    await file.close();
  }
}

/** What lies in a directory by name, without drafts and hidden files. */
export async function list(directory, kind) {
  const stats = await lstat(directory).catch(() => undefined);
  if (!stats?.isDirectory()) return [];
  const entries = await readdir(directory, { withFileTypes: true });
  return entries
    .filter((entry) => !/^[._]/.test(entry.name) && (kind === 'directory' ? entry.isDirectory() : entry.name.endsWith('.md')))
    .map(({ name }) => name)
    .toSorted();
}

/** The lines `key: value` between two lines of dashes, and the text after them. */
export function parseDocument(text) {
  const lines = text.split(/\r?\n/);
  const end = lines[0]?.trim() === '---' ? lines.findIndex((line, index) => index > 0 && line.trim() === '---') : -1;
  if (end < 0) throw new Error('does not begin with fields between two lines of "---"');
  const fields = new Map();
  for (const line of lines.slice(1, end)) {
    const colon = line.indexOf(':');
    if (colon > 0) fields.set(line.slice(0, colon).trim().toLowerCase(), unquoted(line.slice(colon + 1).trim()));
  }
  return {
    field: (name) => fields.get(name) || undefined,
    body: lines
      .slice(end + 1)
      .join('\n')
      .trim(),
  };
}

const unquoted = (text) => (text.length > 1 && /^["']/.test(text) && text.at(-1) === text[0] ? text.slice(1, -1) : text);

/** The rows of a comma-separated file, each by the names in its first line. The last column may hold commas. */
export function parseTable(text) {
  const [head, ...rows] = text.split(/\r?\n/).map((line) => line.split(',').map((cell) => cell.trim()));
  const names = head.map((name) => name.toLowerCase());
  const last = names.length - 1;
  return rows.flatMap((cells, index) => {
    if (cells.every((cell) => cell === '')) return [];
    const row = new Map(
      names.map((name, column) => [name, unquoted(column === last ? cells.slice(last).join(', ') : (cells[column] ?? ''))]),
    );
    return [{ line: index + 2, cell: (name) => row.get(name) || undefined }];
  });
}

/** A number as people write it: `0.1`, `0.1 %`, `1 250.50`. */
export function readNumber(text, what) {
  const plain = text.replace(/%$/, '').replaceAll(/[\s_]/g, '');
  if (!/^[+-]?\d+(\.\d+)?$/.test(plain)) throw new Error(`${what} "${text}" is no number`);
  return Number(plain);
}

/** A day, as YYYY-MM-DD; a time after it is left out. */
export function readDay(text, what) {
  const day = /^\d{4}-\d\d-\d\d(?=$|[T ])/.exec(text)?.[0];
  const date = new Date(`${day}T00:00:00Z`);
  if (!day || Number.isNaN(date.getTime()) || date.toISOString().slice(0, 10) !== day)
    throw new Error(`${what} "${text}" is no date like 2026-03-02`);
  return day;
}
