import { Decimal } from 'decimal.js';

const plainNumberPattern = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i;

/**
 * Reads an amount that came from outside. Only ordinary decimal notation counts, such as "0.5" or "1e-8": the decimal library also takes
 * hexadecimal, "1_0", "NaN" and "Infinity", none of which is meant as a price or a quantity.
 */
export function parsePlainDecimal(value: string | number | Decimal): Decimal {
  const text = String(value);
  if (!plainNumberPattern.test(text)) throw new Error(`[DecimalError] Invalid argument: ${text}`);
  const decimal = new Decimal(text);
  // Written out in full, a far exponent is a text of gigabytes; and 2^127 - 1 would read as "not set".
  if (text.length > 100 || Math.abs(decimal.e) > 30) throw new Error(`[DecimalError] Number out of range: ${text.slice(0, 100)}`);
  return decimal;
}

/** A text, whatever its type says: brokers' libraries ask for a number, but send on a text with every digit. */
export const textAsNumber = (amount: Decimal): number => amount.toFixed() as unknown as number;
