/*
 * Checks that a search gives the same matches across portions, and that costly patterns are
 * refused.
 */
import { expect, test } from 'vitest';
import { searchTexts } from './text-search.ts';

/**
 * Each text has some 3000 characters, so a portion ends after 88 texts and the matches at 7, 107
 * and 207 fall into three portions.
 */
const archive = Array.from(
  { length: 400 },
  (_, place) => `${place % 100 === 7 ? 'Nvidia earnings' : 'Quiet day'} ${'lorem ipsum '.repeat(250)}`,
);

test.for(['nvidia', '^.*earnings.*$', String.raw`\w+ earnings`])(
  '"%s" finds the same, however much there is to search',
  async (pattern) => {
    expect((await searchTexts({ pattern, texts: archive, limit: 3 })).map(({ place }) => place)).toEqual([7, 107, 207]);
  },
);

test.for(['(a+)+$', '(?:(?:x*){5000}){5000}'])('"%s" is refused, and does not block the process', async (pattern) => {
  const began = process.threadCpuUsage();
  await expect(searchTexts({ pattern, texts: [`${'a'.repeat(60)}!`], limit: 1 }, 500)).rejects.toThrow('takes too long');
  // Only this thread's CPU time counts, in milliseconds: waiting for the worker costs next to
  // nothing.
  expect(process.threadCpuUsage(began).user / 1000).toBeLessThan(250);
});
