import { utaConfigSchema, type UTAConfig } from '#src/core/accounts.ts';

const displayNames = { binance: 'Binance', okx: 'OKX', bybit: 'Bybit' };
export type KeylessDataSource = keyof typeof displayNames;

/** Accounts for exchanges whose public data the owner wants. They are never stored; an id that the owner uses is left alone. */
export function buildKeylessDataUTAs({
  sources,
  existingIds,
}: {
  sources: readonly KeylessDataSource[];
  existingIds: ReadonlySet<string>;
}): UTAConfig[] {
  return [...new Set(sources)]
    .filter((source) => !existingIds.has(`${source}-readonly`))
    .map((source) =>
      utaConfigSchema.parse({
        id: `${source}-readonly`,
        label: `${displayNames[source]} (read-only data)`,
        presetId: 'ccxt-custom',
        presetConfig: { exchange: source },
        keyless: true,
        readOnly: true,
        editable: false,
      }),
    );
}
