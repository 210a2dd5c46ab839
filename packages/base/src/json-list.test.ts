import { expect, test } from 'vitest';
import { jsonListSerializer } from './json-list.ts';

const whole = (...records: object[]) => JSON.stringify({ version: 1, records }, null, 2);

test('the text of a list is that of the whole, made anew only for what may have changed', () => {
  const text = jsonListSerializer<{ id: number; note?: string; done: boolean }>({
    isFinal: ({ done }) => done,
    stored: ({ id, note }) => ({ id, note }),
  });
  const rows = [
    { id: 1, note: 'a\nb', done: true },
    { id: 2, done: false },
  ];
  expect(text([]).toString()).toBe(whole());
  expect(text(rows).toString()).toBe(whole({ id: 1, note: 'a\nb' }, { id: 2 }));
  expect(text([], { version: 1, seconds: 60 }).toString()).toBe(JSON.stringify({ version: 1, seconds: 60, records: [] }, null, 2));
  for (const row of rows) row.note = 'new';
  expect(text(rows).toString()).toBe(whole({ id: 1, note: 'a\nb' }, { id: 2, note: 'new' }));
});
