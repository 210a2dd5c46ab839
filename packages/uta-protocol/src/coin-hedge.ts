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
  const shortIn = (all: readonly HeldPosition[]) => {
    const ofCoin = all.filter(isOfCoin);
    return { whole: owedOf(ofCoin.filter((one) => !isCoin(one))), bare: owedOf(ofCoin) };
  };
  const [before, after] = [shortIn(positions), shortIn(positionsAfterFill(positions, order))];
  const rest = after.bare.sub(before.bare);
  return { symbol, secured: after.whole.sub(before.whole).sub(rest), rest, bare: after.bare, countsWaiting: waiting.length > 0 };
}

/** How much is owed once all of these are set against each other. */
const owedOf = (held: readonly HeldPosition[]): Decimal =>
  Decimal.max(0, Decimal.sum(0, ...held.map((one) => signedSize(one).mul(multiplierOf(one.multiplier)))).neg());
