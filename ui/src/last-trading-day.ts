// Since when what has happened is news: on a Monday, Friday's too.
import { lastTradingDay as dayBefore } from '@corvask/uta-protocol/market-hours.ts';
import { serverTime } from './api.ts';

/** How long ago that day was, at this time of day: the same until midnight. */
export function newsLength(): number {
  const now = serverTime();
  return now - dayBefore(now);
}

export const lastTradingDay = (): number => serverTime() - newsLength();

/** Follows "since". */
export const lastTradingDayName = (): string => (new Date(serverTime()).getDay() < 2 ? 'Friday' : 'yesterday');
