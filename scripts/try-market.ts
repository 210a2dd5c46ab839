// Asks each provider of market data a few small things, as the system does, and prints what came. Needs a network; the exit
// status is 1 when something failed. FRED_API_KEY adds the provider that needs a key.
import { errorMessage } from '@corvask/base/error-code.ts';
import { createExecutor } from '@corvask/mercalto/executor.ts';
import type { Row } from '@corvask/mercalto/provider.ts';

const lastWeek = new Date(Date.now() - 7 * 86_400_000).toISOString().slice(0, 10);
const key = process.env['FRED_API_KEY'];
const questions: [provider: string, model: string, params: Row][] = [
  ['yfinance', 'EquityPriceHistorical', { symbol: 'AAPL', start_date: lastWeek }],
  ['yfinance', 'EquityPriceHistorical', { symbol: 'BHP.AX', start_date: lastWeek, interval: '1h' }],
  ['yfinance', 'CryptoPriceHistorical', { symbol: 'BTC-USD', start_date: lastWeek, interval: '1w' }],
  ['yfinance', 'PriceSpot', { symbol: 'gold', start_date: lastWeek }],
  ['yfinance', 'EquitySearch', { query: 'apple', limit: 3 }],
  ['yfinance', 'CurrencySnapshots', { base: 'EUR', counter_currencies: 'USD' }],
  ['yfinance', 'EquityProfile', { symbol: 'AAPL' }],
  ['yfinance', 'EquityFundamentalIncome', { symbol: 'AAPL', limit: 1 }],
  ['yfinance', 'EquityDiscoveryGainers', { limit: 3 }],
  ['yfinance', 'EtfHoldings', { symbol: 'XLK' }],
  ['sec', 'EquitySearch', { query: 'apple' }],
  ['deribit', 'DerivativesFuturesCurve', { symbol: 'BTC' }],
  ['deribit', 'DerivativesFuturesInstruments', {}],
  ['deribit', 'DerivativesOptionsChains', { symbol: 'PAXG' }],
  ...(key ? [['federal_reserve', 'FredSeries', { symbol: 'UNRATE', limit: 1 }] satisfies [string, string, Row]] : []),
];

const { execute } = createExecutor({ fetch });
for (const [provider, model, params] of questions) {
  const name = `${provider} ${model} ${JSON.stringify(params)}`;
  try {
    const rows = await execute(provider, model, params, { ...(key && { federal_reserve_api_key: key }) });
    if (rows.length === 0) throw new Error('no rows');
    console.log(`ok     ${name}\n       ${rows.length} rows, the last: ${JSON.stringify(rows.at(-1)).slice(0, 200)}`);
  } catch (error) {
    process.exitCode = 1;
    console.log(`FAILED ${name}\n       ${errorMessage(error)}`);
  }
}
