import type { Contract } from '@corvask/ibkr/contract.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { orderSide, type OrderRecord } from './order-record.ts';
import type { OrderRegister } from './order-register.ts';

/** What was sold together with each purchase, such as the other half of a roll. */
export class JointSales {
  /** For each commit, what it sells, and what was sold with the purchases that it cancels. */
  readonly #soldIn = new WeakMap<GitCommit<WireOrder>, readonly Contract[]>();

  /** Kept for each commit: to go back through all purchases before would take ever longer where an agent moves its bids every day. */
  addCommit(commit: GitCommit<WireOrder>, orders: Pick<OrderRegister, 'find'>): void {
    const sold = commit.operations.flatMap((one) => {
      if (one.action === 'closePosition' || (one.action === 'placeOrder' && orderSide(one.order) === 'SELL')) return one.contract;
      const cancelled = one.action === 'cancelOrder' ? orders.find(one.orderId) : undefined;
      return cancelled?.origin?.side === 'BUY' ? this.#soldWith(cancelled) : [];
    });
    if (sold.length > 0) this.#soldIn.set(commit, [...new Map(sold.map((one) => [one.nerithId, one])).values()]);
  }

  /** Whether something was sold with a purchase that covers the same options, or is one of them. */
  hasOtherPart(purchase: OrderRecord, contract: Contract): boolean {
    return this.#soldWith(purchase).some((one) => isOtherPart(one, contract));
  }

  /** What was sold with a purchase, or with those whose place it has taken. */
  #soldWith(purchase: OrderRecord): readonly Contract[] {
    let first = purchase;
    while (!first.commit && first.changedFrom) first = first.changedFrom;
    return (first.commit && this.#soldIn.get(first.commit)) ?? [];
  }
}

/** Whether two instruments may cover each other, or take each other's place: shares cover calls. */
const isOtherPart = (one: Contract, other: Contract): boolean =>
  one.symbol === other.symbol && one.nerithId !== other.nerithId && (one.right || 'C').charAt(0) === (other.right || 'C').charAt(0);
