// Packs are made for one release of the application. After an update this brings the installed ones in line.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { UTARestartResult } from '../uta-supervision.ts';
import { installBrokerPack } from './installer.ts';
import { INSTALLABLE_BROKER_ENGINES, type InstallableBrokerEngine } from './pack-layout.ts';
import { withDefaults, type BrokerPackOptions } from './pack-options.ts';
import { getBrokerPackLocalStatus } from './pack-status.ts';

export const STARTUP_RECONCILE_DELAY_MS = 1500;

export interface BrokerPackReconciliation {
  checked: InstallableBrokerEngine[];
  updated: InstallableBrokerEngine[];
  failed: { engine: InstallableBrokerEngine; error: string }[];
  /** Present when something was updated: the trading service loads it only when it starts. */
  restart?: UTARestartResult;
}

export interface ReconcileOptions extends BrokerPackOptions {
  restartUTA: () => Promise<UTARestartResult>;
}

/** Installs every pack again that is made for another release. What was never installed stays so, what fails stays as it was. */
export async function reconcileInstalledBrokerPacks({ restartUTA, ...options }: ReconcileOptions): Promise<BrokerPackReconciliation> {
  const statuses = await Promise.all(INSTALLABLE_BROKER_ENGINES.map((engine) => getBrokerPackLocalStatus(engine, options)));
  const checked = INSTALLABLE_BROKER_ENGINES.filter((_, index) => statuses[index]?.updateAvailable && statuses[index].version);
  const outcomes = await Promise.allSettled(checked.map((engine) => installBrokerPack(engine, options)));
  const updated = checked.filter((_, index) => outcomes[index]?.status === 'fulfilled');
  const failed = outcomes.flatMap((outcome, index) =>
    outcome.status === 'rejected' ? [{ engine: checked[index]!, error: errorMessage(outcome.reason) }] : [],
  );
  return { checked, updated, failed, ...(updated.length > 0 && { restart: await restartUTA() }) };
}

/** Reconciles the packs once, soon after the start, and tells the log about it. Gives the way to call it off. */
export function scheduleInstalledBrokerPackReconciliation({
  clock = systemClock,
  ...options
}: ReconcileOptions & { clock?: Clock }): () => void {
  const { env, version } = withDefaults(options);
  const reason = automaticReconcileSkipReason(env);
  if (reason !== undefined) {
    console.log(`[broker-packs] automatic reconciliation skipped: ${reason}`);
    return () => undefined;
  }
  const reconcile = async () => {
    const { updated, failed, restart } = await reconcileInstalledBrokerPacks(options);
    if (updated.length > 0) console.log(`[broker-packs] updated ${updated.join(', ')} for Brivora ${version}`);
    for (const { engine, error } of failed) {
      console.warn(`[broker-packs] kept previous ${engine} release after update failed: ${error}`);
    }
    if (restart?.ready === false) console.warn('[broker-packs] UTA restart after update did not become ready:', restart.error);
  };
  return clock.after(STARTUP_RECONCILE_DELAY_MS, () => {
    reconcile().catch((error: unknown) => console.warn('[broker-packs] automatic reconciliation failed:', errorMessage(error)));
  });
}

function automaticReconcileSkipReason(env: NodeJS.ProcessEnv): string | undefined {
  if (env['BRIVORA_BROKER_PACK_AUTO_UPDATE'] === '0') return 'disabled by environment';
  if (env['NODE_ENV'] === 'test') return 'test runtime';
  if (env['BRIVORA_LAUNCHER'] === 'dev') return 'source development runtime';
  return undefined;
}
