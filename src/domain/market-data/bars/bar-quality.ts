const prices = ['open', 'high', 'low', 'close'] as const;
type PriceField = (typeof prices)[number];

/** The rows of the fetched window that were left out because a price was missing. */
export interface BarQuality {
  scope: 'fetched_window_before_count';
  inspectedRows: number;
  excludedRows: number;
  latestExcludedRecordAt: string | null;
  latestExcludedFields: PriceField[];
  reason: 'missing_or_non_finite_ohlc' | null;
}

/** The prices of a row that are no finite numbers. The text of a number is none. */
export const invalidOhlcFields = (row: object): PriceField[] =>
  prices.filter((field) => !Number.isFinite((row as Partial<Record<PriceField, unknown>>)[field]));

export function inspectBarQuality(rows: readonly object[]): BarQuality {
  const excluded = rows.filter((row) => invalidOhlcFields(row).length > 0);
  let latest: { date: string; row: object } | undefined;
  for (const row of excluded) {
    const { date }: { date?: unknown } = row;
    if (typeof date === 'string' && (latest === undefined || date >= latest.date)) latest = { date, row };
  }
  return {
    scope: 'fetched_window_before_count',
    inspectedRows: rows.length,
    excludedRows: excluded.length,
    latestExcludedRecordAt: latest?.date ?? null,
    latestExcludedFields: latest ? invalidOhlcFields(latest.row) : [],
    reason: excluded.length > 0 ? 'missing_or_non_finite_ohlc' : null,
  };
}
