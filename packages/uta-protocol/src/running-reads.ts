interface RunningRead {
  answer: Promise<unknown>;
  /** It has gone out. Until then it tells of all that happens before. */
  isAsked: boolean;
}

/** A broker answers only so many requests, so equal questions of the same time share one answer. */
export class RunningReads {
  readonly #reads = new Map<string, RunningRead>();

  /** `ask` may wait for its turn: then it calls `noteAsked` once it goes out. */
  share<T>(name: string, ask: (noteAsked: () => void) => Promise<T>): Promise<T> {
    const running = this.#reads.get(name);
    if (running !== undefined) return running.answer as Promise<T>;
    const read: RunningRead = { answer: Promise.resolve(), isAsked: ask.length === 0 };
    const answer = ask(() => (read.isAsked = true)).finally(() => {
      if (this.#reads.get(name) === read) this.#reads.delete(name);
    });
    read.answer = answer;
    this.#reads.set(name, read);
    return answer;
  }

  /** Something is changed at the broker: what was asked before says nothing about the time after it. */
  forget(): void {
    for (const [name, { isAsked }] of this.#reads) if (isAsked) this.#reads.delete(name);
  }
}
