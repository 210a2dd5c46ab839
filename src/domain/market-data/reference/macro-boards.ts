// Boards of economic series: the US economy, the valuation of its shares, and the central bank.
import type { Row } from '@corvask/mercalto/provider.ts';
import type { MarketDataClient } from '../clients/market-data-client.ts';
import { dateOrder, monthsAgo } from '../bars/day.ts';
import type { ReferenceBoard } from './reference-board.ts';
import { pointsOf, seriesCard, textOf, type SeriesPoint, type SeriesUnit } from './series-card.ts';
import { settleAll, type SettledCalls } from './settled-calls.ts';

/**
 * In the macro board the id is both the symbol asked for and the field read from the rows. `scale`
 * turns the provider's unit into the shown one.
 */
type Series = readonly [id: string, label: string, unit: SeriesUnit, scale?: number];

/**
 * Fetched only to work out inflation; it has no card of its own.
 */
const priceIndex = 'CPIAUCSL';
/**
 * Names a card, not a series of the provider, so it must stay out of the query.
 */
const inflation = 'CPI_YOY';
/**
 * The cards appear in this order. Payrolls come in thousands: 151.5 times 1000 is shown as
 * 151,500.
 */
const macroSeries: readonly Series[] = [
  ['DFF', 'Fed Funds Rate', 'percent'],
  ['DGS2', '2Y Treasury', 'percent'],
  ['DGS10', '10Y Treasury', 'percent'],
  ['T10Y2Y', '10Y–2Y Spread', 'percent'],
  ['UNRATE', 'Unemployment Rate', 'percent'],
  [inflation, 'CPI YoY', 'percent'],
  ['ICSA', 'Initial Jobless Claims', 'count'],
  ['DCOILWTICO', 'WTI Crude', 'usd'],
  ['DTWEXBGS', 'Dollar Index (Broad)', 'index'],
  ['PAYEMS', 'Nonfarm Payrolls', 'count', 1000],
  ['M2SL', 'M2 Money Supply', 'count', 1_000_000_000],
  ['UMCSENT', 'Consumer Sentiment (UMich)', 'index'],
  ['T10YIE', '10Y Breakeven Inflation', 'percent'],
  ['DRTSCILM', 'Banks Tightening C&I (SLOOS)', 'percent'],
];
const maxPoints = 90;

export async function fetchMacroBoard(economy: Pick<MarketDataClient<'economy'>, 'fredSeries'>, now: number): Promise<ReferenceBoard> {
  const ids = macroSeries.map(([id]) => id).filter((id) => id !== inflation);
  // The first of the two years serves mainly as the base for the yearly change, so inflation has
  // points for about the second year only.
  const query = { provider: 'federal_reserve', symbol: [...ids, priceIndex].join(','), start_date: monthsAgo(24, now) };
  // The extra pair gives an error of the price index the name of the card that suffers from it,
  // 'CPI YoY'.
  const { rows, ...errors } = await settleSeries(economy.fredSeries(query), [...macroSeries, [priceIndex, 'CPI YoY']]);
  const cards = macroSeries.map(([id, label, unit, scale]) => {
    const points = id === inflation ? deriveCpiYoy(pointsOf(rows, priceIndex)) : pointsOf(rows, id, scale);
    return seriesCard(id, label, unit, points, maxPoints);
  });
  return { cards, ...errors, meta: { provider: 'federal_reserve', asOf: new Date(now).toISOString() } };
}

type Labels = readonly (readonly [id: string, label: string, ...unknown[]])[];

/** All rows that came, and why some series are missing. */
async function settleSeries(answer: Promise<Row[]>, series: Labels) {
  // One call carries many series, so rows and errors can come together: a refused series is named
  // while the rows of the others are still shown.
  const { answers, ...failed } = await settleAll([['rows', answer]]);
  return { rows: answers.rows ?? [], ...byLabel(failed, series) };
}

/** The errors by what the cards are called. */
function byLabel({ errors }: Pick<SettledCalls<string>, 'errors'>, series: Labels): Pick<SettledCalls<string>, 'errors'> {
  // An id without a label keeps its own name, as 'dealers' does on the Fed board, where a whole
  // call failed and not a single series.
  const labels = new Map(series.map(([id, label]) => [id, label]));
  return errors === undefined
    ? {}
    : { errors: Object.fromEntries(Object.entries(errors).map(([id, reason]) => [labels.get(id) ?? id, reason])) };
}

