import { expect, test } from 'vitest';
import { isDayOver } from './market-hours.ts';

test.for([
  ['the next night', '2026-07-07T15:00:00Z', '2026-07-08T05:00:00Z', true],
  ['the same evening', '2026-07-07T15:00:00Z', '2026-07-08T03:00:00Z', false],
  ['the night after an evening: it is for the next day', '2026-07-07T21:00:00Z', '2026-07-08T05:00:00Z', false],
  ['the Sunday after a Saturday: it is for Monday', '2026-07-11T15:00:00Z', '2026-07-12T15:00:00Z', false],
] as const)('whether the day of an order is over: %s', ([, sentAt, now, isOver]) => {
  expect(isDayOver(Date.parse(sentAt), Date.parse(now))).toBe(isOver);
});
