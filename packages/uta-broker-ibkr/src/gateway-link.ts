// The way to the gateway: one connection at a time, opened anew when it is needed.
import type { Clock } from '@corvask/base/clock.ts';
import type { BrokerConnectionEvent } from '@corvask/uta-protocol/broker.ts';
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
  #wasLost = false;
  #isClosed = false;
  #listener: ((event: BrokerConnectionEvent) => void) | null = null;
  /** Reads whose answer is on its way, and may be shared. */
  readonly #runningReads = new Map<string, Promise<unknown>>();
  /** The last read of each name until it is answered, also after `forgetAnswers`: the next one waits for it. */
  readonly #unansweredReads = new Map<string, Promise<unknown>>();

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
  askShared<T>(name: string, begin: BeginQuestion<T>, { isVital = true }: Pick<AskOptions, 'isVital'> = {}): Promise<T> {
    const running = this.#runningReads.get(name);
    if (running !== undefined) return running as Promise<T>;
    const before = this.#unansweredReads.get(name);
    const ask = async () => {
      await before?.catch(() => undefined);
      return this.ask(begin, { isVital });
    };
    const read = ask().finally(() => {
      if (this.#runningReads.get(name) === read) this.#runningReads.delete(name);
      if (this.#unansweredReads.get(name) === read) this.#unansweredReads.delete(name);
    });
    this.#runningReads.set(name, read);
    this.#unansweredReads.set(name, read);
    return read;
  }

  /** An order has gone out: what was asked before says nothing about the time after it. */
  forgetAnswers(): void {
    this.#runningReads.clear();
  }

  async #open(): Promise<GatewaySession> {
    try {
      if (this.#isClosed) throw new Error('The account was closed');
      const session = await GatewaySession.open(this.#settings, this.#clock, (error) => {
        this.#session = undefined;
        if (this.#isClosed) return;
        this.#wasLost = true;
        this.#listener?.({ state: 'down', error });
      });
      this.#settings = { ...this.#settings, lastAccount: session.account };
      this.onOpen(session);
      if (this.#wasLost) this.#listener?.({ state: 'restored' });
      this.#wasLost = false;
      return session;
    } catch (error) {
      this.#session = undefined;
      throw error;
    }
  }
}
