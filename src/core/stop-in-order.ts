import { errorMessage } from '@corvask/base/error-code.ts';

export type StopStep = readonly [name: string, stop: () => Promise<unknown> | void];

/** However long the others took, a step gets this much. */
const minMs = 100;

/**
 * Stops things one after another, each once the one before has ended. One that fails or hangs is told to `warn` and never
 * keeps the rest from being stopped: together they get `budgetMs`, and what hangs is left behind when that is used up.
 */
export async function stopInOrder(
  steps: readonly StopStep[],
  budgetMs: number,
  warn: (line: string) => void = console.warn,
): Promise<void> {
  const deadline = performance.now() + budgetMs;
  for (const [name, stop] of steps) {
    const limit = Math.max(minMs, Math.round(deadline - performance.now()));
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(`still not stopped after ${limit}ms`)), limit);
    });
    try {
      await Promise.race([(async () => stop())(), late]);
    } catch (error) {
      warn(`stop: ${name}: ${errorMessage(error)}`);
    } finally {
      clearTimeout(timer);
    }
  }
}
