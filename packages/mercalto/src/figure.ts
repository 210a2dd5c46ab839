// Figures as providers write them: as numbers, or as texts such as "1,234.5". For none they write "", ".", "-", "*", "N/A" or null.

/** Undefined for whatever is no number. A comma only parts thousands: with any other meaning it would be another figure. */
export function figureOf(written: unknown): number | undefined {
  if (typeof written === 'number') return Number.isFinite(written) ? written : undefined;
  const text = typeof written === 'string' ? written.trim().replace('−', '-') : '';
  const isNumber = /^[-+]?(?=\.?\d)(\d{1,3}(,\d{3})+|\d*)(\.\d*)?(e[-+]?\d{1,2})?$/i.test(text);
  return isNumber ? Number(text.replaceAll(',', '')) : undefined;
}

/** The fraction that a figure in percent stands for: all rates, yields and weights of ours are fractions. */
export function fractionOf(percent: unknown): number | undefined {
  const figure = figureOf(typeof percent === 'string' ? percent.trim().replace(/%$/, '') : percent);
  return figure === undefined ? undefined : figure / 100;
}
