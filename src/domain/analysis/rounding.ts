// How prices and percentages are shown. Round at the very end: a percentage of rounded prices is wrong for cheap coins.

/** The nearest number with so many decimals; a tie on the exact value goes away from zero. */
export const roundTo = (value: number, places: number): number => Number(value.toFixed(places)) + 0; // "-0" becomes 0

/** From here on four decimals hold four significant digits. */
export const fourDecimalsFrom = 0.1;

/** Four decimals. What is smaller, such as the price of many coins, keeps four significant digits instead. */
export const roundPrice = (value: number): number =>
  Math.abs(value) < fourDecimalsFrom ? Number(value.toPrecision(4)) + 0 : roundTo(value, 4);

/** By how many percent `value` lies above `base`, with two decimals. */
export const percentAbove = (value: number, base: number): number => roundTo(((value - base) / base) * 100, 2);

/** A number for an answer that has `null` where nothing can be said. */
export const finiteOrNull = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null);
