// A field that holds one of these values was never set. They survive JSON, so readers on both sides can tell.
import { Decimal } from 'decimal.js';

export const UNSET_DOUBLE = Number.MAX_VALUE;
export const UNSET_INTEGER = 2_147_483_647;
export const UNSET_DECIMAL = new Decimal('170141183460469231731687303715884105727');

/** Whether a decimal field holds a value. Broker packs bring their own copy of the decimal class. */
export const isSetDecimal = (value: unknown): value is Decimal => Decimal.isDecimal(value) && !UNSET_DECIMAL.eq(value);
