// Futures and options on coins.
import * as z from 'zod';
import { dayOf, dayWithMonthName } from './periods.ts';
import { supply, type Provider, type ProviderCall, type Row } from './provider.ts';
import { text } from './query-fields.ts';

const api = 'https://www.deribit.com/api/v2/public';

/**
 * A figure may be null or left out. The models below turn both into null, so a contract without a
 * bid still gives its row.
 */
const amount = z.number().nullish();
const summarySchema = z.object({
  result: z.array(
    z.object({
      instrument_name: z.string(),
      mark_price: amount,
      last: amount,
      bid_price: amount,
      ask_price: amount,
      mark_iv: amount,
      open_interest: amount,
      volume: amount,
      underlying_price: amount,
    }),
  ),
});
const instrumentSchema = z.object({
  result: z.array(
    z.object({
      instrument_id: z.number().optional(),
      instrument_name: z.string(),
      base_currency: z.string(),
      counter_currency: z.string().optional(),
      quote_currency: z.string(),
      contract_size: z.number(),
      expiration_timestamp: z.number(),
      settlement_period: z.string().optional(),
    }),
  ),
});

/**
 * Upper case is needed because the symbol is compared letter by letter with coinSettled and with
 * the names of contracts: "btc" would otherwise be looked for among the contracts in USDC.
 */
const symbolQuery = z.object({ symbol: text.transform((symbol) => symbol.toUpperCase()) });
/** Contracts on other coins are settled in a stablecoin and listed with it. */
const coinSettled = ['BTC', 'ETH'];

/**
 * Gives the contracts of one coin with the rest of their names split at the dashes. "BTC" asks for
 * currency=BTC and keeps names that begin with BTC. "SOL" asks for currency=USDC and keeps those
 * with SOL_USDC, so "SOL_USDC-27DEC30-150-C" comes with the terms 27DEC30, 150 and C.
 */
function fetchSummaries(symbol: string, kind: 'future' | 'option', call: ProviderCall) {
  const own = coinSettled.includes(symbol);
  const url = `${api}/get_book_summary_by_currency?currency=${own ? symbol : 'USDC'}&kind=${kind}`;
  const underlying = own ? symbol : `${symbol}_USDC`;
  return call.json(url, summarySchema).then(({ result }) =>
    result.flatMap((summary) => {
      const [head, ...terms] = summary.instrument_name.split('-');
      // The whole first term has to match, as the USDC list is shared by several coins. A coin
      // without contracts gives an empty list, not an error.
      return head === underlying ? [{ summary, terms }] : [];
    }),
  );
}

/** "27DEC30" as 2030-12-27. */
function expiryOf(term = ''): string | undefined {
  // A term of another form leaves day, month and year empty. Callers drop a contract whose expiry
  // comes back undefined.
  const [, day = '', month = '', year = ''] = /^(\d{1,2})([A-Z]{3})(\d\d)$/.exec(term) ?? [];
  return dayWithMonthName(`20${year}`, month, day);
}

export const deribit = (): Provider => ({
  name: 'deribit',
  website: 'https://www.deribit.com',
  models: {
    DerivativesFuturesCurve: supply(symbolQuery, async ({ symbol }, call) =>
      (await fetchSummaries(symbol, 'future', call)).flatMap(({ summary, terms }): Row[] => {
        // A perpetual has this word in place of a date, and it is passed on as it is.
        const expiration = terms[0] === 'PERPETUAL' ? terms[0] : expiryOf(terms[0]);
        // The last trade counts when the mark price is null or missing; a mark price of 0 stands.
        return expiration === undefined ? [] : [{ expiration, price: summary.mark_price ?? summary.last ?? null }];
      }),
    ),

    DerivativesFuturesInstruments: supply(z.object({}), async (_query, call) => {
      // The expiration is taken from the timestamp here, so the names need not be split.
      const { result } = await call.json(`${api}/get_instruments?currency=any&kind=future`, instrumentSchema);
      return result.map((found) => ({
        instrument_id: found.instrument_id,
        symbol: found.instrument_name,
        base_currency: found.base_currency,
        counter_currency: found.counter_currency ?? found.quote_currency,
        contract_size: found.contract_size,
        expiration: found.settlement_period === 'perpetual' ? 'PERPETUAL' : dayOf(found.expiration_timestamp),
      }));
    }),

    DerivativesOptionsChains: supply(symbolQuery, async ({ symbol }, call) =>
      (await fetchSummaries(symbol, 'option', call)).flatMap(({ summary, terms: [expiry, strike = '', right] }): Row[] => {
        const expiration = expiryOf(expiry);
        // The third term decides between call and put. A name that ends otherwise, or has no
        // readable expiry, gives no row.
        if (expiration === undefined || (right !== 'C' && right !== 'P')) return [];
        return [
          {
            symbol: summary.instrument_name,
            expiration,
            strike: Number(strike.replace('d', '.')), // "0d52" is 0.52
            option_type: right === 'C' ? 'call' : 'put',
            bid: summary.bid_price ?? null,
            ask: summary.ask_price ?? null,
            mark: summary.mark_price ?? null,
            implied_volatility: summary.mark_iv ?? null,
            open_interest: summary.open_interest ?? null,
            volume: summary.volume ?? null,
            underlying_price: summary.underlying_price ?? null,
          },
        ];
      }),
    ),
  },
});
