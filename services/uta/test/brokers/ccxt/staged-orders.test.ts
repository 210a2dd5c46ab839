/*
 * Stages new orders, changes and cancellations on accounts at simulated exchanges, and checks what
 * is refused or reworded before anything is sent and what is told once it has been. An operation
 * is first staged, where impossible terms throw, and goes out only with a push. What happens at
 * the exchange afterwards comes about through a set price and a pause on the test's own clock. The
 * account has to sync or observe the exchange before its waiting orders are read, since exits come
 * into being there and not by a staged operation.
 */
import { pause } from '@corvask/base/clock.ts';
import { openExchange } from '@corvask/uta-broker-ccxt/opened-exchange-fixture.ts';
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { bybitPerpetual } from '@corvask/uta-broker-ccxt/stand-ins/bybit-perpetual-fixture.ts';
import { operationSentence } from '@corvask/uta-protocol/order-words.ts';
import { toWire } from '@corvask/uta-protocol/wire-order.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';
import { openAtOkx } from './okx-account-fixture.ts';

const limit = { nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' } as const;

// A missing time in force and DAY both become GTC at staging, so what is read before the push
// already says how long the order will wait.
test('where there are no days an order is read as it will wait, also one that names no time', async () => {
  await using opened = await openAtOkx();
  const { account, push, okx } = opened;
  for (const tif of [undefined, 'DAY']) {
    expect(account.stagePlaceOrder({ ...limit, tif }).operation).toMatchObject({ order: { tif: 'GTC' } });
  }
  expect((await push()).submitted).toHaveLength(2);
  // The exchange is sent two plain limit orders, so neither wording has turned into another order
  // type.
  expect(okx.orders.map(({ ordType }) => ordType)).toEqual(['limit', 'limit']);
});

test('what the owner has read as good today is not sent as anything else', async () => {
  await using opened = await openAtOkx();
  const { account } = opened;
  // With this mark the terms count as already read by the owner, so DAY throws here where the test
  // above has it replaced by GTC.
  const own = { wasRead: true };
  expect(() => account.stagePlaceOrder({ ...limit, tif: 'DAY' }, own)).toThrow(
    'time in force DAY is not possible here for CRYPTO LMT: use GTC',
  );
  // The undefined `lmtPrice` overrides the one spread from `limit`. A market order is still taken
  // with DAY, so the refusal concerns orders that wait.
  const market = { ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' };
  expect(account.stagePlaceOrder(market, own)).toMatchObject({ staged: true });
});

test('a waiting order is changed only into one that the exchange carries out', async () => {
  await using opened = await openAtOkx();
  const { account, push } = opened;
  account.stagePlaceOrder(limit);
  // The order must have been pushed first, because a change names it by the id that comes back
  // with the submission.
  const { orderId = '' } = (await push()).submitted[0] ?? {};
  // Both refusals come at staging, so the waiting order is untouched and the valid change below
  // can still be staged for it.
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
  // One below the limit of 90, so the purchase fills and its stop at 80 becomes an order of its
  // own.
  okx.setPrice('SOL-USDT-SWAP', 89);
  await pause(60_000, clock);
  // Without this the account could still tell the purchase as waiting, with the stop as a mere
  // part of it.
  await account.orderSync.sync();
  const after = await account.reader.getWaitingOrders();
  expect([before, after]).toMatchObject([
    [{ order: { action: 'BUY' }, tpsl: { stopLoss } }],
    [{ order: { action: 'SELL', orderType: 'STP' } }],
  ]);
});

const takeProfit = { price: '120' };
const pair = { takeProfit, stopLoss: { price: '80' } };
// In a pair one waiting order holds both exits: the stop is its `auxPrice` and the target stands
// in `tpsl`. Each of the last two rows moves one of them and expects the other as it was, as with
// 85 and 120. The target given as `115.0` is told as `115`.
test.for([
  ['okx', 'take profit', { takeProfit }, 'trigger price from 120 to 115', { auxPrice: '115' }, { orderType: 'MIT', auxPrice: 115 }],
  ['bybit', 'take profit', { takeProfit }, 'trigger price from 120 to 115', { auxPrice: '115' }, { orderType: 'MIT', auxPrice: 115 }],
  ['okx', 'stop of a pair', pair, 'stop price from 80 to 85', { auxPrice: '85' }, { orderType: 'STP', auxPrice: 85 }, '120'],
  ['okx', 'target of a pair', pair, 'take profit from 120 to 115', { takeProfit: '115.0' }, { orderType: 'STP', auxPrice: 80 }, '115'],
] as const)('at %s the %s that came with an entry is moved', async ([exchange, , exits, words, changes, terms, target]) => {
  const { broker, clock } = exchange === 'okx' ? await openOkx() : await openExchange({ exchange, answer: bybitPerpetual().answer });
  const account = new UnifiedTradingAccount(broker, { clock, log: { info() {}, warn() {} } });
  await account.connection.connect();
  const entry = { nerithId: `${broker.id}|SOL/USDT:USDT`, action: 'BUY', orderType: 'MKT', totalQuantity: '2' } as const;
  account.stagePlaceOrder({ ...entry, ...exits });
  await account.push(account.commit('entry').hash);
  await pause(60_000, clock);
  // The account staged only the entry. The exit has to be observed at the exchange before it can
  // be changed by its id.
  await account.orderSync.observeExternalOrders();
  // The default is evaluated only when no order waits, and then fails the test at this line.
  const [exit = expect.unreachable()] = await account.reader.getWaitingOrders();

  const change = { orderId: exit.orderId, ...changes };
  await account.assertChangeFeasible({ modify: change });
  const { operation } = account.stageModifyOrder(change);
  // The sentence needs the order as it was, since the change itself holds only the new price. `up
  // to` is expected where the exit can only reduce the position.
  expect(operationSentence(operation, { order: { ...exit, order: toWire(exit.order) } })).toContain(
    `Change the ${words}: Sell ${exit.onlyReduces ? 'up to ' : ''}2 SOL`,
  );
  await account.push(account.commit('nearer').hash);
  // Rows without a `target` add no `tpsl`, so for a single exit only type, price and quantity are
  // compared.
  const moved = {
    order: { ...terms, auxPrice: new Decimal(terms.auxPrice), totalQuantity: new Decimal(2) },
    ...(target && { tpsl: { takeProfit: { price: target } } }),
  };
  // Both the exchange's answer and the account's own record must have the new terms, or a later
  // change would be told from old ones.
  expect([await account.reader.getWaitingOrders(), account.git.orders.find(exit.orderId)?.terms]).toMatchObject([[moved], moved]);
  await account.close();
});

test('exits that are cancelled are told to have been for as much as their order was changed to before it filled', async () => {
  await using opened = await openAtOkx({ cash: '100000' });
  const { account, push, okx, clock } = opened;
  account.stagePlaceOrder({ ...limit, nerithId: 'okx|SOL/USDT:USDT', stopLoss: { price: '80' }, takeProfit });
  const { orderId } = (await push()).submitted[0] ?? {};
  // The order goes out for 1 with its exits and is raised to 2 while it waits, so the exits must
  // follow a quantity they were not sent with.
  account.stageModifyOrder({ orderId, totalQuantity: '2' });
  await push();
  okx.setPrice('SOL-USDT-SWAP', 89);
  await pause(60_000, clock);
  await account.orderSync.sync();
  const [exit = expect.unreachable()] = await account.reader.getWaitingOrders();
  account.stageCancelOrder({ orderId: exit.orderId });
  await push();
  // The newest commit is the cancellation. Its single operation must name 2, the changed quantity,
  // and not the 1 first ordered.
  const [told] = account.git.log({ limit: 1 });
  expect(told?.operations.map(({ change }) => change)).toEqual([expect.stringMatching(/^Cancel: Sell 2 SOL.* → cancelled$/)]);
});
