import {
  getOperationSymbol,
  type GitCommit,
  type Operation,
  type OperationStatus,
  type PendingOrderRef,
  type WireOrder,
} from '@corvask/uta-protocol/ledger.ts';

interface IndexedOrder {
  /** Place in the order of first appearance. */
  position: number;
  ref: PendingOrderRef;
}

/** Every order id that the commits name, and those of them that are still working. Kept up to date commit by commit. */
export class OrderIndex {
  readonly #orders = new Map<string, IndexedOrder>();
  readonly #known = new Set<string>();
  readonly #pending = new Set<IndexedOrder>();

  get known(): ReadonlySet<string> {
    return this.#known;
  }

  /** Oldest first. */
  pending(): PendingOrderRef[] {
    return [...this.#pending].toSorted((a, b) => a.position - b.position).map(({ ref }) => ({ ...ref }));
  }

  add({ operations, results }: GitCommit<WireOrder>): void {
    const named = new Set(results.map(({ orderId }) => orderId));
    for (const [index, result] of results.entries()) {
      const operation = operations[index] ?? operations[0];
      if (operation === undefined) continue;
      const instrument = this.#instrumentOf(operation);
      if (result.orderId) this.#note(result.orderId, result.status, instrument);
      for (const leg of result.legs ?? []) {
        if (leg.orderId && !named.has(leg.orderId)) this.#note(leg.orderId, 'submitted', instrument);
      }
    }
  }

  #note(orderId: string, status: OperationStatus, instrument: Omit<PendingOrderRef, 'orderId'>): void {
    let order = this.#orders.get(orderId);
    if (order === undefined) {
      order = { position: this.#orders.size, ref: { ...instrument, orderId } };
      this.#orders.set(orderId, order);
      this.#known.add(orderId);
    }
    if (status === 'submitted') this.#pending.add(order);
    else this.#pending.delete(order);
  }

  #instrumentOf(operation: Operation<WireOrder>): Omit<PendingOrderRef, 'orderId'> {
    // Some venues replace an order that is changed by a new one.
    if (operation.action === 'modifyOrder') {
      const changed = this.#orders.get(operation.orderId);
      if (changed !== undefined) return changed.ref;
    }
    const { localSymbol, nerithId } = 'contract' in operation ? operation.contract : {};
    return { symbol: getOperationSymbol(operation), ...(localSymbol && { localSymbol }), ...(nerithId && { nerithId }) };
  }
}
