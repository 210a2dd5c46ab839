// Chinese shares, by the addresses that the website of "eastmoney" reads for itself. Nothing of them is documented.
import * as z from 'zod';
import { eastmoneyRequests, type AskEastmoney } from './eastmoney-requests.ts';
import { EastmoneyShares } from './eastmoney-shares.ts';
import { figureOf } from './figure.ts';
import { dayMs, dayOf, daysBefore, intervalMs, mondayOf } from './periods.ts';
import { unknownFormError } from './provider-requests.ts';
import { supply, type Provider, type ProviderCall, type Supply } from './provider.ts';
import { barsQueryOf, text } from './query-fields.ts';

const intervals = { '1m': '1', '5m': '5', '15m': '15', '30m': '30', '1h': '60', '1d': '101', '1w': '102' } as const;
type Interval = keyof typeof intervals;

/** By what stands behind the point of a symbol. Volumes of the mainland are told in lots of 100 shares; not confirmed by an answer yet. */
const markets = new Map([
  ['SS', { id: '1', currency: 'CNY', lot: 100 }],
  ['SZ', { id: '0', currency: 'CNY', lot: 100 }],
  ['BJ', { id: '0', currency: 'CNY', lot: 100 }],
  ['HK', { id: '116', currency: 'HKD', lot: 1 }],
]);

const barsQuery = barsQueryOf(intervals);
/** Date, open, close, high, low, volume and what was paid for it. */
const barLine = z.string().regex(/^\d{4}-\d\d-\d\d( \d\d:\d\d)?(,[^,]+){6}/, 'no bar');
const barsSchema = z.object({ data: z.object({ klines: z.array(barLine) }).nullable() });

const compactDay = (day: string): string => day.replaceAll('-', '');

function marketOf(symbol: string) {
  const [, code = '', suffix = ''] = /^(\d+)\.([a-z]{2})$/i.exec(symbol) ?? [];
  const market = markets.get(suffix.toUpperCase());
  return market && { ...market, code };
}

async function fetchBars(
  ask: AskEastmoney,
  call: ProviderCall,
  { id, code, currency, lot }: NonNullable<ReturnType<typeof marketOf>>,
  { interval = '1d', ...window }: z.infer<typeof barsQuery>,
) {
  const answer = await ask(
    call,
    'https://push2his.eastmoney.com/api/qt/stock/kline/get',
    {
      secid: `${id}.${id === '116' ? code.padStart(5, '0') : code}`,
      klt: intervals[interval],
      fqt: '1', // a split or a dividend is no fall
      beg: compactDay(window.start_date ?? daysBefore(call.now(), 365)),
      end: compactDay(window.end_date ?? dayOf(call.now() + dayMs)),
      fields1: 'f1,f2,f3',
      fields2: 'f51,f52,f53,f54,f55,f56,f57',
    },
    barsSchema,
  );
  return (answer.data?.klines ?? []).map((line) => {
    const [time = '', open, close, high, low, volume] = line.split(',');
    const lots = figureOf(volume);
    const price = figureOf(close);
    return {
      date: dateOf(time, interval),
      open: figureOf(open) ?? null,
      high: figureOf(high) ?? null,
      low: figureOf(low) ?? null,
      close: price ?? null,
      volume: lots === undefined ? null : lots * lot,
      ...(interval === '1d' && price !== undefined && { adj_close: price }), // dividends are counted already
      currency,
    };
  });
}

/** As other sources date a bar, by its begin: the Monday of a week, and a moment, where this one tells the end in Chinese time. */
function dateOf(time: string, interval: Interval): string {
  const length = intervalMs[interval];
  const at = Date.parse(`${time.replace(' ', 'T')}${length === undefined ? '' : ':00'}Z`);
  if (Number.isNaN(at)) throw unknownFormError('eastmoney', undefined, `a bar of ${interval} at "${time}"`);
  if (length !== undefined) return `${new Date(at - length).toISOString().slice(0, 19)}+08:00`;
  return interval === '1w' ? dayOf(mondayOf(at)) : time;
}

/** `prices` are those of a provider that knows all other shares: the owner may choose this one as his first source. */
export function eastmoney(prices: Supply, cacheDirectory?: string): Provider {
  const ask = eastmoneyRequests();
  const shares = new EastmoneyShares(ask, cacheDirectory);
  return {
    name: 'eastmoney',
    website: 'https://www.eastmoney.com',
    vendorMeta: {
      coverage: 'Shares of mainland China (A-shares), and bars of Hong Kong.',
      howToUse:
        'Search by code (600519) or Chinese name (茅台). Symbols read 600519.SS, 000001.SZ or 0700.HK. The first search begins to read the list of shares, which takes two minutes. Bars are adjusted for splits and dividends; those of other shares come from yfinance. Asked too often, it is closed for a while.',
    },
    models: {
      EquitySearch: supply(z.object({ query: text }), ({ query }, call) => shares.search(query, call)),
      EquityPriceHistorical: supply(barsQuery, (query, call) => {
        const market = marketOf(query.symbol);
        return market === undefined ? prices(query, call) : fetchBars(ask, call, market, query);
      }),
    },
  };
}
