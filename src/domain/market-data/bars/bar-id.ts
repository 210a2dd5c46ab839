// A bar id names a source and its instrument: "yfinance|AAPL" at a vendor, "<account id>|<native key>" at a trading account.

export interface BarIdParts {
  sourceId: string;
  /** May hold further "|". */
  nativeSymbol: string;
}

export const formatBarId = ({ sourceId, nativeSymbol }: BarIdParts): string => `${sourceId}|${nativeSymbol}`;

export function parseBarId(barId: string): BarIdParts | undefined {
  const split = barId.indexOf('|');
  if (split < 1 || split === barId.length - 1) return undefined;
  return { sourceId: barId.slice(0, split), nativeSymbol: barId.slice(split + 1) };
}

/** Venues write a ":" into the symbols of futures, perpetuals and options. */
export const isDerivativeBarId = (barId: string): boolean => parseBarId(barId)?.nativeSymbol.includes(':') ?? false;
