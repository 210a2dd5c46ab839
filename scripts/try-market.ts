// Asks each provider of market data a few small things, as the system does, and prints what came. Needs a network; the exit
// status is 1 when something failed. FRED_API_KEY, FMP_API_KEY and others of the kind add the providers that need a key.
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { createExecutor } from '@corvask/mercalto/executor.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import { setTimeout as pause } from 'node:timers/promises';
import { sdkKeyMapping } from '#src/domain/market-data/credentials.ts';

/**
 * A calendar day in UTC, as `YYYY-MM-DD`. It is reckoned from the present, so that the questions
 * ask for fresh data whenever the script runs.
 */
const lastWeek = new Date(Date.now() - 7 * 86_400_000).toISOString().slice(0, 10);
const nextWeek = new Date(Date.now() + 7 * 86_400_000).toISOString().slice(0, 10);
/**
 * The first of January of the year before, so at least one whole year lies between it and today,
 * and less than two.
 */
const lastYear = `${new Date().getUTCFullYear() - 1}-01-01`;
const countries = { country: 'united_states,australia,china', start_date: lastYear };
/**
 * The loop below works through this list and may add to its end, so it is more than a constant
 * table. A model that stands here twice for one provider is asked with other params. Each model of
 * `createProviders` needs at least one entry, or the test of this script fails.
 */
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
  ['yfinance', 'CurrencyPriceHistorical', { symbol: 'EURUSD=X', start_date: lastWeek }],
  ['yfinance', 'IndexPriceHistorical', { symbol: '^GSPC', start_date: lastWeek }],
  ['yfinance', 'EtfHistorical', { symbol: 'VUSA.L', start_date: lastWeek }],
  ['yfinance', 'EquityFundamentalMetrics', { symbol: 'VOD.L' }],
  ['yfinance', 'EquityOwnershipShareStatistics', { symbol: 'GME' }],
  ['yfinance', 'EquityEstimatesConsensus', { symbol: 'TSM' }],
  ['yfinance', 'EquityFundamentalBalance', { symbol: 'AAPL', limit: 1 }],
  ['yfinance', 'EquityFundamentalCash', { symbol: 'AAPL', limit: 1 }],
  ['yfinance', 'EquityOwnershipInsiderTrading', { symbol: 'AAPL', limit: 1 }],
  ['yfinance', 'EtfInfo', { symbol: 'VUSA.L' }],
  ['yfinance', 'EtfSectors', { symbol: 'SPY' }],
  ['yfinance', 'EtfSearch', { query: 'robotics' }],
  ['yfinance', 'CryptoSearch', { query: 'bitcoin' }],
  ['yfinance', 'CurrencySearch', { query: 'EURUSD' }],
  ['yfinance', 'EquityDiscoveryLosers', { limit: 1 }],
  ['yfinance', 'EquityDiscoveryActive', { limit: 1 }],
  ['yfinance', 'EquityDiscoveryUndervaluedLargeCaps', { limit: 1 }],
  ['yfinance', 'EquityDiscoveryUndervaluedGrowth', { limit: 1 }],
  ['yfinance', 'EquityDiscoveryAggressiveSmallCaps', { limit: 1 }],
  ['yfinance', 'EquityDiscoveryGrowthTech', { limit: 1 }],
  ['sec', 'EquitySearch', { query: 'apple' }],
  ['deribit', 'DerivativesFuturesCurve', { symbol: 'BTC' }],
  ['deribit', 'DerivativesFuturesInstruments', {}],
  ['deribit', 'DerivativesOptionsChains', { symbol: 'PAXG' }],
  ['yfinance', 'EquityFundamentalRatios', { symbol: 'AAPL', ttm: 'include' }],
  ['federal_reserve', 'FredSearch', { query: 'unemployment', limit: 1 }],
  ['federal_reserve', 'FredSeries', { symbol: 'UNRATE', limit: 1 }],
  ['federal_reserve', 'CentralBankHoldings', {}],
  ['federal_reserve', 'PrimaryDealerPositioning', { start_date: lastYear }],
  ['federal_reserve', 'FomcDocuments', {}],
  ['federal_reserve', 'FredRegional', { symbol: 'WIPCPI' }],
  ['federal_reserve', 'FredRegional', { symbol: 'WIPCPI', region_type: 'county' }],
  ['oecd', 'Cpi', { ...countries, transform: 'yoy' }],
  ['oecd', 'Cpi', { ...countries, transform: 'period' }],
  ['oecd', 'RetailPrices', countries],
  ['oecd', 'InterestRates', { ...countries, duration: 'short' }],
  ['oecd', 'InterestRates', { ...countries, duration: 'long' }],
  ['oecd', 'SharePriceIndex', countries],
  ['oecd', 'CompositeLeadingIndicator', { start_date: lastYear }],
  ['oecd', 'HousePriceIndex', countries],
  ['imf', 'ShippingChokepointVolume', { chokepoint: 'bab el-mandeb' }],
  ['imf', 'ShippingPortInfo', { port: 'rotterdam' }],
  ['imf', 'ShippingPortVolume', { port: 'rotterdam' }],
  ['multpl', 'IndexSp500Multiples', { series_name: 'pe_month,shiller_pe_month,earnings_yield_month,dividend_yield_month' }],
  ['eia', 'ShortTermEnergyOutlook', { category: 'gasoline_price' }],
  ['eia', 'PetroleumStatusReport', { category: 'refinery_utilization' }],
  ['bls', 'BlsSeries', { symbol: 'LNS14000000' }],
  ['bls', 'BlsSearch', { query: 'inflation' }],
  ['ecb', 'BalanceOfPayments', {}],
  ['cboe', 'IndexSearch', { query: 'vix' }],
  ['twse', 'EquitySearch', { query: '台積電' }],
  ['twse', 'EquityPriceHistorical', { symbol: '2330.TW', start_date: lastWeek }],
  ['twse', 'EquityProfile', { symbol: '2330.TW' }],
  ['twse', 'EquityFundamentalMetrics', { symbol: '2330.TW' }],
  ['eastmoney', 'EquityPriceHistorical', { symbol: '600519.SS', start_date: lastWeek }],
  ['eastmoney', 'EquitySearch', { query: '茅台' }],
  ['fmp', 'EquityCalendarEarnings', { symbol: 'AAPL' }],
  ['fmp', 'EquityCalendarEarnings', { start_date: lastWeek, end_date: nextWeek }],
  ['fmp', 'EquityCalendarIpo', { start_date: lastWeek, end_date: nextWeek }],
  ['fmp', 'EquityCalendarDividend', { start_date: lastWeek, end_date: nextWeek }],
  ['fmp', 'EquityFundamentalRatios', { symbol: 'AAPL', ttm: 'only' }],
  ['fmp', 'EquityFundamentalRatios', { symbol: 'AAPL' }],
  ['fmp', 'EquityProfile', { symbol: 'AAPL' }],
  ['fmp', 'EquityOwnershipInsiderTrading', { symbol: 'AAPL' }],
  ['fmp', 'EtfHoldings', { symbol: 'XLK' }],
  ['fmp', 'EtfSectors', { symbol: 'SPY' }],
  ['econdb', 'AvailableIndicators', {}],
  ['intrinio', 'EquitySearch', { query: 'AAPL', limit: 1 }],
];
/**
 * Turns the names of the mapping into variables of the environment: a name `fred` is read from
 * `FRED_API_KEY` and stored under the field that the mapping gives for it. A variable that is not
 * set gives an empty string, so that each field is there; the question is asked all the same, and
 * the answer `key_missing` is what tells it apart.
 */
