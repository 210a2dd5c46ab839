// Orders that have gone out and were never answered. One that is filled before it is looked up is in no list of open orders,
// so each is asked for by the id that it was sent under.
import type { Clock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import type { OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { mayHaveUncountedFillMs } from './git/ledger-orders.ts';
import type { TradingGit } from './git/trading-git.ts';

const dayMs = 24 * 60 * 60_000;
/** How long after it has gone out an order may still turn up. */
const mayTurnUpMs = dayMs;
/** The computer may have been off or asleep since the last order, so older ones are asked for until the broker has answered once. */
const maxUnansweredAgeMs = 7 * dayMs;

/** Whether the broker may have an order that its answer doesn't name. True also of a refusal after which the order may still turn up. */
export const mayHaveUnnamedOrder = ({ action, success, status, orderId, raw }: OperationResult): boolean =>
  orderId === undefined &&
  action !== 'reconcileBalance' &&
  (success || status === 'unknown' || (isRecord(raw) && raw['mayTurnUp'] === true));

interface UnansweredOrdersOptions {
  broker: IBroker;
  git: Pick<TradingGit, 'orders'>;
  clock: Clock;
}

interface UnansweredOrder {
  clientOrderId: string;
  contract: Contract;
  /** Missing for the close of a position. */
  order: Order | undefined;
  sentAt: number;
}

export class UnansweredOrders {
  readonly #options: UnansweredOrdersOptions;
  /** What orders were sent under that the broker doesn't have, and that can't turn up any more. */
  readonly #givenUp = new Set<string>();

  constructor(options: UnansweredOrdersOptions) {
    this.#options = options;
  }

  /** Those that the ledger has no id for. */
  list(): UnansweredOrder[] {
    const { broker, git } = this.#options;
    if (!broker.findSentOrder) return []; // only a list of open orders can tell
    const { history } = git.orders;
    const start = Date.parse(history.at(-1)?.timestamp ?? '') - maxUnansweredAgeMs;
    const recent = history.slice(history.findLastIndex(({ timestamp }) => Date.parse(timestamp) < start) + 1);
    return recent.flatMap((entry) => {
      if (!('ref' in entry) || entry.ref.orderId || !entry.result || !mayHaveUnnamedOrder(entry.result)) return [];
      const { clientOrderId, origin, terms, timestamp } = entry;
      if (!clientOrderId || !origin || this.#givenUp.has(clientOrderId)) return [];
      return [{ clientOrderId, contract: origin.contract, order: terms && copyOrder(terms.order), sentAt: Date.parse(timestamp) }];
    });
  }

  /** Those whose holdings such an order may be changing: what an older one has filled is counted among the positions by now. */
  recentInstruments(): Contract[] {
    const { clock } = this.#options;
    return this.list().flatMap(({ contract, sentAt }) => (clock.now() - sentAt < mayHaveUncountedFillMs ? [contract] : []));
  }

  /**
   * The orders that the broker has after all, with their exits. One that can't be looked up now is looked up next time; one that the broker
   * still hasn't a day after it was sent is given up.
   */
  async readAtBroker() {
    const { broker, clock } = this.#options;
    const orders = await Promise.all(
      this.list().map(async ({ clientOrderId, contract, order, sentAt }) => {
        const ids = await broker.findSentOrder?.(clientOrderId, contract, order).catch(() => undefined);
        if (ids?.length === 0 && clock.now() - sentAt > mayTurnUpMs) this.#givenUp.add(clientOrderId);
        const [orderId, ...exitIds] = ids ?? [];
        const open = orderId === undefined ? undefined : await broker.getOrder(orderId).catch(() => undefined);
        return open ? [{ open, clientOrderId, sentAt, legs: exitIds.map((id) => ({ orderId: id })) }] : [];
      }),
    );
    return orders.flat();
  }
}
