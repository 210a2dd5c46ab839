import { ageOf, type Clock, momentOf, systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { OrderStatusUpdate } from '@corvask/uta-protocol/ledger.ts';
import { createPump } from '#src/core/pump.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import { gapMs, type CatchUp } from './catch-up.ts';
import type { OrderSync } from './order-sync.ts';
import type { UnifiedTradingAccount } from './unified-trading-account.ts';

interface PolledAccount extends Pick<UnifiedTradingAccount, 'id' | 'keyless' | 'health'> {
  catchUp: Pick<CatchUp, 'hasSlept'>;
  orderSync: Pick<OrderSync, 'sync' | 'observeExternalOrders'>;
}

export interface OrderSyncPollerOptions {
  intervalMs?: number;
  /** How often to look for orders that were placed elsewhere; 0 for never. */
  observeIntervalMs?: number;
  log?: (line: string) => void;
  clock?: Clock;
}

/** After so long without an answer the log tells of an account. */
const accountLimitMs = 60_000;

/** Asks every healthy account, again and again, what became of its orders. None waits for another one. */
export function startOrderSyncPoller(
  getInstances: () => Iterable<PolledAccount>,
  { intervalMs = 10_000, observeIntervalMs = 15 * 60_000, log = console.log, clock = systemClock }: OrderSyncPollerOptions = {},
) {
  const observeEvery = observeIntervalMs > 0 ? Math.max(1, Math.round(observeIntervalMs / intervalMs)) : 0;
  /** By account, each pass that has not ended. */
  const passes = new Map<PolledAccount, Promise<void>>();
  const passesEnded = () => Promise.all(passes.values());
  let ticks = 0;
  let tickedAt = momentOf(clock);

  const syncAccount = async (account: PolledAccount, observing: boolean) => {
    const say = (line: string) => log(`[order-sync] ${account.id}: ${line}`);
    if (observing) {
      try {
        const { observed } = await account.orderSync.observeExternalOrders();
        if (observed > 0) say(`recorded ${observed} external order(s)`);
      } catch (error) {
        say(`external-order observation failed — ${errorMessage(error)}`);
      }
    }
    try {
      const { updatedCount, updates } = await account.orderSync.sync({ maxListAgeMs: intervalMs / 2 });
      if (updatedCount > 0) say(`${updatedCount} order(s) updated (${updates.map(updateWords).join(', ')})`);
    } catch (error) {
      say(`sync failed — ${errorMessage(error)}`);
    }
  };

  const visit = async (account: PolledAccount, observing: boolean) => {
    const passing = syncAccount(account, observing);
    if (await endsWithin(passing, accountLimitMs, clock)) return;
    log(`[order-sync] ${account.id}: no answer within ${accountLimitMs / 1000}s; left out until there is one`);
    await passing;
  };

  const pump = createPump({
    name: 'order-sync',
    every: intervalMs,
    clock,
    onTick() {
      ticks += 1;
      const hasSlept = ageOf(tickedAt, clock) > intervalMs + gapMs; // no tick takes so long to come otherwise
      tickedAt = momentOf(clock);
      const observing = observeEvery > 0 && ticks % observeEvery === 1 % observeEvery;
      for (const account of getInstances()) {
        if (hasSlept) account.catchUp.hasSlept = true;
        if (account.keyless || account.health !== 'healthy' || passes.has(account)) continue;
        const pass = visit(account, observing).finally(() => passes.delete(account));
        passes.set(account, pass);
      }
    },
  });
  pump.start();
  return { tick: () => pump.runNow().then(passesEnded), stop: () => pump.stop().then(passesEnded) };
}

const updateWords = ({ symbol, orderId, currentStatus, replacedBy }: OrderStatusUpdate): string =>
  `${symbol || orderId}→${replacedBy ? 'changed' : currentStatus}`;
