/*
 * Lets a fake exchange refuse the list of open orders for a second, and checks that positions are
 * still told at once and that the list arrives in the end.
 */
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { bybitAnswer } from './exchange-answers-fixture.ts';
import { openExchange } from './opened-exchange-fixture.ts';

test('after one request too many its address is asked again once it takes more, and the others at once', async () => {
  const clock = eagerClock();
  let refusedAt: number | undefined;
  const { broker } = await openExchange({
    exchange: 'bybit',
    keys: { apiKey: 'an-api-key', secret: 'a-secret' },
    clock,
    answer(request) {
      if (!request.url.pathname.endsWith('order/realtime')) return bybitAnswer(request);
      // Counts from the first request to this address, which is itself refused. One at 999 ms
      // after it fails too, one at 1000 ms gets the orders.
      refusedAt ??= clock.elapsed();
      return clock.elapsed() < refusedAt + 1000 ? { retCode: 10_006, retMsg: 'Too many visits!', result: {} } : bybitAnswer(request);
    },
  });
  const listing = broker.getOpenOrders!(broker.resolveNativeKey('SOL/USDT')); // as beside an order
  await broker.getPositions();
  expect(clock.elapsed() - (refusedAt ?? NaN)).toBeLessThan(500);
  expect(await listing).not.toEqual([]);
});
