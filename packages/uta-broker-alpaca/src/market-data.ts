// Quotes, bars and order books. Prices come as numbers here, and leave as the digits that Alpaca wrote.
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import { barCountOf } from '@corvask/uta-protocol/bar-count.ts';
import type { HistoricalBar, HistoricalBarParams, Quote } from '@corvask/uta-protocol/broker.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { marketData } from '@alpacahq/alpaca-trade-api/rest';
import { Decimal } from 'decimal.js';
import type { AlpacaClient } from './alpaca-client.ts';
import { symbolOf } from './instruments.ts';

const isCoin = ({ secType }: Contract): boolean => secType === 'CRYPTO';
/**
 * Writes small numbers out in full: 1e-7 becomes "0.0000001", where `String` would give "1e-7".
 */
const digits = (amount: number): string => new Decimal(amount).toFixed();

export async function readQuote(client: AlpacaClient, contract: Contract): Promise<Quote> {
  const symbol = symbolOf(contract);
  // An unknown share may end in a 404, which `find` turns into undefined; a coin may be absent
  // from the answer's map. Both end in the same error below.
  const snapshot = await client.find<marketData.StockSnapshot | marketData.CryptoSnapshot | undefined>(async ({ marketData: data }) =>
    isCoin(contract)
      ? (await data.crypto.cryptoSnapshots({ loc: 'us', symbols: symbol })).snapshots[symbol]
      : data.stocks.stockSnapshotSingle({ symbol, feed: 'iex' }),
  );
  const { latestTrade: trade, latestQuote: quote, dailyBar } = snapshot ?? {};
  if (trade === undefined) throw new BrokerError('UNKNOWN', `Alpaca has no price of ${symbol}`);
  // The time is that of the last trade, not of this reading, so a quote can be old when nothing is
  // traded. Without a daily bar the volume is "0".
  return {
    contract: copyContract(contract),
    last: digits(trade.p),
    // 0 where there is no offer.
    ...(quote?.bp && { bid: digits(quote.bp) }),
    ...(quote?.ap && { ask: digits(quote.ap) }),
    volume: digits(dailyBar?.v ?? 0),
    timestamp: new Date(trade.t),
  };
}

/**
 * An interval that isn't listed gives undefined, which `readBars` reports before it asks Alpaca
 * anything.
 */
const timeframes = new Map(
  Object.entries({ '1m': '1Min', '5m': '5Min', '15m': '15Min', '30m': '30Min', '1h': '1Hour', '4h': '4Hour', '1d': '1Day', '1w': '1Week' }),
);
const maxBarsPerPage = 10_000;
/**
 * Stands in for a missing start, so the request always carries one.
 */
const beforeAllBars = new Date('2015-01-01T00:00:00Z');

/** Newest first, so that a limit leaves the newest. */
export async function readBars(
  client: AlpacaClient,
  contract: Contract,
  { interval = '1d', start, end, limit }: HistoricalBarParams,
): Promise<HistoricalBar[]> {
  const timeframe = timeframes.get(interval);
  if (timeframe === undefined) throw new BrokerError('CONFIG', `Alpaca has no bars of ${interval}`);
  const symbol = symbolOf(contract);
  // Bounds both the size of each page and the number of rounds.
  const wantedCount = barCountOf({ start, limit });
  const bars: HistoricalBar[] = [];
  let pageToken: string | null | undefined;
  do {
    // Built anew for each page, since the token and the rest still wanted change. For 25,000 bars
    // the limits are 10,000, 10,000 and 5,000 if the pages come back full.
    const request = {
      timeframe,
      start: start ?? beforeAllBars,
      ...(end && { end }),
      limit: Math.min(maxBarsPerPage, wantedCount - bars.length),
      sort: 'desc' as const,
      ...(pageToken && { pageToken }),
    };
    const { rows, nextPageToken } = await client.read(async ({ marketData: data }) => {
      // Shares answer with one list, adjusted for splits; coins answer with lists by symbol. Both
      // are brought to the same shape, so the loop needn't know which it reads.
      if (!isCoin(contract)) {
        const page = await data.stocks.stockBarSingle({ symbol, feed: 'iex', adjustment: 'split', ...request });
        return { rows: page.bars, nextPageToken: page.nextPageToken };
      }
      const page = await data.crypto.cryptoBars({ loc: 'us', symbols: symbol, ...request });
      return { rows: page.bars[symbol], nextPageToken: page.nextPageToken };
    });
    // A symbol without bars may have no list at all, which counts as an empty page.
    for (const { t, o, h, l, c, v } of rows ?? []) {
      bars.push({ timestamp: new Date(t), open: digits(o), high: digits(h), low: digits(l), close: digits(c), volume: digits(v) });
    }
    // A page may hold fewer bars than asked for, so the token decides whether more follow. The
    // loop ends without one, or once enough bars are there.
    pageToken = nextPageToken;
  } while (pageToken && bars.length < wantedCount);
  // Pages arrive newest first, and callers get the oldest first.
  return bars.toReversed();
}

export async function readOrderBook(client: AlpacaClient, contract: Contract, limit: number) {
  if (!isCoin(contract)) throw new BrokerError('CONFIG', 'Alpaca has order books of coins only');
  const symbol = symbolOf(contract);
  const { orderbooks } = await client.read((api) => api.marketData.crypto.cryptoLatestOrderbooks({ loc: 'us', symbols: symbol }));
  const book = orderbooks[symbol];
  if (book === undefined) throw new BrokerError('UNKNOWN', `Alpaca has no order book of ${symbol}`);
  // Keeps Alpaca's order of levels and takes the first `limit` of each side, as pairs of price and
  // size in plain digits.
  const levels = (side: marketData.CryptoOrderbookEntry[]) => side.slice(0, limit).map(({ p, s }) => [digits(p), digits(s)]);
  return { bids: levels(book.b), asks: levels(book.a), timestamp: new Date(book.t) };
}
