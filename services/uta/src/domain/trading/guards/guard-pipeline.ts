import { type Clock, systemClock } from '@corvask/base/clock.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { CooldownGuard } from './cooldown-guard.ts';
import { MaxPositionSizeGuard } from './max-position-size-guard.ts';
import { SymbolWhitelistGuard } from './symbol-whitelist-guard.ts';
import type { GuardContext, TradingGuard } from './trading-guard.ts';

export interface GuardConfig {
  type: string;
  options?: Record<string, unknown>;
}

export type Dispatch = (operation: Operation) => Promise<unknown>;

const registry: Record<string, (options: Record<string, unknown>, clock: Pick<Clock, 'elapsed'>) => TradingGuard> = {
  'max-position-size': (options) => new MaxPositionSizeGuard(options),
  cooldown: (options, clock) => new CooldownGuard(options, clock),
  'symbol-whitelist': (options) => new SymbolWhitelistGuard(options),
};

/** Builds an account's guards in their configured order. Options that a guard cannot work with fail the whole list. */
export function resolveGuards(
  configs: readonly GuardConfig[],
  { clock = systemClock, warn = console.warn }: { clock?: Pick<Clock, 'elapsed'>; warn?: (line: string) => void } = {},
): TradingGuard[] {
  return configs.flatMap(({ type, options = {} }) => {
    if (Object.hasOwn(registry, type)) return registry[type]?.(options, clock) ?? [];
    warn(`guard: unknown type "${type}", skipped`);
    return [];
  });
}

/** Puts the guards before a dispatcher. The first one that objects ends the operation, with a result instead of a failure. */
export function createGuardPipeline(
  dispatch: Dispatch,
  broker: GuardContext['broker'],
  guards: readonly TradingGuard[],
  fx?: GuardContext['fx'],
): Dispatch {
  if (guards.length === 0) return dispatch;
  return async (operation) => {
    for (const guard of guards) {
      const refusal = await guard.check({ operation, broker, fx });
      if (refusal !== undefined) return { success: false, error: `[guard:${guard.name}] ${refusal}` };
    }
    return dispatch(operation);
  };
}
