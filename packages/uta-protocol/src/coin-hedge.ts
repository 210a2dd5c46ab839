// What is short of a coin, in perpetuals and futures, and the coins against which that stands.
import { Decimal } from 'decimal.js';
import { signedSize, type HeldPosition } from './holding.ts';
import { multiplierOf } from './order-money.ts';
import { positionsAfterFill, type ResultingOrder } from './situation.ts';
import { mayCover } from './written-options.ts';

/** In coins. */
export interface CoinHedge {
  symbol: string;
  /** What an order sells short against those that are held. */
  secured: Decimal;
  /** What it leaves short without any, more than before. */
  rest: Decimal;
  /** All that is short without any then. */
  bare: Decimal;
}

export function coinHedgeBy(positions: readonly HeldPosition[], order: ResultingOrder): CoinHedge {
  const { symbol } = order.contract;
  const after = positionsAfterFill(positions, order);
  const shortIn = (held: readonly HeldPosition[], besideCoins: boolean) => {
    const group = held.filter(
      (one) => one.contract.symbol === symbol && !mayCover(one) && (besideCoins || one.contract.secType !== 'CRYPTO'),
    );
    return Decimal.max(0, Decimal.sum(0, ...group.map((one) => signedSize(one).mul(multiplierOf(one.multiplier)).neg())));
  };
  const bare = shortIn(after, true);
  const rest = bare.sub(shortIn(positions, true));
  return { symbol, secured: shortIn(after, false).sub(shortIn(positions, false)).sub(rest), rest, bare };
}
