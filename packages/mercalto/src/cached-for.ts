import type { ProviderCall } from './provider.ts';

/** Keeps a provider's list for a while. One that could not be had is asked for again. */
export function cachedFor<T>(lifeMs: number, fetchList: (call: ProviderCall) => Promise<T>): (call: ProviderCall) => Promise<T> {
  let cached: { list: T; at: number } | undefined;
  return async (call) => {
    const age = cached === undefined ? Infinity : call.now() - cached.at;
    if (cached === undefined || age < 0 || age >= lifeMs) cached = { list: await fetchList(call), at: call.now() };
    return cached.list;
  };
}
