import type { IssueBoardRow } from '../../../src/workspaces/issues/issue-board.ts';
import { clock, dateAndTime } from '../format.ts';

const days = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const units: Record<string, string> = { s: 'second', m: 'minute', h: 'hour', d: 'day' };

/** An Issue's schedule in words. Unusual cron texts are shown as they are. */
export function scheduleInWords(schedule: NonNullable<IssueBoardRow['when']>): string {
  if (schedule.kind === 'at') return `once, ${dateAndTime(schedule.at)}`;
  if (schedule.kind === 'every') return `every ${intervalInWords(schedule.every)}`;
  const { cron, timezone = 'local' } = schedule;
  return `${cronInWords(cron) ?? `at ${cron}`}${timezone === 'local' ? '' : ` (${timezone})`}`;
}

const usualIntervals: Record<string, string> = { '24h': 'day', '168h': 'week', '7d': 'week' };

export function intervalInWords(text: string): string {
  const [interval = '', count = '', unit = ''] = /^(\d{1,6})([smhd])$/.exec(text.trim()) ?? [];
  if (Object.hasOwn(usualIntervals, interval)) return usualIntervals[interval] ?? text;
  const name = units[unit];
  if (name === undefined) return text;
  return count === '1' ? name : `${count} ${name}s`;
}

function cronInWords(cron: string): string | undefined {
  const [minute = '', hour = '', date, month, weekdays = '', ...more] = cron.trim().split(/\s+/);
  if (date !== '*' || month !== '*' || more.length > 0 || !/^\d{1,2}$/.test(minute)) return undefined;
  const onDays = daysInWords(weekdays);
  if (onDays === undefined) return undefined;
  if (hour === '*') return `${onDays === 'every day' ? '' : `${onDays}, `}every hour at ${minute} past`;
  if (!/^\d{1,2}(?:,\d{1,2})*$/.test(hour)) return undefined;
  const times = hour.split(',').map((one) => clock(new Date().setHours(Number(one), Number(minute), 0, 0)));
  return `${onDays} at ${times.join(', ').replace(/, ([^,]+)$/, ' and $1')}`;
}

/** "1-5" and "MON,THU". */
function daysInWords(text: string): string | undefined {
  if (text === '*') return 'every day';
  const named = text.split(',').map((part) => part.split('-').map(dayName));
  if (named.some((part) => part.length > 2 || part.includes(undefined))) return undefined;
  return named.map((part) => part.join(' to ')).join(', ');
}

const dayName = (text: string): string | undefined =>
  /^[0-7]$/.test(text) ? days[Number(text) % 7] : days.find((name) => name.slice(0, 3).toLowerCase() === text.toLowerCase());
