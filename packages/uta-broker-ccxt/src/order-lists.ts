// The lists in which an exchange tells of many orders at once: those that wait, and those that have ended.
import { parseOrderId } from '@corvask/uta-protocol/order-sending.ts';
import type { Exchange, MarketInterface, Order as LibraryOrder } from 'ccxt';
import type { ExchangeClient } from './exchange-client.ts';
import type { Params } from './exchange-family.ts';
import type { ExchangeOrder } from './order-form.ts';

/** What `OrderIdParts.kind` says of conditional orders, and of the exits that an order brings once it is filled. */
export const conditionalKind = 'trigger';
export const exitsKind = 'exits';

/** An order from a list, whose id there is that of a conditional one where a kind is named. */
export interface ListedOrder {
  order: ExchangeOrder;
  kind: typeof conditionalKind | undefined;
}

interface OrderList {
  questionCount: number;
  ask: (orderIds: string[]) => Promise<ListedOrder[]>;
}

/** Orders may stand far behind others that have ended: then each is found sooner by itself than by one more page for fewer than so many. */
const ordersWorthPage = 10;

const idsOf = (orderIds: string[]): string[] => orderIds.flatMap((orderId) => parseOrderId(orderId)?.id ?? []);

export function orderLists(client: ExchangeClient) {
  const { exchange, family } = client;

  const listedOrderOf = (order: ExchangeOrder, isInStopList = false): ListedOrder => ({
    order,
    kind: isInStopList || family.isConditional?.(order) ? conditionalKind : undefined,
  });

  /** The pages of one list until it ends or `isEnough` holds for what they tell. `isWhole` is false when more can't be asked for. */
  async function readPages(
    what: string,
    fetchPage: (library: Exchange, next: Params) => Promise<LibraryOrder[]>,
    isEnough: (orders: ReadonlyMap<string, ExchangeOrder>, pageCount: number) => boolean = () => false,
  ): Promise<{ orders: ExchangeOrder[]; isWhole: boolean }> {
    const orders = new Map<string, ExchangeOrder>();
    const { ordersPerPage = Infinity, nextPageParams } = family;
    let next: Params | undefined = {};
    for (let number = 1; next !== undefined && !isEnough(orders, number - 1); number += 1) {
      const query: Params = next;
      const page = (await client.read(`${what} ${JSON.stringify(query)}`, (library) => fetchPage(library, query))) as ExchangeOrder[];
      const countBefore = orders.size;
      for (const order of page) orders.set(order.id, order);
      if (orders.size === countBefore) break;
      if (nextPageParams === undefined && page.length >= ordersPerPage) return { orders: [...orders.values()], isWhole: false };
      next = nextPageParams?.(page, number, family.ordersPerPage);
    }
    return { orders: [...orders.values()], isWhole: true };
  }

  /** What the open orders of these markets are asked for with, or those of all. */
  const openOrderLists = (markets?: string[]): Params[] => {
    const types = new Set(markets?.map((symbol) => (exchange.markets?.[symbol] as MarketInterface | undefined)?.type));
    return family.openOrderListParams.filter(({ type }) => type === undefined || markets === undefined || types.has(type as never));
  };

  /** The open orders in each of these places; nothing for a list that is longer than what can be read. */
  const listIn = (places: (string | undefined)[], markets?: string[]): Promise<(ListedOrder[] | undefined)[]> =>
    Promise.all(
      places.flatMap((symbol) =>
        openOrderLists(markets).map(async (params) => {
          const { orders, isWhole } = await readPages(`open orders ${symbol} ${JSON.stringify(params)}`, (library, next) =>
            library.fetchOpenOrders(symbol, undefined, family.ordersPerPage, { ...params, ...next }),
          );
          return isWhole ? orders.map((order) => listedOrderOf(order, 'trigger' in params)) : undefined;
        }),
      ),
    );

  const stopLists = (symbol: string): Params[] => openOrderLists([symbol]).filter((params) => 'trigger' in params);

  /** What has ended in a market since that time: the first page of each list. Some orders may stand in two of them. */
  const listEnded = async (symbol: string, since: number, now: number): Promise<ExchangeOrder[]> => {
    const times = [{}, ...(family.earlierTimes?.(now) ?? []).filter(({ endTime }) => endTime > since)];
    const queries = times.flatMap((time) => [{}, ...stopLists(symbol)].map((params): Params => ({ ...params, ...time })));
    const readPage = (params: Params): Promise<LibraryOrder[]> =>
      client.read(`newest ended orders ${symbol} ${JSON.stringify(params)}`, (library) =>
        family.fetchEndedOrders(library, symbol, family.ordersPerPage, params),
      );
    // An exchange may refuse a list that is for another currency.
    const pages = await Promise.all(queries.map((params) => readPage(params).catch(() => [])));
    return pages.flat() as ExchangeOrder[];
  };

  const askTogether = async (name: string, ids: string[], question: (library: Exchange) => Promise<LibraryOrder[]>) =>
    ((await client.read(`${name} ${ids.join()}`, question)) as ExchangeOrder[]).map((order) => listedOrderOf(order));

  /**
   * The lists that may tell of these orders: first of those that wait, last of those that don't. `cancelled` are those whose cancellation the
   * exchange has taken, as they were before.
   */
  function listsWith(orderIds: string[], cancelled: ReadonlyMap<string, ExchangeOrder> = new Map()): OrderList[] {
    const { fetchOrders, fetchEndedOrders, fetchUnfilled, listsByMarket, listsMarketsFaster } = family;
    const markets = [...new Set(orderIds.map((orderId) => parseOrderId(orderId)?.key ?? ''))].filter((key) => exchange.markets?.[key]);
    if (fetchOrders) {
      const ids = idsOf(orderIds);
      return [{ questionCount: 1, ask: () => askTogether('orders', ids, (library) => fetchOrders(library, ids, markets)) }];
    }
    const places = listsByMarket || listsMarketsFaster ? markets : [undefined];
    const readEnded = async (symbol: string, params: Params, ids: string[]) => {
      const { orders } = await readPages(
        `ended orders ${symbol} ${JSON.stringify(params)}`,
        (library, next) => fetchEndedOrders(library, symbol, family.ordersPerPage, { ...params, ...next }),
        (listed, pageCount) => pageCount * ordersWorthPage >= ids.length || ids.every((id) => listed.has(id)),
      );
      return orders.map((order) => listedOrderOf(order, 'trigger' in params));
    };
    const readUnfilled = async (orders: ExchangeOrder[]) => {
      const ids = orders.map(({ id }) => id);
      return askTogether('unfilled orders', ids, (library) => fetchUnfilled!(library, orders[0]!.symbol, orders));
    };
    const kinds = new Set(orderIds.map((orderId) => parseOrderId(orderId)?.kind));
    const endedLists = markets.flatMap((symbol) => {
      const lists = [...(kinds.has(undefined) ? [{}] : []), ...(kinds.has(conditionalKind) ? stopLists(symbol) : [])];
      return lists.map((params) => [symbol, params] as const);
    });
    const lists: OrderList[] = [
      {
        questionCount: places.length * openOrderLists(markets).length,
        ask: async () => (await listIn(places, markets)).flatMap((orders = []) => orders),
      },
      {
        questionCount: endedLists.length,
        ask: async (missing) => (await Promise.all(endedLists.map(([symbol, params]) => readEnded(symbol, params, idsOf(missing))))).flat(),
      },
    ];
    if (fetchUnfilled === undefined || cancelled.size === 0) return lists;
    const ask = async (missing: string[]) => {
      const orders = missing.flatMap((orderId) => cancelled.get(orderId) ?? []);
      return (await Promise.all([...Map.groupBy(orders, ({ symbol }) => symbol).values()].map(readUnfilled))).flat();
    };
    return [...lists, { questionCount: markets.length, ask }];
  }

  return { listIn, listEnded, listsWith };
}
