import type { Order } from '@corvask/ibkr/order.ts';
import type { Decimal } from 'decimal.js';
import type { WireOrder } from './wire-order.ts';

/** What arrives of a value that the trading service sends: decimals and times as texts, decimals that were never set not at all. */
export type JsonForm<T> = T extends Decimal | Date
  ? string
  : T extends readonly (infer Item)[]
    ? JsonForm<Item>[]
    : T extends Order
      ? { [Field in keyof WireOrder]: JsonForm<WireOrder[Field]> }
      : T extends object
        ? { [Field in keyof T]: JsonForm<T[Field]> }
        : T;
