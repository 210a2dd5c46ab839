// How much of the trading machinery runs.
import { tradingModeOf, type GuardianTradingMode, type TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import type { ConfigSections } from '../core/config-sections.ts';

export interface TradingModePolicy extends GuardianTradingMode {
  /** Whether there was an account when the process started. */
  hasUTAConfig: boolean;
}

/** The policy at the start of the process. */
export function resolveTradingModePolicy(
  { trading }: Pick<ConfigSections, 'trading'>,
  { env, accounts }: { env: NodeJS.ProcessEnv; accounts: readonly unknown[] },
): TradingModePolicy {
  const hasUTAConfig = accounts.length > 0;
  return { ...tradingModeOf(env, trading.mode, hasUTAConfig), hasUTAConfig };
}

/**
 * The policy in force at each call: a mode that the owner has chosen since applies at once, unless the environment fixes
 * it. Where the owner chose no mode, the first account starts trading without a restart of the runtime.
 */
export function followTradingMode(initial: TradingModePolicy, readMode: () => Promise<TradingMode | undefined>) {
  let start = initial;
  return {
    currentTradingModePolicy: async (): Promise<TradingModePolicy> => {
      const mode = start.envLocked ? undefined : await readMode();
      return mode === undefined ? start : { ...start, mode, source: 'config' };
    },
    accountAdded: (): boolean => {
      const isFirst = start.source === 'auto' && start.mode === 'lite';
      start = { ...start, hasUTAConfig: true, ...(start.source === 'auto' && { mode: 'pro' }) };
      return isFirst;
    },
  };
}

const descriptions: Record<TradingMode, string> = {
  lite: 'Lite mode keeps UTA disconnected. Switch to readonly or pro to use broker-backed trading surfaces.',
  readonly: 'Readonly mode connects UTA for account analysis but blocks venue-mutating broker writes.',
  pro: 'Pro mode enables UTA with per-account permissions.',
};
export const describeTradingMode = (mode: TradingMode): string => descriptions[mode];

/** Why nothing reaches the trading accounts now, if so. */
export const liteUnavailableReason = ({ mode }: TradingModePolicy): string | undefined =>
  mode === 'lite' ? 'Trading mode is lite; UTA is disabled until the mode is switched to readonly or pro.' : undefined;

/** Why nothing may change at a venue now, if so. */
export const readonlyMutationReason = ({ mode }: TradingModePolicy): string | undefined =>
  mode === 'readonly' ? 'Trading mode is readonly; venue-mutating broker writes are disabled.' : undefined;
