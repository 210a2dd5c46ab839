import type { Row } from '@corvask/mercalto/provider.ts';
import type { MarketDataClients } from '../clients/market-data-clients.ts';
import type { BarAssetClass } from './bar.ts';
import { startDateFor, type CheckedWindow } from './bar-window.ts';
import { addDays } from './day.ts';

export interface PriceClients {
  equity: Pick<MarketDataClients['equity'], 'getHistorical'>;
  crypto: Pick<MarketDataClients['crypto'], 'getHistorical'>;
  currency: Pick<MarketDataClients['currency'], 'getHistorical'>;
  commodity: Pick<MarketDataClients['commodity'], 'getSpotPrices'>;
}

export interface VendorInstrument {
  provider: string;
  assetClass: BarAssetClass;
  symbol: string;
}

const withoutFourHours = new Set(['yfinance', 'eastmoney', 'twse']);
/** Both give the bars of the first. */
const yfinanceVendors = new Set(['yfinance', 'twse']);
/** How many days they keep bars below a day. */
const daysOfHistory = new Map(Object.entries({ '1m': 7, '5m': 59, '15m': 59, '30m': 59, '1h': 729 }));

/** Asks a vendor; refuses what it is known not to have. */
export async function fetchVendorBars(
  clients: PriceClients,
  { provider, assetClass, symbol }: VendorInstrument,
  window: CheckedWindow,
  today: string,
): Promise<Row[]> {
  const { interval, end } = window;
  if (interval === '4h' && withoutFourHours.has(provider)) {
    throw new Error(`${provider} does not supply 4h bars; request 1h and aggregate locally, or choose a source supporting 4h`);
  }
  if (interval === '1w' && provider === 'fmp') {
    throw new Error('fmp does not supply 1w bars; request 1d and aggregate locally');
  }
  const request = {
    symbol,
    start_date: availableStart(provider, window, today),
    provider,
    ...(end !== undefined && { end_date: end }),
  };
  if (assetClass !== 'commodity') return clients[assetClass].getHistorical({ ...request, interval });
  if (interval !== '1d') {
    throw new Error('Commodity vendor bars support only 1d; choose an explicit broker source for other intervals');
  }
  return clients.commodity.getSpotPrices(request);
}

/** The window's start, moved up to what the vendor still has; a start that the caller gave is never moved. */
function availableStart(provider: string, window: CheckedWindow, today: string): string {
  const { interval, start, end } = window;
  const requestedStart = startDateFor(window, today);
  const days = yfinanceVendors.has(provider) ? daysOfHistory.get(interval) : undefined;
  if (days === undefined) return requestedStart;
  const earliest = addDays(today, -days);
  if ((start !== undefined && start < earliest) || (end !== undefined && end < earliest)) {
    throw new Error(
      `${provider} ${interval} history is limited to recent ${days} days; choose a later window, daily bars, or another source`,
    );
  }
  return requestedStart < earliest ? earliest : requestedStart;
}
