import type { ProviderCall } from './provider.ts';

/** Keeps a provider's list for a while. One that could not be had is asked for again. */
export function keptFor<T>(lifeMs: number, ask: (call: ProviderCall) => Promise<T>): (call: ProviderCall) => Promise<T> {
  let kept: { list: T; until: number } | undefined;
  return async (call) => {
    if (kept === undefined || call.now() >= kept.until) kept = { list: await ask(call), until: call.now() + lifeMs };
    return kept.list;
  };
}
