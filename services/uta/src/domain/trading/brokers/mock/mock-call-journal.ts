/**
 * Keeps a bounded history of method calls with their arguments and time, oldest first. When a new
 * call takes the list past `maxCalls`, the oldest one is dropped.
 */
export interface MockCall {
  method: string;
  args: unknown[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

const maxCalls = 1000;

/** The newest calls that a simulated broker was given. */
export class MockCallJournal {
  #calls: MockCall[] = [];

  record(method: string, ...args: unknown[]): void {
    this.#calls.push({ method, args, timestamp: Date.now() });
    if (this.#calls.length > maxCalls) this.#calls.shift();
  }

  calls(method?: string): MockCall[] {
    return this.#calls.filter((call) => method === undefined || call.method === method);
  }

  reset(): void {
    this.#calls = [];
  }
}
