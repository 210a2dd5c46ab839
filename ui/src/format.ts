/** Formats a decimal text exactly, and a time for a reader of today. */
const formatsOf = (locale?: string) => ({
  amount: new Intl.NumberFormat(locale, { minimumFractionDigits: 2, maximumFractionDigits: 2 }),
  price: new Intl.NumberFormat(locale, { minimumFractionDigits: 2, maximumFractionDigits: 20 }),
  plain: new Intl.NumberFormat(locale, { maximumFractionDigits: 20 }),
  figure: new Intl.NumberFormat(locale, { maximumSignificantDigits: 6 }),
  clocks: new Intl.DateTimeFormat(locale, { timeStyle: 'short' }),
  times: new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }),
});
let formats = formatsOf();

/** From now on all is written as in this language; without one, as the browser has it. */
export function writeAsIn(locale?: string): void {
  formats = formatsOf(locale);
}

type Decimal = Intl.StringNumericLiteral;

export const money = (decimal: string, currency = ''): string =>
  `${formats.amount.format(decimal as Decimal)}${currency && ` ${currency}`}`;
export const price = (decimal: string): string => formats.price.format(decimal as Decimal);
export const number = (decimal: string): string => formats.plain.format(decimal as Decimal);
/** For reading, not for money. */
export const figure = (value: number): string => formats.figure.format(value);
export const clock = (time: number): string => formats.clocks.format(time);
export const when = (time: number | string): string => formats.times.format(new Date(time));

/** A gain or loss, never told by colour alone. */
export function change(decimal: string, currency = ''): { text: string; tone: 'gain' | 'loss' | '' } {
  const sign = Math.sign(Number(decimal));
  return { text: `${sign > 0 ? '+' : ''}${money(decimal, currency)}`, tone: sign > 0 ? 'gain' : sign < 0 ? 'loss' : '' };
}
