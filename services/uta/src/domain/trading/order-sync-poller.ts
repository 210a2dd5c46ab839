import { type Clock, systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { OrderStatusUpdate } from '@corvask/uta-protocol/ledger.ts';
import { createPump } from '#src/core/pump.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import type { OrderSync } from './order-sync.ts';
import type { UnifiedTradingAccount } from './unified-trading-account.ts';

interface PolledAccount extends Pick<UnifiedTradingAccount, 'id' | 'keyless' | 'health'> {
  orderSync: Pick<OrderSync, 'sync' | 'observeExternalOrders'>;
}

export interface OrderSyncPollerOptions {
  intervalMs?: number;
  /** How often to look for orders that were placed elsewhere; 0 for never. */
  observeIntervalMs?: number;
  log?: (line: string) => void;
  clock?: Clock;
}

/** How long a tick waits for one account. Its broker may never answer, and the others have their turn. */
const accountLimitMs = 60_000;

/** Asks every healthy account, again and again, what became of its orders. */
export function startOrderSyncPoller(
  getInstances: () => Iterable<PolledAccount>,
  { intervalMs = 10_000, observeIntervalMs = 15 * 60_000, log = console.log, clock = systemClock }: OrderSyncPollerOptions = {},
) {
  const observeEvery = observeIntervalMs > 0 ? Math.max(1, Math.round(observeIntervalMs / intervalMs)) : 0;
  /** Accounts whose last pass has not ended. */
  const unanswered = new WeakSet<PolledAccount>();
  let ticks = 0;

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
      const { updatedCount, updates } = await account.orderSync.sync();
      if (updatedCount > 0) say(`${updatedCount} order(s) updated (${updates.map(updateWords).join(', ')})`);
    } catch (error) {
      say(`sync failed — ${errorMessage(error)}`);
    }
  };

  const pump = createPump({
    name: 'order-sync',
    every: intervalMs,
    clock,
    async onTick() {
      ticks += 1;
      const observing = observeEvery > 0 && ticks % observeEvery === 1 % observeEvery;
      for (const account of getInstances()) {
        if (account.keyless || account.health !== 'healthy' || unanswered.has(account)) continue;
        unanswered.add(account);
        const passing = syncAccount(account, observing).finally(() => unanswered.delete(account));
        if (await endsWithin(passing, accountLimitMs, clock)) continue;
        log(`[order-sync] ${account.id}: no answer within ${accountLimitMs / 1000}s; left out until there is one`);
      }
    },
  });
  pump.start();
  return { tick: () => pump.runNow(), stop: () => pump.stop() };
}

const updateWords = ({ symbol, orderId, currentStatus, replacedBy }: OrderStatusUpdate): string =>
  `${symbol || orderId}→${replacedBy ? 'changed' : currentStatus}`;
