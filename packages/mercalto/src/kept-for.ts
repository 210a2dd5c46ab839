import type { ProviderCall } from './provider.ts';

/** Keeps a provider's list for a while. One that could not be had is asked for again. */
export function keptFor<T>(lifeMs: number, ask: (call: ProviderCall) => Promise<T>): (call: ProviderCall) => Promise<T> {
  let kept: { list: T; at: number } | undefined;
  return async (call) => {
    const age = kept === undefined ? Infinity : call.now() - kept.at;
    if (kept === undefined || age < 0 || age >= lifeMs) kept = { list: await ask(call), at: call.now() };
    return kept.list;
  };
}
