import { expect, test } from 'vitest';
import { isDayOver, lastTradingDay } from './market-hours.ts';

test.for([
  ['right before the close', '2026-07-07T15:00:00Z', '2026-07-07T19:59:00Z', false],
  ['at the close', '2026-07-07T15:00:00Z', '2026-07-07T20:00:00Z', true],
  ['at the close, while it goes on outside trading hours', '2026-07-07T15:00:00Z', '2026-07-07T20:00:00Z', false, true],
  ['in the evening, after all trading', '2026-07-07T21:00:00Z', '2026-07-08T00:00:00Z', true, true],
  ['the morning after an evening: it is for that day', '2026-07-07T21:00:00Z', '2026-07-08T15:00:00Z', false],
  ['on Sunday after a Saturday: it is for Monday', '2026-07-11T15:00:00Z', '2026-07-12T15:00:00Z', false],
  ['on Monday after a Friday evening', '2026-07-10T21:00:00Z', '2026-07-13T15:00:00Z', false],
  ['on Saturday after a Friday', '2026-07-10T15:00:00Z', '2026-07-11T15:00:00Z', true],
] as const)('whether the day of an order is over %s', ([, sentAt, now, isOver, outsideRth = false]) => {
  expect(isDayOver({ outsideRth }, Date.parse(sentAt), Date.parse(now))).toBe(isOver);
});

const inJanuary = (date: number): number => new Date(2027, 0, date, 10, 30).getTime();

test.for([
  ['Saturday', 9, 8],
  ['Sunday', 10, 8],
  ['Monday', 11, 8],
  ['Tuesday', 12, 11],
] as const)('on a %s the news begins with the last day that had trading', ([, today, last]) => {
  expect(lastTradingDay(inJanuary(today))).toBe(inJanuary(last));
});
