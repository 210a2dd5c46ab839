// Orders that have gone out and were never answered. One that is filled before it is looked up is in no list of open orders,
// so each is asked for by the id that it was sent under.
import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import type { GitCommit, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { mayHaveUncountedFillMs } from './git/ledger-orders.ts';

type SentOperation = Extract<Operation<WireOrder>, { action: 'placeOrder' | 'closePosition' }>;

const dayMs = 24 * 60 * 60_000;
/** How long after it has gone out an order may still turn up. */
const mayTurnUpMs = dayMs;
/** The computer may have been off or asleep since the last commit, so older ones are asked for until the broker has answered once. */
const maxUnansweredAgeMs = 7 * dayMs;

/** True also of a refusal after which the order may still turn up. */
const mayBeAtBroker = (result: OperationResult | undefined): boolean =>
  result?.status === 'unknown' || (isRecord(result?.raw) && result.raw['mayTurnUp'] === true);

export class UnansweredOrders {
  readonly #broker: IBroker;
  readonly #clock: Clock;
  readonly #orders = new Map<string, { operation: SentOperation; since: number }>();

  /** Begins with the orders of the ledger whose answer was lost and that were not found since. */
  constructor(broker: IBroker, clock: Clock, commits: readonly GitCommit<WireOrder>[]) {
    this.#broker = broker;
    this.#clock = clock;
    const lastHeard = Date.parse(commits.at(-1)?.timestamp ?? '');
    for (const { operations, results, timestamp } of commits) {
      const since = Date.parse(timestamp);
      if (lastHeard - since > maxUnansweredAgeMs) continue;
      for (const [index, operation] of operations.entries()) {
        if (operation.action === 'observeExternalOrder') this.settle(operation.clientOrderId);
        else if (mayBeAtBroker(results[index])) this.add(operation, since);
      }
    }
  }

  get size(): number {
    return this.#orders.size;
  }

  add(operation: Operation<WireOrder>, since = this.#clock.now()): void {
    if (!this.#broker.findSentOrder) return; // only a list of open orders can tell
    if (operation.action !== 'placeOrder' && operation.action !== 'closePosition') return;
    if (operation.clientOrderId !== undefined) this.#orders.set(operation.clientOrderId, { operation, since });
  }

  /** Those whose holdings such an order may be changing: what an older one has filled is counted among the positions by now. */
  recentInstruments(): Contract[] {
    const recent = [...this.#orders.values()].filter(({ since }) => this.#clock.now() - since < mayHaveUncountedFillMs);
    return recent.map(({ operation }) => operation.contract);
  }

  /**
   * The orders that the broker has after all, with the ids of their exits. One that can't be looked up now is looked up next time; one that
   * the broker still hasn't a day after it was sent is given up.
   */
  async findAtBroker(): Promise<{ clientOrderId: string; since: number; ids: string[] }[]> {
    const answers = await Promise.all(
      [...this.#orders].map(async ([clientOrderId, { operation, since }]) => {
        const order = operation.action === 'placeOrder' ? copyOrder(operation.order) : undefined;
        const ids = await this.#broker.findSentOrder?.(clientOrderId, operation.contract, order).catch(() => undefined);
        if (ids?.length === 0 && this.#clock.now() - since > mayTurnUpMs) this.settle(clientOrderId);
        return { clientOrderId, since, ids: ids ?? [] };
      }),
    );
    return answers.filter(({ ids }) => ids.length > 0);
  }

  /** Forgets an order, since the ledger tells of it now, or the broker no longer can. */
  settle(clientOrderId = ''): void {
    this.#orders.delete(clientOrderId);
  }
}
