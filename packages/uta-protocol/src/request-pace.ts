import { pause, type Clock } from '@corvask/base/clock.ts';

/**
 * Keeps an account's requests below the exchange's limit. The library's own queue gives no credit for quiet times, lets an order
 * wait behind every question, and stands still when the clock is set back.
 */
export function requestPace({
  msPerRequest,
  clock,
  credit = Math.max(1000, 5 * msPerRequest),
}: {
  msPerRequest: number;
  clock: Clock;
  /** How many milliseconds of quiet can be made up for at once. */
  credit?: number;
}) {
  /** When the requests so far are paid for. */
  let paidUntil = -Infinity;
  const waitMs = () => paidUntil - clock.elapsed();
  const takeTurn = async (weight: number, isUrgent: boolean): Promise<void> => {
    const [now, wait] = [clock.elapsed(), waitMs()];
    paidUntil = Math.max(paidUntil, now - credit) + weight * msPerRequest;
    if (wait > 0 && !isUrgent) await pause(wait, clock);
  };
  return Object.assign(takeTurn, { waitMs });
}
