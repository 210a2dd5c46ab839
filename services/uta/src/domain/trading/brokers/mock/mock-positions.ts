/*
 * Keeps simulated holdings by native key and changes them through fills and withdrawals. A fill
 * looks up its key first: with no entry a BUY opens a long, a fill on the entry's own side
 * enlarges it, and one on the other side reduces it until it is removed. Entries are changed in
 * place, so code that holds one sees later fills.
 */
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';

export interface MockPositionEntry {
  contract: Contract;
  side: 'long' | 'short';
  quantity: Decimal;
  avgCost: Decimal;
  avgCostSource?: 'wallet';
  marketPriceOverride?: Decimal;
}

export const nativeKeyOf = ({ localSymbol, symbol }: Contract): string => localSymbol || symbol;

/** The holdings of a simulated account, by native key, in the order they were opened. A refused fill changes nothing. */
export class MockPositions extends Map<string, MockPositionEntry> {
  readonly #accountName: string;

  /** `accountName` opens the text of every refusal. */
  constructor(accountName: string) {
    super();
    this.#accountName = accountName;
  }

  applyFill(contract: Contract, side: string, quantity: Decimal, price: Decimal): void {
    const key = nativeKeyOf(contract);
    const held = this.get(key);
    const refusal = `${this.#accountName}: cannot ${side} ${quantity.toFixed()} ${key} — `;
    if (held === undefined) {
      if (side === 'SELL') throw new Error(`${refusal}no existing position`);
      this.set(key, { contract: copyContract(contract), side: 'long', quantity, avgCost: price });
      return;
    }
    if (side === (held.side === 'long' ? 'BUY' : 'SELL')) {
      const total = held.quantity.add(quantity);
      // The cost is weighted by quantity: 2 held at 100 plus 1 at 130 give (200 + 130) / 3 = 110.
      // A total of zero keeps the old cost, as there is nothing to divide by.
      if (!total.isZero()) held.avgCost = held.avgCost.mul(held.quantity).add(price.mul(quantity)).div(total);
      held.quantity = total;
      return;
    }
    const rest = held.quantity.sub(quantity);
    // Checked before anything is written; a fill larger than the holding is refused and never
    // turns a long into a short.
    if (rest.lt(0)) throw new Error(`${refusal}only ${held.quantity.toFixed()} held`);
    if (rest.isZero()) this.delete(key);
    else held.quantity = rest;
  }

  /** Takes away what left the account without a trade. */
  withdraw(key: string, quantity: Decimal): void {
    const held = this.get(key);
    if (held === undefined) throw new Error(`${this.#accountName}: no position at ${key}`);
    held.quantity = held.quantity.sub(quantity);
    held.avgCostSource = 'wallet';
    if (held.quantity.lte(0)) this.delete(key);
  }
}
