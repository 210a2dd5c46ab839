import { expect, test } from 'vitest';
import { titleOf } from './report-title.ts';

test.for([
  ['# Power is what AI runs short of\n\nText', 'Power is what AI runs short of'],
  [
    'I staged **two orders** of `AMBE`, see [the report](https://a.example/x) and [[reports/a.md]]',
    'I staged two orders of AMBE, see the report and reports/a.md',
  ],
  ['Power is short. [[reports/a.md]] [[reports/b.md]]\n\nText', 'Power is short.'],
  ['[[reports/a.md]]', 'reports/a.md'],
  ['- snake_case_names and 2 * 3 stay', 'snake_case_names and 2 * 3 stay'],
  ['  ', 'Report'],
] as const)('%s', ([body, title]) => {
  expect(titleOf(body)).toBe(title);
});
