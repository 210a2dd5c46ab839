import { expect, test } from 'vitest';
import { jsonListSerializer } from './json-list.ts';

const whole = (...records: object[]) => JSON.stringify({ version: 1, records }, null, 2);

test('the text of a list is that of the whole, made anew only for what may have changed', () => {
  const text = jsonListSerializer<{ id: number; note?: string; done: boolean }>({ isFinal: ({ done }) => done });
  const rows = [
    { id: 1, note: 'a\nb', done: true },
    { id: 2, done: false },
  ];
  expect(text([]).toString()).toBe(whole());
  expect(text(rows).toString()).toBe(whole(...rows));
  expect(text([], { version: 1, seconds: 60 }).toString()).toBe(JSON.stringify({ version: 1, seconds: 60, records: [] }, null, 2));
  for (const row of rows) row.note = 'new';
  expect(text(rows).toString()).toBe(whole({ id: 1, note: 'a\nb', done: true }, { id: 2, done: false, note: 'new' }));
});

test('rows come, end and are left out in any order, and the text stays that of the whole', () => {
  const text = jsonListSerializer<{ id: number; done: boolean }>({ isFinal: ({ done }) => done });
  let rows: { id: number; done: boolean }[] = [];
  let seed = 7;
  const chance = (of: number): boolean => (seed = (seed * 48_271) % 2_147_483_647) % of === 0;
  for (let id = 0; id < 2000; id += 1) {
    if (!chance(3)) rows.push({ id, done: chance(2) });
    for (const row of rows) row.done ||= chance(4);
    let ended = rows.filter(({ done }) => done).length;
    rows = rows.filter(({ done }) => !done || ended-- <= 20 || chance(2));
    if (text(rows).toString() !== whole(...rows)) expect(text(rows).toString()).toBe(whole(...rows));
  }
  expect(rows.length).toBeGreaterThan(10);
});
