import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { ConnectorAdapterHealth } from '@corvask/connector-protocol/connector-health.ts';
import { formatAdapterError, NoChat } from './adapter-error.ts';

/** How an adapter fares, as the settings page shows it. */
export class AdapterHealthTracker {
  readonly #clock: Clock;
  #record: ConnectorAdapterHealth;
  #secrets: readonly string[] = [];
  /** Shown until an owner is linked: a stranger who makes the bot fail must not hide it from the owner. */
  #linkCode: string | undefined;

  constructor(connectorId: string, clock: Clock = systemClock) {
    this.#clock = clock;
    this.#record = { id: connectorId, enabled: true, status: 'starting' };
  }

  get(): ConnectorAdapterHealth {
    return { ...this.#record };
  }

  /** Names what `describe` and the record must never show. */
  conceal(secrets: readonly string[]): void {
    this.#secrets = secrets;
  }

  /** The text of an error, fit for logs and pages. */
  describe(error: unknown): string {
    return formatAdapterError(error, this.#secrets);
  }

  connecting(detail: string): void {
    this.#set({ status: 'starting', detail });
  }

  healthy(owner: string): void {
    this.#linkCode = undefined;
    this.#set({ ...healthyFields, status: 'healthy', owner });
  }

  /** With a code, the account that sends it becomes the owner's; without one, the owner is known and only has to run /link in his chat. */
  awaitingLink(code?: string): void {
    this.#linkCode = code;
    const detail =
      code === undefined
        ? 'Bot is online and waiting for the owner to run /link.'
        : `Bot is online. Send it /link ${code} in a private chat.`;
    this.#set({ ...healthyFields, status: 'awaiting_link', detail, owner: undefined });
  }

  degraded(error: unknown): void {
    const unavailable = 'External connector is unavailable.';
    const code = this.#linkCode;
    const detail = code === undefined ? unavailable : `${unavailable} Once it is back, send it /link ${code} in a private chat.`;
    this.#set({ status: 'degraded', detail, lastError: this.describe(error) });
  }

  attempt(): void {
    this.#set({ lastAttemptAt: this.#time(), nextAttemptAt: undefined });
  }

  retryScheduled(delayMs: number, consecutiveFailures: number): void {
    this.#set({ nextAttemptAt: this.#time(delayMs), consecutiveFailures });
  }

  success(): void {
    const now = this.#time();
    this.#set({ ...healthyFields, status: 'healthy', lastAttemptAt: this.#record.lastAttemptAt ?? now, lastSuccessAt: now });
  }

  stopped(): void {
    this.#set({ status: 'stopped' });
  }

  /** Runs what reaches the platform for the owner, and records how it went. Its calls note the `attempt`: until there is a chat, it waits. */
  async recordSending<T>(operation: () => Promise<T>): Promise<T> {
    try {
      const result = await operation();
      this.success();
      return result;
    } catch (error) {
      if (!(error instanceof NoChat)) this.degraded(error);
      throw error;
    }
  }

  #time(laterMs = 0): string {
    return new Date(this.#clock.now() + laterMs).toISOString();
  }

  #set(change: { [K in keyof ConnectorAdapterHealth]?: ConnectorAdapterHealth[K] | undefined }): void {
    this.#record = filledMembers({ ...this.#record, ...change }) as ConnectorAdapterHealth;
  }
}

const healthyFields = { detail: undefined, lastError: undefined, nextAttemptAt: undefined, consecutiveFailures: 0 };
