import { resolve } from 'node:path';

/**
 * Runs tasks one after another; a task starts once the one before it has settled, whatever its outcome. To read, to check and to write are one task,
 * or two writers lose one change.
 */
export class WriteQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<T>(task: () => Promise<T> | T): Promise<T> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => undefined);
    return result;
  }

  /** Settles once everything asked for so far has ended. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

const queues = new Map<string, { queue: WriteQueue; waiting: number }>();

/** Runs a task in the process's one queue for `key`. Must not be nested. */
export async function inQueue<T>(key: string, task: () => Promise<T> | T): Promise<T> {
  const entry = queues.get(key) ?? { queue: new WriteQueue(), waiting: 0 };
  queues.set(key, entry);
  entry.waiting += 1;
  try {
    return await entry.queue.run(task);
  } finally {
    entry.waiting -= 1;
    if (entry.waiting === 0) queues.delete(key);
  }
}

/** The same for whatever reads, changes and writes a file. */
export const inFileQueue = <T>(path: string, task: () => Promise<T> | T): Promise<T> => inQueue(resolve(path), task);
