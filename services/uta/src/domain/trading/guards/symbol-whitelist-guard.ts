import { getOperationSymbol } from '@corvask/uta-protocol/ledger.ts';
import * as z from 'zod';
import type { GuardContext, TradingGuard } from './trading-guard.ts';

const symbolsSchema = z.array(z.string()).min(1);

/** Refuses every operation on a symbol that is not listed; one that names no symbol passes. */
export class SymbolWhitelistGuard implements TradingGuard {
  readonly name = 'symbol-whitelist';
  readonly #symbols: ReadonlySet<string>;

  constructor(options: Record<string, unknown>) {
    const symbols = symbolsSchema.safeParse(options['symbols']);
    if (!symbols.success) throw new Error('symbol-whitelist guard requires a non-empty "symbols" array in options');
    this.#symbols = new Set(symbols.data);
  }

  check({ operation }: GuardContext): string | undefined {
    const symbol = getOperationSymbol(operation);
    return symbol === 'unknown' || this.#symbols.has(symbol) ? undefined : `Symbol ${symbol} is not in the allowed list`;
  }
}
