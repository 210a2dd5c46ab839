// Boards with one curve for each of a few names: futures of coins by their expiry, ships through straits by day.
import type { Row } from '@corvask/mercalto/provider.ts';
import { finiteOrNull } from '../../analysis/rounding.ts';
import type { MarketDataClient } from '../clients/market-data-client.ts';
import { dateOrder, dayMs, dayOf } from '../bars/day.ts';
import type { ReferenceBoard } from './reference-board.ts';
import { textOf } from './series-card.ts';
import { settleAll } from './settled-calls.ts';

const coins = ['BTC', 'ETH'] as const;
/** Nearer to its end, a small difference in price would be a huge one in a year. */
const MIN_DAYS_FOR_BASIS = 7;

/**
 * Asks for the coins side by side. A coin whose call fails gets no curve, and its reason stands in
 * `errors` under its symbol.
 */
export async function fetchTermStructure(
  client: Pick<MarketDataClient<'derivatives'>, 'getFuturesCurve'>,
  now: number,
): Promise<ReferenceBoard> {
  const { answers, ...errors } = await settleAll(
    coins.map((symbol) => [symbol, client.getFuturesCurve({ provider: 'deribit', symbol })] as const),
  );
  const curves = coins.flatMap((symbol) => {
    const rows = answers[symbol];
    return rows === undefined ? [] : [{ symbol, ...futuresCurve(rows, now) }];
  });
  return { curves, ...errors, meta: { provider: 'deribit', asOf: new Date(now).toISOString() } };
}

const isPerpetual = ({ expiration }: Row): boolean => expiration === 'PERPETUAL';

function futuresCurve(rows: readonly Row[], now: number) {
  // The perpetual has no expiry, so its price serves as the spot that the dated futures are
  // measured against.
  const spot = finiteOrNull(rows.find(isPerpetual)?.['price']);
  const points = rows
    .filter((row) => !isPerpetual(row))
    .map((row) => {
      const expiration = textOf(row['expiration']);
      const price = finiteOrNull(row['price']);
      // An expiry that is no date gives NaN, which becomes null here. Expiries count from 08:00
      // UTC: 2030-03-07 seen from noon on 2030-03-01 is 5.83 days away, shown as 6.
      const days = finiteOrNull((Date.parse(`${expiration}T08:00:00Z`) - now) / dayMs);
      // A missing or zero spot gives null instead of a division by zero. The limit applies to the
      // unrounded days. A price of 110 over a spot of 100 at 364.83 days gives 0.1 * (365 /
      // 364.83) * 100, about 10.005; nothing is compounded.
      const annualizedBasis =
        spot && price !== null && days !== null && days >= MIN_DAYS_FOR_BASIS ? (price / spot - 1) * (365 / days) * 100 : null;
      return { expiration, price, daysToExpiry: days === null ? null : Math.round(days), annualizedBasis };
    });
  return { spot, points: points.toSorted((a, b) => dateOrder(a.expiration, b.expiration)) };
}

const chokepoints = ['suez', 'panama', 'hormuz', 'malacca', 'bab el-mandeb', 'cape of good hope'] as const;
const WINDOW_DAYS = 90;

export async function fetchShipping(
  client: Pick<MarketDataClient<'economy'>, 'getChokepointVolume'>,
  now: number,
): Promise<ReferenceBoard> {
  const start_date = dayOf(now - WINDOW_DAYS * dayMs);
  const { answers, ...errors } = await settleAll(
    chokepoints.map((chokepoint) => [chokepoint, client.getChokepointVolume({ provider: 'imf', chokepoint, start_date })] as const),
  );
  const curves = chokepoints.flatMap((key) => {
    const rows = answers[key];
    if (rows === undefined) return [];
    // Rows without a date go before the sort, so that the last point is the latest day and can
    // serve as `latest`.
    const points = rows
      .map((row) => ({ date: textOf(row['date']), tons: finiteOrNull(row['volume']), vessels: finiteOrNull(row['vessels_total']) }))
      .filter(({ date }) => date !== '')
      .toSorted((a, b) => dateOrder(a.date, b.date));
    // The first name found in the rows counts, even in a row whose point was dropped; without one,
    // the key stands in.
    const name = rows.map((row) => textOf(row['chokepoint'])).find((text) => text !== '') ?? key;
    return [{ key, name, points, latest: points.at(-1) ?? null }];
  });
  return { curves, ...errors, meta: { provider: 'imf-portwatch', asOf: new Date(now).toISOString() } };
}
