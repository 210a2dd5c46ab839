// For tests: accounts at brokers whose prices and fills a test decides on.
import type { Clock } from '@corvask/base/clock.ts';
import { isOpen } from '@corvask/testing/ibkr-book.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { bybitPerpetual } from '@corvask/uta-broker-ccxt/stand-ins/bybit-perpetual-fixture.ts';
import { restOf } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { Decimal } from 'decimal.js';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { openAtAlpaca } from './alpaca/alpaca-account-fixture.ts';
import { openAtOkx } from './ccxt/okx-account-fixture.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

export interface Venue extends AsyncDisposable {
  account: UnifiedTradingAccount;
  clock: Clock;
  nerithId: string;
  /** Below zero for a short position. */
  size: () => number;
  /** What the end of positions has brought there beyond what they had cost. */
  realized?: () => number;
  setPrice: (price: number) => void;
  /** One more share of a limit order that waits. */
  fill: (index: number) => void;
  setOpen?: (isOpen: boolean) => void;
  /** Buys so much at the market in the broker's own app, or sells it, below zero. */
  trade?: (quantity: number) => void;
}

const atOkx = (instId: string, nerithId: string) => async (): Promise<Venue> => {
  const opened = await openAtOkx({ cash: '1000000' });
  const { okx } = opened;
  return {
    ...opened,
    nerithId,
    size: () => Number((instId.endsWith('SWAP') ? okx.positions.get(instId)?.pos.div(2) : okx.balances.get('SOL')) ?? 0), // a contract is half a coin
    realized: () => Number(okx.balances.get('USDT')), // perpetuals take none for themselves
    setPrice: (price) => okx.setPrice(instId, price),
    trade(coins) {
      const sz = String(Math.abs(coins) * (instId.endsWith('SWAP') ? 2 : 1));
      okx.place({ instId, side: coins < 0 ? 'sell' : 'buy', ordType: 'market', sz });
    },
    fill(index) {
      const waiting = okx.orders.filter(
        (one) => ['live', 'partially_filled'].includes(one.state) && one.px !== '' && one.sz.sub(one.accFillSz).gt(1),
      );
      if (waiting[index]) okx.fill(waiting[index].ordId, 1);
    },
    [Symbol.asyncDispose]: () => opened[Symbol.asyncDispose](),
  };
};

export const venues: Record<string, () => Promise<Venue>> = {
  async Alpaca() {
    const opened = await openAtAlpaca({ cash: '1000000' });
    const { alpaca } = opened;
    const setPrice = (price: number) => alpaca.setPrice('AAPL', price);
    return {
      ...opened,
      nerithId: 'alpaca|AAPL',
      size: () => Number(alpaca.positions.get('AAPL')?.qty ?? 0),
      setPrice,
      fill(index) {
        const waiting = alpaca.orders.filter(
          ({ status, type, qty, filled }) => ['new', 'partially_filled'].includes(status) && type === 'limit' && qty?.sub(filled).gt(1),
        );
        if (waiting[index]) alpaca.fill(waiting[index].id, 1);
      },
      setOpen(isMarketOpen) {
        alpaca.setMarketOpen(isMarketOpen);
        if (isMarketOpen) setPrice(Number(alpaca.assets.get('AAPL')!.price));
      },
    };
  },
  async 'Interactive Brokers'() {
    const opened = await openAtGateway({ cash: '1000000' });
    const { book, orders, fill } = opened.gateway;
    const setPrice = (price: number) => book.setPrice(265598, price);
    return {
      ...opened,
      nerithId: 'ibkr|265598',
      size: () => Number(book.positions.get(265598)?.size ?? 0),
      realized: () => book.account.realized.toNumber(),
      setPrice,
      trade(shares) {
        const { size = new Decimal(0), cost = new Decimal(100) } = book.positions.get(265598) ?? {};
        if (size.eq(-shares)) book.positions.delete(265598);
        else book.positions.set(265598, { size: size.add(shares), cost });
      },
      fill(index) {
        const waiting = orders.filter((one) => isOpen(one) && one.parent === 0 && one.type === 'LMT' && one.quantity.sub(one.filled).gt(1));
        if (waiting[index]) fill(waiting[index].permId, 1);
      },
      setOpen(isMarketOpen) {
        book.market.isOpen = isMarketOpen;
        if (isMarketOpen) setPrice(Number(book.price(265598)));
      },
    };
  },
  'perpetuals at OKX': atOkx('SOL-USDT-SWAP', 'okx|SOL/USDT:USDT'),
  'coins at OKX': atOkx('SOL-USDT', 'okx|SOL/USDT'),
  async 'perpetuals at Bybit'() {
    const bybit = bybitPerpetual();
    const { broker, clock } = await openExchange({ exchange: 'bybit', answer: bybit.answer });
    const account = new UnifiedTradingAccount(broker, { clock, log: { info() {}, warn() {} } });
    await account.connection.connect();
    return {
      ...bybit,
      account,
      clock,
      nerithId: 'x|SOL/USDT:USDT',
      trade(coins) {
        const quantity = String(Math.abs(coins));
        bybit.fill(bybit.book.place({ side: coins < 0 ? 'sell' : 'buy', quantity, market: 'linear' }), quantity);
      },
      fill(index) {
        const waiting = bybit.book.openOrders().filter((one) => one.price !== undefined && Number(restOf(one)) > 1);
        if (waiting[index]) bybit.fill(waiting[index], 1);
      },
      [Symbol.asyncDispose]: () => account.close(),
    };
  },
};
