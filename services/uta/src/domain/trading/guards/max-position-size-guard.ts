import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import type { Order } from '@corvask/ibkr/order.ts';
import { Decimal } from 'decimal.js';
import { toDecimal } from '../position.ts';
import { numberOption, type GuardContext, type TradingGuard } from './trading-guard.ts';

/** Refuses an order that would make one symbol more than a share of the account. A sale counts like a purchase. */
export class MaxPositionSizeGuard implements TradingGuard {
  readonly name = 'max-position-size';
  readonly #maxPercent: Decimal;

  constructor(options: Record<string, unknown>) {
    this.#maxPercent = numberOption(this.name, options, 'maxPercentOfEquity', 25);
  }

  check({ operation, positions, account }: GuardContext): string | undefined {
    if (operation.action !== 'placeOrder') return undefined;
    const { symbol } = operation.contract;
    const held = positions.find(({ contract }) => contract.symbol === symbol);
    const added = addedValue(operation.order, held);
    const equity = toDecimal(account.netLiquidation);
    if (added.isZero() || equity.lte(0)) return undefined;
    const percent = toDecimal(held?.marketValue).add(added).div(equity).mul(100);
    if (percent.lte(this.#maxPercent)) return undefined;
    return `Position for ${symbol} would be ${percent.toFixed(1)}% of equity (limit: ${this.#maxPercent.toFixed()}%)`;
  }
}

/** An order by quantity can only be valued by a position that tells the price. */
function addedValue({ cashQty, totalQuantity }: Order, held: Position | undefined): Decimal {
  if (isSetDecimal(cashQty) && cashQty.gt(0)) return toDecimal(cashQty);
  return held !== undefined && isSetDecimal(totalQuantity) ? toDecimal(held.marketPrice).mul(totalQuantity) : new Decimal(0);
}
