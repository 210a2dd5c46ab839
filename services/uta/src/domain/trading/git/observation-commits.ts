// Commits that need no decision: the ledger tells in them what it has found out at the broker.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { OpenOrder, OrderLeg, Position } from '@corvask/uta-protocol/broker.ts';
import type { GitCommit, OrderStatusUpdate, TermsFromApp, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import type { Decimal } from 'decimal.js';
import { projectOperation } from './commit-record.ts';
import { failedResult, neverArrivedText } from './operation-result.ts';
import type { OrderRecord } from './order-record.ts';

export type CommitContent = Pick<
  GitCommit<WireOrder>,
  'message' | 'operations' | 'results' | 'resultsMeanwhile' | 'resultsSinceSeen' | 'changedElsewhere'
>;

/** Whether the owner or an agent has decided on the commit: it is neither what the broker has told since or comes of that, nor withdrawn by its agent. */
export const isDecision = ({ unsent, completes, operations }: Pick<GitCommit<WireOrder>, 'unsent' | 'completes' | 'operations'>): boolean =>
  unsent !== 'withdrawn' &&
  !completes &&
  operations.some(({ action }) => !['syncOrders', 'observeExternalOrder', 'reconcileBalance'].includes(action));

/** The same, and no agent has sent it without the owner. */
export const isOwnersDecision = (commit: Pick<GitCommit<WireOrder>, 'unsent' | 'unasked' | 'completes' | 'operations'>): boolean =>
  !commit.unasked && isDecision(commit);

/** Tells no more than what is held. From then on the ledger counts what changes without an order. */
export const openingCommit = (positions: readonly Position[]): CommitContent => ({
  message: `[observed] ${positions.length} position(s) in all`,
  operations: [],
  results: [],
});
export const isOpening = ({ operations, results }: Pick<GitCommit<WireOrder>, 'operations' | 'results'>): boolean =>
  operations.length === 0 && results.length === 0;

/** Positions that have changed without an order of the ledger. `words` tell the owner of it, where he doesn't know it already. */
export function positionChangesCommit(words: string | undefined, changes: readonly BalanceDifference[]): CommitContent {
  const commits = changes.map(balanceDifferenceCommit);
  return {
    message: words ?? commits.map(({ message }) => message).join(', '),
    operations: commits.flatMap(({ operations }) => operations),
    results: commits.flatMap(({ results }) => results),
    ...(words !== undefined && { changedElsewhere: true }),
  };
}

export interface ObservedOrder extends Pick<OpenOrder, 'contract' | 'order' | 'orderId'>, TermsFromApp {
  /** What it had filled and the ledger had booked as a difference. */
  bookedQty?: Decimal;
  /** There was a position for it to end when it was placed. */
  hadPosition?: boolean | undefined;
  /** For an order of this account whose answer was lost: what it was sent under, and its exits. */
  clientOrderId?: string;
  legs?: OrderLeg[];
}

/** What became of orders at the broker. */
export function orderUpdatesCommit(updates: OrderStatusUpdate[]): CommitContent {
  const named = updates.slice(0, 3).map(({ symbol, currentStatus, replacedBy }) => `${symbol} ${replacedBy ? 'changed' : currentStatus}`);
  const more = updates.length > 3 ? ` +${updates.length - 3} more` : '';
  return {
    message: `[sync] ${named.join(', ')}${more}`,
    operations: [{ action: 'syncOrders' }],
    results: updates.map((update) => {
      const { previousStatus: _, replacedBy: __, currentStatus: status, ...told } = update;
      return { action: 'syncOrders', success: true, status, ...told };
    }),
  };
}

/** The broker doesn't have an order whose answer was lost. Older releases read it as a refusal of no known order. */
export const neverArrivedCommit = ({ ref: { symbol }, clientOrderId }: OrderRecord): CommitContent => ({
  message: `[sync] ${symbol} not arrived`,
  operations: [{ action: 'syncOrders' }],
  results: [{ ...failedResult('syncOrders', neverArrivedText), symbol, ...filledMembers({ clientOrderId }) }],
});

interface BalanceDifference {
  nerithId: string;
  quantityDelta: Decimal;
  markPrice: Decimal;
  hasCome?: boolean;
}

/** A difference between what the broker holds and what the ledger tells, at an observed price. */
export function balanceDifferenceCommit(difference: BalanceDifference): CommitContent {
  const { nerithId, quantityDelta, hasCome } = difference;
  const markPrice = difference.markPrice.toFixed();
  const size = quantityDelta.abs().toFixed();
  return {
    message: `reconcile: ${(hasCome ?? quantityDelta.gte(0)) ? 'observed' : 'released'} ${size} ${nerithId} @ ${markPrice}`,
    operations: [
      { action: 'reconcileBalance', nerithId, quantityDelta: quantityDelta.toFixed(), markPrice, ...filledMembers({ hasCome }) },
    ],
    results: [{ action: 'reconcileBalance', success: true, status: 'filled', filledQty: size, filledPrice: markPrice }],
  };
}

/** Orders from elsewhere, or of this account whose answer was lost. From then on they are followed like any other. */
export const observedOrdersCommit = (message: string, observed: ObservedOrder[]): CommitContent => ({
  message,
  operations: observed.map(
    ({ contract, order, clientOrderId, hadPosition, endsWithPosition, movesAlong, trailsFrom, watchedPrice, tpsl }) =>
      projectOperation({
        action: 'observeExternalOrder',
        contract,
        order,
        ...filledMembers({ clientOrderId, hadPosition, endsWithPosition, movesAlong, trailsFrom, watchedPrice, tpsl }),
      }),
  ),
  results: observed.map(({ orderId, bookedQty, legs }) => ({
    action: 'observeExternalOrder',
    success: true,
    orderId,
    status: 'submitted',
    ...(legs && { legs }),
    ...(bookedQty?.gt(0) && { bookedQty: bookedQty.toFixed() }),
  })),
});

/** Orders that were not placed here: those that an exchange has made as exits of one from here, and those from elsewhere. */
export function unnamedOrdersCommits(observed: readonly ObservedOrder[], isExit: (one: ObservedOrder) => boolean): CommitContent[] {
  const { exits = [], foreign = [] } = Object.groupBy(observed, (one) => (isExit(one) ? 'exits' : 'foreign'));
  return [
    ...(exits.length > 0 ? [observedOrdersCommit(`[found] ${exits.length} exit(s) that the exchange has made for an order`, exits)] : []),
    ...(foreign.length > 0
      ? [observedOrdersCommit(`[observed] ${foreign.length} external order(s) not placed through Nerith`, foreign)]
      : []),
  ];
}
