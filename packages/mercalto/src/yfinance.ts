import type { Provider } from './provider.ts';
import { yfinanceBars } from './yfinance-bars.ts';
import { yfinanceCompanies } from './yfinance-companies.ts';
import { yfinanceLists } from './yfinance-lists.ts';
import type { YfinanceSession } from './yfinance-session.ts';

export const yfinance = (session: YfinanceSession): Provider => ({
  name: 'yfinance',
  website: 'https://finance.yahoo.com',
  vendorMeta: {
    coverage: 'Shares, funds and indices of most exchanges of the world, crypto, currencies and commodity futures; delayed.',
    howToUse:
      'Search by ticker or English name. US tickers are bare (AAPL, BRK-B), others carry the exchange (7203.T, SAP.DE, 2330.TW, 600519.SS), crypto reads BTC-USD, currencies EURUSD=X.',
  },
  models: { ...yfinanceBars(session), ...yfinanceCompanies(session), ...yfinanceLists(session) },
});
