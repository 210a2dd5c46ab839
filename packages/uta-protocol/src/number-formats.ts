/** How decimals and times are written in words about orders. Decimals come as texts, some with an exponent. */
export interface NumberFormats {
  number: (decimal: string) => string;
  price: (decimal: string) => string;
  /** To the cent. */
  money: (decimal: string) => string;
  /** A quarter, 0.25, as "25.0%". */
  share: (part: number) => string;
  /** A moment of the next days: "9:30 AM", or "Monday 9:30 AM" where that isn't today. */
  time: (ms: number) => string;
}

const timeFormat =
  (locale?: string, options: Intl.DateTimeFormatOptions = {}) =>
  (ms: number): string => {
    const date = new Date(ms);
    const clock = date.toLocaleTimeString(locale, { hour: 'numeric', minute: '2-digit', ...options });
    const isToday = date.toDateString() === new Date().toDateString();
    return isToday ? clock : `${date.toLocaleDateString('en', { weekday: 'long' })} ${clock}`; // within an English sentence
  };

const allDigits = { maximumFractionDigits: 100 };
/** As readers of this language write them; without one, as the machine does. */
export function formatsOf(locale?: string, options: Intl.NumberFormatOptions = {}): NumberFormats {
  // Making one takes milliseconds, which every start would wait for.
  const lazyFormat = (given: Intl.NumberFormatOptions) => {
    let format: Intl.NumberFormat | undefined;
    return (decimal: number | string) =>
      // "negative": what is rounded to 0 has no sign.
      (format ??= new Intl.NumberFormat(locale, { signDisplay: 'negative', ...given, ...options })).format(
        decimal as Intl.StringNumericLiteral,
      );
  };
  return {
    number: lazyFormat(allDigits),
    price: lazyFormat({ ...allDigits, minimumFractionDigits: 2 }),
    money: lazyFormat({ minimumFractionDigits: 2, maximumFractionDigits: 2 }),
    share: lazyFormat({ style: 'percent', minimumFractionDigits: 1, maximumFractionDigits: 1 }),
    time: timeFormat(locale),
  };
}

/** For the owner's chats and ledgers, which know no language of his, nor where he is: "1,000 shares" is one share to half the world. */
export const neutralFormats: NumberFormats = {
  ...formatsOf('en', { useGrouping: false }),
  time: timeFormat('en-GB', { timeZoneName: 'short' }),
};
/** All digits and a point, for agents. */
export const plainFormats: NumberFormats = { ...neutralFormats, price: neutralFormats.number };

const sixDigits = formatsOf('en', {
  useGrouping: false,
  maximumSignificantDigits: 6,
  maximumFractionDigits: 2,
  roundingPriority: 'morePrecision',
});
/** What was paid on average: a quotient may go on for twenty digits. */
export const averagePrice = (decimal: string, { price }: NumberFormats): string => price(sixDigits.number(decimal));

/** What a warning says, whatever its amounts are by now: they move with the price, and each language writes them in its own way. */
export const withoutNumbers = (text: string): string => text.replaceAll(/\P{L}+/gu, ' ');
