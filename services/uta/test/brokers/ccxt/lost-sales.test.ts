// An exchange is overloaded just as the owner sells, and takes everything else a moment later. His stop was cancelled for the sale.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { exchangeRows } from '@corvask/uta-broker-ccxt/stand-ins/every-exchange-fixture.ts';
import { ExchangeBook } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { expect, test } from 'vitest';
import { closeAtOnce } from '../../../src/domain/trading/one-shot-order.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';
import { readOrdersInTheWay } from '../page-reading-fixture.ts';

/** Bybit says it in words of its own, and the others as a proxy does. */
const serverError = { retCode: 10_016, retMsg: 'Server error.', result: {}, retExtInfo: {} };
const isBybit = ({ exchange }: { exchange: string }) => exchange.startsWith('bybit');

test.for(exchangeRows.filter((row) => row.stop ?? isBybit(row)))(
  'a stop comes back when its sale never arrives at $exchange',
  async (row) => {
    const { exchange, keys, answers, key = 'SOL/USDT', bookMarket: market, stop } = row;
    const book = new ExchangeBook();
    const answer = answers(book);
    const place = book.place.bind(book);
    let isOverloaded = false;
    const clock = eagerClock();
    const { broker } = await openExchange({
      exchange,
      keys,
      clock,
      async answer(request) {
        const answered = await answer(request);
        if (!isOverloaded) return answered;
        isOverloaded = false;
        return isBybit(row) ? serverError : new Response('', { status: 503 });
      },
    });
    await using account = Object.assign(new UnifiedTradingAccount(broker, { clock, log: { info() {}, warn() {} } }), {
      [Symbol.asyncDispose]: () => account.close(),
    });
    await account.connection.connect();
    place({ side: 'sell', quantity: '1', market, ...(stop ? { words: stop } : { triggerPrice: '80' }) });
    await account.orderSync.observeExternalOrders();
    const { contract } = (await account.reader.getPositions()).find((held) => held.contract.localSymbol === key)!;
    const cancelFirst = await readOrdersInTheWay(account, contract);
    expect(cancelFirst).toHaveLength(1);
    book.place = (order) => {
      isOverloaded = true;
      book.place = place;
      return { ...order } as never;
    };
    const sold = await closeAtOnce(account, 'Out', { nerithId: contract.nerithId!, cancelFirst }, Infinity);
    const error = expect.stringMatching(/^The order has not arrived at the broker\. .* waits again/);
    expect(sold).toMatchObject({ result: { submitted: [{ status: 'cancelled' }, { status: 'submitted' }], rejected: [{ error }] } });
    expect(book.openOrders()).toHaveLength(1);
  },
);
