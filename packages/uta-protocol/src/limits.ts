// The limits that an owner can set for an account. The trading service enforces them, his page has a field for each, and the reading of
// an order tells of them before he decides.
import type { Decimal } from 'decimal.js';
import { parsePlainDecimal } from './plain-decimal.ts';

const minuteMs = 60_000;

/** `unit`: how many of what is stored are one of what the owner reads. `defaultValue` holds where none is given. */
export const limits = [
  {
    type: 'max-position-size',
    option: 'maxPercentOfEquity',
    defaultValue: 25,
    label: 'No position above this share of the account, in percent',
    unit: 1,
  },
  {
    type: 'cooldown',
    option: 'minIntervalMs',
    defaultValue: minuteMs,
    label: 'Pause between two orders for one symbol, in minutes',
    unit: minuteMs,
  },
  { type: 'symbol-whitelist', option: 'symbols', label: 'Only these symbols, with blanks between them', unit: 1 },
] as const;

export type LimitType = (typeof limits)[number]['type'];

export interface LimitSetting {
  type: string;
  options?: Record<string, unknown>;
}

/** A limit as a number. Anything else must not build: one that compares with NaN refuses nothing. */
export function numberLimit(limitType: Exclude<LimitType, 'symbol-whitelist'>, options: Record<string, unknown> = {}): Decimal {
  const { option, defaultValue } = limits.find(({ type }) => type === limitType) as Extract<
    (typeof limits)[number],
    { defaultValue: number }
  >;
  const value = options[option] ?? defaultValue;
  try {
    if (typeof value === 'number' || typeof value === 'string') return parsePlainDecimal(value);
  } catch {
    // Said below.
  }
  throw new Error(`${limitType} guard requires "${option}" in options to be a number`);
}

export function allowedSymbols(options: Record<string, unknown> = {}): ReadonlySet<string> {
  const { symbols } = options;
  if (Array.isArray(symbols) && symbols.length > 0 && symbols.every((symbol) => typeof symbol === 'string')) return new Set(symbols);
  throw new Error('symbol-whitelist guard requires a non-empty "symbols" array in options');
}

/** Fails on options that the limit cannot work with. */
export function assertLimit(type: LimitType, options: Record<string, unknown> = {}): void {
  if (type === 'symbol-whitelist') allowedSymbols(options);
  else numberLimit(type, options);
}
