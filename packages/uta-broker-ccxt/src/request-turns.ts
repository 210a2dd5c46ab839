import type { Clock } from '@corvask/base/clock.ts';

/** A request that takes longer has surely arrived, whenever its answer comes. */
const arrivesWithinMs = 2000;

/**
 * Sends requests one after another, urgent ones first, so that they arrive in the order in which they left. One without an answer holds
 * up the next for a moment only.
 */
export function requestTurns(clock: Clock) {
  const waiting: { start: () => void; isUrgent: boolean }[] = [];
  let isBusy = false;
  const startNext = () => {
    const urgent = waiting.findIndex(({ isUrgent }) => isUrgent);
    const [next] = waiting.splice(Math.max(urgent, 0), 1);
    isBusy = next !== undefined;
    next?.start();
  };
  return async <T>(send: () => Promise<T>, isUrgent: boolean): Promise<T> => {
    if (isBusy) await new Promise<void>((start) => void waiting.push({ start, isUrgent }));
    isBusy = true;
    let hasEnded = false;
    const endTurn = () => {
      if (!hasEnded) startNext();
      hasEnded = true;
    };
    const cancel = clock.after(arrivesWithinMs, endTurn);
    try {
      return await send();
    } finally {
      cancel();
      endTurn();
    }
  };
}
