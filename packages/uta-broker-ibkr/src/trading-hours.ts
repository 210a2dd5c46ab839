// Times as the gateway writes them.
import { ifPossible } from '@corvask/base/error-code.ts';
import type { MarketClock } from '@corvask/uta-protocol/broker.ts';

/** When an exchange is open, from "20240501:0930-20240501:1600;20240502:CLOSED", in the exchange's own time. */
export function marketClock(hours: string, timeZone: string, now: number): MarketClock {
  const sessions = hours
    .split(';')
    .flatMap((text) => {
      const [open, close] = text.split('-').map((time) => instantOf(time, timeZone));
      return open === undefined || close === undefined ? [] : [{ open, close }];
    })
    .toSorted((a, b) => a.open - b.open);
  const current = sessions.find(({ open, close }) => now >= open && now < close);
  const next = sessions.find(({ open }) => open > now);
  const nextClose = current?.close ?? next?.close;
  return {
    isOpen: current !== undefined,
    ...(next && { nextOpen: new Date(next.open) }),
    ...(nextClose !== undefined && { nextClose: new Date(nextClose) }),
  };
}

/**
 * When something was traded, from "20240501 09:30:00 US/Eastern", or "20240501-13:30:00" in UTC. Nothing without a zone, or where that has a short
 * name: "BST" is one in London and another one in Dhaka.
 */
export function fillTime(text = ''): number | undefined {
  const withZone = text.replace(/^(\d{8})-(\S+)$/, '$1 $2 Etc/UTC');
  const [, day, hour, minute, zone = ''] = /^(\d{8}) +(\d\d):(\d\d):\d\d (\w+\/[\w/]+)$/.exec(withZone) ?? [];
  return ifPossible(() => instantOf(`${day}:${hour}${minute}`, zone));
}

function instantOf(text: string, timeZone: string): number | undefined {
  const parts = /^(\d{4})(\d\d)(\d\d):(\d\d)(\d\d)$/.exec(text)?.slice(1).map(Number);
  if (parts === undefined) return undefined;
  const [year = 0, month = 1, day = 1, hour = 0, minute = 0] = parts;
  const wall = Date.UTC(year, month - 1, day, hour, minute);
  // The second look is right also where the clocks change between the first guess and the true time.
  const guess = wall - offsetAt(wall, timeZone);
  return wall - offsetAt(guess, timeZone);
}

/** How far the clocks there are ahead of UTC, in milliseconds. */
function offsetAt(instant: number, timeZone: string): number {
  const local = new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'medium' }).format(instant);
  return Date.parse(`${local.replace(' ', 'T')}Z`) - Math.floor(instant / 1000) * 1000;
}
