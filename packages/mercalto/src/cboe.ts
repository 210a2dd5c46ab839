// Cboe's best-known indices. There is no public list of them for programs, and they rarely change.
import * as z from 'zod';
import { supply, type Provider } from './provider.ts';
import { optionalText } from './query-fields.ts';

const volatility = (of: string, days = '30-day') => `expected ${days} volatility of ${of}`;
const strategy = 'benchmark of an options strategy';

/** Those with a "^" are written as "yfinance" does, which has prices of most. Not each is confirmed by an answer yet. */
const indices: readonly [symbol: string, name: string, description: string][] = [
  ['^VIX', 'Cboe Volatility Index', volatility('the S&P 500')],
  ['^VIX9D', 'Cboe 9-Day Volatility Index', volatility('the S&P 500', '9-day')],
  ['^VIX3M', 'Cboe 3-Month Volatility Index', volatility('the S&P 500', '3-month')],
  ['^VIX6M', 'Cboe 6-Month Volatility Index', volatility('the S&P 500', '6-month')],
  ['^VIX1Y', 'Cboe 1-Year Volatility Index', volatility('the S&P 500', '1-year')],
  ['^VVIX', 'Cboe VIX of VIX Index', volatility('the VIX')],
  ['^SKEW', 'Cboe SKEW Index', 'price of protection against a crash of the S&P 500'],
  ['^VXN', 'Cboe Nasdaq-100 Volatility Index', volatility('the Nasdaq-100')],
  ['^RVX', 'Cboe Russell 2000 Volatility Index', volatility('the Russell 2000')],
  ['^VXD', 'Cboe DJIA Volatility Index', volatility('the Dow Jones Industrial Average')],
  ['^GVZ', 'Cboe Gold ETF Volatility Index', volatility('gold (GLD)')],
  ['^OVX', 'Cboe Crude Oil ETF Volatility Index', volatility('crude oil (USO)')],
  ['^EVZ', 'Cboe EuroCurrency ETF Volatility Index', volatility('the euro')],
  ['^IRX', '13-Week Treasury Bill Yield', 'interest rate'],
  ['^FVX', '5-Year Treasury Yield', 'interest rate'],
  ['^TNX', '10-Year Treasury Yield', 'interest rate'],
  ['^TYX', '30-Year Treasury Yield', 'interest rate'],
  ['^GSPC', 'S&P 500 Index (SPX)', 'shares of 500 large US companies'],
  ['^NDX', 'Nasdaq-100 Index', 'shares of the 100 largest companies of Nasdaq'],
  ['^RUT', 'Russell 2000 Index', 'shares of small US companies'],
  ['^DJI', 'Dow Jones Industrial Average', 'shares of 30 large US companies'],
  ['^XSP', 'Mini-SPX Index', 'a tenth of the S&P 500'],
  ['^OEX', 'S&P 100 Index', 'shares of 100 large US companies'],
  ['BXM', 'S&P 500 BuyWrite Index', strategy],
  ['BXMD', 'S&P 500 30-Delta BuyWrite Index', strategy],
  ['BXMC', 'S&P 500 Conditional BuyWrite Index', strategy],
  ['BXMH', 'S&P 500 Half BuyWrite Index', strategy],
  ['BXMW', 'S&P 500 Multi-Week BuyWrite Index', strategy],
  ['BXY', 'S&P 500 2% OTM BuyWrite Index', strategy],
  ['BXN', 'Nasdaq-100 BuyWrite Index', strategy],
  ['BXD', 'DJIA BuyWrite Index', strategy],
  ['BXR', 'Russell 2000 BuyWrite Index', strategy],
  ['PUT', 'S&P 500 PutWrite Index', strategy],
  ['PUTR', 'Russell 2000 PutWrite Index', strategy],
  ['PPUT', 'S&P 500 5% Put Protection Index', strategy],
  ['PPUT3M', 'S&P 500 Tail Risk Index', strategy],
  ['CLL', 'S&P 500 95-110 Collar Index', strategy],
  ['CLLZ', 'S&P 500 Zero-Cost Put Spread Collar Index', strategy],
  ['CMBO', 'S&P 500 Covered Combo Index', strategy],
  ['BFLY', 'S&P 500 Iron Butterfly Index', strategy],
  ['CNDR', 'S&P 500 Iron Condor Index', strategy],
  ['LOVOL', 'Low Volatility Index', strategy],
];

export const cboe = (): Provider => ({
  name: 'cboe',
  website: 'https://www.cboe.com',
  models: {
    IndexSearch: supply(z.object({ query: optionalText }), async ({ query = '' }) => {
      const words = query.toLowerCase().split(/\s+/);
      const isExact = (symbol: string) => symbol.replace('^', '').toLowerCase() === query.toLowerCase().replace('^', '');
      return indices
        .filter((index) => words.every((word) => index.join(' ').toLowerCase().includes(word)))
        .map(([symbol, name, description]) => ({ symbol, name, description }))
        .toSorted((a, b) => Number(isExact(b.symbol)) - Number(isExact(a.symbol)));
    }),
  },
});
