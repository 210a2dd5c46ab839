import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';

/**
 * What the broker calls its instruments. The owner and the guards go by the symbol, an order goes by the key: so a symbol never
 * comes from the one who places the order. Not every engine can tell it from the key alone.
 */
export class InstrumentSymbols {
  readonly #label: string;
  readonly #lookUp: (contract: Contract) => Promise<unknown>;
  /** By `nerithId`; empty for an instrument that has none. */
  readonly #known = new Map<string, string>();
  /** What is being looked up, or why the last try failed. */
  readonly #unknown = new Map<string, 'asking' | { reason: string }>();

  /** `lookUp` asks the broker; what it finds is handed to `learn`. */
  constructor(label: string, lookUp: (contract: Contract) => Promise<unknown>) {
    this.#label = label;
    this.#lookUp = lookUp;
  }

  learn({ nerithId, symbol }: Contract): void {
    if (nerithId && symbol) this.#known.set(nerithId, symbol);
  }

  /** The symbol of a contract that is to be traded. Refuses until the broker has told it. */
  require(contract: Contract): string {
    const { nerithId = '', symbol } = contract;
    const known = symbol || this.#known.get(nerithId);
    if (known !== undefined) return known;
    const state = this.#unknown.get(nerithId);
    if (state !== 'asking') void this.#ask(nerithId, contract);
    const reason = typeof state === 'object' ? ` (${state.reason})` : '';
    throw new BrokerError(
      'CONNECTING',
      `Account "${this.#label}" does not know the symbol of ${nerithId} yet${reason}. Try again shortly.`,
    );
  }

  async #ask(nerithId: string, contract: Contract): Promise<void> {
    this.#unknown.set(nerithId, 'asking');
    try {
      await this.#lookUp(contract);
      if (!this.#known.has(nerithId)) this.#known.set(nerithId, '');
      this.#unknown.delete(nerithId);
    } catch (error) {
      this.#unknown.set(nerithId, { reason: errorMessage(error) });
    }
  }
}
