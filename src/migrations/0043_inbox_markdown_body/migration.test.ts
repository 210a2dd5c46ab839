/*
 * Puts Inbox files into a temporary home, migrates them and compares the result as text or bytes.
 * The first table covers how comments and files become a body, the second which rows are refused.
 * The test between them checks that lines without work to do, damaged ones included, come through
 * byte for byte.
 */
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { migrateInboxMarkdownBody } from './migration.ts';

const inbox = 'data/inbox/entries.jsonl';

// Each row holds a name, the entry before and the entry after. They are compared as JSON text, so
// the order of the keys counts: kept keys first, then body, then new fileRevisions.
test.for<[string, object, object]>([
  [
    'files and comments',
    {
      id: '1',
      comments: 'See attached',
      docs: [{ path: 'report.md', revision: 'r1' }, { path: 'Makefile', revision: '' }, { path: 'a/b' }],
      ts: 1,
    },
    { id: '1', ts: 1, body: 'See attached\n\n[[report.md]]\n\n[[./Makefile]]\n\n[[a/b]]', fileRevisions: { 'report.md': 'r1' } },
  ],
  ['files alone', { docs: [{ path: 'ü.MD' }], fileRevisions: { x: 'y' } }, { fileRevisions: { x: 'y' }, body: '[[ü.MD]]' }],
  ['a body that is there', { body: 'new', comments: 'old' }, { body: 'new' }],
  ['an open block', { comments: 'a\n  ````sh\n```\nb', docs: [{ path: 'a.md' }] }, { body: 'a\n  ````sh\n```\nb\n````\n\n[[a.md]]' }],
  ['a closed block', { comments: '~~~\n```\n~~~~ \r', docs: [{ path: 'a.md' }] }, { body: '~~~\n```\n~~~~ \r\n\n[[a.md]]' }],
  ['an open block without files', { comments: '```\na' }, { body: '```\na' }],
])('%s become one body', async ([, before, after]) => {
  await using home = await tempHome({ [inbox]: `${JSON.stringify(before)}\n` });
  await migrateInboxMarkdownBody(home.root);
  expect(await readFile(home.path(inbox), 'utf8')).toBe(`${JSON.stringify(after)}\n`);
});

test('every other line keeps its bytes, and what a crash cut short blocks nothing', async () => {
  // Thirteen one-byte characters precede the two-byte ü, so 14 bytes keep only its first half.
  const cut = Buffer.from('{"comments":"ü"').subarray(0, 14); // ends in the middle of a character
  const others = Buffer.concat([Buffer.from('{ "id": 1,  "body": "ü" }\n\n'), cut, Buffer.from('\n')]);
  await using home = await tempHome();
  await mkdir(home.path('data/inbox'), { recursive: true });
  await writeFile(home.path(inbox), others);
  const { ino } = await stat(home.path(inbox));
  await migrateInboxMarkdownBody(home.root);
  // The same inode shows that no new file took the place of the old one: without a changed line
  // nothing is written.
  expect((await stat(home.path(inbox))).ino).toBe(ino);
  // The added row has no line break at its end, and the migration must not add one.
  await writeFile(home.path(inbox), Buffer.concat([others, Buffer.from('{"comments":"x"}')]));
  await migrateInboxMarkdownBody(home.root);
  expect((await readFile(home.path(inbox))).equals(Buffer.concat([others, Buffer.from('{"body":"x"}')]))).toBe(true);
});

test.for([
  ['[]', 'Invalid Inbox row 2'],
  ['{"comments":null}', 'Invalid Inbox comments on row 2'],
  ['{"docs":{}}', 'Invalid Inbox docs on row 2'],
  ['{"docs":[{"path":"a]]b"}]}', 'Invalid Inbox file on row 2'],
] as const)('%s: %s, and the file stays', async ([line, reason]) => {
  // The first row could be migrated, but the bad second one must stop the run before anything is
  // written.
  const text = `{"comments":"x"}\n${line}\n`;
  await using home = await tempHome({ [inbox]: text });
  await expect(migrateInboxMarkdownBody(home.root)).rejects.toThrow(reason);
  expect(await readFile(home.path(inbox), 'utf8')).toBe(text);
});
