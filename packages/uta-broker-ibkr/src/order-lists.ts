// The account's orders as the gateway lists them: the open ones, those of the day that have ended, and what was traded.
import { EventName, type Contract as LibraryContract, type Execution, type Order, type OrderState } from '@stoqey/ib';
import { Decimal } from 'decimal.js';
import type { GatewayLink } from './gateway-link.ts';
import { contractOf } from './instruments.ts';
import type { GatewayOrder } from './order-form.ts';

/** Number, status, filled, remaining, average price, permanent id, three others, and why it is held back. */
export type OrderStatusMessage = [number, string, number?, number?, number?, number?, number?, number?, number?, string?];

/** Orders that were placed by hand have no number, and belong to the client 0. */
const isFromLink = (link: GatewayLink, clientId: number | undefined, orderId: number): boolean => clientId === link.clientId && orderId > 0;

/**
 * Puts together what the gateway tells of an order in two messages: what it is, and how far it has come. It listens to nothing itself: each
 * message is handed to it.
 */
export function orderCollector(link: GatewayLink) {
  const orders = new Map<number, GatewayOrder>();
  /** The references of orders without a lasting id: the gateway may not have sent them on yet. */
  const unsentRefs = new Set<string>();
  return {
    orders,
    unsentRefs,
    noteOpenOrder: (orderId: number, contract: LibraryContract, given: Order, { status }: OrderState): void => {
      const { permId = 0, orderRef = '' } = given;
      if (permId === 0) {
        unsentRefs.add(orderRef);
        return;
      }
      unsentRefs.delete(orderRef);
      const { filled = new Decimal(0), averagePrice } = orders.get(permId) ?? {};
      const isOwn = isFromLink(link, given.clientId, orderId);
      orders.set(permId, {
        permId,
        libraryOrder: { ...given, orderId },
        contract: contractOf(contract),
        status,
        isOpen: true,
        isOwn,
        filled,
        averagePrice,
      });
    },
    noteOrderStatus: (...[, told, filled = 0, , price = 0, permId = 0, , , , whyHeld]: OrderStatusMessage): void => {
      const order = orders.get(permId);
      const status = told === 'Inactive' && whyHeld ? 'PreSubmitted' : told; // such as until shares are found that can be lent
      if (order) orders.set(permId, { ...order, status, filled: new Decimal(filled), averagePrice: new Decimal(price) });
    },
  };
}

export const readOpenOrders = (link: GatewayLink): Promise<GatewayOrder[]> =>
  link.askShared(
    'open orders',
    ({ api, on, end }, { account }) => {
      const { orders, noteOpenOrder, noteOrderStatus } = orderCollector(link);
      on(EventName.openOrder, noteOpenOrder);
      on(EventName.orderStatus, noteOrderStatus);
      on(EventName.openOrderEnd, () => end([...orders.values()].filter(({ libraryOrder: given }) => given.account === account)));
      api.reqAllOpenOrders();
    },
    { listsOrders: true },
  );

/** By permanent id: what each order has filled today, all its parts together. Some gateways keep silent about it for an hour. */
const readFills = (link: GatewayLink): Promise<Map<number, Execution>> =>
  link.askShared(
    'fills',
    ({ api, id, onAnswer, end }, { account }) => {
      const found = new Map<number, Execution>();
      onAnswer(EventName.execDetails, (_: LibraryContract, execution: Execution) => {
        const { permId = 0, cumQty = 0, acctNumber } = execution;
        if (acctNumber === account && cumQty >= (found.get(permId)?.cumQty ?? 0)) found.set(permId, execution);
      });
      onAnswer(EventName.execDetailsEnd, () => end(found));
      api.reqExecutions(id, { acctCode: account });
    },
    { isVital: false },
  );

/** Without what only the fills tell: the average price, and whether the order came from here. */
const readCompletedOrders = (link: GatewayLink): Promise<GatewayOrder[]> =>
  link.askShared(
    'completed orders',
    ({ api, on, end }, { account }) => {
      const found: GatewayOrder[] = [];
      on(EventName.completedOrder, (contract: LibraryContract, libraryOrder: Order, { status }: OrderState) => {
        if (libraryOrder.account !== account) return;
        const { permId = 0, filledQuantity = 0 } = libraryOrder;
        const facts = { libraryOrder, contract: contractOf(contract), status, isOpen: false, isOwn: false };
        found.push({ permId, filled: new Decimal(filledQuantity), averagePrice: undefined, ...facts });
      });
      on(EventName.completedOrdersEnd, () => end(found));
      api.reqCompletedOrders(false);
    },
    { listsOrders: true },
  );

function withFill(link: GatewayLink, order: GatewayOrder, fills: ReadonlyMap<number, Execution>): GatewayOrder {
  const { orderId = 0, clientId, cumQty = 0, avgPrice } = fills.get(order.permId) ?? {};
  if (avgPrice === undefined || order.filled.gt(cumQty)) return order; // the price of a part is not that of the whole
  return {
    ...order,
    filled: new Decimal(cumQty),
    libraryOrder: { ...order.libraryOrder, orderId },
    isOwn: isFromLink(link, clientId, orderId),
    averagePrice: new Decimal(avgPrice),
  };
}

/** An order that has ended, with all that it has filled: the gateway can tell that later than the end, and only when asked. */
export const orderWithWholeFill = async (link: GatewayLink, order: GatewayOrder): Promise<GatewayOrder> =>
  withFill(link, order, await readFills(link));

/** The orders that have ended today. */
export async function readEndedOrders(link: GatewayLink): Promise<GatewayOrder[]> {
  const [orders, fills] = await Promise.all([readCompletedOrders(link), readFills(link)]);
  return orders.map((order) => withFill(link, order, fills));
}
