import { writeFile } from 'node:fs/promises';
import { pause } from '@corvask/base/clock.ts';
import { expect, test } from 'vitest';
import { eagerClock } from './manual-clock.ts';
import { tempHome } from './temp-home.ts';

test('on an eager clock a long pause is soon over, but not before the disk has done its work', async () => {
  await using home = await tempHome();
  const clock = eagerClock();
  const ended: string[] = [];
  const pausing = pause(2000, clock).then(() => ended.push('pause'));
  await writeFile(home.path('long'), Buffer.alloc(30_000_000)).then(() => ended.push('file'));
  await pausing;
  expect(ended).toEqual(['file', 'pause']);
});
