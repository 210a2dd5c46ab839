// One process serves everybody. Whatever goes over as many files, lines or rows as somebody else likes gives turns on its way.

/** Nobody else waits longer than this for all such loops together. */
const SLICE_MS = 10;

let freeAt = 0;
const waiting: (() => void)[] = [];

/** To be awaited at each item of a long loop. It waits only when the process has served nobody else for a while. */
export function turn(): Promise<void> | undefined {
  if (performance.now() - freeAt < SLICE_MS) return undefined;
  return new Promise((resolve) => {
    waiting.push(resolve);
    if (waiting.length === 1) setImmediate(next);
  });
}

/** One loop goes on after each turn of the others, lest ten of them hold the process ten times as long. */
function next(): void {
  freeAt = performance.now();
  waiting.shift()?.();
  if (waiting.length > 0) setImmediate(next);
}
