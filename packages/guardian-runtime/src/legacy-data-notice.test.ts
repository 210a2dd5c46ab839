import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { legacyDataNoticeLines } from './legacy-data-notice.ts';

test.for([
  [4, ['checkout/data/config/a.json'], {}],
  [0, ['checkout/data/config/a.json'], { BRIVORA_HOME: '/elsewhere' }],
  [0, ['checkout/data/config/a.json', 'home/data/config/a.json'], {}],
  [0, ['checkout/data/a.json'], {}],
] as const)('%i lines with %o under %o', async ([count, files, env]) => {
  await using directory = await tempHome(Object.fromEntries(files.map((file) => [file, {}])));
  const lines = legacyDataNoticeLines({ cwd: directory.path('checkout'), home: directory.path('home'), env });
  expect(lines).toHaveLength(count);
  if (count > 0) expect(lines[2]).toContain(`mv "${directory.path('checkout/data')}" "`);
});
