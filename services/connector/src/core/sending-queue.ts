// The one line in which messages go into the owner's chat. Platforms refuse what comes too fast, and say for how long, and now and then
// there is no way to them at all. Such a message has surely not arrived, so it is sent once they take it.
import { pause, systemClock, type Clock } from '@corvask/base/clock.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { NoChat } from './adapter-error.ts';

/** Answers go before reports. `now` is for answers to a press or command: it is sent at once or fails soon. */
export type Haste = 'report' | 'answer' | 'now';

const limitsMs: Record<Haste, number> = { report: 10 * 60_000, answer: 10 * 60_000, now: 10_000 };
/** For one message: on a slow line a short one waits behind the files of the other chats, too. */
export const MESSAGE_LIMIT_MS = 60_000;
/** After this nothing waits any more, and the last call has had its time. */
export const MAX_SENDING_MS = 12 * 60_000;
/**
 * How long a call waits that found no way to the platform, though the bot is connected. One that got no answer waits twice as long after each
 * try: where only answers are lost, the owner would read the same text hundreds of times.
 */
const unreachablePauseMs = 3000;

export interface CallOptions {
  /** Ends short waits. */
  signal?: AbortSignal | undefined;
  /**
   * Whether the call is made again also when it broke off on the way, and may have arrived. So it is with texts: the owner may read one twice,
   * but has to read it. What asks him to decide has buttons, and is sent "now".
   */
  isRepeatable?: boolean | undefined;
}

/** Makes one call to the platform once it takes more, over the connection that the bot has then. */
export type CallPlatform<Link> = <T>(call: (link: Link) => Promise<T>, options?: CallOptions) => Promise<T>;

export interface SendingQueueOptions {
  /** As it is called where it is not ready. */
  bot: string;
  /** For how long the platform wants no more, in milliseconds; undefined when that is not why the call failed. */
  retryDelayOf: (error: unknown) => number | undefined;
  /** Whether a call has failed since no answer came. */
  isUnanswered: (error: unknown) => boolean;
  clock?: Clock | undefined;
}

/** It outlives the bot: one that is started anew, as by "Reconnect", goes on with what waits. */
export class SendingQueue<Link> {
  readonly #options: SendingQueueOptions;
  readonly #clock: Clock;
  readonly #answers = new WriteQueue();
  readonly #reports = new WriteQueue();
  /** Settles once all has ended that goes before reports: a page must find room in the chat while an agent fills it. */
  #urgentWork: Promise<unknown> = Promise.resolve();
  #link: Link | undefined;
  /** Aborted when there is a connection. */
  #connected = new AbortController();
  /** Aborted when the bot is switched off. */
  #end = new AbortController();

  constructor(options: SendingQueueOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  isUnanswered = (error: unknown): boolean => this.#options.isUnanswered(error);

  /** The connection that the bot has at the moment. */
  get link(): Link {
    if (this.#link === undefined) throw new NoChat(`${this.#options.bot} is not ready`);
    return this.#link;
  }

  get isConnected(): boolean {
    return this.#link !== undefined;
  }

  connected(link: Link): void {
    this.#link = link;
    this.#connected.abort();
  }

  /** With a connection that is no longer the bot's, it changes nothing. */
  disconnected(link: Link | undefined = this.#link): void {
    if (link === undefined || this.#link !== link) return;
    this.#link = undefined;
    this.#connected = new AbortController();
  }

  /** Ends what waits. */
  end(): void {
    this.#end.abort(new NoChat(`${this.#options.bot} was stopped`));
    this.#end = new AbortController();
  }

  /** Runs what makes up one message when its turn comes; each of its calls goes through `callPlatform`. */
  send<T>(haste: Haste, message: (callPlatform: CallPlatform<Link>) => Promise<T>): Promise<T> {
    const until = this.#clock.elapsed() + limitsMs[haste];
    const { signal } = this.#end;
    const run = () => message((call, options) => this.#callPlatform(call, { haste, until, signal, ...options }));
    if (haste === 'report') return this.#reports.run(run);
    const sent = haste === 'answer' ? this.#answers.run(run) : run();
    this.#urgentWork = Promise.allSettled([this.#urgentWork, sent]).then(() => undefined);
    return sent;
  }

  /** For a call that is a message by itself, or changes one. Fails at once without a connection. */
  callNow = <T>(call: (link: Link) => Promise<T>, signal?: AbortSignal): Promise<T> =>
    this.send('now', (callPlatform) => callPlatform(call, { signal }));

  async #callPlatform<T>(
    call: (link: Link) => Promise<T>,
    { haste, until, signal, isRepeatable = false }: CallOptions & { haste: Haste; until: number },
  ): Promise<T> {
    for (let unansweredMs = unreachablePauseMs; ;) {
      if (haste === 'report') await this.#urgentWork;
      signal?.throwIfAborted();
      const leftMs = until - this.#clock.elapsed();
      if (this.#link === undefined && haste !== 'now' && leftMs > 0) {
        await pause(leftMs, this.#clock, AbortSignal.any([this.#connected.signal, ...(signal ? [signal] : [])]));
        continue;
      }
      const { link } = this;
      if (leftMs <= 0) throw new Error('The chat took no more messages for too long');
      try {
        return await call(link);
      } catch (error) {
        const { retryDelayOf: waitOf, isUnanswered } = this.#options;
        const isLost = isRepeatable && isUnanswered(error);
        const againMs = wasNeverSent(error) ? unreachablePauseMs : isLost ? unansweredMs : undefined;
        const waitMs = waitOf(error) ?? (haste === 'now' ? undefined : againMs);
        if (waitMs === undefined || this.#clock.elapsed() + waitMs > until) throw error;
        if (isLost) unansweredMs *= 2;
        await pause(waitMs, this.#clock, signal);
      }
    }
  }
}
