export interface MockCall {
  method: string;
  args: unknown[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

const longest = 1000;

/** The newest calls that a simulated broker was given. */
export class MockCallJournal {
  #calls: MockCall[] = [];

  record(method: string, ...args: unknown[]): void {
    this.#calls.push({ method, args, timestamp: Date.now() });
    if (this.#calls.length > longest) this.#calls.shift();
  }

  calls(method?: string): MockCall[] {
    return this.#calls.filter((call) => method === undefined || call.method === method);
  }

  reset(): void {
    this.#calls = [];
  }
}
