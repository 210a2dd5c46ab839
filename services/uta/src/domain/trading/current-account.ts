import { AsyncLocalStorage } from 'node:async_hooks';

/** Tells which account's broker is at work, also in what a broker's library does on the side: an error there can be traced to it. */
export const accountIdStorage = new AsyncLocalStorage<string>();
