// Since when what has happened is news: on a Monday, Friday's too.
import { lastTradingDay as dayBefore } from '@corvask/uta-protocol/market-hours.ts';
import { serverTime } from './api.ts';

/** On that day, at this time of day. */
export const lastTradingDay = (): number => dayBefore(serverTime());

/** How long ago that was: the same until midnight. */
export function newsLength(): number {
  const now = serverTime();
  return now - dayBefore(now);
}

/** Follows "since". */
export const lastTradingDayName = (): string => (new Date(serverTime()).getDay() < 2 ? 'Friday' : 'yesterday');
