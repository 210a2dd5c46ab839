import { setImmediate } from 'node:timers/promises';

/**
 * Reads once at a time. Those who ask while a reading is under way share the next one, so each gets what is true after his call. Connections
 * that are made at the same moment share one.
 */
export function sharedReading<T>(read: () => Promise<T>): () => Promise<T> {
  let current: Promise<unknown> = Promise.resolve();
  let next: Promise<T> | undefined;
  return () =>
    (next ??= current.then(async () => {
      await setImmediate();
      next = undefined;
      const reading = read();
      current = reading.catch(() => undefined);
      return reading;
    }));
}

/** Tasks under way, by a name. Those who ask for one of them meanwhile share it. */
export class SharedTasks<T> {
  readonly #tasks = new Map<string, Promise<T>>();

  run(name: string, start: () => Promise<T>): Promise<T> {
    const task = this.#tasks.get(name) ?? start().finally(() => this.#tasks.delete(name));
    this.#tasks.set(name, task);
    return task;
  }
}
