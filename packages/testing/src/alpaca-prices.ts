// What Alpaca tells of prices, in the forms that it documents.
import type { AlpacaAsset, Fields } from './alpaca-book.ts';

const day = 86_400_000;
/**
 * The keys are the units that may follow the count in `timeframe`, with their length in
 * milliseconds.
 */
const barSteps: Record<string, number> = { Min: 60_000, Hour: 3_600_000, Day: day, Week: 7 * day };
/** Nothing is older. */
const firstBar = Date.UTC(2024, 0, 1);

export const nowText = () => new Date().toISOString();

/** With a bid and no offer to sell. */
export const snapshot = ({ price }: AlpacaAsset) => ({
  latestTrade: { t: nowText(), p: price.toNumber(), s: 1 },
  latestQuote: { t: nowText(), bp: price.toNumber(), bs: 1, ap: 0, as: 0 },
  dailyBar: { t: nowText(), o: 1, h: 1, l: 1, c: 1, v: 1234, n: 1, vw: 1 },
});

/** A bar a step, also at night. */
export function bars({ price }: AlpacaAsset, { timeframe = '', start, end, limit = '1000', sort = 'asc', page_token: page }: Fields) {
  // "15Min" gives 15 × 60,000 = 900,000 ms. An unknown unit or an empty timeframe makes the step
  // NaN; the loop below then never runs, and the answer is an empty list, not an error.
  const [, count = '1', unit = ''] = /^(\d+)(\w+)$/.exec(timeframe) ?? [];
  const step = Number(count) * (barSteps[unit] ?? NaN);
  const from = Math.max(firstBar, start === undefined ? Date.now() - day : Date.parse(start));
  const until = Math.min(Date.now(), end === undefined ? Infinity : Date.parse(end));
  const times: number[] = [];
  // Starts at the first multiple of the step since 1970, not at `from`: daily bars asked from
  // 10:00 on 1 May begin at 00:00 UTC on 2 May. A bar exactly at `until` is included.
  for (let at = Math.ceil(from / step) * step; at <= until; at += step) times.push(at);
  if (sort === 'desc') times.reverse();
  // The token is an index into `times`, after sorting. 2500 bars at 1000 a page give the tokens
  // "1000" and "2000", then null.
  const first = Number(page ?? 0);
  const last = first + Math.min(Number(limit), 1000);
  const value = price.toNumber();
  const rows = times
    .slice(first, last)
    .map((at) => ({ t: new Date(at).toISOString(), o: value, h: value, l: value, c: value, v: 10, n: 1, vw: 1 }));
  return { rows, next_page_token: last < times.length ? String(last) : null };
}

/**
 * Reads everything from the symbol: AAPL300118C00090000 is a call on AAPL that expires on
 * 2030-01-18, with a strike of 90000 / 1000 = 90.
 */
const option = (symbol: string) => {
  const [, root = '', date = '', right, strike] = /^([A-Z]+)(\d{6})([CP])(\d{8})$/.exec(symbol) ?? [];
  return {
    id: symbol,
    symbol,
    name: `${root} option`,
    status: 'active',
    tradable: true,
    expiration_date: `20${date.slice(0, 2)}-${date.slice(2, 4)}-${date.slice(4)}`,
    root_symbol: root,
    underlying_symbol: root,
    type: right === 'C' ? 'call' : 'put',
    style: 'american',
    strike_price: String(Number(strike) / 1000),
    size: '100',
    open_interest: '237',
    open_interest_date: '2029-12-31',
  };
};
const options = ['AAPL300118C00090000', 'AAPL300118C00110000', 'AAPL300118P00090000', 'AAPL300215C00100000'].map(option);
/**
 * Dates are compared as text, which works because year, month and day have fixed widths. The
 * defaults '' and '9' sort before and after every date here.
 */
export const optionsFor = (underlying: string | undefined, fields: Fields) =>
  options.filter(
    (row) =>
      row.underlying_symbol === underlying &&
      row.type === (fields['type'] ?? row.type) &&
      row.expiration_date >= (fields['expiration_date_gte'] ?? '') &&
      row.expiration_date <= (fields['expiration_date_lte'] ?? '9') &&
      Number(row.strike_price) >= Number(fields['strike_price_gte'] ?? 0) &&
      Number(row.strike_price) <= Number(fields['strike_price_lte'] ?? Infinity),
  );
/**
 * With 4 rows and a limit of 3, the first page has the token "3" and the second has null.
 */
export const page = <T>(rows: T[], { limit = '100', page_token: token = '0' }: Fields) => {
  const end = Number(token) + Number(limit);
  return { rows: rows.slice(Number(token), end), next_page_token: end < rows.length ? String(end) : null };
};
