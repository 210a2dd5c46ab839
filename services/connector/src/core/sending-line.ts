// The one line in which messages go into the owner's chat. Platforms refuse what comes too fast, and say for how long: such a
// message has surely not arrived, so it is sent once they take it.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { pause } from './long-connection.ts';

/** Answers go before reports. `now` is for answers to a press or command: it is sent at once or fails soon. */
export type Haste = 'report' | 'answer' | 'now';

const limitsMs: Record<Haste, number> = { report: 10 * 60_000, answer: 10 * 60_000, now: 10_000 };
/** After this nothing waits any more, and the last call has had its time. */
export const LONGEST_SENDING_MS = 12 * 60_000;

/** Makes one call to the platform, as soon as it takes it. Short waits end when `signal` comes. */
export type PacedCall = <T>(call: () => Promise<T>, signal?: AbortSignal) => Promise<T>;

export interface SendingLineOptions {
  /** For how long the platform wants no more, in milliseconds; undefined when that is not why the call failed. */
  waitOf: (error: unknown) => number | undefined;
  /** Ends what waits for minutes. The short waits end by themselves: else a bot that is started anew loses what it was just saying. */
  signal: AbortSignal;
  clock?: Clock | undefined;
}

export class SendingLine {
  readonly #options: SendingLineOptions;
  readonly #clock: Clock;
  readonly #answers = new WriteQueue();
  readonly #reports = new WriteQueue();
  /** Settles once all has ended that goes before reports: a page must find room in the chat while an agent fills it. */
  #ahead: Promise<unknown> = Promise.resolve();

  constructor(options: SendingLineOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Runs what makes up one message when its turn comes; each of its calls goes through `pacedCall`. */
  send<T>(haste: Haste, message: (pacedCall: PacedCall) => Promise<T>): Promise<T> {
    const until = this.#clock.elapsed() + limitsMs[haste];
    const run = () => message((call, own) => this.#pacedCall(call, haste, until, own));
    if (haste === 'report') return this.#reports.run(run);
    const sent = haste === 'answer' ? this.#answers.run(run) : run();
    this.#ahead = Promise.allSettled([this.#ahead, sent]).then(() => undefined);
    return sent;
  }

  /** For a call that is a message by itself, or changes one. `signal` ends its waiting. */
  callNow = <T>(call: () => Promise<T>, signal?: AbortSignal): Promise<T> => this.send('now', (pacedCall) => pacedCall(call, signal));

  async #pacedCall<T>(call: () => Promise<T>, haste: Haste, until: number, own?: AbortSignal): Promise<T> {
    const { waitOf, signal } = this.#options;
    const ended = haste === 'now' ? own : signal;
    for (;;) {
      if (haste === 'report') await this.#ahead;
      ended?.throwIfAborted();
      if (this.#clock.elapsed() > until) throw new Error('The chat took no more messages for too long');
      try {
        return await call();
      } catch (error) {
        const waitMs = waitOf(error);
        if (waitMs === undefined || this.#clock.elapsed() + waitMs > until) throw error;
        await pause(waitMs, ended, this.#clock);
      }
    }
  }
}
