// An agent, a market and a bad connection in random order: broker and ledger tell the same in the end.
import { pause } from '@corvask/base/clock.ts';
import type { PushResult } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { openAtOkx } from './okx-account-fixture.ts';

const keys = ['okx|SOL/USDT', 'okx|SOL/USDT:USDT'] as const;
const ids = ['SOL-USDT', 'SOL-USDT-SWAP'];
const nerithId = fc.constantFrom(...keys);
const quantity = fc.integer({ min: 1, max: 4 }).map((count) => String(count / 2));
const price = fc.integer({ min: 80, max: 120 });
const pick = fc.nat({ max: 20 });

const act = fc.oneof(
  {
    weight: 6,
    arbitrary: fc.record({
      do: fc.constant('place' as const),
      nerithId,
      action: fc.constantFrom('BUY' as const, 'BUY' as const, 'SELL' as const),
      orderType: fc.constantFrom('MKT', 'MKT', 'LMT', 'LMT', 'STP', 'STP LMT'),
      totalQuantity: quantity,
      at: price,
      exits: fc.constantFrom('none', 'stop', 'both'),
    }),
  },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('close' as const), nerithId, qty: fc.option(quantity, { nil: undefined }) }) },
  {
    weight: 2,
    arbitrary: fc.record({ do: fc.constant('change' as const), pick, at: price, totalQuantity: fc.option(quantity, { nil: undefined }) }),
  },
  { weight: 3, arbitrary: fc.record({ do: fc.constantFrom('cancel' as const, 'fill' as const), pick }) },
  { weight: 4, arbitrary: fc.record({ do: fc.constant('price' as const), at: price }) },
  fc.record({ do: fc.constant('lose' as const), when: fc.constantFrom('before' as const, 'after' as const), blind: fc.boolean() }),
  { weight: 3, arbitrary: fc.record({ do: fc.constantFrom('sync' as const, 'look' as const, 'read' as const, 'restart' as const) }) },
);
type Act = typeof act extends fc.Arbitrary<infer Step> ? Step : never;

type Opened = Awaited<ReturnType<typeof openAtOkx>>;

async function perform(opened: Opened, step: Act): Promise<PushResult | undefined> {
  const { account, okx, push } = opened;
  const waiting = account.git.getPendingOrderIds();
  const waitingOrderId = (index: number) => waiting[index % waiting.length]?.orderId ?? 'none';
  switch (step.do) {
    case 'place': {
      const { at, exits, do: _do, ...order } = step;
      const out = order.action === 'BUY' ? 1 : -1;
      account.stagePlaceOrder({
        ...order,
        ...(order.orderType.endsWith('LMT') && { lmtPrice: at }),
        ...(order.orderType.startsWith('STP') && { auxPrice: at }),
        ...(exits !== 'none' && !order.orderType.startsWith('STP') && { stopLoss: { price: at - 10 * out } }),
        ...(exits === 'both' && !order.orderType.startsWith('STP') && { takeProfit: { price: at + 10 * out } }),
      });
      return push();
    }
    case 'close':
      account.stageClosePosition({ nerithId: step.nerithId, qty: step.qty });
      return push();
    case 'change':
      account.stageModifyOrder({
        orderId: waitingOrderId(step.pick),
        [step.pick % 3 === 0 ? 'auxPrice' : 'lmtPrice']: step.at,
        totalQuantity: step.totalQuantity,
      });
      return push();
    case 'cancel':
      account.stageCancelOrder({ orderId: waitingOrderId(step.pick) });
      return push();
    case 'fill': {
      const open = okx.orders.filter(({ state }) => state === 'live');
      const order = open[step.pick % open.length];
      if (order !== undefined) okx.fill(order.ordId, order.sz.div(2).toDP(1, 0).toFixed());
      break;
    }
    case 'price':
      for (const id of ids) okx.setPrice(id, step.at);
      break;
    case 'lose':
      okx.fail({ request: /^POST/, act: 'drop', when: step.when });
      if (step.blind) okx.fail({ request: /^GET trade/, act: 503, times: 30 });
      break;
    case 'sync':
      await account.orderSync.sync();
      break;
    case 'look':
      await account.orderSync.observeExternalOrders();
      break;
    case 'restart':
      await opened.restart();
      break;
    case 'read':
      await account.reader.getPositions(); // may book a difference
      break;
  }
  return undefined;
}

