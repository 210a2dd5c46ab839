import { errorMessage } from '@corvask/base/error-code.ts';
import { MarketDataError } from '@corvask/mercalto/market-data-error.ts';
import type { Row } from '@corvask/mercalto/provider.ts';

/** The results of calls that ran at once. */
export interface SettledCalls<K extends string> {
  answers: Partial<Record<K, Row[]>>;
  /** Why a call failed, or a series of its answer is missing; absent when nothing is. */
  errors?: Record<string, string>;
}

/** Runs the calls at once and waits for all of them. Fails only when every one does, with the first one's error. */
export async function settleAll<K extends string>(calls: readonly (readonly [name: K, call: Promise<Row[]>])[]): Promise<SettledCalls<K>> {
  const results = await Promise.allSettled(calls.map(([, call]) => call));
  const answers: [K, Row[]][] = [];
  const failures: [string, unknown][] = [];
  for (const [index, [name]] of calls.entries()) {
    const result = results[index];
    if (result?.status === 'fulfilled') {
      answers.push([name, result.value]);
      continue;
    }
    const reason: unknown = result?.reason;
    const partial = reason instanceof MarketDataError ? reason.partial : undefined;
    if (partial !== undefined) answers.push([name, partial.rows]);
    for (const missing of partial?.missing ?? [name]) failures.push([missing, reason]);
  }
  if (answers.length === 0) throw failures[0]?.[1];
  return {
    answers: Object.fromEntries(answers) as Partial<Record<K, Row[]>>,
    ...(failures.length > 0 && {
      errors: Object.fromEntries(failures.map(([name, reason]) => [name, errorMessage(reason)])),
    }),
  };
}
