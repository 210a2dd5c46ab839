import { expect, test } from 'vitest';
import { turn } from './turns.ts';

test('Long loops let everybody else in, however many run at once', async () => {
  let ended = 0;
  const loop = async () => {
    for (let count = 0; count < 30; count += 1) {
      for (const step = performance.now() + 1; performance.now() < step;);
      await turn();
    }
    ended += 1;
  };
  const loops = Array.from({ length: 10 }, loop);
  let turns = 0;
  while (ended < loops.length) {
    await new Promise((resolve) => setImmediate(resolve));
    turns += 1;
  }
  expect(turns).toBeGreaterThan(10);
});
