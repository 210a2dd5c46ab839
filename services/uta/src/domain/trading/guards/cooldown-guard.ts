import type { Clock } from '@corvask/base/clock.ts';
import { getOperationSymbol } from '@corvask/uta-protocol/ledger.ts';
import { numberOption, type GuardContext, type TradingGuard } from './trading-guard.ts';

/** Refuses a new order for a symbol too soon after the last one that it let through. */
export class CooldownGuard implements TradingGuard {
  readonly name = 'cooldown';
  readonly #minIntervalMs: number;
  readonly #clock: Pick<Clock, 'elapsed'>;
  readonly #lastPassed = new Map<string, number>();

  constructor(options: Record<string, unknown>, clock: Pick<Clock, 'elapsed'>) {
    this.#minIntervalMs = numberOption(this.name, options, 'minIntervalMs', 60_000).toNumber();
    this.#clock = clock;
  }

  check({ operation }: GuardContext): string | undefined {
    if (operation.action !== 'placeOrder') return undefined;
    const symbol = getOperationSymbol(operation);
    const now = this.#clock.elapsed();
    const left = (this.#lastPassed.get(symbol) ?? -Infinity) + this.#minIntervalMs - now;
    if (left > 0) return `Cooldown active for ${symbol}: ${Math.ceil(left / 1000)}s remaining`;
    this.#lastPassed.set(symbol, now);
    return undefined;
  }
}
