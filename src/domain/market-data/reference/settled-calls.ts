import { errorMessage } from '@corvask/base/error-code.ts';

/** What became of calls that ran at once. */
export interface SettledCalls<K extends string, T> {
  answers: Partial<Record<K, T>>;
  /** The message of each failure, absent when there was none. */
  errors?: Partial<Record<K, string>>;
}

/** Runs the calls at once and waits for all of them. Fails only when every one does, with the first one's error. */
export async function settleAll<K extends string, T>(
  calls: readonly (readonly [name: K, call: Promise<T>])[],
): Promise<SettledCalls<K, T>> {
  const results = await Promise.allSettled(calls.map(([, call]) => call));
  const answers: [K, T][] = [];
  const failures: [K, unknown][] = [];
  for (const [index, [name]] of calls.entries()) {
    const result = results[index];
    if (result?.status === 'fulfilled') answers.push([name, result.value]);
    else failures.push([name, result?.reason]);
  }
  if (answers.length === 0) throw failures[0]?.[1];
  return {
    answers: Object.fromEntries(answers) as Partial<Record<K, T>>,
    ...(failures.length > 0 && {
      errors: Object.fromEntries(failures.map(([name, reason]) => [name, errorMessage(reason)])) as Partial<Record<K, string>>,
    }),
  };
}
