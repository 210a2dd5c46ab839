import { systemClock, type Clock } from '@corvask/base/clock.ts';

export const REQUEST_TIMEOUT_MS = 15_000;

export interface WaitOptions {
  /** Null waits for as long as it takes, such as for a turn. */
  limitMs?: number | null;
  /**
   * Gets the answer while its line is being handled. What stands in the next line is handled before a caller that awaits the
   * answer goes on, so whatever that line refers to is to be stored here.
   */
  answered?: (value: unknown) => void;
}

interface Waiter {
  label: string;
  settle: (value: unknown) => void;
  reject: (error: unknown) => void;
  cancelTimer: () => void;
}

/** The requests that an agent has not answered yet, by the ids that are made here. */
export class PendingRequests {
  readonly #prefix: string;
  readonly #clock: Clock;
  readonly #waiters = new Map<string, Waiter>();
  #count = 0;

  constructor(prefix: string, clock: Clock = systemClock) {
    this.#prefix = prefix;
    this.#clock = clock;
  }

  nextId(): string {
    this.#count += 1;
    return `${this.#prefix}-${this.#count}`;
  }

  /** Fails with "<label> timed out" when no answer comes in time. The promise may be dropped: its failure is never unhandled. */
  wait(id: string, label: string, { limitMs = REQUEST_TIMEOUT_MS, answered }: WaitOptions = {}): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    promise.catch(() => undefined);
    const cancelTimer =
      limitMs === null ? () => undefined : this.#clock.after(limitMs, () => this.reject(id, new Error(`${label} timed out`)));
    const settle = (value: unknown) => {
      answered?.(value);
      resolve(value);
    };
    this.#waiters.set(id, { label, settle, reject, cancelTimer });
    return promise;
  }

  has(id: string): boolean {
    return this.#waiters.has(id);
  }

  label(id: string): string | null {
    return this.#waiters.get(id)?.label ?? null;
  }

  /** Does nothing when no request with that id is pending, such as after its time has run out. */
  resolve(id: string, value: unknown): void {
    const waiter = this.#removeWaiter(id);
    try {
      waiter?.settle(value);
    } catch (error) {
      waiter?.reject(error);
    }
  }

  reject(id: string, error: unknown): void {
    this.#removeWaiter(id)?.reject(error);
  }

  rejectAll(error: unknown): void {
    for (const id of this.#waiters.keys()) this.reject(id, error);
  }

  #removeWaiter(id: string): Waiter | undefined {
    const waiter = this.#waiters.get(id);
    this.#waiters.delete(id);
    waiter?.cancelTimer();
    return waiter;
  }
}
