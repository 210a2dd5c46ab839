import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import type { Weighed } from '@corvask/uta-protocol/weigh.ts';
import { useQueries } from '@tanstack/preact-query';
import { changeProblemQuery } from './order-queries.ts';

/** A stop, or another order that ends a position, for no more than will be left of that. */
type Reduction = Extract<JsonOperation, { action: 'modifyOrder' }> & { changes: { totalQuantity: string } };

/** Who sells a part of a position keeps its stop for the rest. The orders that the broker can't change so are left out. */
export function useReducedGuards(accountId: string, { operations: [closing] }: Weighed): { reductions: Reduction[]; isLoading: boolean } {
  const reductions = (closing?.exitsToReduce ?? []).map(({ order: { orderId }, totalQuantity }): Reduction => ({
    action: 'modifyOrder',
    orderId,
    changes: { totalQuantity },
  }));
  const answers = useQueries({ queries: reductions.map(({ orderId, changes }) => changeProblemQuery(accountId, orderId, changes)) });
  return {
    reductions: reductions.filter((_, index) => answers[index]?.data?.problem === undefined),
    isLoading: answers.some(({ isPending }) => isPending),
  };
}
