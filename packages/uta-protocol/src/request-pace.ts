import type { Clock } from '@corvask/base/clock.ts';

interface PaceOptions {
  msPerRequest: number;
  clock: Clock;
  /** How many milliseconds of quiet can be made up for at once. */
  credit?: number;
  /** How much of it other questions leave to those for orders. */
  reserve?: number;
}

interface Turn {
  costMs: number;
  isForOrder: boolean;
  start: () => void;
}

/**
 * Keeps an account's requests below the limit of its broker. The libraries' own queues give no credit for quiet times, let an order wait
 * behind every question, and stand still when the clock is set back.
 */
export function requestPace({ msPerRequest, clock, credit = Math.max(1000, 5 * msPerRequest), reserve = 0 }: PaceOptions) {
  /** What may be asked at once, in milliseconds. */
  let saved = credit;
  let countedAt = clock.elapsed();
  const waiting: Turn[] = [];
  let cancelTimer = () => {};

  const count = () => {
    const now = clock.elapsed();
    saved = Math.min(credit, saved + now - countedAt);
    countedAt = now;
  };
  const startDue = (): void => {
    cancelTimer();
    count();
    for (;;) {
      const next = waiting.find(({ isForOrder }) => isForOrder) ?? waiting[0];
      if (next === undefined) return;
      const { costMs, isForOrder, start } = next;
      const missing = Math.min(credit, costMs + (isForOrder ? 0 : reserve)) - saved;
      if (missing > 0) {
        cancelTimer = clock.after(Math.ceil(missing), startDue);
        return;
      }
      saved -= costMs;
      waiting.splice(waiting.indexOf(next), 1);
      start();
    }
  };

  /** Settles when the request may go. Urgent ones go at once, and those for orders before the others. */
  async function takeTurn(weight: number, isUrgent: boolean, isForOrder = false): Promise<void> {
    const costMs = weight * msPerRequest;
    if (isUrgent) {
      count();
      saved -= costMs;
      return;
    }
    await new Promise<void>((start) => {
      waiting.push({ costMs, isForOrder, start });
      startDue();
    });
  }
  /** The broker has refused one that was too many: it may have been asked by another program, too. */
  function noteTooMany(): void {
    count();
    saved = Math.min(saved, 0);
  }
  return Object.assign(takeTurn, { noteTooMany });
}
