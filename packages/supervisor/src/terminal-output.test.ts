/*
 * Writes past the size limit of the log and checks that the older and the newer file together
 * still hold all the text in order.
 */
import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { limitedServerLog, openServerLog, serverLog } from './terminal-output.ts';

test('the log of a system that runs on makes room for itself, and no line is lost on the way', async () => {
  await using home = await tempHome();
  const log = limitedServerLog(home.root, openServerLog(home.root));
  // Each line has 100,000 bytes, so the size is looked at before each 11th write. At the 110th,
  // 109 lines exceed the 10,485,760 allowed and move to the older file; 21 go to the newer one.
  const lines = Array.from({ length: 130 }, (_, number) => `${String(number).padEnd(99_999, '.')}\n`);
  for (const line of lines) log.write(line);
  const path = serverLog(home.root);
  const [older, newer] = [await readFile(`${path}.1`, 'utf8'), await readFile(path, 'utf8')];
  expect(older + newer === lines.join('')).toBe(true);
  expect(newer.length).toBeLessThan(4_000_000);
});
