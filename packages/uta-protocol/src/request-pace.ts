import type { Clock } from '@corvask/base/clock.ts';

interface PaceOptions {
  msPerRequest: number;
  clock: Clock;
  /** How many milliseconds of quiet can be made up for at once. */
  credit?: number;
  /** What other questions leave to orders, of the credit and of the requests afterwards. */
  shareForOrders?: number;
}

/** What goes first when requests have to wait. */
export type Importance = 'question' | 'question for an order' | 'change';
const ranks: Importance[] = ['change', 'question for an order', 'question'];

interface Turn {
  costMs: number;
  importance: Importance;
  start: () => void;
}

/**
 * Keeps an account's requests below the limit of its broker. The libraries' own queues give no credit for quiet times, let an order wait
 * behind every question, and stand still when the clock is set back.
 */
export function requestPace({ msPerRequest, clock, credit = Math.max(1000, 5 * msPerRequest), shareForOrders = 0 }: PaceOptions) {
  const share = 1 - shareForOrders;
  /** What may be asked at once, in milliseconds, and what of it by questions that are for no order. */
  let [saved, savedForQuestions] = [credit, credit * share];
  let countedAt = clock.elapsed();
  const waiting: Turn[] = [];
  let cancelTimer: (() => void) | undefined;

  const count = () => {
    const now = clock.elapsed();
    saved = Math.min(credit, saved + now - countedAt);
    savedForQuestions = Math.min(credit * share, savedForQuestions + (now - countedAt) * share);
    countedAt = now;
  };
  const startDue = (): void => {
    cancelTimer?.();
    count();
    for (;;) {
      const next = ranks.map((rank) => waiting.find(({ importance }) => importance === rank)).find((turn) => turn !== undefined);
      if (next === undefined) return;
      const { costMs, importance, start } = next;
      const missingShare = importance === 'question' ? (Math.min(costMs, credit * share) - savedForQuestions) / share : 0;
      const missing = Math.max(Math.min(costMs, credit) - saved, missingShare);
      if (missing > 0) {
        cancelTimer = clock.after(Math.ceil(missing), startDue);
        return;
      }
      saved -= costMs;
      if (importance === 'question') savedForQuestions -= costMs;
      waiting.splice(waiting.indexOf(next), 1);
      start();
    }
  };

  /** Settles when the request may go. An urgent one, and one that the broker doesn't count, goes at once. */
  async function takeTurn(weight: number, isUrgent: boolean, importance: Importance = 'question'): Promise<void> {
    const costMs = weight * msPerRequest;
    if (isUrgent || costMs === 0) {
      count();
      saved -= costMs;
      return;
    }
    await new Promise<void>((start) => {
      waiting.push({ costMs, importance, start });
      startDue();
    });
  }
  /** The broker has refused one that was too many: other programs may have asked it, too. */
  function noteTooMany(): void {
    count();
    saved = Math.min(saved, 0);
  }
  return Object.assign(takeTurn, { noteTooMany });
}