/** The change in percent against the point of the same day a year before, where there is one. */
function deriveCpiYoy(points: readonly SeriesPoint[]): SeriesPoint[] {
  const values = new Map(points.map(({ date, value }) => [date, value]));
  return points.flatMap(({ date, value }) => {
    // A date in another form leaves both parts undefined, so the lookup below finds nothing and
    // the point is dropped. So is the 29th of February, whose day is missing in the year before.
    const [, year, day] = /^(\d{4})(-\d\d-\d\d)$/.exec(date) ?? [];
    const earlier = values.get(String(Number(year) - 1).padStart(4, '0') + day);
    // A base of zero is skipped like a missing one, which avoids an infinite change. With 100 on
    // 2029-01-01 and 103 on 2030-01-01, the later date gets about 3.
    return earlier ? [{ date, value: (value / earlier - 1) * 100 }] : [];
  });
}

/**
 * Here the id is matched against the `name` of a row. The yields come as fractions: 0.05 is shown
 * as 5.
 */
const valuationSeries: readonly Series[] = [
  ['pe_month', 'S&P 500 PE', 'index'],
  ['shiller_pe_month', 'Shiller PE (CAPE)', 'index'],
  ['earnings_yield_month', 'Earnings Yield', 'percent', 100],
  ['dividend_yield_month', 'Dividend Yield', 'percent', 100],
];

export async function fetchValuationStrip(
  index: Pick<MarketDataClient<'index'>, 'getSP500Multiples'>,
  now: number,
): Promise<ReferenceBoard> {
  const query = { provider: 'multpl', series_name: valuationSeries.map(([id]) => id).join(','), start_date: monthsAgo(60, now) };
  const { rows, ...errors } = await settleSeries(index.getSP500Multiples(query), valuationSeries);
  const cards = valuationSeries.map(([id, label, unit, scale]) => {
    // These rows hold one series each, in `name` and `value`, unlike the macro rows with a field
    // for each series.
    const own = rows.filter(({ name }) => name === id);
    // The newest point has to come last for the card's latest value and change. Yields of 0.05 for
    // February and 0.04 for January, given in that order, end as 4 and 5, with a change of 1.
    const points = pointsOf(own, 'value', scale).toSorted((a, b) => dateOrder(a.date, b.date));
    return seriesCard(id, label, unit, points, 60);
  });
  return { cards, ...errors, meta: { provider: 'multpl', asOf: new Date(now).toISOString() } };
}

const MAX_DOCS = 12;
const millions = 1_000_000;
/** The cards by the call that their values come from. */
const fedCards = {
  balanceSheet: [
    ['WALCL', 'Total Assets', 'total_assets'],
    ['TREAST', 'Treasuries Held', 'treasury_holding_value'],
    ['WSHOMCB', 'MBS Held', 'mbs_holding_value'],
  ],
  dealers: [
    ['PD_NET', 'Dealer Net Positions (Total)', 'total_net_position'],
    ['PD_UST', 'Dealer Net Treasuries', 'treasury_total'],
  ],
} as const;

type FedClient = Pick<MarketDataClient<'economy'>, 'getCentralBankHoldings' | 'getPrimaryDealerPositioning' | 'getFomcDocuments'>;

export async function fetchFedBoard(economy: FedClient, now: number): Promise<ReferenceBoard> {
  const provider = 'federal_reserve';
  // The three calls fail apart from each other: one that fails leaves its error under its key
  // here, and the other parts are still shown.
  const { answers, ...failed } = await settleAll<'balanceSheet' | 'dealers' | 'documents'>([
    ['balanceSheet', economy.getCentralBankHoldings({ provider })],
    ['dealers', economy.getPrimaryDealerPositioning({ provider, start_date: monthsAgo(24, now) })],
    ['documents', economy.getFomcDocuments({ provider })],
  ]);
  // A failed call gives no cards at all, while an answer that lacks a field still gives that
  // field's card, with no latest value. An amount of 7 becomes 7,000,000.
  const cardsOf = (call: keyof typeof fedCards) => {
    const rows = answers[call];
    return rows === undefined
      ? []
      : fedCards[call].map(([id, label, field]) => seriesCard(id, label, 'count', pointsOf(rows, field, millions), maxPoints));
  };
  // The first twelve are taken in the order given, without sorting. A missing member becomes an
  // empty text, so each entry has the same four.
  const documents = (answers.documents ?? [])
    .slice(0, MAX_DOCS)
    .map(({ date, title, type, url }) => ({ date: textOf(date), title: textOf(title), type: textOf(type), url: textOf(url) }));
  return {
    cards: [...cardsOf('balanceSheet'), ...cardsOf('dealers')],
    documents,
    ...byLabel(failed, fedCards.balanceSheet),
    meta: { provider: 'fred+nyfed+federalreserve.gov', asOf: new Date(now).toISOString() },
  };
}
