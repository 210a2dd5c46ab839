/*
 * Takes one account through lost connections, a clock that jumps and a gateway that restarts,
 * while a poller keeps its ledger in step with the gateway. Five purchases go out along the way,
 * each with a limit of its own, by which they are told apart at the end. Ledger and gateway must
 * then agree on what waits and what was traded.
 */
import { pause } from '@corvask/base/clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { startOrderSyncPoller } from '../../../src/domain/trading/order-sync-poller.ts';
import { openAtGateway } from './gateway-account-fixture.ts';

const minute = 60_000;

test('an account comes through a bad day and night by itself, and no order is doubled or forgotten', async () => {
  await using opened = await openAtGateway();
  const { gateway, account, clock } = opened;
  const poller = startOrderSyncPoller(() => [account], { clock, observeIntervalMs: 2 * minute, log: () => {} });
  const untilHealthy = () => eventually(() => expect(account.health).toBe('healthy'));
  const connectionCount = () => gateway.requests.filter((request) => request === 'hello').length;
  // The connections are counted before the loss. Waiting for health alone could succeed at once,
  // with the old connection still taken for a good one.
  const reconnectsAfter = async (lose: () => unknown) => {
    const before = connectionCount();
    await lose();
    await eventually(() => expect(connectionCount()).toBeGreaterThan(before));
    await untilHealthy();
  };
  const passMinutes = (minutes: number) => pause(minutes * minute, clock);
  let tried = 0;
  /** What becomes of it is for the ledger to say. */
  const buy = () => {
    // Counts before the push, so a purchase whose push fails counts too. The limits run from 51 to
    // 55.
    tried += 1;
    const order = { nerithId: 'ibkr|265598', action: 'BUY', orderType: 'LMT', totalQuantity: '1', tif: 'GTC' } as const;
    account.stagePlaceOrder({ ...order, lmtPrice: String(50 + tried) });
    return account.push(account.commit('test').hash).catch(() => undefined);
  };

  try {
    await buy();
    clock.set(90_000);
    await buy();
    // Time also runs backwards: from 90 seconds to an hour below zero.
    clock.set(-60 * minute);

    // An outage, in which one order is filled and one has just gone out.
    gateway.fail({ request: 'order', act: 'drop', when: 'after' });
    // Not awaited yet: the gateway has to stop after the order has arrived and before the push has
    // its answer.
    const pushing = buy();
    await eventually(() => expect(gateway.orders).toHaveLength(3));
    await gateway.stop();
    // Fills the order at 52 while the gateway is down, so the account has to find this out after
    // it reconnects.
    gateway.fill(gateway.orders[1]!.permId, 1);
    await pushing;
    await passMinutes(5);
    expect(account.health).toBe('offline');
    await gateway.start();
    await untilHealthy();

    await reconnectsAfter(() => gateway.tellAll(1100, 'Connectivity between IBKR and Trader Workstation has been lost.'));

    // The night: numbers begin anew, and for a while the gateway knows of no orders.
    gateway.setState({ isLoading: true });
    await reconnectsAfter(() => gateway.restart());
    await buy();
    gateway.setState({ isLoading: false });
    await buy();
    // 54.5 is below the limit of 55 and above 54, so the purchase made while the gateway was
    // loading goes on waiting.
    gateway.setPrice(265598, 54.5); // fills the last one

    const waitingOrderIds = () => gateway.orders.filter(({ status }) => status === 'Submitted').map(({ permId }) => String(permId));
    // The ledger's ids may go on after a `!`, and the part before it is the `permId`.
    const pendingOrderIds = () => account.git.getPendingOrderIds().map(({ orderId }) => orderId.split('!', 1)[0]);
    await eventually(() => expect(new Set(pendingOrderIds())).toEqual(new Set(waitingOrderIds())));
    expect(gateway.orders.map(({ limit, status }) => `${limit} ${status}`)).toEqual([
      '51 Submitted',
      '52 Filled',
      '53 Submitted',
      '54 Submitted',
      '55 Filled',
    ]);
    // As many orders were asked for as purchases were tried, so none was sent again after a lost
    // answer.
    expect(gateway.requests.filter((request) => request === 'order')).toHaveLength(tried);
    const trades = () => account.git.tradeHistory().map(({ quantity, price }) => `${quantity} at ${price}`);
    await eventually(() => expect(trades().toSorted()).toEqual(['1 at 52', '1 at 54.5']));
  } finally {
    // Stops before `opened` is disposed, so the poller never asks a closed account.
    await poller.stop();
  }
});
