// Positions that their exchange is about to close by itself, since the money behind them is nearly used up.
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, endingSide, type AnyOpenOrder } from '@corvask/uta-protocol/holding.ts';
import { positionAtExit } from '@corvask/uta-protocol/position-at-exit.ts';
import { isAtLiquidation, liquidationPriceOf } from '@corvask/uta-protocol/price-problem.ts';

export class EndingPositions {
  #all: readonly { name: string; since: string }[] = [];

  /**
   * Those that no stop ends before. Once one is among them, it is until the price is twice as far away: else it would come and go. `readOrders` gives what
   * waits, and is asked only while a position is so close.
   */
  among(positions: readonly Position[], readOrders: () => readonly AnyOpenOrder[], now: string) {
    const all = positions.flatMap((position) => {
      const { contract, side, quantity, risk } = position;
      const name = `${contract.nerithId} ${side} ${String(risk?.['marginMode'])}`;
      const before = this.#all.find((one) => one.name === name);
      const [end, price] = [liquidationPriceOf(position), decimalIfSet(position.marketPrice)];
      // Who also holds the opposite may be told a price on the side of his profit.
      if (!end || !price || (side === 'short' ? price.gt(end) : price.lt(end))) return [];
      if (!isAtLiquidation(before ? price.add(end).div(2) : price, position)) return [];
      const exit = { contract, order: { action: endingSide(position), orderType: 'STP', auxPrice: end } };
      const isStopped = positionAtExit(exit, readOrders(), { side, quantity }).quantity.isZero();
      return isStopped ? [] : { name, position, end, since: before?.since ?? now };
    });
    this.#all = all;
    return all;
  }
}
