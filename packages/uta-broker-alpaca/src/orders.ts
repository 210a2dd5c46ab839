// Orders at Alpaca: read, sent, changed and cancelled.
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { OpenOrder, OrderChanges, PlaceOrderResult, Tpsl, TradingRequest } from '@corvask/uta-protocol/broker.ts';
import { endingSide } from '@corvask/uta-protocol/holding.ts';
import {
  cancelOrder,
  changeOrder,
  closeWholePosition,
  hasEnded,
  newClientId,
  refusedResult,
  resultWithOutcome,
  sendAfterQuestions,
  sendOrder,
  OrderRefused,
  refusalOf,
  tradeTheRest,
} from '@corvask/uta-protocol/order-sending.ts';
import { ordersToCancelText } from '@corvask/uta-protocol/order-words.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import type { Decimal } from 'decimal.js';
import { isRefused, isTurnedAway, retryAfterMs, type AlpacaClient } from './alpaca-client.ts';
import { readPositions } from './holdings.ts';
import { stepsOf, symbolOf, type Asset, type AssetCatalog } from './instruments.ts';
import { changeRequest, isReplaced, openOrderOf, orderRequest, resultOf } from './order-form.ts';
import { orderList } from './order-list.ts';
import { OrderLookup } from './order-lookup.ts';
import { replacedOrders } from './replaced-orders.ts';

/** How old the news may be that a share is traded when a stop is to be cancelled for its sale. */
const maxListingAgeMs = 10_000;

/** Such as a stop that was placed or changed in the evening. */
const notAtExchangeText = 'Alpaca changes this order only once the market is open. Until then, cancel it and place another';

const closingOrder = (symbol: string, action: 'BUY' | 'SELL', totalQuantity: Decimal): Order =>
  copyOrder({ action, orderType: 'MKT', tif: symbol.includes('/') ? 'GTC' : 'DAY', totalQuantity });

