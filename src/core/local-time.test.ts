/*
 * Checks localTime against Date in the machine's own zone, in January and July to meet both
 * daylight-saving offsets.
 */
import { expect, test } from 'vitest';
import { localTime } from './local-time.ts';

test('a local time is the same moment, and shows this machine’s clock', () => {
  for (const ms of [Date.UTC(2026, 0, 15, 23, 30), Date.UTC(2026, 6, 15, 3)]) {
    expect(Date.parse(localTime(ms))).toBe(ms);
    expect(Number(localTime(ms).slice(11, 13))).toBe(new Date(ms).getHours());
  }
});
