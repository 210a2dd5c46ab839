/** A broker answers only so many requests, so equal questions of the same time share one answer. */
export class RunningReads {
  readonly #answers = new Map<string, Promise<unknown>>();

  share<T>(name: string, ask: () => Promise<T>): Promise<T> {
    const running = this.#answers.get(name);
    if (running !== undefined) return running as Promise<T>;
    const answer = ask().finally(() => {
      if (this.#answers.get(name) === answer) this.#answers.delete(name);
    });
    this.#answers.set(name, answer);
    return answer;
  }

  /** Something is changed at the broker: what was asked before says nothing about the time after it. */
  forget(): void {
    this.#answers.clear();
  }
}
