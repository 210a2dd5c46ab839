// What is asked between the owner's press and his order: each answer takes a part of a second, in which the market may fall.
import { expect, test } from 'vitest';
import { closeAtOnce } from '../../../src/domain/trading/one-shot-order.ts';
import { readOrdersInTheWay } from '../page-reading-fixture.ts';
import { openAtOkx } from './okx-account-fixture.ts';

/**
 * Requests are compared as the exchange fixture lists them, method and path in one string.
 */
const [orders, positions, balance] = ['GET trade/orders-pending', 'GET account/positions', 'GET account/balance'];
const [cancel, sale] = ['POST trade/cancel-order', 'POST trade/order'];

// For the coins the cancellation changes what is free to sell, so orders and balance are both read
// a second time before the sale goes out.
test.for([
  ['of a perpetual', 'SOL/USDT:USDT', false, [orders, positions, positions, sale]],
  ['of coins, for which another order is cancelled', 'SOL/USDT', true, [orders, balance, cancel, orders, balance, sale]],
] as const)('a sale %s asks once what there is, and anew after a change', async ([, key, isBesideOther, expected]) => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  const order = { nerithId: `okx|${key}`, totalQuantity: '2' } as const;
  account.stagePlaceOrder({ ...order, action: 'BUY', orderType: 'MKT' });
  if (isBesideOther)
    account.stagePlaceOrder({ ...order, totalQuantity: '1', action: 'SELL', orderType: 'LMT', lmtPrice: '170', tif: 'GTC' });
  await push();
  const [position] = await account.reader.getPositions();
  const cancelFirst = await readOrdersInTheWay(account, position!.contract);
  // Counted only after the page has been read, so that the requests made for that reading are left
  // out.
  const { length } = okx.requests;
  expect(await closeAtOnce(account, 'Out', { nerithId: order.nerithId, cancelFirst }, Infinity)).toMatchObject({ ok: true });
  // The purchase was sent through the same path as the sale, so the search starts at `length` and
  // the slice ends with the first order after it.
  const untilSale = okx.requests.slice(length, okx.requests.indexOf(sale, length) + 1);
  // Requests of other kinds are dropped here; of the named ones both number and order must match.
  expect(untilSale.filter((request) => expected.includes(request))).toEqual(expected);
});