export function alpacaOrders(client: AlpacaClient, assets: AssetCatalog, clock: Clock) {
  const { reasonOf } = client;
  const answerRules = { clock, reasonOf, isRefused, isTurnedAway, retryAfterMs };

  const findSentId = async (clientOrderId: string): Promise<string | undefined> =>
    (await client.find((api) => api.trading.orders.getOrderByClientOrderId({ clientOrderId })))?.id;

  const lookup = new OrderLookup(client, clock);
  const replaced = replacedOrders(lookup);
  const { read } = replaced;
  const listOpen = orderList(lookup, replaced.openOrderWithLedgerId);

  /** The questions that `act` asks before its order go ahead of those that wait, like the order itself. */
  const withRefusalAsResult = (act: () => Promise<PlaceOrderResult>): Promise<PlaceOrderResult> =>
    client.urgently(() => sendAfterQuestions({ clock, broker: 'Alpaca', act }));

  /** One request for all that still wait. */
  async function readAll(orderIds: string[]): Promise<OpenOrder[]> {
    const open = new Map(orderIds.length > 1 ? (await listOpen()).map((order) => [order.orderId, order]) : []);
    const found = await Promise.all(orderIds.map(async (orderId) => open.get(orderId) ?? read(orderId)));
    return found.filter((order) => order !== undefined);
  }

  async function fetchTradedAsset(symbol: string, maxAgeMs?: number): Promise<Asset> {
    const asset = await assets.find(symbol, maxAgeMs);
    const isAsked = asset?.symbol?.replace('/', '') === symbol.replace('/', '');
    if (isAsked && asset.tradable) return asset;
    throw new OrderRefused(isAsked ? `Alpaca does not trade ${symbol} at the moment` : `Alpaca has no ${symbol} that can be traded here`);
  }

  /** The request for an order. Refuses what Alpaca would, as far as that is known before it is sent. */
  const prepareOrder = async (symbol: string, order: Order, tpsl?: Tpsl) => orderRequest(await fetchTradedAsset(symbol), order, tpsl);

  /** Alpaca's own words, "potential wash trade detected. use complex orders", tell neither what they mean nor the order that is in the way. */
  async function ownTradeText(symbol: string, { action }: Order): Promise<string> {
    const open = await listOpen().catch(() => []);
    const others = open.filter((one) => one.refusesOtherSide && symbolOf(one.contract) === symbol && one.order.action !== action);
    const which = others.length === 0 ? '' : `: ${ordersToCancelText(others)}`;
    const afterwards = action === 'BUY' ? ' A stop that is cancelled for it has to be placed again afterwards.' : '';
    return `Alpaca takes no order that could trade with another one of yours.${afterwards} Cancel that one first, or let it fill${which}`;
  }

  async function place(symbol: string, order: Order, tpsl?: Tpsl, clientId?: string): Promise<PlaceOrderResult> {
    const request = await prepareOrder(symbol, order, tpsl);
    const result = await sendOrder({
      ...answerRules,
      clientId,
      send: async (clientOrderId) =>
        resultOf(await client.sendChange((api) => api.trading.orders.postOrder({ createOrderRequest: { ...request, clientOrderId } }))),
      async find(clientOrderId) {
        const orderId = await findSentId(clientOrderId);
        return orderId ? resultOf(await lookup.find(orderId)) : undefined; // its exits are told here only
      },
    });
    if (result.error?.includes('wash trade')) return refusedResult(await ownTradeText(symbol, order));
    return resultWithOutcome(result, order, clock, async (orderId) => resultOf(await lookup.find(orderId)));
  }

  /** The order that can be changed or cancelled: the last one that took the place of this. Under an old id it would seem cancelled. */
  async function fetchLatestOrder(orderId: string): Promise<trading.Order & { id: string }> {
    const order = (await replaced.fetchWithSuccessors(orderId)).at(-1);
    if (order?.id === undefined) throw new OrderRefused(`Alpaca knows no order ${orderId}`);
    if (!isReplaced(order)) return { ...order, id: order.id };
    throw new OrderRefused(`The order was changed before, and is ${order.replacedBy} since: name that one`);
  }

  /** Like `prepareOrder`, for a change. */
  async function prepareChange(orderId: string, changes: OrderChanges) {
    const order = await fetchLatestOrder(orderId);
    if (order.status === 'accepted') throw new OrderRefused(notAtExchangeText);
    const asset = await fetchTradedAsset(openOrderOf(order).contract.localSymbol);
    return { waitingId: order.id, change: changeRequest(asset, order, changes) };
  }

  async function modify(orderId: string, changes: OrderChanges): Promise<PlaceOrderResult> {
    const { waitingId, change } = await prepareChange(orderId, changes);
    const clientOrderId = newClientId();
    let changedId: string | undefined;
    /** Until the exchange has made the change, the old order may fill and keeps its shares from a sale. */
    let isOnItsWay = false;
    const changing = changeOrder({
      ...answerRules,
      async send() {
        const patchOrderRequest = { ...change, clientOrderId };
        changedId = (await client.sendChange((api) => api.trading.orders.patchOrderByOrderId({ orderId: waitingId, patchOrderRequest })))
          ?.id;
      },
      /** The order that has taken the place of the old one, unless that one was filled before. */
      async read() {
        const old = await lookup.find(waitingId);
        isOnItsWay = old?.status === 'pending_replace';
        if (old?.status === 'filled') return openOrderOf(old); // just before the change
        const nextId = old?.replacedBy ?? changedId ?? (await findSentId(clientOrderId));
        if (old === undefined || !nextId) return old && openOrderOf(old);
        const next = await lookup.find(nextId);
        return next && openOrderOf(next.status === 'rejected' ? old : next);
      },
      isDone: (order) => !isOnItsWay && (order.orderId !== waitingId || hasEnded(order)),
    });
    const result = await replaced.trackChange(waitingId, changing);
    if (!result.success) return result;
    if (result.orderId !== waitingId)
      return tradeTheRest(result, resultOf(await lookup.find(waitingId).catch(() => undefined))?.order, { modify, cancel });
    return refusedResult(`The order was not changed: it is ${result.orderState?.status}`);
  }

  async function cancel(orderId: string): Promise<PlaceOrderResult> {
    const { id: waitingId } = await fetchLatestOrder(orderId);
    return cancelOrder({
      ...answerRules,
      send: () => client.sendChange((api) => api.trading.orders.deleteOrderByOrderID({ orderId: waitingId })),
      read: () => read(orderId),
    });
  }

  /** By an order like any other: the call for closing takes no client id, and could not be looked up. */
  async function close(symbol: string, quantity?: Decimal, clientId?: string): Promise<PlaceOrderResult> {
    const positions = await readPositions(client, assets);
    const position = positions.find(({ contract }) => symbolOf(contract) === symbol);
    if (position === undefined) return refusedResult(`No position in ${symbol}`);
    const { quantityStep: step } = stepsOf(await fetchTradedAsset(symbol));
    const send = (size: Decimal) => place(symbol, closingOrder(symbol, endingSide(position), size), undefined, clientId);
    return quantity === undefined ? closeWholePosition({ size: position.quantity, step, send }) : send(quantity);
  }

  /** Of a close, whether its quantity can be had, and whether Alpaca trades the share at this moment: a stop may be cancelled for it. */
  async function prepare(request: TradingRequest): Promise<unknown> {
    if (request.action === 'modifyOrder') return prepareChange(request.orderId, request.changes);
    const symbol = symbolOf(request.contract);
    if (request.action === 'placeOrder') return prepareOrder(symbol, request.order, request.tpsl);
    await fetchTradedAsset(symbol, maxListingAgeMs);
    return request.quantity && prepareOrder(symbol, closingOrder(symbol, 'SELL', request.quantity));
  }

  return {
    read,
    listOpen,
    readAll,
    place: (contract: Contract, order: Order, tpsl?: Tpsl, clientId?: string) =>
      withRefusalAsResult(() => place(symbolOf(contract), order, tpsl, clientId)),
    /** The order may have to go out once more. */
    findSentOrder: (clientId: string): Promise<string[]> =>
      client.urgently(async () => {
        const orderId = await findSentId(clientId);
        const legs = orderId ? (resultOf(await lookup.find(orderId))?.legs ?? []) : [];
        return orderId ? [orderId, ...legs.map((leg) => leg.orderId)] : [];
      }),
    adoptOrderIds: replaced.adoptOrderIds,
    requestProblem: (request: TradingRequest) => client.urgently(() => refusalOf(() => prepare(request))),
    modify: (orderId: string, changes: OrderChanges) => withRefusalAsResult(() => modify(orderId, changes)),
    cancel: (orderId: string) => withRefusalAsResult(() => cancel(orderId)),
    close: (contract: Contract, quantity?: Decimal, clientId?: string) =>
      withRefusalAsResult(() => close(symbolOf(contract), quantity, clientId)),
  };
}
