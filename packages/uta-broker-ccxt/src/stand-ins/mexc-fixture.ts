import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { binanceLike } from './binance-fixture.ts';
import { errorResponse, type ExchangeBook } from './exchange-book-fixture.ts';

const steps = { baseAssetPrecision: '3', quoteAssetPrecision: '2', baseSizePrecision: '0.001' };
const answersOf = binanceLike(
  { status: '1', ...steps, orderTypes: ['LIMIT', 'MARKET'] },
  ({ id }) => ({ orderId: id, timeInForce: undefined }),
  { success: true, code: 0, data: [] },
);

export function mexcAnswers(book: ExchangeBook) {
  const answer = answersOf(book);
  return (request: PeerRequest): unknown =>
    request.url.pathname.endsWith('/openOrders') && !request.url.searchParams.has('symbol')
      ? errorResponse(400, { code: 700_004, msg: "Mandatory parameter 'symbol' was not sent, was empty/null, or malformed." })
      : answer(request);
}
