/*
 * Plays Bitget's API for unified accounts on the same kind of book as the older fixture, from
 * which it takes the envelope, the paging and the refusal. Orders go into the book when placed and
 * come back as rows in the newer form. Strategy orders and positions are always empty, and paths
 * without a case go on to the general answers.
 */
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { bitgetAnswer } from '../exchange-answers-fixture.ts';
import { ordersBelow, bitgetSuccess, bitgetStatus, bitgetUnknownOrder } from './bitget-fixture.ts';
import { hasFill, worthOf, sideOf, fieldsOf, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

/**
 * An order placed by money has no quantity, so its qty is what it has filled.
 */
const rowOf = (order: BookOrder) => ({
  orderId: order.id,
  clientOid: order.clientId,
  category: 'SPOT',
  symbol: 'SOLUSDT',
  side: order.side,
  orderType: order.price === undefined ? 'market' : 'limit',
  price: order.price ?? '0',
  qty: order.quantity ?? order.filled,
  cumExecQty: order.filled,
  cumExecValue: worthOf(order),
  avgPrice: hasFill(order) ? '100' : '0',
  orderStatus: bitgetStatus[order.status],
  feeDetail: [],
  createdTime: String(order.time),
});

/** The newer kind of account. */
export function unifiedBitgetAnswers(book: ExchangeBook) {
  book.account ??= { prices: {}, balances: { USDT: '1030', SOL: '2' } };
  return (request: PeerRequest): unknown => {
    const { side, orderType, price, qty, clientOid: clientId, orderId, category, cursor } = fieldsOf(request);
    switch (request.url.pathname.replace('/api/v3/', '')) {
      case 'account/settings':
        return bitgetSuccess({ holdMode: 'one_way_mode' });
      case 'account/assets':
        return bitgetSuccess({
          assets: book.balances().map(({ name, total, free, held }) => ({
            coin: name,
            available: free,
            balance: total,
            locked: held,
          })),
        });
      case 'market/tickers':
        return bitgetSuccess([{ category: 'SPOT', symbol: 'SOLUSDT', lastPrice: '100' }]);
      case 'trade/unfilled-strategy-orders':
        return bitgetSuccess([]);
      case 'position/current-position':
        return bitgetSuccess({ list: [] });
      case 'trade/place-order': {
        // For a market buy qty is the money to spend, otherwise the number of coins.
        const amount = { [orderType === 'market' && side === 'buy' ? 'money' : 'quantity']: qty };
        return bitgetSuccess({ orderId: book.place({ side: sideOf(side), price, clientId, ...amount }).id, clientOid: clientId });
      }
      case 'trade/cancel-order':
        return book.cancel(orderId) ? bitgetSuccess({ orderId }) : bitgetUnknownOrder;
      case 'trade/order-info': {
        const order = book.find(orderId, clientId);
        // One row by itself, or a refusal for an unknown id, where the older form has a list that
        // may be empty.
        return order === undefined ? bitgetUnknownOrder : bitgetSuccess(rowOf(order));
      }
      case 'trade/fills': {
        const fills = book.orders.filter(hasFill);
        // An order with a fill gives exactly one, for all that it filled, so both can have the
        // same id. The side gets another name because the request has a field called side.
        const list = fills.map(({ id, filled, side: done, time }) => ({
          execId: id,
          orderId: id,
          category: 'SPOT',
          symbol: 'SOLUSDT',
          side: done,
          execPrice: '100',
          execQty: filled,
          feeDetail: [],
          createdTime: String(time),
        }));
        return bitgetSuccess({ list, cursor: '' });
      }
      case 'trade/unfilled-orders':
      case 'trade/history-orders': {
        const orders = request.url.pathname.endsWith('history-orders') ? book.endedOrders() : book.openOrders();
        // Without the check for SPOT, the same orders would be told again for each other category
        // that is asked for.
        const list = category === 'SPOT' ? ordersBelow(orders, cursor).map(rowOf) : [];
        // The cursor is the id of the last row, and the next page takes only ids below it: after
        // 250 to 151 comes 150 to 51, without a repeat. An empty page has no last row and gives an
        // empty cursor.
        return bitgetSuccess({ list, cursor: list.at(-1)?.orderId ?? '' });
      }
    }
    return bitgetAnswer(request);
  };
}
