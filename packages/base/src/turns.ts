// One process serves all pages, agents and accounts. A loop whose length comes from outside (files, lines, rows) lets other work run in
// between.

/** Other work waits no longer than this for all such loops together. */
const SLICE_MS = 10;

let lastTurnAt = 0;
const waiting: (() => void)[] = [];

/** To be awaited at each item of a long loop. It waits only when no other work has run for a while. */
export function turn(): Promise<void> | undefined {
  if (performance.now() - lastTurnAt < SLICE_MS) return undefined;
  return new Promise((resolve) => {
    waiting.push(resolve);
    if (waiting.length === 1) setImmediate(startNextTurn);
  });
}

/** One loop goes on after each turn of the others, lest ten of them hold the process ten times as long. */
function startNextTurn(): void {
  lastTurnAt = performance.now();
  waiting.shift()?.();
  if (waiting.length > 0) setImmediate(startNextTurn);
}
