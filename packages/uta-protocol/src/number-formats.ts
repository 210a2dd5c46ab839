/** How decimals are written. They come as texts, some with an exponent. */
export interface NumberFormats {
  number: (decimal: string) => string;
  price: (decimal: string) => string;
  /** To the cent. */
  money: (decimal: string) => string;
  /** A quarter, 0.25, as "25.0%". */
  share: (part: number) => string;
}

const allDigits = { maximumFractionDigits: 100 };
/** As readers of this language write them; without one, as the machine does. */
export function formatsOf(locale?: string, options: Intl.NumberFormatOptions = {}): NumberFormats {
  // Making one takes milliseconds, which every start would wait for.
  const lazyFormat = (given: Intl.NumberFormatOptions) => {
    let format: Intl.NumberFormat | undefined;
    return (decimal: number | string) =>
      (format ??= new Intl.NumberFormat(locale, { ...given, ...options })).format(decimal as Intl.StringNumericLiteral);
  };
  return {
    number: lazyFormat(allDigits),
    price: lazyFormat({ ...allDigits, minimumFractionDigits: 2 }),
    money: lazyFormat({ minimumFractionDigits: 2, maximumFractionDigits: 2 }),
    share: lazyFormat({ style: 'percent', minimumFractionDigits: 1, maximumFractionDigits: 1 }),
  };
}

/** For the owner's chats and ledgers, which know no language of his: "1,000 shares" is one share to half the world. */
export const neutralFormats = formatsOf('en', { useGrouping: false });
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