const bought = { do: 'place', action: 'BUY', orderType: 'MKT', totalQuantity: '2', at: 100, exits: 'both' } as const;
const openingSteps: Act[] = keys.map((key) => ({ ...bought, nerithId: key }));

const inCoins = (instId: string, size: Decimal) => size.mul(instId.endsWith('SWAP') ? 0.5 : 1);

/** Conditional orders that would sell more than a long position has left. */
function outlivingExitIds({ okx }: Opened, instId: string): string[] {
  const held = instId.endsWith('SWAP') ? okx.positions.get(instId)?.pos : okx.balances.get('SOL');
  if (held?.lt(0)) return [];
  const live = okx.algos.filter((algo) => algo.instId === instId && algo.state === 'live' && algo.side === 'sell');
  return live
    .filter(({ sz }) => new Decimal(sz).gt(held ?? 0))
    .map(({ algoId, algoClOrdId }) => (algoClOrdId[12] === 'x' ? algoClOrdId : algoId));
}

async function settle({ account, okx, clock }: Opened): Promise<void> {
  okx.heal();
  for (let look = 0; look < 8; look += 1) {
    await pause(5 * 60_000, clock);
    await account.orderSync.observeExternalOrders();
    await account.orderSync.sync();
    await account.reader.getPositions();
  }
}

test('broker and ledger tell the same, nothing goes out twice, and no exit outlives its position unannounced', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(act, { maxLength: 25 }), async (random) => {
      const steps = [...openingSteps, ...random];
      await using opened = await openAtOkx();
      const { okx } = opened;
      const isSound = !steps.some((step) => step.do === 'lose');
      for (const step of steps) {
        const pushed = await perform(opened, step).catch(() => undefined);
        const [closed] = step.do === 'close' ? (pushed?.submitted ?? []) : [];
        if (!isSound || closed?.status !== 'filled' || closed.side !== 'SELL') continue;
        const instId = ids[keys.indexOf((step as { nerithId: (typeof keys)[number] }).nerithId)]!;
        for (const id of outlivingExitIds(opened, instId)) expect(closed.orderState?.warningText).toContain(id);
      }
      await settle(opened);
      const { account, broker } = opened;

      const placed = steps.filter((step) => step.do === 'place' || step.do === 'close');
      const sent = [...okx.orders.filter(({ algoId }) => algoId === ''), ...okx.algos.filter(({ algoClOrdId }) => algoClOrdId[12] !== 'x')];
      expect(sent.length).toBeLessThanOrEqual(placed.length);

      const pending = account.git.getPendingOrderIds().map(({ orderId }) => orderId);
      const promised = (await broker.getOrders(pending)).filter(({ orderState }) => orderState.status === 'PreSubmitted');
      const waiting = [...(await broker.getOpenOrders!())!, ...promised].map(({ orderId }) => orderId);
      expect(pending.toSorted()).toEqual(waiting.toSorted());

      const fills = okx.orders
        .filter(({ accFillSz }) => accFillSz.gt(0))
        .map(({ side, instId, accFillSz, avgPx }) => `${side.toUpperCase()} ${inCoins(instId, accFillSz).toFixed()} at ${avgPx.toFixed()}`);
      const trades = [...Map.groupBy(account.git.tradeHistory(1000), ({ orderId }) => orderId).values()].map((parts) => {
        const size = Decimal.sum(...parts.map((part) => part.quantity!));
        const value = Decimal.sum(...parts.map((part) => new Decimal(part.quantity!).mul(part.price!)));
        return `${parts[0]!.side} ${size.toFixed()} at ${value.div(size).toFixed()}`;
      });
      expect(trades.toSorted()).toEqual(fills.toSorted());
    }),
    { numRuns: 12 },
  );
});
