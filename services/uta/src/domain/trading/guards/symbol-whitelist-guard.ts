import { getOperationSymbol } from '@corvask/uta-protocol/ledger.ts';
import * as z from 'zod';
import type { GuardContext, TradingGuard } from './trading-guard.ts';

const symbolsSchema = z.array(z.string()).min(1);

/** Refuses to order or close what is not listed, or has no symbol. Changes and cancellations name no instrument and pass. */
export class SymbolWhitelistGuard implements TradingGuard {
  readonly name = 'symbol-whitelist';
  readonly #symbols: ReadonlySet<string>;

  constructor(options: Record<string, unknown>) {
    const symbols = symbolsSchema.safeParse(options['symbols']);
    if (!symbols.success) throw new Error('symbol-whitelist guard requires a non-empty "symbols" array in options');
    this.#symbols = new Set(symbols.data);
  }

  check({ operation }: GuardContext): string | undefined {
    if (!('contract' in operation) || this.#symbols.has(operation.contract.symbol)) return undefined;
    return `Symbol ${getOperationSymbol(operation)} is not in the allowed list`;
  }
}
