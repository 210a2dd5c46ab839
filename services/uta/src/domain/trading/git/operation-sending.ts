// The only way out of the ledger: what is approved goes to the broker here, each operation once and in order.
import { errorMessage } from '@corvask/base/error-code.ts';
import { holdingOf } from '@corvask/uta-protocol/holding.ts';
import type { GitState, Operation, OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { isAccepted, keptGuard, withLostGuards } from './guarded-positions.ts';
import { parseOperationResult, refused } from './operation-result.ts';
import type { PushJournal } from './push-journal.ts';

export interface SendingConfig {
  /**
   * Runs one operation, which is the broker's to keep. The answer is a `PlaceOrderResult`, with `filledQty` and
   * `filledPrice` where the order is known to have been filled.
   */
  executeOperation(operation: Operation): Promise<unknown>;
  getGitState(): Promise<GitState>;
  journal?: PushJournal;
}

interface Approved {
  operations: readonly Operation[];
  /** The holding that each of them ends or guards, if it does. */
  guarded: readonly (string | undefined)[];
  isClosed: () => boolean;
}

/**
 * When the account is closed or the disk fails, the rest stays here. So does a cancellation that would leave a position alone, since the
 * order that was to guard or end it was refused.
 */
export async function sendOperations(config: SendingConfig, { operations, guarded, isClosed }: Approved): Promise<OperationResult[]> {
  const { journal } = config;
  /** Has the disk know that an operation is about to go out. Gives the reason when it must not. */
  const announce = async (index: number): Promise<string | undefined> => {
    try {
      if (index > 0 && !isClosed()) await journal?.sending(index); // `begin` has told of the first
    } catch (error) {
      return errorMessage(error);
    }
    return isClosed() ? 'the account was closed before its turn' : undefined;
  };
  const results: OperationResult[] = [];
  let stopped: string | undefined;
  for (const [index, operation] of operations.entries()) {
    stopped ??= await announce(index);
    if (stopped !== undefined) {
      results.push(refused(operation.action, `Not sent: ${stopped}.`));
      continue;
    }
    const holding = operation.action === 'cancelOrder' ? guarded[index] : undefined;
    const missing = results.find(
      (result, earlier) => holding !== undefined && guarded[earlier] === holding && result.action !== 'cancelOrder' && !isAccepted(result),
    );
    const isKept = missing !== undefined && holding !== undefined && (await mayHold(config, holding));
    const result = isKept ? refused(operation.action, keptGuard(missing)) : await sendOperation(config, operation);
    journal?.settled(index, result);
    results.push(result);
  }
  return withLostGuards(results, guarded);
}

export async function sendOperation(config: SendingConfig, operation: Operation): Promise<OperationResult> {
  try {
    return parseOperationResult(operation.action, await config.executeOperation(operation));
  } catch (error) {
    return refused(operation.action, errorMessage(error));
  }
}

/** Without a position, an order that was to end one would open another. */
async function mayHold(config: SendingConfig, holding: string): Promise<boolean> {
  const state = await config.getGitState().catch(() => undefined);
  return state === undefined || state.positions.some(({ contract }) => holdingOf(contract) === holding);
}
