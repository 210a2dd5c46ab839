import { succeeds } from '@corvask/base/error-code.ts';
import { pause, type Clock } from '@corvask/base/clock.ts';
import type { AdapterHost } from './adapter-host.ts';

const RETRY_MS = 60_000;

/** Says in a chat that messages have not arrived there, once it takes some again: the owner may rely on hearing of his money in it. */
export class MissedMessages {
  readonly #host: AdapterHost;
  readonly #ownerOf: (connectorId: string) => string | undefined;
  readonly #clock: Clock;
  readonly #end = new AbortController();
  /** How many each connector has not told yet. */
  readonly #counts = new Map<string, number>();

  constructor(host: AdapterHost, ownerOf: (connectorId: string) => string | undefined, clock: Clock) {
    this.#host = host;
    this.#ownerOf = ownerOf;
    this.#clock = clock;
  }

  /** A chat that is not linked yet misses nothing: no message could have reached its owner there. */
  add(connectorId: string): void {
    if (this.#ownerOf(connectorId) === undefined) return;
    const count = this.#counts.get(connectorId) ?? 0;
    this.#counts.set(connectorId, count + 1);
    if (count === 0) void this.#tellOwner(connectorId);
  }

  stop(): void {
    this.#end.abort();
  }

  async #tellOwner(connectorId: string): Promise<void> {
    const { signal } = this.#end;
    for (let count = 1; count > 0;) {
      await pause(RETRY_MS, this.#clock, signal);
      if (signal.aborted || !this.#host.ids().includes(connectorId)) break;
      count = this.#counts.get(connectorId) ?? 0;
      const which = count === 1 ? 'A message' : `${count} messages`;
      const text = `${which} of Brivora did not arrive here. Look into your Inbox and your conversations there.`;
      const isSent = await succeeds(this.#host.callAdapter(connectorId, (adapter) => adapter.sendOwnerText(text, 'report')));
      if (!isSent) continue;
      count = (this.#counts.get(connectorId) ?? 0) - count;
      this.#counts.set(connectorId, count);
    }
    this.#counts.delete(connectorId);
  }
}
