import { stopInOrder, type StopStep } from './stop-in-order.ts';

/** Thrown into a start that is no longer wanted. */
export class StopRequestedError extends Error {
  override name = 'StopRequestedError';
}

/**
 * What runs in a process and how to stop it, the last started first. The code that starts something adds its stop at once: a stop
 * can be asked for at any moment of the start, which then ends with the next thing added.
 */
export class StopList {
  readonly #steps: StopStep[] = [];
  #isStopRequested = false;

  get isStopRequested(): boolean {
    return this.#isStopRequested;
  }

  add(name: string, stop: StopStep[1]): void {
    this.#steps.unshift([name, stop]);
    if (this.#isStopRequested) throw new StopRequestedError('The process was asked to stop while it started');
  }

  /** Lets `start` come to its end first, since it may have more to add, then stops all. Together they get `budgetMs`. */
  async stop(start: Promise<unknown>, budgetMs: number): Promise<void> {
    this.#isStopRequested = true;
    const began = performance.now();
    await stopInOrder([['the start', () => start.catch(() => undefined)]], budgetMs / 2);
    await stopInOrder(this.#steps.splice(0), budgetMs - (performance.now() - began));
  }
}
