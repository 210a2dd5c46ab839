import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { trackWork } from './tracked-work.ts';
import { foreignWork } from './foreign-work.ts';

const search = (pattern: string, text = `${'a'.repeat(60)}!`) => ({ pattern, texts: [text], limit: 1 });
const endless = search('(a+)+$');

test('A job that takes too long is refused, and other jobs do not wait for it', async () => {
  const costly = trackWork('an agent', () => Array.from({ length: 6 }, () => foreignWork('findMatches', endless, { limitMs: 300 })));
  const refused = Promise.allSettled(costly);
  expect(await trackWork('the owner', () => foreignWork('findMatches', search('!')))).toEqual([{ place: 0, start: 60, end: 61 }]);
  const first = await Promise.race([refused.then(() => 'all'), delay(0, 'still at it')]);
  expect(first).toBe('still at it');
  for (const result of await refused) expect(result).toMatchObject({ status: 'rejected', reason: { code: 'too_costly' } });
});

test('An error arrives as the same kind of error, and a job whose caller has gone ends', async () => {
  await expect(foreignWork('findMatches', search('a('))).rejects.toThrow(SyntaxError);
  await expect(foreignWork('findMatches', endless, { signal: AbortSignal.timeout(50) })).rejects.toThrow(/aborted due to timeout/);
});
