import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { holdingKey } from '@corvask/uta-protocol/holding.ts';
import type { Decimal } from 'decimal.js';
import { toDecimal } from '../position.ts';
import type { LedgerOrders } from './ledger-orders.ts';

/**
 * What a split or a merger has given another number or name, by the holding that it was before: shares that are gone, where others have come that cost
 * the same together and that no order has bought.
 */
export function renamedShares(
  before: readonly Position[],
  now: readonly Position[],
  orders: Pick<LedgerOrders, 'hasOrderFor'>,
): [holding: string, successor: Contract][] {
  const come = sharesOnlyIn(now, before).filter(({ contract }) => !orders.hasOrderFor(contract));
  const gone = come.length > 0 ? sharesOnlyIn(before, now) : [];
  return gone.flatMap((former) => {
    const cost = costOf(former);
    const successor = come.find((one) => costOf(one).sub(cost).abs().lte(cost.mul('0.005')));
    return successor ? [[holdingKey(former.contract), successor.contract]] : [];
  });
}

function sharesOnlyIn(positions: readonly Position[], others: readonly Position[]): Position[] {
  const ids = new Set(others.map(({ contract }) => contract.nerithId));
  return positions.filter(({ contract }) => contract.secType === 'STK' && !ids.has(contract.nerithId));
}

const costOf = ({ quantity, avgCost }: Position): Decimal => toDecimal(quantity).mul(toDecimal(avgCost));
