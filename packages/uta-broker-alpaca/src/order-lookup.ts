// Alpaca's orders by their ids. Each change makes a new order, and some programs change theirs every minute: what is over is asked for once.
import type { Clock } from '@corvask/base/clock.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import { joinedReads } from '@corvask/uta-protocol/joined-reads.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import type { AlpacaClient } from './alpaca-client.ts';
import { isReplaced, openOrderOf } from './order-form.ts';

const ordersPerPage = 500;
/** As many as a program makes that moves its stop every minute for a month. */
const maxPastOrders = 50_000;

/** Anything else would end up in an address: an order "." is all of them. */
const isOrderId = (id: string): boolean => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id);

export const orderAndExits = (order: trading.Order): trading.Order[] => [
  order,
  ...(order.legs ?? []).map((leg) => ({ ...leg, legs: null })),
];

export class OrderLookup {
  readonly #client: AlpacaClient;
  /** Orders that another one has replaced: they change no more. */
  readonly #pastOrders = new Map<string, trading.Order>();
  /** Replaced orders that Alpaca doesn't tell of. */
  readonly #untoldIds = new Set<string>();
  /** The ids of an entry and its exits, by each of them. */
  readonly #groups = new Map<string, string[]>();
  readonly #ask: (orderId: string) => Promise<trading.Order | undefined>;
  readonly #askUrgently: (orderId: string) => Promise<trading.Order | undefined>;

  constructor(client: AlpacaClient, clock: Clock) {
    this.#client = client;
    this.#ask = joinedReads((orderIds) => this.#findAll(orderIds), clock);
    this.#askUrgently = joinedReads((orderIds) => this.#findAll(orderIds), clock);
  }

  /** The newest first, each with its exits, until there are no more. */
  async *pages(request: { status: 'open' | 'all'; symbols?: string }): AsyncGenerator<trading.Order[]> {
    let beforeOrderId: string | undefined;
    for (;;) {
      const page = await this.#client.read((api) =>
        api.trading.orders.getAllOrders({ ...request, nested: true, limit: ordersPerPage, ...(beforeOrderId && { beforeOrderId }) }),
      );
      page.forEach((order) => this.#remember(order));
      yield page;
      const last = page.at(-1)?.id;
      if (!last || last === beforeOrderId || page.flatMap(orderAndExits).length < ordersPerPage) return;
      beforeOrderId = last;
    }
  }

  async find(orderId: string): Promise<trading.Order | undefined> {
    const pastOrder = this.#pastOrders.get(orderId);
    if (pastOrder || !isOrderId(orderId)) return pastOrder;
    return this.#client.isUrgent ? this.#askUrgently(orderId) : this.#ask(orderId);
  }

  /** The order that has taken the place of a replaced one. Of a long row of changes, a page tells 500. */
  async findSuccessor({ replacedBy, symbol }: trading.Order): Promise<trading.Order | undefined> {
    const next = replacedBy ? await this.find(replacedBy) : undefined;
    if (next?.replacedBy && !this.#pastOrders.has(next.replacedBy)) await this.#loadPast(symbol, next.replacedBy);
    return next;
  }

  /** The order that this one has replaced. */
  async findPredecessor({ replaces, symbol }: trading.Order): Promise<trading.Order | undefined> {
    if (!replaces || this.#untoldIds.has(replaces)) return undefined;
    if (!this.#pastOrders.has(replaces)) await this.#loadPast(symbol, replaces);
    const order = await this.find(replaces);
    if (order === undefined) this.#untoldIds.add(replaces);
    else if (!isWorking(openOrderOf(order))) this.#pastOrders.set(replaces, order); // until Alpaca has taken the change, it may fill
    return order;
  }

  /** The ids of the order and of those that end with it, as far as Alpaca has told. */
  groupOf({ id = '', replaces }: trading.Order): string[] | undefined {
    return this.#groups.get(id) ?? this.#groups.get(replaces ?? '');
  }

  #remember(entry: trading.Order): void {
    const orders = orderAndExits(entry);
    const ids = orders.flatMap(({ id }) => id ?? []);
    if (ids.length > 1) for (const id of ids) this.#groups.set(id, ids);
    for (const order of orders) if (order.id && isReplaced(order)) this.#pastOrders.set(order.id, order);
    forgetOldest(this.#pastOrders, maxPastOrders);
  }

  /** Reads the orders of a share until this one is among them. */
  async #loadPast(symbols: string | undefined, orderId: string): Promise<void> {
    if (symbols)
      for await (const page of this.pages({ status: 'all', symbols }))
        if (page.flatMap(orderAndExits).some(({ id }) => id === orderId)) return;
  }

  /** Several are looked for among the newest ones, and then among those that wait. */
  async #findAll(orderIds: string[]): Promise<Map<string, trading.Order>> {
    const orders = new Map<string, trading.Order>();
    const missing = () => orderIds.filter((orderId) => !orders.has(orderId));
    const note = (page: trading.Order[]) => page.flatMap(orderAndExits).forEach((order) => orders.set(order.id ?? '', order));
    // Among the newest ones are all that have just ended together.
    let pagesLeft = orderIds.length === 1 ? 0 : Math.ceil(orderIds.length / ordersPerPage);
    if (pagesLeft > 0) {
      for await (const page of this.pages({ status: 'all' })) {
        note(page);
        pagesLeft -= 1;
        if (pagesLeft === 0 || missing().length === 0) break;
      }
    }
    if (missing().length > 1) for await (const page of this.pages({ status: 'open' })) note(page);
    await Promise.all(
      missing().map(async (orderId) => {
        const order = await this.#client.find((api) => api.trading.orders.getOrderByOrderID({ orderId, nested: true }));
        if (order === undefined) return;
        this.#remember(order);
        orders.set(orderId, order);
      }),
    );
    return orders;
  }
}
