// The parts of the library that are in use. Its main module would load all of its hundred exchanges.
import { createRequire } from 'node:module';
import { errorCode } from '@corvask/base/error-code.ts';
import type * as Library from 'ccxt';

const load = createRequire(import.meta.resolve('ccxt'));

export const errors = load('./src/base/errors.js') as typeof Library.errors;
export const { Exchange } = load('./src/base/Exchange.js') as typeof Library;
export type Exchange = Library.Exchange;
export const { TICK_SIZE } = load('./src/base/functions.js') as typeof Library.functions;

export type ExchangeClass = new (settings?: object) => Library.Exchange;

/** Undefined for an exchange that the library doesn't know. The name may come from a form. */
export function exchangeClass(id: string): ExchangeClass | undefined {
  if (!/^[a-z\d]+$/.test(id)) return undefined;
  try {
    const { default: library } = load(`./src/${id}.js`) as { default: ExchangeClass };
    return library.prototype instanceof Exchange ? library : undefined;
  } catch (error) {
    if (errorCode(error) === 'MODULE_NOT_FOUND') return undefined;
    throw error;
  }
}
