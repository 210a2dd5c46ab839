// Ratios of a company's figures, from the lines of its statements.
import type { Row } from './provider.ts';

/** A ratio is a sum of lines over a line. */
const ratios: Readonly<Record<string, [parts: string[], divisor: string]>> = {
  gross_margin: [['gross_profit'], 'total_revenue'],
  operating_margin: [['operating_income'], 'total_revenue'],
  profit_margin: [['net_income'], 'total_revenue'],
  return_on_assets: [['net_income'], 'total_assets'],
  return_on_equity: [['net_income'], 'stockholders_equity'],
  current_ratio: [['current_assets'], 'current_liabilities'],
  quick_ratio: [['current_assets', '-inventory'], 'current_liabilities'],
  debt_to_equity: [['total_debt'], 'stockholders_equity'],
  interest_coverage: [['ebit'], 'interest_expense'],
  asset_turnover: [['total_revenue'], 'total_assets'],
  free_cash_flow_margin: [['free_cash_flow'], 'total_revenue'],
  payout_ratio: [['-cash_dividends_paid'], 'net_income'],
};

const valueOf = (row: Row, line: string): number => (line.startsWith('-') ? -valueOf(row, line.slice(1)) : Number(row[line] ?? NaN));

/** A ratio to a loss, or to equity below zero, means nothing; one without all its lines is left out too. */
export function ratiosOf(row: Row): Row {
  const ratioFields = Object.entries(ratios).flatMap(([name, [parts, divisor]]) => {
    const [sum, whole] = [parts.reduce((total, line) => total + valueOf(row, line), 0), valueOf(row, divisor)];
    return whole > 0 && Number.isFinite(sum) ? [[name, sum / whole]] : [];
  });
  return { symbol: row['symbol'], period_ending: row['period_ending'], currency: row['currency'], ...Object.fromEntries(ratioFields) };
}

const latestRatioNames = [
  'pe_ratio',
  'price_to_book',
  'price_to_sales',
  'enterprise_to_ebitda',
  'dividend_yield',
  'payout_ratio',
  'gross_margin',
  'operating_margin',
  'profit_margin',
  'return_on_assets',
  'return_on_equity',
  'current_ratio',
  'debt_to_equity',
  'left_out',
];

/** The ratios of the last twelve months, from the metrics. */
export function latestRatios(metrics: Row): Row {
  const { symbol, currency } = metrics;
  const known = latestRatioNames.flatMap((name) => (metrics[name] === undefined ? [] : [[name, metrics[name]]]));
  return { symbol, period: 'TTM', currency, ...Object.fromEntries(known) };
}

/** Of what the market pays, in its money, to what the books say in theirs. */
const ratiosToBooks = ['price_to_book', 'price_to_sales', 'enterprise_value', 'enterprise_to_ebitda', 'enterprise_to_revenue'];
/** Pence for a pound make a ratio a hundred times as high, which is then above what any company has. */
const highestRatios = Object.entries({ pe_ratio: 300, forward_pe: 300, price_to_book: 30 });

/**
 * Without ratios of two currencies: the service may divide the figures as they stand, such as dollars by Taiwanese ones, or a price in
 * pence by earnings in pounds. Not confirmed by an answer yet.
 */
export function withoutMixedRatios(row: Row): Row {
  const { currency, currency_of_totals: totals = currency, statement_currency: books = totals } = row;
  const asTheyStand = Number(row['market_cap']) / Number(row['revenue_ttm']);
  const isMixed = books !== totals && Math.abs(asTheyStand / Number(row['price_to_sales']) - 1) < 0.05;
  const inPence = totals === currency ? [] : highestRatios.flatMap(([name, most]) => (Number(row[name]) > most ? [name] : []));
  const wrong = new Set([...(isMixed ? ratiosToBooks : []), ...inPence].filter((name) => row[name] !== undefined));
  if (wrong.size === 0) return row;
  const right = Object.entries(row).filter(([name]) => !wrong.has(name));
  return { ...Object.fromEntries(right), left_out: `${[...wrong].join(', ')}: the service mixes currencies in them` };
}
