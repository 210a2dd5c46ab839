import { pause } from '@corvask/base/clock.ts';
import { expect, test } from 'vitest';
import { openAtOkx } from './okx-account-fixture.ts';

const limit = { nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' } as const;

test('where there are no days an order is read as it will wait, also one that names no time', async () => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  for (const tif of [undefined, 'DAY']) {
    expect(account.stagePlaceOrder({ ...limit, tif }).operation).toMatchObject({ order: { tif: 'GTC' } });
  }
  expect((await push()).submitted).toHaveLength(2);
  expect(okx.orders.map(({ ordType }) => ordType)).toEqual(['limit', 'limit']);
});

test('what the owner has read as good today is not sent as anything else', async () => {
  await using opened = await openAtOkx();
  const { account } = opened;
  const own = { wasRead: true };
  expect(() => account.stagePlaceOrder({ ...limit, tif: 'DAY' }, own)).toThrow(
    'time in force DAY is not possible here for CRYPTO LMT: use GTC',
  );
  const market = { ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' };
  expect(account.stagePlaceOrder(market, own)).toMatchObject({ staged: true });
});

test('a waiting order is changed only into one that the exchange carries out', async () => {
  await using opened = await openAtOkx();
  const { account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0] ?? {};
  expect(() => account.stageModifyOrder({ orderId, auxPrice: '95' })).toThrow('modifyOrder: an order of type LMT has no stop price');
  expect(() => account.stageModifyOrder({ orderId, tif: 'GTD', goodTillDate: '20300101' })).toThrow('use GTC, IOC, FOK');
  expect(account.stageModifyOrder({ orderId, lmtPrice: '95' })).toMatchObject({ staged: true });
});

test('the exits that OKX makes once their order has filled are told with that order until then', async () => {
  await using opened = await openAtOkx({ cash: '100000' });
  const { account, push, okx, clock } = opened;
  const stopLoss = { price: '80' };
  account.stagePlaceOrder({ ...limit, nerithId: 'okx|SOL/USDT:USDT', stopLoss });
  await push();
  await pause(60_000, clock);
  const before = await account.reader.getWaitingOrders();
  okx.setPrice('SOL-USDT-SWAP', 89);
  await pause(60_000, clock);
  await account.orderSync.sync();
  const after = await account.reader.getWaitingOrders();
  expect([before, after]).toMatchObject([
    [{ order: { action: 'BUY' }, tpsl: { stopLoss } }],
    [{ order: { action: 'SELL', orderType: 'STP' } }],
  ]);
});
