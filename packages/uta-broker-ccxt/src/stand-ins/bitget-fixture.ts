import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { bitgetAnswer } from '../exchange-answers-fixture.ts';
import { isFilled, worthOf, sideOf, fieldsOf, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

/** The orders below an id, newest first. */
export const ordersBelow = (orders: BookOrder[], id = 'Infinity') => orders.filter((order) => Number(order.id) < Number(id)).slice(0, 100);

export const bitgetSuccess = (data: unknown) => ({ code: '00000', msg: 'success', data });

export const bitgetUnknownOrder = { code: '43001', msg: 'The order does not exist', data: null };

export const bitgetStatus = { open: 'live', filled: 'filled', cancelled: 'cancelled' };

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
  priceAvg: isFilled(order) ? '100' : '0',
  status: bitgetStatus[order.status],
  cTime: String(order.time),
});

const usualAccount = { prices: {}, balances: { USDT: '500', SOL: '2' } };

export function bitgetAnswers(book: ExchangeBook) {
  return (request: PeerRequest): unknown => {
    const { side, orderType, price, size, clientOid: clientId, orderId, idLessThan } = fieldsOf(request);
    switch (request.url.pathname.replace(/^\/api\/v2\/spot\/(trade\/)?/, '')) {
      case 'account/assets':
        return bitgetSuccess(
          book.balancesOf(usualAccount).map(({ name, free, held }) => ({ coin: name, available: free, frozen: held, locked: '0' })),
        );
      case 'place-order': {
        const amount = { [orderType === 'market' && side === 'buy' ? 'money' : 'quantity']: size };
        return bitgetSuccess({ orderId: book.place({ side: sideOf(side), price, clientId, ...amount }).id, clientOid: clientId });
      }
      case 'cancel-order':
        return book.cancel(orderId) ? bitgetSuccess({ orderId }) : bitgetUnknownOrder;
      case 'orderInfo': {
        const order = book.find(orderId, clientId);
        return bitgetSuccess(order === undefined ? [] : [rowOf(order)]);
      }
      case 'unfilled-orders':
        return bitgetSuccess(ordersBelow(book.openOrders(), idLessThan).map(rowOf));
    }
    return bitgetAnswer(request);
  };
}
