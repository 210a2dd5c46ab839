import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { hyperliquidAnswer } from '../exchange-answers-fixture.ts';
import { hasFill, isFilled, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

interface HyperliquidOrder {
  b: boolean;
  p: string;
  s: string;
  c: string;
  t: { limit?: { tif: string } };
}

const rowOf = ({ id, clientId, side, price, quantity, filled, time, words }: BookOrder) => ({
  coin: 'SOL',
  oid: Number(id),
  cloid: clientId,
  side: side === 'buy' ? 'B' : 'A',
  limitPx: price ?? '105',
  origSz: quantity,
  sz: String(Number(quantity) - Number(filled)),
  orderType: 'Limit',
  isTrigger: false,
  timestamp: time,
  ...words,
});

const statusOf = (order: BookOrder) => ({
  order: rowOf(order),
  status: { open: 'open', filled: 'filled', cancelled: 'canceled' }[order.status],
  statusTimestamp: order.time,
});

/** Tells every open order at once. */
export function hyperliquidAnswers(book: ExchangeBook) {
  return (request: PeerRequest): unknown => {
    const { type, action, oid } = JSON.parse(request.body) as {
      type?: string;
      action?: { type: string; orders?: HyperliquidOrder[]; cancels?: { o: number }[] };
      oid?: number | string;
    };
    const success = (statuses: unknown[]) => ({ status: 'ok', response: { type: action?.type, data: { statuses } } });
    if (action?.orders !== undefined) {
      const statuses = action.orders.map(({ b: buys, p: price, s: quantity, c: clientId, t: { limit } }) => {
        const order = book.place({ side: buys ? 'buy' : 'sell', quantity, clientId, ...(limit?.tif !== 'Ioc' && { price }) });
        return isFilled(order)
          ? { filled: { oid: Number(order.id), totalSz: quantity, avgPx: '100' } }
          : { resting: { oid: Number(order.id) } };
      });
      return success(statuses);
    }
    if (action?.cancels !== undefined) {
      const unknown = { error: 'Order was never placed, already canceled, or filled.' };
      return success(action.cancels.map(({ o }) => (book.cancel(String(o)) ? 'success' : unknown)));
    }
    if (type === 'frontendOpenOrders') return book.openOrders().map(rowOf);
    if (type?.startsWith('userFills')) {
      return book.orders.filter(hasFill).map((order) => ({
        coin: 'SOL',
        oid: Number(order.id),
        side: 'B',
        px: '100',
        sz: order.filled,
        time: order.time,
        fee: '0',
        feeToken: 'USDC',
        tid: order.time,
      }));
    }
    if (type === 'historicalOrders') return book.orders.toReversed().slice(0, 2000).map(statusOf);
    if (type === 'orderStatus') {
      const order = typeof oid === 'string' && oid.startsWith('0x') ? book.find(undefined, oid) : book.find(String(oid));
      if (order === undefined) return { status: 'unknownOid' };
      return { status: 'order', order: statusOf(order) };
    }
    return hyperliquidAnswer(request);
  };
}
