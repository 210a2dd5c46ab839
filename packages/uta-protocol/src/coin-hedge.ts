// What is short of a coin, in perpetuals and futures, and the coins against which that stands.
import { Decimal } from 'decimal.js';
import { cannotOpenPosition, signedSize, type HeldPosition, type WaitingOrder } from './holding.ts';
import { multiplierOf } from './order-money.ts';
import { positionsAfterFill, type ResultingOrder, type Situation } from './situation.ts';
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
  /** Whether other orders wait that sell short, too: they count as filled. */
  countsWaiting: boolean;
}

const isCoin = ({ contract }: Pick<HeldPosition, 'contract'>): boolean => contract.secType === 'CRYPTO';
const maySellShort = (one: WaitingOrder): boolean =>
  !isCoin(one) && one.order.action === 'SELL' && one.opensPosition !== false && !cannotOpenPosition(one);

export function coinHedgeBy({ positions: held = [], orders = [] }: Situation, order: ResultingOrder): CoinHedge {
  const { symbol } = order.contract;
  const isOfCoin = (one: Pick<HeldPosition, 'contract'>) => one.contract.symbol === symbol && !mayCover(one);
  const isItself = ({ orderId }: WaitingOrder) => orderId !== '' && orderId === order.orderId;
  const waiting = orders.filter((one) => isOfCoin(one) && maySellShort(one) && !isItself(one));
  const positions = waiting.reduce(positionsAfterFill, [...held]);
  const after = positionsAfterFill(positions, order);
  const shortIn = (all: readonly HeldPosition[], besideCoins: boolean) => {
    const group = all.filter((one) => isOfCoin(one) && (besideCoins || !isCoin(one)));
    return Decimal.max(0, Decimal.sum(0, ...group.map((one) => signedSize(one).mul(multiplierOf(one.multiplier)).neg())));
  };
  const bare = shortIn(after, true);
  const rest = bare.sub(shortIn(positions, true));
  const secured = shortIn(after, false).sub(shortIn(positions, false)).sub(rest);
  return { symbol, secured, rest, bare, countsWaiting: waiting.length > 0 };
}
