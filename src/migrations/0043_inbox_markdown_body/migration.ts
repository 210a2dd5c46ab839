/*
 * Rewrites the Inbox, one JSON entry a line, so that comments and docs become a single Markdown
 * body with [[path]] links. The file is split into lines, each line is converted or handed back
 * unchanged, and the whole is written once if at least one line differs. Entries without docs and
 * comments are left alone, which makes a second run harmless.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import type { MigrationRecord } from '../migration.ts';

export const migration: MigrationRecord = {
  id: '0043_inbox_markdown_body',
  appVersion: '0.92.1',
  introducedAt: '2026-09-10',
  affects: ['data/inbox/entries.jsonl'],
  summary: 'Folds the comments and files of Inbox entries into one Markdown body.',
  up: (context) => migrateInboxMarkdownBody(context.userDataHome()),
};

export async function migrateInboxMarkdownBody(home: string): Promise<void> {
  const path = join(home, 'data', 'inbox', 'entries.jsonl');
  const bytes = await readFile(path).catch(ifMissing(undefined));
  if (bytes === undefined) return;
  // One character a byte: a line that stays keeps its bytes, also where a crash cut a character in two.
  const lines = bytes.toString('latin1').split('\n');
  // All rows are converted before the write, so an invalid one throws while the file is still
  // whole. Rows count from 1, blank lines included.
  const migrated = lines.map((line, index) => migratedLine(line, index + 1));
  if (migrated.some((line, index) => line !== lines[index])) await writeFileAtomic(path, Buffer.from(migrated.join('\n'), 'latin1'));
}

function migratedLine(line: string, row: number): string {
  // This also keeps the empty piece after the last line break, so the joined text ends as before.
  if (line.trim() === '') return line;
  let entry: unknown;
  try {
    // Turns the characters back into bytes and reads those as UTF-8; otherwise ü would arrive as
    // two characters.
    entry = JSON.parse(Buffer.from(line, 'latin1').toString());
  } catch {
    return line; // cut short by a crash; readers skip it
  }
  if (!isRecord(entry)) throw new Error(`Invalid Inbox row ${row}`);
  if (!Object.hasOwn(entry, 'docs') && !Object.hasOwn(entry, 'comments')) return line;
  return Buffer.from(JSON.stringify(migratedEntry(entry, row))).toString('latin1');
}

/**
 * The defaults apply to missing keys only: a null stays null and is refused.
 */
function migratedEntry({ docs = [], comments = '', ...entry }: Record<string, unknown>, row: number): Record<string, unknown> {
  if (typeof comments !== 'string') throw new Error(`Invalid Inbox comments on row ${row}`);
  if (!Array.isArray(docs)) throw new Error(`Invalid Inbox docs on row ${row}`);
  const files = docs.map((file: unknown) => {
    const { path, revision } = membersOf(file);
    // A bracket or line break in the path would break the [[path]] link.
    if (typeof path !== 'string' || /[\r\n[\]]/.test(path)) throw new Error(`Invalid Inbox file on row ${row}`);
    // A name with neither a slash nor an extension gets a prefix: Makefile becomes ./Makefile,
    // while report.md and a/b stay.
    return { path: path.includes('/') || /\.[a-z0-9]{1,16}$/i.test(path) ? path : `./${path}`, revision };
  });
  // A body that is there wins and the comments are dropped, but files are still appended to it.
  const prose = typeof entry['body'] === 'string' ? entry['body'] : comments;
  const openFence = files.length > 0 ? openFenceOf(prose) : undefined;
  const parts = [openFence === undefined ? prose : `${prose}\n${openFence}`, ...files.map(({ path }) => `[[${path}]]`)];
  const revisions = files.filter(({ revision }) => typeof revision === 'string' && revision !== '');
  // An earlier fileRevisions stays unless a file brings a revision of its own; then the new map
  // replaces it.
  return {
    ...entry,
    body: parts.filter((part) => part !== '').join('\n\n'),
    ...(revisions.length > 0 && { fileRevisions: Object.fromEntries(revisions.map(({ path, revision }) => [path, revision])) }),
  };
}

/** The fence of a code block that the text leaves open: what follows the text would fall into that block. */
function openFenceOf(text: string): string | undefined {
  let open: string | undefined;
  for (const line of text.split('\n')) {
    const [, fence, rest = ''] = /^ {0,3}(`{3,}|~{3,})([^]*)$/.exec(line) ?? [];
    if (fence === undefined) continue;
    if (open === undefined) open = fence;
    else if (fence.startsWith(open) && rest.trim() === '') open = undefined;
  }
  return open;
}
