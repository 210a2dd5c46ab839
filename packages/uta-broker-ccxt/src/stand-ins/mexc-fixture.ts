import { binanceLike, binanceRow } from './binance-fixture.ts';
import { errorResponse, answerByPath, type BookOrder, type ExchangeBook, type Fields } from './exchange-book-fixture.ts';

const rowOf = ({ timeInForce: _force, ...row }: Fields, { id }: BookOrder) => ({ ...row, orderId: id });

export function mexcAnswers(book: ExchangeBook) {
  const market = {
    status: '1',
    baseAssetPrecision: '3',
    quoteAssetPrecision: '2',
    baseSizePrecision: '0.001',
    orderTypes: ['LIMIT', 'MARKET'],
  };
  const answers = binanceLike(book, market, (order) => rowOf(binanceRow(order), order), { code: -2013, msg: 'Order does not exist.' });
  const list = answers['GET openOrders']!;
  answers['GET openOrders'] = (fields) =>
    fields['symbol']
      ? list(fields)
      : errorResponse(400, { code: 700_004, msg: "Mandatory parameter 'symbol' was not sent, was empty/null, or malformed." });
  return answerByPath(answers, ({ url }) => url.pathname.replace('/api/v3/', ''), { success: true, code: 0, data: [] });
}
