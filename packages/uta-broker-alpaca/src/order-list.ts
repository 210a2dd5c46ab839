// Every open order, and which of them Alpaca cancels together. An entry and its exits are one group there: with a take profit that is
// cancelled, its stop loss goes, too. The list of open orders doesn't tell the groups, an entry that is read with its exits does.
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import type { AlpacaClient } from './alpaca-client.ts';

const mostInPage = 500;

const isGrouped = ({ orderClass }: trading.Order): boolean => ['bracket', 'oco', 'oto'].includes(orderClass ?? '');

export function orderList(client: AlpacaClient, describe: (order: trading.Order) => Promise<OpenOrder | undefined>) {
  /** The ids of a group, by each of them. */
  const groups = new Map<string, string[]>();
  /** Orders whose entry Alpaca doesn't tell. */
  const withoutEntry = new Set<string>();

  /** The newest first, until there are no more. A page of entries with their exits can be shorter than the others. */
  async function* pages(request: { status: 'open' | 'all'; nested?: boolean; symbols?: string }) {
    let beforeOrderId: string | undefined;
    for (;;) {
      const page = await client.read((api) =>
        api.trading.orders.getAllOrders({ ...request, limit: mostInPage, ...(beforeOrderId && { beforeOrderId }) }),
      );
      yield page;
      const last = page.at(-1)?.id;
      if (!last || last === beforeOrderId || (!request.nested && page.length < mostInPage)) return;
      beforeOrderId = last;
    }
  }

  function learnGroup({ id, legs }: trading.Order): void {
    const ids = [id, ...(legs ?? []).map((leg) => leg.id)].filter((member) => member !== undefined);
    if (ids.length > 1) for (const member of ids) groups.set(member, ids);
  }

  const groupOf = ({ id = '', replaces }: trading.Order): string[] | undefined => groups.get(id) ?? groups.get(replaces ?? '');

  /** After a restart, or for orders from elsewhere. */
  async function findGroups(orders: trading.Order[]): Promise<void> {
    const missing = () => orders.filter((order) => groupOf(order) === undefined && !withoutEntry.has(order.id ?? ''));
    const symbols = [...new Set(missing().map(({ symbol }) => symbol))].join();
    if (symbols === '') return;
    for await (const page of pages({ status: 'all', nested: true, symbols })) {
      for (const order of page) learnGroup(order);
      if (missing().length === 0) return;
    }
    for (const { id = '' } of missing()) withoutEntry.add(id);
  }

  /** As long as its group isn't known, an order may belong to any other one like it of its instrument. */
  const isTogether = (order: trading.Order, other: trading.Order): boolean =>
    order !== other && order.symbol === other.symbol && groupOf(order) === groupOf(other);

  return {
    learnGroup,
    listOpen: async (): Promise<OpenOrder[]> => {
      const listed: trading.Order[] = [];
      for await (const page of pages({ status: 'open' })) listed.push(...page);
      // Several options that are traded as one have no symbol together, and would read as a share without a name.
      const orders = listed.filter(({ symbol }) => symbol).toReversed();
      const grouped = orders.filter(isGrouped);
      await findGroups(grouped).catch(() => undefined); // looked for again with the next list
      const openOrders = await Promise.all(orders.map(describe));
      const orderIds = new Map(orders.map(({ id }, index) => [id, openOrders[index]?.orderId]));

      return openOrders.flatMap((openOrder, index) => {
        const order = orders[index]!;
        if (openOrder === undefined) return [];
        const together = isGrouped(order) ? grouped.filter((other) => isTogether(order, other)) : [];
        const cancelledWith = together.flatMap(({ id }) => orderIds.get(id) ?? []);
        return [{ ...openOrder, ...(cancelledWith.length > 0 && { cancelledWith }) }];
      });
    },
  };
}
