// Troubles that end by themselves: the account is there again without the owner.
import { pause } from '@corvask/base/clock.ts';
import { unopenedOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { Decimal } from 'decimal.js';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { openAtAlpaca } from './alpaca/alpaca-account-fixture.ts';
import { openAtOkx } from './ccxt/okx-account-fixture.ts';

const log = { info: () => {}, warn: () => {} };

test('a key that Alpaca refuses for some minutes is good again afterwards', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, clock } = opened;
  const unauthorized = { text: '{"code":40110000,"message":"request is not authorized"}', status: 401 };
  alpaca.fail({ request: /./, act: unauthorized, times: Infinity });
  for (let look = 0; look < 6; look += 1) await account.reader.getPositions().catch(() => undefined);
  expect(account.health).toBe('offline');
  await pause(120_000, clock);
  expect(account.connection.disabled).toBe(false);
  alpaca.heal();
  await eventually(() => expect(account.health).toBe('healthy'));
});

test('a key that has traded is good again also when the computer starts while it is refused', async () => {
  const order = { action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90', tif: 'GTC' } as const;
  await using alpaca = await openAtAlpaca();
  await using okx = await openAtOkx();
  for (const { account, push, clock, venue, connectAgain, nerithId, refusal } of [
    {
      ...alpaca,
      venue: alpaca.alpaca,
      nerithId: 'alpaca|AAPL',
      refusal: '{"code":40110000,"message":"request is not authorized"}',
    },
    { ...okx, venue: okx.okx, nerithId: 'okx|SOL/USDT', refusal: '{"code":"50111","msg":"Invalid OK-ACCESS-KEY","data":[]}' },
  ]) {
    account.stagePlaceOrder({ nerithId, ...order });
    await push();
    await account.close();
    venue.fail({ request: /./, act: { text: refusal, status: 401 }, times: Infinity });
    const restarted = new UnifiedTradingAccount(connectAgain(), { clock, log, ledger: { savedState: account.git.exportState() } });
    await restarted.connection.connect().catch(() => undefined);
    expect(restarted.connection.disabled).toBe(false);
    venue.heal();
    await eventually(() => expect(restarted.health).toBe('healthy'));
    await restarted.close();
  }
});

test('a key that is bound to another address works again from there, and the owner reads why it does not', async () => {
  const { okx, broker, clock } = unopenedOkx();
  const refused = {
    text: '{"code":"50110","msg":"Your IP 1.2.3.4 is not included in your API key\'s IP whitelist.","data":[]}',
    status: 401,
  };
  okx.fail({ request: /account|trade/, act: refused, times: Infinity });
  const account = new UnifiedTradingAccount(broker, { clock, log });
  await account.connection.connect().catch(() => undefined);
  const sentence = 'OKX does not take this key from the address that this computer has now.';
  expect(account.connection.getHealthInfo()).toMatchObject({ disabled: false, lastError: sentence });
  okx.heal();
  await eventually(() => expect(account.health).toBe('healthy'));
  await account.close();
});

test('a coin whose market is suspended leaves the rest of the account as it is, also after a restart', async () => {
  const luna = { instId: 'LUNA-USDT', price: '3', tickSz: '0.01', lotSz: '0.01', minSz: '0.01' };
  await using opened = await openAtOkx({ markets: [luna] });
  const { okx, push } = opened;
  okx.balances.set('LUNA', new Decimal(10));
  opened.account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT:USDT', action: 'SELL', orderType: 'MKT', totalQuantity: '1' });
  await push();
  const worth = async () => (await opened.account.reader.getAccount()).netLiquidation;
  expect(await worth()).toBe('100030');
  okx.suspend('LUNA-USDT');
  await opened.restart();
  expect(await worth()).toBe('100030');
  const row = (await opened.account.reader.getPositions()).find(({ contract }) => contract.symbol === 'LUNA');
  expect(row).toMatchObject({ marketPrice: '3', priceStatus: 'old' });
  opened.account.stageClosePosition({ nerithId: 'okx|SOL/USDT:USDT' });
  expect((await push()).submitted).toHaveLength(1);
});
