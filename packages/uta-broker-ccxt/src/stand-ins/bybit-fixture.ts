/*
 * Answers Bybit's v5 requests out of an ExchangeBook, so that orders placed through one request
 * show up in the later ones. It is called in three steps: the options, then the book, then each
 * request. The book is the state that the requests share, and a test that holds it can change it
 * in between. Lists go from the book through the filter of isAsked to page, which cuts them and
 * turns orders into rows. Paths without a case here are left to bybitAnswer.
 */
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { bybitAnswer } from '../exchange-answers-fixture.ts';
import { coinFeeOf, hasFill, exchangeTime, worthOf, sideOf, fieldsOf, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

type Sent = Record<string, string | undefined>;

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/**
 * The order's own words are spread last, so they replace what was worked out above them. An order
 * for money has no quantity: 50 spent at 100 fills 0.5, and qty falls back to that.
 */
const rowOf = (order: BookOrder) => ({
  orderId: order.id,
  orderLinkId: order.clientId,
  symbol: 'SOLUSDT',
  side: capital(order.side),
  orderType: order.price === undefined ? 'Market' : 'Limit',
  timeInForce: order.price === undefined ? 'IOC' : 'GTC',
  price: order.price ?? '0',
  qty: order.quantity ?? order.filled,
  cumExecQty: order.filled,
  cumExecValue: worthOf(order),
  cumFeeDetail: Number(coinFeeOf(order)) > 0 ? { SOL: coinFeeOf(order) } : {},
  avgPrice: hasFill(order) ? '100' : '',
  triggerPrice: order.triggerPrice ?? '',
  stopOrderType: order.triggerPrice === undefined ? '' : 'Stop',
  orderStatus: {
    open: order.wasSetOff || (order.triggerPrice ?? order.words?.['triggerPrice']) === undefined ? 'New' : 'Untriggered',
    filled: 'Filled',
    cancelled: 'Cancelled',
  }[order.status],
  createdTime: String(order.time),
  updatedTime: String(order.changedAt ?? order.time),
  ...(order.market !== 'spot' && { tpslMode: '' }), // only orders for perpetuals have it
  ...order.words,
});

/** An order for coins is cancelled as what it is; the exits of bought ones, which hold them, are of a kind of their own. */
const isNamedByKind = ({ words, triggerPrice }: BookOrder, { category, orderFilter = 'Order' }: Sent) =>
  category !== 'spot' || orderFilter === (words ? 'tpslOrder' : triggerPrice ? 'StopOrder' : 'Order');

/**
 * Takes the request first and gives a test for one order, as filter needs it. Another settleCoin
 * than USDT matches nothing. A StopOrder filter keeps only orders with a trigger price; without
 * it, hidesStops decides whether these are left out.
 */
const isAsked =
  (hidesStops: boolean, { category, orderId, orderLinkId, orderFilter, settleCoin = 'USDT' }: Sent) =>
  (order: BookOrder) =>
    order.market === category &&
    settleCoin === 'USDT' &&
    (orderId === undefined || order.id === orderId) &&
    (orderLinkId === undefined || order.clientId === orderLinkId) &&
    (orderFilter === 'StopOrder' ? order.triggerPrice !== undefined : !hidesStops || order.triggerPrice === undefined);

export const success = (result: object) => ({ retCode: 0, retMsg: 'OK', result, time: Date.now() });
export const refusal = (retCode: number, retMsg: string) => ({ ...success({}), retCode, retMsg });

/** May hold fewer orders than were asked for, with more behind it. */
const page = (orders: BookOrder[], { cursor = '0', limit = '20' }: Sent) => {
  // The cursor is an offset. With 60 orders and a limit of 50, the first page holds 45 and points
  // to "45", the next holds 15 and points to "90". A cursor is given after the last order too, so
  // only an empty page marks the end.
  const [from, count] = [Number(cursor), Math.min(Number(limit), 45)];
  return { list: orders.slice(from, from + count).map(rowOf), nextPageCursor: String(from + count) };
};

const weekMs = 7 * 24 * 60 * 60_000;

/** Some accounts are told of waiting stops only when they ask for them. */
export const bybitAnswers =
  ({ hidesStops = false } = {}) =>
  (book: ExchangeBook) => {
    book.account ??= { prices: {}, balances: { USDT: '1000', SOL: '2' } };
    return (request: PeerRequest): unknown => {
      const fields = fieldsOf(request);
      const { category: market, side, orderType, price, triggerPrice, qty, marketUnit, orderLinkId: clientId, orderId } = fields;
      // A spot buy at the market gives qty in money unless marketUnit says baseCoin: a qty of 50
      // then buys 0.5 SOL, where otherwise it would mean 50 SOL.
      const isMoney = market === 'spot' && orderType === 'Market' && side === 'Buy' && marketUnit !== 'baseCoin';
      switch (request.url.pathname) {
        case '/v5/account/wallet-balance': {
          const coin = book.balances().map(({ name, total, held }) => ({ coin: name, walletBalance: total, locked: held }));
          return success({ list: [{ accountType: 'UNIFIED', coin }] });
        }
        case '/v5/order/create': {
          const amount = { [isMoney ? 'money' : 'quantity']: qty };
          return success({
            orderId: book.place({ side: sideOf(side), price, triggerPrice, clientId, market, ...amount }).id,
            orderLinkId: clientId,
          });
        }
        case '/v5/order/amend':
          Object.assign(book.find(orderId) ?? {}, filledMembers({ price, quantity: qty, triggerPrice }));
          return success({ orderId });
        case '/v5/order/cancel': {
          const order = book.find(orderId);
          // The kind is compared before cancel, which changes the order: a waiting spot stop named
          // without its orderFilter is refused and goes on waiting.
          return order && isNamedByKind(order, fields) && book.cancel(orderId)
            ? success({ orderId })
            : refusal(110_001, 'Order does not exist');
        }
        case '/v5/order/realtime':
          return success(page(book.openOrders().filter(isAsked(hidesStops, fields)), fields));
        case '/v5/order/history': {
          const { startTime = exchangeTime - weekMs, endTime = Infinity } = fields;
          // Goes by when an order was placed, not by when it ended. The fields arrive as text,
          // hence the plus signs.
          const ended = book.endedOrders().filter(({ time }) => time >= +startTime && time <= +endTime);
          return success(page(ended.filter(isAsked(hidesStops, fields)), fields));
        }
      }
      return bybitAnswer(request);
    };
  };
