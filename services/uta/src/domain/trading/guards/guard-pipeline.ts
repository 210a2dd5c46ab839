import { systemClock } from '@corvask/base/clock.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { assertLimit, limits, type LimitSetting } from '@corvask/uta-protocol/limits.ts';
import type { CommitContext } from '../git/operation-sending.ts';
import { TradingGuard, type GuardContext, type TradingGuardOptions } from './limit-guard.ts';

export type Dispatch = (operation: Operation, context?: CommitContext) => Promise<unknown>;

/** Builds what carries out an account's limits, in their configured order. Fails on options that one of them cannot work with. */
export function resolveGuards(
  configs: readonly LimitSetting[],
  {
    clock = systemClock,
    msSinceOrder = () => undefined,
    warn = console.warn,
  }: Partial<TradingGuardOptions> & { warn?: (line: string) => void } = {},
): TradingGuard {
  const known = configs.filter(({ type, options }) => {
    const limit = limits.find((one) => one.type === type);
    if (limit) assertLimit(limit.type, options);
    else warn(`guard: unknown type "${type}", skipped`);
    return limit !== undefined;
  });
  return new TradingGuard(known, { clock, msSinceOrder });
}

/** Puts the limits before a dispatcher. The first one that objects ends the operation, with a result instead of a failure. */
export const createGuardPipeline =
  (dispatch: Dispatch, guard: TradingGuard, account: Omit<GuardContext, 'operation' | keyof CommitContext>): Dispatch =>
  (operation, context) => {
    const send = () => dispatch(operation, context);
    const hasPassed = context?.earlier !== undefined;
    return hasPassed ? send() : guard.send({ ...context, operation, ...account }, send);
  };
