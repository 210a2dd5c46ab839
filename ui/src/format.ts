/** Formats a decimal text exactly, and a time for a reader of today. */
const amount = new Intl.NumberFormat(undefined, { minimumFractionDigits: 2, maximumFractionDigits: 2 });
const plain = new Intl.NumberFormat(undefined, { maximumFractionDigits: 20 });
const clocks = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });
const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

type Decimal = Intl.StringNumericLiteral;

export const money = (decimal: string, currency = ''): string => `${amount.format(decimal as Decimal)}${currency && ` ${currency}`}`;
export const number = (decimal: string): string => plain.format(decimal as Decimal);
export const clock = (time: number): string => clocks.format(time);
export const when = (time: number | string): string => times.format(new Date(time));

/** A gain or loss, never told by colour alone. */
export function change(decimal: string, currency = ''): { text: string; tone: 'gain' | 'loss' | '' } {
  const sign = Math.sign(Number(decimal));
  return { text: `${sign > 0 ? '+' : ''}${money(decimal, currency)}`, tone: sign > 0 ? 'gain' : sign < 0 ? 'loss' : '' };
}
