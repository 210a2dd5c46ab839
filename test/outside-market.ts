// For tests of whole processes: the market-data services of the outside world, answering in their documented forms.
import { outsideWorld, type OutsideRequest } from '@corvask/testing/outside-world.ts';
import { statistics } from './outside-statistics.ts';

/** Prices move with the day, so that charts are not flat; EUR is worth this in USD. */
export const euroInDollars = 1.25;
const dayS = 86_400;

export const outsideMarket = () => outsideWorld(marketAnswer);

const coinPrices = ['BTC-PERPETUAL', 'BTC-27DEC49', 'BTC-27DEC49-100-C'].map((instrument_name, index) => ({
  instrument_name,
  mark_price: 100 + 10 * index,
}));
const coinFuture = {
  instrument_name: 'BTC-27DEC49',
  base_currency: 'BTC',
  quote_currency: 'USD',
  contract_size: 10,
  expiration_timestamp: Date.UTC(2049, 11, 27, 8),
};

export function marketAnswer(request: Pick<OutsideRequest, 'url'>): unknown {
  const { url } = request;
  const { host, pathname, searchParams: query } = url;
  if (host === 'finance.yahoo.com')
    return new Response('', {
      // In Europe the page sends as many headers as this.
      headers: { 'set-cookie': 'A3=visit; Max-Age=3600; Domain=.yahoo.com; Path=/', 'content-security-policy': 'x'.repeat(34_000) },
    });
  if (pathname.endsWith('/getcrumb')) return new Response('crumb');
  if (host.endsWith('.finance.yahoo.com')) return yahoo(pathname, query);
  if (host === 'www.sec.gov') return { fields: ['cik', 'name', 'ticker', 'exchange'], data: [[320193, 'Apple Inc.', 'AAPL', 'Nasdaq']] };
  if (host === 'www.deribit.com') return { result: pathname.endsWith('/get_instruments') ? [coinFuture] : coinPrices };
  return statistics(request);
}

function yahoo(pathname: string, query: URLSearchParams): unknown {
  const [, , , kind = ''] = pathname.split('/');
  const symbol = decodeURIComponent(pathname.split('/').at(-1) ?? '');
  if (kind === 'chart') return chart(Number(query.get('period1')), Number(query.get('period2')), query.get('interval') ?? '1d');
  if (kind === 'search') {
    const quotes = [
      { symbol: 'AAPL', longname: 'Apple Inc.', quoteType: 'EQUITY', exchDisp: 'NASDAQ' },
      { symbol: 'BOTZ', longname: 'Robotics ETF', quoteType: 'ETF', exchDisp: 'NASDAQ' },
      { symbol: 'BTC-USD', shortname: 'Bitcoin USD', quoteType: 'CRYPTOCURRENCY' },
      { symbol: 'EURUSD=X', shortname: 'EUR/USD', quoteType: 'CURRENCY' },
    ];
    const word = query.get('q')?.toLowerCase() ?? '';
    return { quotes: quotes.filter((quote) => JSON.stringify(quote).toLowerCase().includes(word)) };
  }
  if (kind === 'quote') {
    const prices: Record<string, number> = { 'EURUSD=X': euroInDollars, 'USDEUR=X': 1 / euroInDollars };
    const symbols = query.get('symbols')?.split(',') ?? [];
    return {
      quoteResponse: { result: symbols.flatMap((pair) => (prices[pair] ? [{ symbol: pair, regularMarketPrice: prices[pair] }] : [])) },
    };
  }
  if (kind === 'screener') {
    const quote = {
      symbol: 'AAPL',
      longName: 'Apple Inc.',
      regularMarketPrice: 100,
      regularMarketChangePercent: -1.5,
      marketCap: 3_000_000_000,
      currency: 'USD',
      regularMarketVolume: 30,
      averageDailyVolume3Month: 20,
    };
    return { finance: { result: [{ quotes: [quote] }] } };
  }
  if (kind === 'quoteSummary') {
    const topHoldings = {
      holdings: [{ symbol: 'AAPL', holdingName: 'Apple Inc.', holdingPercent: 0.2 }],
      sectorWeightings: [{ technology: 0.3 }],
    };
    const insiderTransactions = { transactions: [{ filerName: 'Ann', shares: 3 }] };
    const financialData = { targetMeanPrice: 110, financialCurrency: 'USD' };
    const price = { longName: `${symbol} Inc.`, currency: 'USD' };
    return {
      quoteSummary: { result: [{ price, topHoldings, insiderTransactions, financialData, defaultKeyStatistics: { sharesShort: 7 } }] },
    };
  }
  if (pathname.includes('/timeseries/')) {
    const value = { asOfDate: '2025-09-30', currencyCode: 'USD', reportedValue: { raw: 7 } };
    return { timeseries: { result: [{ meta: { type: ['annualNetIncome'] }, annualNetIncome: [value] }] } };
  }
  return new Response('', { status: 404 });
}

/** A bar at each full interval of the window. */
function chart(from: number, to: number, interval: string) {
  const step = { '1m': 60, '5m': 300, '15m': 900, '30m': 1800, '1h': 3600, '1d': dayS, '1wk': 7 * dayS }[interval] ?? dayS;
  const monday = 4 * dayS; // since 1970 began on a Thursday
  const first = Math.ceil((from - monday) / step) * step + monday;
  const timestamp = Array.from({ length: Math.max(0, Math.ceil((to - first) / step)) }, (_, index) => first + index * step);
  const close = timestamp.map((seconds) => 100 + Math.round(10 * Math.sin(seconds / dayS)));
  const quote = {
    open: close,
    high: close.map((price) => price + 1),
    low: close.map((price) => price - 1),
    close,
    volume: close.map(() => 1000),
  };
  return { chart: { result: [{ meta: { exchangeTimezoneName: 'UTC', currency: 'USD' }, timestamp, indicators: { quote: [quote] } }] } };
}
