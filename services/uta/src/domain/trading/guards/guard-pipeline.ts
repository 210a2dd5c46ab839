import { type Clock, systemClock } from '@corvask/base/clock.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { limits, type LimitSetting } from '@corvask/uta-protocol/limits.ts';
import { LimitGuard } from './limit-guard.ts';
import type { GuardContext, TradingGuard } from './trading-guard.ts';

export type Dispatch = (operation: Operation) => Promise<unknown>;

/** Builds an account's guards in their configured order. Options that a guard cannot work with fail the whole list. */
export function resolveGuards(
  configs: readonly LimitSetting[],
  { clock = systemClock, warn = console.warn }: { clock?: Pick<Clock, 'now' | 'elapsed'>; warn?: (line: string) => void } = {},
): TradingGuard[] {
  return configs.flatMap(({ type, options = {} }) => {
    const known = limits.find((limit) => limit.type === type);
    if (known !== undefined) return [new LimitGuard(known.type, options, clock)];
    warn(`guard: unknown type "${type}", skipped`);
    return [];
  });
}

/** Puts the guards before a dispatcher. The first one that objects ends the operation, with a result instead of a failure. */
export function createGuardPipeline(
  dispatch: Dispatch,
  broker: GuardContext['broker'],
  guards: readonly TradingGuard[],
  ledger: Pick<GuardContext, 'fx' | 'entryOf'> = {},
): Dispatch {
  if (guards.length === 0) return dispatch;
  return async (operation) => {
    for (const guard of guards) {
      const refusal = await guard.check({ operation, broker, ...ledger });
      if (refusal !== undefined) return { success: false, error: `[guard:${guard.name}] ${refusal}` };
    }
    return dispatch(operation);
  };
}
