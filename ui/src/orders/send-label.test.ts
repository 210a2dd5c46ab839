import { expect, test } from 'vitest';
import { sendLabel } from './send-label.ts';

const going = { goesOut: true, isTooLate: false };
const refused = { goesOut: false, isTooLate: false };
const tooLate = { goesOut: false, isTooLate: true };

test.for([
  ['those that no limit refuses', [going, refused], '1 of 2'],
  ['all where a limit refuses each, since it may let them pass by then', [refused, refused], 'all 2'],
  ['none that is too late, also where a limit refuses the other', [refused, tooLate], '1 of 2'],
] as const)('the button of a plan counts %s', ([, operations, count]) => {
  expect(sendLabel({ isReal: false } as never, operations as never)).toBe(`Send ${count} orders on paper`);
});
