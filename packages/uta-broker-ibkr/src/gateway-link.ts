// The way to the gateway: one connection at a time, opened anew when it is needed.
import type { Clock } from '@corvask/base/clock.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { BrokerConnectionEvent } from '@corvask/uta-protocol/broker.ts';
import { RunningReads } from '@corvask/uta-protocol/running-reads.ts';
import { GatewaySession, type AskOptions, type Question } from './gateway-session.ts';
import type { GatewaySettings } from './gateway-settings.ts';

type BeginQuestion<T> = (question: Question<T>, session: GatewaySession) => void;

export class GatewayLink {
  readonly clientId: number;
  /** Called with every new connection, before its first request. */
  onOpen: (session: GatewaySession) => void = () => {};
  /** Stays with the account that it has found first: what was approved for one must not be traded on another. */
  #settings: GatewaySettings;
  readonly #clock: Clock;
  #session: Promise<GatewaySession> | undefined;
  #isClosed = false;
  #listener: ((event: BrokerConnectionEvent) => void) | null = null;
  readonly #runningReads = new RunningReads();
  /** By the name of a read: the next one waits for the answer to the last, also after `forgetAnswers`. */
  readonly #readQueues = new Map<string, WriteQueue>();

  constructor(settings: GatewaySettings, clock: Clock) {
    this.clientId = settings.clientId;
    this.#settings = settings;
    this.#clock = clock;
  }

  listen(listener: ((event: BrokerConnectionEvent) => void) | null): void {
    this.#listener = listener;
  }

  /** The account at the broker, once it is chosen. */
  get accountNumber(): string | undefined {
    return this.#settings.lastAccount;
  }

  /** The account that was traded on before this start. One that the settings name comes first. */
  adoptAccountNumber(accountNumber: string): void {
    this.#settings = { ...this.#settings, lastAccount: accountNumber };
  }

  session(): Promise<GatewaySession> {
    this.#session ??= this.#open();
    return this.#session;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#listener = null;
    (await this.#session?.catch(() => undefined))?.end('The account was closed');
  }

  async ask<T>(begin: BeginQuestion<T>, options?: AskOptions): Promise<T> {
    const session = await this.session();
    return session.ask<T>((question) => begin(question, session), options);
  }

  /**
   * Asks something about the account that others may be asking at the same time: they share the answer. Such answers don't say which
   * question they belong to, so equal ones take turns, and one that is never answered costs the connection, unless it has a number.
   */
  askShared<T>(name: string, begin: BeginQuestion<T>, options: Pick<AskOptions, 'isVital' | 'listsOrders'> = {}): Promise<T> {
    const queue = this.#readQueues.get(name) ?? new WriteQueue();
    this.#readQueues.set(name, queue);
    return this.#runningReads.share(name, (noteAsked) => queue.run(() => this.ask(begin, { isVital: true, noteAsked, ...options })));
  }

  /** An order has gone out. */
  forgetAnswers(): void {
    this.#runningReads.forget();
  }

  async #open(): Promise<GatewaySession> {
    try {
      if (this.#isClosed) throw new Error('The account was closed');
      const session = await GatewaySession.open(this.#settings, this.#clock, (error) => {
        this.#session = undefined;
        this.#listener?.({ state: 'down', error });
      });
      this.#settings = { ...this.#settings, lastAccount: session.account };
      this.onOpen(session);
      this.#listener?.({ state: 'restored' });
      return session;
    } catch (error) {
      this.#session = undefined;
      throw error;
    }
  }
}
