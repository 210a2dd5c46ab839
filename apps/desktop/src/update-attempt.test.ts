/*
 * Follows the record of an update through real files in a temporary home: written before the
 * installer takes over, read at the next start, then removed, kept or renamed. The time is passed
 * in, so the ages in the first test are exact to the millisecond.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { inspectPreviousUpdateAttempt, recordUpdateAttempt } from './update-attempt.ts';

const began = Date.UTC(2030, 0, 1);
const versions = { fromVersion: '1.0.0', toVersion: '1.1.0' };

// The limit is 90,000 ms: at 89,999 the installer may still be at work, at 90,000 the attempt has
// failed. Any version other than the one that began the update counts as success, even the older
// 0.9.0.
test.for([
  ['1.0.0', 89_999, 'pending', ['attempt.json']],
  ['1.0.0', 90_000, 'failed', ['attempt.json.failed']],
  ['1.1.0', 0, 'succeeded', []],
  ['0.9.0', 90_000, 'succeeded', []],
] as const)('%s starts %i ms after an update from 1.0.0 began: %s', async ([running, age, kind, left]) => {
  await using home = await tempHome();
  const path = home.path('new/attempt.json');
  const attempt = await recordUpdateAttempt(path, { ...versions, now: began });
  expect(await readFile(path, 'utf8')).toBe(
    '{\n  "schemaVersion": 1,\n  "fromVersion": "1.0.0",\n  "toVersion": "1.1.0",\n  "startedAt": "2030-01-01T00:00:00.000Z"\n}\n',
  );
  expect(await inspectPreviousUpdateAttempt(path, running, { now: began + age })).toMatchObject({ kind, attempt });
  expect(await readdir(home.path('new'))).toEqual(left);
});

test('a record that says nothing is kept aside', async () => {
  const attempt = { schemaVersion: 1, ...versions, startedAt: new Date(began).toISOString() };
  // In turn: JSON that is cut off, an unknown schema version, a missing version and a time that
  // can't be parsed.
  const damaged = [
    '{"schemaVersion": 1,',
    { ...attempt, schemaVersion: 2 },
    { ...attempt, toVersion: undefined },
    { ...attempt, startedAt: 'soon' },
  ];
  await using home = await tempHome(Object.fromEntries(damaged.map((content, index) => [`${index}/attempt.json`, content])));
  for (const index of damaged.keys()) {
    const path = home.path(String(index), 'attempt.json');
    const content = await readFile(path, 'utf8');
    expect(await inspectPreviousUpdateAttempt(path, '1.0.0')).toEqual({ kind: 'none' });
    expect(existsSync(path)).toBe(false);
    expect(await readFile(`${path}.invalid`, 'utf8')).toBe(content);
    // The record now has another name, so the second look finds no file, which is no error.
    expect(await inspectPreviousUpdateAttempt(path, '1.0.0')).toEqual({ kind: 'none' });
  }
});
