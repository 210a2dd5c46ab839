/*
 * Seeds a short position of three shares straight at Alpaca, closes it through the account, and
 * checks that the ledger records a purchase of 3 with the market open or closed.
 */
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { openAtAlpaca } from './alpaca-account-fixture.ts';

test('who closes a short position that was opened elsewhere has bought, at once or when the market opens', async () => {
  for (const isMarketOpen of [true, false]) {
    await using opened = await openAtAlpaca();
    const { alpaca, account, push } = opened;
    alpaca.setMarketOpen(isMarketOpen);
    alpaca.positions.set('AAPL', { qty: new Decimal(-3), average: new Decimal(100) });
    account.stageClosePosition({ nerithId: 'alpaca|AAPL' });
    expect((await push()).rejected).toEqual([]);
    expect(account.git.orderHistory()).toMatchObject([{ side: 'BUY', orderType: 'MKT' }]);
    // When the market was closed, the order can only fill from here on.
    alpaca.setMarketOpen(true);
    alpaca.setPrice('AAPL', 100);
    await account.orderSync.sync();
    expect(account.git.tradeHistory()).toMatchObject([{ side: 'BUY', quantity: '3' }]);
  }
});
