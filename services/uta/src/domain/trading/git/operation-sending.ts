// The only way out of the ledger: what is approved goes to the broker here, each operation once and in order.
import { errorMessage } from '@corvask/base/error-code.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { holdingOf, isWorking } from '@corvask/uta-protocol/holding.ts';
import type { GitState, Operation, OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { filledSince } from '@corvask/uta-protocol/replaced-orders.ts';
import { isAccepted, keptGuard, withLostGuards } from './guarded-positions.ts';
import { parseOperationResult, refused } from './operation-result.ts';
import type { PushJournal } from './push-journal.ts';

export interface SendingConfig {
  /**
   * Runs one operation, which is the broker's to keep. The answer is a `PlaceOrderResult`, with `filledQty` and
   * `filledPrice` where the order is known to have been filled. `toCome` is what its commit does afterwards.
   */
  executeOperation(operation: Operation, toCome: readonly Operation[]): Promise<unknown>;
  getGitState(): Promise<GitState>;
  /** The order as it is at the broker; nothing when that is not told in time. */
  readOrder(orderId: string): Promise<OpenOrder | undefined>;
  journal?: PushJournal;
}

interface Approved {
  operations: readonly Operation[];
  /** The holding that each of them ends or guards, if it does. */
  guarded: readonly (string | undefined)[];
  /** The places of the cancellations whose orders each of them takes the place of. */
  replaced: readonly (readonly number[])[];
  isClosed: () => boolean;
  /** Waited for between two operations. */
  giveWay?: (() => Promise<void>) | undefined;
}

/** Whether new orders may take the place of those that their commit cancels. */
class Replacements {
  readonly #config: SendingConfig;
  readonly #approved: Approved;
  /** For each cancellation that was looked at, why nothing may take the place of its order. */
  readonly #problems = new Map<number, string | undefined>();

  constructor(config: SendingConfig, approved: Approved) {
    this.#config = config;
    this.#approved = approved;
  }

  /** Asked right before an operation goes out. An order that has filled since it was staged, or may have, stays with what is left of it. */
  async problemOf(index: number): Promise<string | undefined> {
    const { replaced } = this.#approved;
    const places = replaced.some((cancelled) => cancelled.includes(index)) ? [index] : (replaced[index] ?? []);
    for (const place of places) {
      if (!this.#problems.has(place)) this.#problems.set(place, await this.#look(place));
      const problem = this.#problems.get(place);
      if (problem === undefined) continue;
      return place === index
        ? `Not sent: the order ${problem}, so no other one takes its place. Cancel it by itself if it is to go.`
        : `Not sent: the order that it was to replace ${problem}.`;
    }
    return undefined;
  }

  /** It may have filled while it was cancelled. One that had ended before with nothing filled may be replaced. */
  async noteCancelled(index: number, { status, filledQty }: OperationResult): Promise<void> {
    if (!this.#problems.has(index)) return;
    const isCancelled = status === 'cancelled' && !(Number(filledQty) > 0);
    this.#problems.set(index, await this.#look(index, isCancelled));
  }

  async #look(place: number, isCancelled?: boolean): Promise<string | undefined> {
    const cancellation = this.#approved.operations[place];
    if (cancellation?.action !== 'cancelOrder') return undefined;
    const order = await this.#config.readOrder(cancellation.orderId);
    if (order === undefined) {
      return isCancelled === true ? undefined : 'may have filled, since the broker does not tell';
    }
    const filled = filledSince(cancellation, order);
    if (filled.gt(0)) return `has filled ${filled.toFixed()}`;
    return isCancelled === undefined || !isWorking(order) ? undefined : 'still waits';
  }
}

/**
 * When the account is closed or the disk fails, the rest stays here. So does a cancellation that would leave a position alone, since the
 * order that was to guard or end it was refused.
 */
export async function sendOperations(config: SendingConfig, approved: Approved): Promise<OperationResult[]> {
  const { operations, guarded, isClosed, giveWay } = approved;
  const { journal } = config;
  const replacements = new Replacements(config, approved);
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
    if (index > 0) await giveWay?.();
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
    const problem = isKept ? keptGuard(missing) : await replacements.problemOf(index);
    const result =
      problem === undefined ? await sendOperation(config, operation, operations.slice(index + 1)) : refused(operation.action, problem);
    journal?.settled(index, result);
    results.push(result);
    if (operation.action === 'cancelOrder' && problem === undefined) await replacements.noteCancelled(index, result);
  }
  return withLostGuards(results, guarded);
}

export async function sendOperation(
  config: SendingConfig,
  operation: Operation,
  toCome: readonly Operation[] = [],
): Promise<OperationResult> {
  try {
    return parseOperationResult(operation.action, await config.executeOperation(operation, toCome));
  } catch (error) {
    return refused(operation.action, errorMessage(error));
  }
}

/** Without a position, an order that was to end one would open another. */
async function mayHold(config: SendingConfig, holding: string): Promise<boolean> {
  const state = await config.getGitState().catch(() => undefined);
  return state === undefined || state.positions.some(({ contract }) => holdingOf(contract) === holding);
}
