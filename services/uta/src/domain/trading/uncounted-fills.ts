// What orders for coins have filled and the ledger doesn't count yet: it hears of that some minutes later, or with its next commit.
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { IBroker, OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { isDollar } from '@corvask/uta-protocol/currency-worth.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import type { PendingOrderRef } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import type { CostStep } from './git/cost-basis.ts';
import type { TradingGit } from './git/trading-git.ts';
import { unansweredInstruments } from './unanswered-orders.ts';

export interface UncountedFillsContext {
  git: TradingGit;
  broker: IBroker;
  clock: Clock;
  /** Orders that the ledger follows, as the broker tells them now. */
  readPendingOrders: (pending: PendingOrderRef[]) => Promise<OpenOrder[]>;
}

export interface UncountedFills {
  orders: OpenOrder[];
  /** Those of which the broker tells the side and the price. */
  steps: CostStep[];
  /** Whether that is all, and none of it will be told to the ledger in a moment. */
  isWhole: boolean;
}

/** By holding. `markPrice` is what a coin has cost that was paid with another currency than dollars. */
export async function readUncountedFills(
  context: UncountedFillsContext,
  coins: { holding: string; contract: Contract; markPrice: Decimal }[],
): Promise<Map<string, UncountedFills>> {
  const { git, readPendingOrders } = context;
  const symbols = new Set(coins.map(({ contract }) => contract.symbol));
  const pending = git.getPendingOrderIds().filter(({ symbol }) => symbols.has(symbol));
  const orders = pending.length === 0 ? [] : await readPendingOrders(pending).catch((): OpenOrder[] => []);
  const readIds = new Set(orders.map(({ orderId }) => orderId));
  const unread = [...pending.filter(({ orderId }) => !readIds.has(orderId)), ...git.getUnpricedOrders(), ...unansweredInstruments(context)];
  return new Map(
    coins.map(({ holding, contract, markPrice }) => {
      const isSame = (ordered: Contract) => ordered.nerithId === contract.nerithId || git.holdingKey(ordered) === holding;
      const filled = orders.filter((open) => isSame(open.contract) && git.orders.uncountedFill(open).quantity.gt(0));
      const steps = filled.flatMap((open) => stepOf(open, git, markPrice));
      const isWhole = steps.length === filled.length && filled.every(isWorking) && !unread.some(({ symbol }) => symbol === contract.symbol);
      return [holding, { orders: filled, steps, isWhole }];
    }),
  );
}

function stepOf(open: OpenOrder, git: TradingGit, markPrice: Decimal): CostStep[] {
  const { cost, ...fill } = git.orders.uncountedFill(open);
  const step = { ...fill, latest: Infinity, isDifference: false };
  if (open.order.action === 'SELL') return [{ ...step, direction: 'sell', cost: new Decimal(0) }];
  if (open.order.action !== 'BUY' || !cost) return [];
  return [{ ...step, direction: 'buy', cost: isDollar(open.contract.currency) ? cost : markPrice }];
}
