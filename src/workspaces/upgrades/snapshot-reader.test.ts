/*
 * Stores gzipped snapshots in a temporary workspace and reads them back; those with another form
 * or too much in them have to come out as undefined, not as an error.
 */
import { gzipSync } from 'node:zlib';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { MAX_SNAPSHOT_BYTES, readSnapshot } from './snapshot-reader.ts';

const missing = { kind: 'missing', fingerprint: 'missing' };

// The last row is one byte over the limit but packs to far less, so it is refused while it
// unpacks.
test.for<[string, object | string, object | undefined]>([
  ['files', { schemaVersion: 1, files: { 'AGENTS.md': missing } }, new Map([['AGENTS.md', missing]])],
  ['lists within lists', { schemaVersion: 1, files: { a: { ...missing, detail: [[], []] } } }, undefined],
  ['another form', { schemaVersion: 2, files: {} }, undefined],
  ['more than it looks', ' '.repeat(MAX_SNAPSHOT_BYTES + 1), undefined],
])('a snapshot of %s', async ([, stored, read]) => {
  await using home = await tempHome();
  await writeFile(home.path('a.json.gz'), gzipSync(typeof stored === 'string' ? stored : JSON.stringify(stored)));
  expect(readSnapshot({ workspace: home.root, path: 'a.json.gz' })).toEqual(read);
});
