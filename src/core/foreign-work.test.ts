/*
 * Runs real worker threads on `(a+)+$`, a pattern whose backtracking about doubles with each
 * further `a`, to check the limits, the turns of callers, cancelling and how errors come back.
 */
import { expect, test } from 'vitest';
import { trackWork } from './tracked-work.ts';
import { foreignWork } from './foreign-work.ts';

const search = (pattern: string, text = `${'a'.repeat(60)}!`) => ({ pattern, texts: [text], limit: 1 });
const endless = search('(a+)+$');

test('A job that takes too long is refused, and the many jobs of one caller keep nobody else waiting', async () => {
  await expect(foreignWork('findMatches', endless, { limitMs: 50 })).rejects.toMatchObject({ code: 'too_costly' });
  const agent = new AbortController();
  // Six jobs of one caller meet at most four threads: one runs and five wait, so the owner's job
  // finds a thread. With a limit of 600 s, only the abort can stop them.
  const costly = trackWork('an agent', () =>
    Array.from({ length: 6 }, () => foreignWork('findMatches', endless, { limitMs: 600_000, signal: agent.signal })),
  );
  const stopped = Promise.allSettled(costly);
  expect(await trackWork('the owner', () => foreignWork('findMatches', search('!')))).toEqual([{ place: 0, start: 60, end: 61 }]);
  agent.abort();
  for (const result of await stopped) expect(result).toMatchObject({ status: 'rejected', reason: { name: 'AbortError' } });
});

test('What a busy computer makes a job wait for does not count as its work', async () => {
  const began = performance.now();
  const job = foreignWork('findMatches', search('(a+)+$', `${'a'.repeat(24)}!`), { limitMs: 2000 });
  // Blocks the event loop past the 2000 ms of the limit. The job still succeeds, since 24 letters
  // are soon worked through and, where Node tells it, the thread's own CPU time is what counts.
  while (performance.now() - began < 2500); // this thread gets the answer late
  expect(await job).toEqual([]);
});

test('An error arrives as the same kind of error, and a job whose caller has gone ends', async () => {
  await expect(foreignWork('findMatches', search('a('))).rejects.toThrow(SyntaxError);
  await expect(foreignWork('findMatches', endless, { signal: AbortSignal.timeout(50) })).rejects.toThrow(/aborted due to timeout/);
});
