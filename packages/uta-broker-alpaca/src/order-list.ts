// Every open order, and which of them Alpaca cancels together. An entry and its exits are one group there: with a take profit that is
// cancelled, its stop loss goes, too. Only the entry tells of the group, and it is no longer among the open orders once it is filled.
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import { orderAndExits, type OrderLookup } from './order-lookup.ts';

const isGrouped = ({ orderClass }: trading.Order): boolean => ['bracket', 'oco', 'oto'].includes(orderClass ?? '');

export function orderList(lookup: OrderLookup, openOrderWithLedgerId: (order: trading.Order) => Promise<OpenOrder | undefined>) {
  /** Orders whose entry Alpaca doesn't tell. */
  const ordersWithoutEntry = new Set<string>();

  /** After a restart, or for orders from elsewhere. */
  async function loadGroups(orders: trading.Order[]): Promise<void> {
    const missing = () => orders.filter((order) => lookup.groupOf(order) === undefined && !ordersWithoutEntry.has(order.id ?? ''));
    const symbols = [...new Set(missing().map(({ symbol }) => symbol))].join();
    if (symbols === '') return;
    for await (const _ of lookup.pages({ status: 'all', symbols })) if (missing().length === 0) return;
    for (const { id = '' } of missing()) ordersWithoutEntry.add(id);
  }

  /** As long as its group isn't known, an order may belong to any other one like it of its instrument. */
  const mayShareGroup = (order: trading.Order, other: trading.Order): boolean =>
    order !== other && order.symbol === other.symbol && lookup.groupOf(order) === lookup.groupOf(other);

  return async (): Promise<OpenOrder[]> => {
    const listedOrders: trading.Order[] = [];
    for await (const page of lookup.pages({ status: 'open' })) listedOrders.push(...page);
    // Several options that are traded as one have no symbol together, and would read as a share without a name.
    const ordersWithSymbol = listedOrders.filter(({ symbol }) => symbol).toReversed();
    const orders = [...new Map(ordersWithSymbol.flatMap(orderAndExits).map((order) => [order.id, order])).values()];
    const grouped = orders.filter(isGrouped);
    await loadGroups(grouped).catch(() => undefined); // looked for again with the next list
    const openOrders = await Promise.all(orders.map(openOrderWithLedgerId));
    const orderIds = new Map(orders.map(({ id }, index) => [id, openOrders[index]?.orderId]));

    return openOrders.flatMap((openOrder, index) => {
      const order = orders[index]!;
      if (openOrder === undefined || !isWorking(openOrder)) return []; // an exit may have ended before its entry
      const together = isGrouped(order) ? grouped.filter((other) => mayShareGroup(order, other)) : [];
      const cancelledWith = together.flatMap(({ id }) => orderIds.get(id) ?? []);
      return [{ ...openOrder, ...(cancelledWith.length > 0 && { cancelledWith }) }];
    });
  };
}
