/*
 * Plays Bitget's spot API for the older kind of account, on a book of orders in memory. Plain
 * orders and those that wait for a price live in the same book, told apart by whether they were
 * placed with words. Each kind has its own addresses for placing and listing, and its own form of
 * row. What no case here knows goes on to the general answers. The paging, the envelope and the
 * status names also serve the fixture of the newer accounts.
 */
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { bitgetAnswer } from '../exchange-answers-fixture.ts';
import { coinFeeOf, hasFill, worthOf, sideOf, fieldsOf, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

/** The orders below an id, newest first. */
export const ordersBelow = (orders: BookOrder[], id = 'Infinity') => orders.filter((order) => Number(order.id) < Number(id)).slice(0, 100);

export const bitgetSuccess = (data: unknown) => ({ code: '00000', msg: 'success', data });

export const bitgetUnknownOrder = { code: '43001', msg: 'The order does not exist', data: null };

export const bitgetStatus = { open: 'live', filled: 'filled', cancelled: 'cancelled' };

/**
 * A fee is told as a negative number, in JSON within a text: 0.002 SOL becomes a totalFee of
 * -0.002, once in newFees and once under its coin.
 */
const feeDetailOf = (order: BookOrder) => {
  const totalFee = -Number(coinFeeOf(order));
  const newFees = { c: 0, d: 0, deduction: false, r: totalFee, t: totalFee, totalDeductionFee: 0 };
  return JSON.stringify({ newFees, SOL: { deduction: false, feeCoinCode: 'SOL', totalDeductionFee: 0, totalFee } });
};

/**
 * The size is in money if the order was placed by money: a market buy for 50 USDT has size 50,
 * while baseVolume counts the coins it brought.
 */
const rowOf = (order: BookOrder) => ({
  orderId: order.id,
  clientOid: order.clientId,
  symbol: 'SOLUSDT',
  side: order.side,
  orderType: order.price === undefined ? 'market' : 'limit',
  price: order.price ?? '0',
  size: order.money ?? order.quantity,
  baseVolume: order.filled,
  quoteVolume: worthOf(order),
  priceAvg: hasFill(order) ? '100' : '0',
  status: bitgetStatus[order.status],
  ...(Number(coinFeeOf(order)) > 0 && order.status !== 'open' && { feeDetail: feeDetailOf(order) }), // lists of open orders lack it
  cTime: String(order.time),
});

/** Waits for a price, in lists of its own. */
const planRowOf = (order: BookOrder) => ({
  orderId: order.id,
  clientOid: order.clientId,
  symbol: 'SOLUSDT',
  size: order.quantity,
  planType: 'amount',
  executePrice: '0',
  status: bitgetStatus[order.status],
  orderType: 'market',
  side: order.side,
  enterPointSource: 'WEB',
  cTime: String(order.time),
  ...order.words,
});
/**
 * Placing a plan order must therefore always give words, and placing a plain one never, or the
 * order turns up in the wrong lists.
 */
const isPlan = ({ words }: BookOrder) => words !== undefined;
const isPlain = (order: BookOrder) => !isPlan(order);
/**
 * Plan orders are taken out before the page is cut, so they use up none of its 100 places.
 */
const plainPage = (orders: BookOrder[], id?: string) => bitgetSuccess(ordersBelow(orders.filter(isPlain), id).map(rowOf));
const planPage = (orders: BookOrder[]) =>
  bitgetSuccess({ nextFlag: false, idLessThan: '', orderList: orders.filter(isPlan).map(planRowOf) });

export function bitgetAnswers(book: ExchangeBook) {
  book.account ??= { prices: {}, balances: { USDT: '500', SOL: '2' } };
  return (request: PeerRequest): unknown => {
    const { side, orderType, price, size, clientOid: clientId, orderId, idLessThan, ...planFields } = fieldsOf(request);
    // The trade part is optional, so that account/assets and trade/place-order are both matched by
    // what follows the common root.
    switch (request.url.pathname.replace(/^\/api\/v2\/spot\/(trade\/)?/, '')) {
      case 'account/assets':
        return bitgetSuccess(book.balances().map(({ name, free, held }) => ({ coin: name, available: free, frozen: held, locked: '0' })));
      case 'place-order': {
        // The same field means two things: size 50 is 50 USDT to spend in a market buy, but 50 SOL
        // in a sale or a limit order.
        const amount = { [orderType === 'market' && side === 'buy' ? 'money' : 'quantity']: size };
        return bitgetSuccess({ orderId: book.place({ side: sideOf(side), price, clientId, ...amount }).id, clientOid: clientId });
      }
      case 'cancel-order':
        return book.cancel(orderId) ? bitgetSuccess({ orderId }) : bitgetUnknownOrder;
      case 'orderInfo': {
        const order = book.find(orderId, clientId);
        // An unknown id gets a success with an empty list, not a refusal. A plan order is as good
        // as unknown here.
        return bitgetSuccess(order === undefined || isPlan(order) ? [] : [rowOf(order)]);
      }
      case 'unfilled-orders':
        return plainPage(book.openOrders(), idLessThan);
      case 'history-orders':
        return plainPage(book.endedOrders(), idLessThan);
      case 'place-plan-order': {
        const { triggerPrice, triggerType, executePrice } = planFields;
        // Laid over the row later, where orderType replaces the usual market. Without an
        // executePrice the row keeps its 0.
        const words = { orderType, triggerPrice, triggerType, ...(executePrice && { executePrice }) };
        return bitgetSuccess({ orderId: book.place({ side: sideOf(side), quantity: size, clientId, words }).id, clientOid: clientId });
      }
      case 'cancel-plan-order':
        return book.cancel(orderId) ? bitgetSuccess({ result: 'success' }) : bitgetUnknownOrder;
      case 'current-plan-order':
        return planPage(ordersBelow(book.openOrders(), idLessThan));
      case 'history-plan-order':
        return planPage(book.orders.filter(({ status }) => status !== 'open'));
    }
    // Reached by paths that match no case, as every case returns.
    return bitgetAnswer(request);
  };
}