const credentials = Object.fromEntries(
  Object.entries(sdkKeyMapping).map(([name, field]) => [field, process.env[`${name.toUpperCase()}_API_KEY`] ?? '']),
);

/**
 * One executor serves all the questions, so whatever it keeps between calls is shared by them.
 */
const { execute } = createExecutor({ fetch });
// The questions are asked one after another. `for…of` looks at the length of the array at each
// step, and so it also reaches the questions that are pushed during the loop.
for (const [provider, model, params] of questions) {
  const name = `${provider} ${model} ${JSON.stringify(params)}`;
  try {
    // All credentials go along with each question, whichever provider it is for.
    const rows = await execute(provider, model, params, credentials);
    // An answer without rows is a failure too. It is thrown inside the `try`, so that it is
    // printed and counted in the same place as an error of the provider.
    if (rows.length === 0) throw new Error('no rows');
    // Each of the three labels fills seven characters, so the names stand in one column. The
    // second line has to begin with blanks: the test takes what does not for the name of a
    // question. Only 200 characters of the last row are shown, which may cut its JSON anywhere.
    console.log(`ok     ${name}\n       ${rows.length} rows, the last: ${JSON.stringify(rows.at(-1)).slice(0, 200)}`);
  } catch (error) {
    // A key that the user has not given is no failure: the question is named and the exit status
    // stays as it is.
    if (errorCode(error) === 'key_missing') {
      console.log(`no key ${name}`);
      continue;
    }
    // The provider asks for patience. The question is put behind those that are left, which gives
    // it more time than the two seconds alone, and nothing is printed until it has a final answer.
    if (errorCode(error) === 'not_ready') {
      await pause(2000);
      questions.push([provider, model, params]);
      continue;
    }
    // Sets only the status and does not exit, so that one failure does not keep the other
    // questions from being asked.
    process.exitCode = 1;
    console.log(`FAILED ${name}\n       ${errorMessage(error)}`);
  }
}
