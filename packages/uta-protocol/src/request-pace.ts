import type { Clock } from '@corvask/base/clock.ts';

interface PaceOptions {
  msPerRequest: number;
  clock: Clock;
  /** How many milliseconds of quiet can be made up for at once. */
  credit?: number;
  /** What other questions leave to orders, of the credit and of the requests afterwards. */
  shareForOrders?: number;
  /** For so long it takes no more after one that was too many. */
  refusesForMs?: number;
}

/** What goes first when requests have to wait. */
const ranks = ['change', 'question for an order', 'question'] as const;
export type Importance = (typeof ranks)[number];

interface Turn {
  costMs: number;
  importance: Importance;
  /** How much has to be saved beside what it costs. */
  leavesMs: number;
  start: () => void;
}

/** For so long after an order has begun, its other steps follow. */
const hurryMs = 10_000;
/** What the questions between a cancellation and the sale behind it may take, of all that can be asked at once. */
const shareForSale = 1 / 3;

/**
 * Keeps an account's requests below the limit of its broker. The libraries' own queues give no credit for quiet times, let an order wait
 * behind every question, and stand still when the clock is set back.
 */
export function requestPace({
  msPerRequest,
  clock,
  credit = Math.max(1000, 5 * msPerRequest),
  shareForOrders = 0,
  refusesForMs = 0,
}: PaceOptions) {
  const share = 1 - shareForOrders;
  const saleMs = credit * shareForSale;
  /** What may be asked at once by questions that are for no order. */
  const questionCredit = shareForOrders === 0 ? credit : (credit - saleMs) * share;
  let [saved, savedForQuestions] = [credit, questionCredit];
  let countedAt = clock.elapsed();
  let hurriesUntil = -Infinity;
  const waiting: Turn[] = [];
  let cancelTimer: (() => void) | undefined;

  const count = () => {
    const now = clock.elapsed();
    saved = Math.min(credit, saved + now - countedAt);
    savedForQuestions = Math.min(questionCredit, savedForQuestions + (now - countedAt) * share);
    countedAt = now;
  };
  const isInHurry = () => clock.elapsed() < hurriesUntil;

  /** In how many milliseconds a request may go. */
  function waitMsOf({ costMs, importance, leavesMs }: Turn): number {
    const missing = Math.min(costMs + leavesMs, credit) - saved;
    if (importance !== 'question') return missing;
    // While an order is under way, others may use its share as well, but for what a sale needs.
    if (isInHurry()) return Math.min(Math.min(costMs + saleMs, credit) - saved, hurriesUntil - countedAt);
    return Math.max(missing, (Math.min(costMs, questionCredit) - savedForQuestions) / share);
  }

  function startDue(): void {
    cancelTimer?.();
    count();
    for (;;) {
      const next = ranks.map((rank) => waiting.find(({ importance }) => importance === rank)).find((turn) => turn !== undefined);
      if (next === undefined) return;
      const waitMs = waitMsOf(next);
      if (waitMs > 0) {
        cancelTimer = clock.after(Math.ceil(waitMs), startDue);
        return;
      }
      saved -= next.costMs;
      if (next.importance === 'question' && !isInHurry()) savedForQuestions -= next.costMs;
      waiting.splice(waiting.indexOf(next), 1);
      next.start();
    }
  }

  const wait = (turn: Omit<Turn, 'start'>) =>
    new Promise<void>((start) => {
      waiting.push({ ...turn, start });
      startDue();
    });

  /** Settles when the request may go. An urgent one, and one that the broker doesn't count, goes at once. */
  function takeTurn(weight: number, isUrgent: boolean, importance: Importance = 'question'): Promise<void> {
    const costMs = weight * msPerRequest;
    if (!isUrgent && costMs > 0) return wait({ costMs, importance, leavesMs: 0 });
    count();
    saved -= costMs;
    return Promise.resolve();
  }

  return Object.assign(takeTurn, {
    isInHurry,
    /** An order has begun. */
    hurry: () => void (hurriesUntil = clock.elapsed() + hurryMs),
    /** It has gone out. */
    endHurry() {
      hurriesUntil = -Infinity;
      startDue();
    },
    /** Settles once the steps of a sale can go out without a pause: what guards a position is cancelled for it only then. */
    saveForSale: () => wait({ costMs: 0, importance: 'change', leavesMs: saleMs }),
    /** The broker has refused one that was too many: other programs may have asked it, too. */
    noteTooMany() {
      count();
      saved = Math.min(saved, -refusesForMs);
    },
  });
}
