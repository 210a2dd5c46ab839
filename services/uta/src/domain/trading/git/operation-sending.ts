// The only way out of the ledger: what is approved goes to the broker here, each operation once and in order.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { holdingKey } from '@corvask/uta-protocol/holding.ts';
import type { Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import type { Replacement } from '@corvask/uta-protocol/replaced-orders.ts';
import { projectOperation } from './commit-record.ts';
import { isAccepted, parseOperationResult, failedResult } from './operation-result.ts';
import type { LedgerOrder } from './order-record.ts';
import type { PushJournal } from './push-journal.ts';
import { stopsToReturn } from './returned-stops.ts';
import { isHalfDone, replacesCancelledExit, ReplacementRule, withLostExitWarnings, type ReplacementReadings } from './replacements.ts';

/** What an operation has to know of its commit. */
export interface CommitContext {
  /** What goes out after it. */
  laterOperations?: readonly Operation[];
  /** Those of them that are to end or protect a position in the place of the order that it cancels. */
  successors?: readonly Operation[];
  /** It is to end or protect a position, and the order that did so before was cancelled for it. */
  replacesCancelledExit?: boolean;
  /** Asked right before it goes out: why it may not any more, if so. */
  lateProblem?: () => Promise<string | undefined>;
}

export interface SendingConfig extends ReplacementReadings {
  /**
   * Runs one operation, which is the broker's to keep. The answer is a `PlaceOrderResult`, with `filledQty` and
   * `filledPrice` where the order is known to have been filled.
   */
  executeOperation(operation: Operation, context?: CommitContext): Promise<unknown>;
  journal?: PushJournal;
}

export interface ApprovedOperations {
  /** Of the commit that they stand in. */
  hash: string;
  operations: readonly Operation[];
  /** Which of them take the place of others. */
  replacements: readonly Replacement[];
  /** The order of an id, as it was before. */
  termsOf: (orderId: string) => LedgerOrder | undefined;
  clock: Clock;
  /** Asked at each step: why nothing more may go out by now. The account may be closed, or the owner may have forbidden it since. */
  lateProblem: () => Promise<string | undefined>;
  /** Whether the owner has traded the same himself since the commit was made or approved. What is left of it was decided without that. */
  wasTradedByOwner: (holding: string) => boolean;
  /** Runs between two operations, and the next one waits for it. */
  betweenOperations: () => Promise<void>;
}

/**
 * Cancellations and closes of whole positions do no harm when they are sent again after a crash. So they go out also while the disk takes no
 * record of them: half a way out would leave the position there without its stop.
 */
export const isSafeToRepeat = (operations: readonly (Operation | Operation<WireOrder>)[]): boolean =>
  operations.every((one) => one.action === 'cancelOrder' || (one.action === 'closePosition' && one.quantity === undefined));

/**
 * When the account is closed, the disk fails, the computer sleeps or the owner forbids it, the rest stays here. So does what the rule
 * for replaced orders keeps back. Once a position has lost a stop for an order to come, that change goes on all the same, unless the disk
 * fails. Gives all that has gone out, which may be more: a stop that was cancelled for an order that the broker refuses is placed again.
 */
export async function sendOperations(
  config: SendingConfig,
  approved: ApprovedOperations,
): Promise<{ operations: Operation[]; results: OperationResult[] }> {
  const { hash, operations, replacements } = approved;
  const { journal } = config;
  const replacementRule = new ReplacementRule(config, operations, replacements);
  const results: OperationResult[] = [];
  let late: string | undefined;
  const lateProblem = async (index: number): Promise<string | undefined> => {
    late ??= await approved.lateProblem();
    return late === undefined || isHalfDone(index, results, replacements) ? undefined : `Not sent: ${late}.`;
  };
  let diskError: string | undefined;
  /** Has the disk know that an operation is about to go out. Says why it must not where that fails, for the later ones as well. */
  const recordSending = async (index: number): Promise<string | undefined> => {
    try {
      if (index > 0 && diskError === undefined) await journal?.noteSending(hash, index); // `begin` has told of the first
    } catch (error) {
      if (!isSafeToRepeat(operations)) diskError = errorMessage(error);
    }
    return diskError && `Not sent: ${diskError}.`;
  };
  const problemOf = async (operation: Operation, index: number): Promise<string | undefined> => {
    const isOvertaken = 'contract' in operation && approved.wasTradedByOwner(holdingKey(operation.contract));
    return (
      (await lateProblem(index)) ??
      (isOvertaken ? 'Not sent: the owner has traded the same meanwhile.' : await replacementRule.problemOf(index, results)) ??
      (await recordSending(index))
    );
  };
  for (const [index, operation] of operations.entries()) {
    if (index > 0) await approved.betweenOperations();
    const problem = await problemOf(operation, index);
    const context: CommitContext = {
      laterOperations: operations.slice(index + 1),
      successors: replacements
        .filter(({ bothAreExits, cancelledIndex, placedIndex }) => bothAreExits && cancelledIndex === index && placedIndex > index)
        .flatMap(({ placedIndex }) => operations[placedIndex] ?? []),
      replacesCancelledExit: replacesCancelledExit(index, results, replacements),
      lateProblem: () => lateProblem(index),
    };
    const result = problem === undefined ? await sendOperation(config, operation, context) : failedResult(operation.action, problem);
    journal?.noteResult(hash, index, result);
    results.push(result);
    if (operation.action === 'cancelOrder' && problem === undefined) await replacementRule.noteCancelled(index, result);
  }
  const stops = await stopsToReturn(approved, results, config);
  const returned = new Set<number>();
  for (const [cancelledIndex, stop] of stops) {
    const index = results.length;
    await journal?.noteSending(hash, index, projectOperation(stop)).catch(() => undefined); // the position needs it also while the disk is full
    const result = await sendOperation(config, stop, { replacesCancelledExit: true });
    journal?.noteResult(hash, index, result);
    results.push(result);
    if (isAccepted(result)) returned.add(cancelledIndex);
  }
  return { operations: [...operations, ...stops.values()], results: withLostExitWarnings(results, replacements, returned) };
}

export async function sendOperation(config: SendingConfig, operation: Operation, context?: CommitContext): Promise<OperationResult> {
  try {
    return parseOperationResult(operation.action, await config.executeOperation(operation, context));
  } catch (error) {
    return failedResult(operation.action, errorMessage(error));
  }
}
