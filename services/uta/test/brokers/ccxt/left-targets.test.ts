// Who sets a target in his exchange's app there as a plain limit order still has that once his position is closed. For the exchange it is the same as an
// order that is to open a short position.
import { pause } from '@corvask/base/clock.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { bybitPerpetual } from '@corvask/uta-broker-ccxt/stand-ins/bybit-perpetual-fixture.ts';
import { expect, test } from 'vitest';
import { brokerApps } from '../broker-apps-fixture.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';

/**
 * Without a price the trade is done at once at the market; with one it waits as a limit order.
 */
type Trade = (side: 'buy' | 'sell', coins: number, price?: string) => void;

/**
 * Both entries return a broker, a clock and a trade of the same form, so that the cases run
 * unchanged at either exchange.
 */
const exchanges = {
  async OKX() {
    const { okx, broker, clock } = await openOkx();
    const trade: Trade = (side, coins, px) => {
      // Two lots make one coin, so 3 coins are sent as a size of 6.
      okx.place({ instId: 'SOL-USDT-SWAP', side, sz: String(2 * coins), ...(px ? { px, ordType: 'limit' } : { ordType: 'market' }) });
    };
    return { broker, clock, trade };
  },
  async Bybit() {
    const { book, fill, answer } = bybitPerpetual();
    const trade: Trade = (side, coins, price) => {
      const order = book.place({ side, quantity: String(coins), market: 'linear', price });
      // The book only takes the order in. A market order has to be filled by hand, or no position
      // would come of it.
      if (!price) fill(order, coins);
    };
    return { ...(await openExchange({ exchange: 'bybit', answer })), trade };
  },
};

/** With what was done in the app while nobody looked. */
const cases: [what: string, trades: string, isTold: boolean][] = [
  ['the target of a position that was closed', 'buy 3, sell 3 110, sell 3', true],
  ['the same of a short position', 'sell 3, buy 3 90, buy 3', true],
  ['a short sale that was planned once a position was closed', 'buy 3, sell 3, sell 3 110', false],
  ['a sale that was to turn a position round', 'buy 3, sell 5 110, sell 3', false],
  ['a purchase that was planned before a short sale', 'buy 3 90, sell 1', false],
];

// Each of the two exchanges goes through all five cases, which makes ten tests.
test.for(Object.entries(exchanges).flatMap(([exchange, open]) => cases.map((one) => [exchange, ...one, open] as const)))(
  'at %s, %s',
  async ([, , trades, isTold, open]) => {
    const { broker, clock, trade } = await open();
    // "sell 3 110" is a limit order at 110; "sell 3" has no third word and so trades at the
    // market. The cast only satisfies the type, since the side can be "sell" too. All of this
    // happens before the account exists, so it sees just what is left.
    for (const [side, coins, price] of trades.split(', ').map((terms) => terms.split(' '))) trade(side as 'buy', Number(coins), price);
    const account = new UnifiedTradingAccount(broker, { clock, log: { info() {}, warn() {} } });
    await account.connection.connect();
    // Every case leaves one waiting order, so the cases differ only in what the account makes of
    // it.
    expect(await account.orderSync.observeExternalOrders()).toEqual({ observed: 1 });
    // What counts is the position at the time of the order. "sell 3 110" was as large as the 3
    // coins held then, so it was their target. After they were sold it is a plan for a short sale,
    // and a sale of 5 against 3 was to turn the position round.
    expect(await account.reader.getOversizedExits()).toHaveLength(isTold ? 1 : 0);
    await account.close();
  },
);

test.for(['OKX', 'Bybit'] as const)(
  'at %s, a stop that sells before it is found has ended a position, and what is bought after it is no exit',
  async (name) => {
    const app = await brokerApps[name]();
    await using opened = app.opened;
    const { account, clock } = opened;
    // Looks every five seconds, half a second of it for work under way. It doesn't ask for orders
    // from elsewhere, so the stops below trade without having been found that way.
    const look = async (seconds: number) => {
      for (let passed = 0; passed < seconds; passed += 5) {
        await account.orderSync.sync();
        await Promise.all([account.reader.getPositions(), account.reader.getWaitingOrders()]);
        await pause(500, clock); // for what is under way
        await clock.advance(4500);
      }
    };
    await account.market.learnInstrument(app.nerithId);
    account.stagePlaceOrder({ nerithId: app.nerithId, action: 'BUY', totalQuantity: '20', orderType: 'MKT', tif: 'DAY' });
    await opened.push();
    await look(120);
    // 20 coins from here and 10 from the app make the 30 that the first stop sells.
    app.trade('buy', 10);
    await look(15);
    app.place('stop', 'sell', 30);
    app.place('stop', 'buy', 20);
    for (const price of [100, 80, 120]) {
      app.setPrice(price);
      await look(15);
    }
    await look(120);
    // 20 + 10 − 30 + 20 = 20, as many as were bought here at first, though they are other coins.
    expect(app.held().toNumber()).toBe(20);
    const news = account.git.status().refused?.flatMap(({ operations }) => operations);
    // The 10 coins from the app are the only news. The 20 that came after the end of the position
    // are not told as an exit.
    expect(news).toEqual(['10 SOL/USDT:USDT perpetual have come → No order from here has done that']);
  },
);

test('a target from the app at the price of an earlier one is none that the exchange has made for an order', async () => {
  const { broker, clock, trade } = await exchanges.Bybit();
  const account = new UnifiedTradingAccount(broker, { clock, log: { info() {}, warn() {} } });
  await account.connection.connect();
  await account.market.learnInstrument('x|SOL/USDT:USDT');
  const exits = { stopLoss: { price: '90' }, takeProfit: { price: '110' } };
  account.stagePlaceOrder({ nerithId: 'x|SOL/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '3', ...exits });
  await account.push(account.commit('test').hash);
  // Looks for orders and returns the message of the newest commit, which tells how the account has
  // understood what it found.
  const found = async () => {
    await account.orderSync.observeExternalOrders();
    return account.git.log({ limit: 1 })[0]?.message;
  };
  // The two exits are the stop loss and the take profit that the exchange has made for the order
  // above.
  expect(await found()).toContain('[found] 2 exit(s)');
  trade('sell', 3);
  trade('buy', 3);
  // Same side, size and price as the earlier take profit, but set by hand for a new position. It
  // has to be told as an order from elsewhere, not as an exit of the old order.
  trade('sell', 3, '110');
  expect(await found()).toContain('[observed] 1 external order(s)');
  await account.close();
});
