// What the end of a position brings beyond what it has cost. The owner reads it before he decides on the order that ends it.
import { Decimal } from 'decimal.js';
import { decimalIfSet, endingSide, type HeldPosition } from './holding.ts';
import { multiplierOf } from './order-money.ts';
import type { WeighedOperation } from './weighed-operation.ts';

/** Nobody knows what coins from before have cost, and euros at an exchange were not bought. */
export const hasKnownGain = ({ hasUnknownGain, isMoney }: HeldPosition): boolean => !hasUnknownGain && !isMoney;

/** Below zero for a loss. Left out where it isn't known at which price the order is carried out, or what that ends has cost. */
export function exitGain(one: WeighedOperation): { gain?: Decimal | undefined; atLimit?: Decimal | undefined } {
  const { side, position, price: asked, market, limit, waitsForPrice, quantity, amountAtBest } = one;
  if (one.resultingOrder?.attachedTo) return {}; // its entry waits, too
  if (amountAtBest || !position?.avgCost || side !== endingSide(position) || !asked || !quantity?.gt(0) || one.ended?.isZero()) return {};
  // The market may offer more than the limit asks for, and so does the price for which a stop waits. What it offered a while ago it may not any more.
  const trigger = decimalIfSet(one.resultingOrder?.order.auxPrice);
  const offered = limit && (waitsForPrice ? trigger : !market?.isDelayed && market?.[side]);
  const isBetter = offered && (side === 'SELL' ? offered.gt(asked) : offered.lt(asked));
  return isBetter ? { gain: gainAt(offered, one), atLimit: gainAt(asked, one) } : { gain: gainAt(asked, one) };
}

function gainAt(end: Decimal, { position, quantity, ended, avgCost }: WeighedOperation): Decimal | undefined {
  const begin = avgCost ?? decimalIfSet(position?.avgCost);
  if (!position || !quantity || !begin || !hasKnownGain(position)) return undefined;
  const risen = end
    .sub(begin)
    .mul(ended ?? Decimal.min(quantity, position.quantity))
    .mul(multiplierOf(position.multiplier));
  return position.side === 'short' ? risen.neg() : risen;
}
