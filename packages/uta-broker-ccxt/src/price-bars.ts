import { barCountOf, newestBars } from '@corvask/uta-protocol/bar-count.ts';
import type { HistoricalBar, HistoricalBarParams } from '@corvask/uta-protocol/broker.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { ExchangeClient } from './exchange-client.ts';

const defaultPageSize = 100;
/** Reading ends at a request that brings no bars. Fewer could all fall into a pause without a trade. */
const minBarsPerRequest = 50;

/** Reads backwards from the end, so that a limit leaves the newest. An exchange may leave out times without a trade. */
export async function readBars(
  client: ExchangeClient,
  symbol: string,
  { interval = '1d', start, end = new Date(), limit }: HistoricalBarParams,
): Promise<HistoricalBar[]> {
  const { exchange } = client;
  if (exchange.has['fetchOHLCV'] !== true || exchange.timeframes?.[interval] === undefined) {
    throw new BrokerError('CONFIG', `${exchange.name} has no bars of ${interval}`);
  }
  const step = exchange.parseTimeframe(interval) * 1000;
  const page = Number(exchange.featureValue(symbol, 'fetchOHLCV', 'limit') ?? defaultPageSize);
  const from = start?.getTime() ?? 0;
  const wantedCount = barCountOf({ start, limit });
  const bars = new Map<number, HistoricalBar>();
  let until = end.getTime() + 1;
  while (bars.size < wantedCount && until > from) {
    const count = Math.min(page, Math.max(minBarsPerRequest, wantedCount - bars.size));
    const since = Math.max(from, until - count * step);
    const rows = await client.read(`bars ${symbol} ${interval} ${since} ${until}`, (library) =>
      library.fetchOHLCV(symbol, interval, since, count, { until }),
    );
    const rowsInRange = rows.filter(([time]) => Number(time) >= since && Number(time) < until);
    for (const [time, open, high, low, close, volume] of rowsInRange) {
      const values = { open: String(open), high: String(high), low: String(low), close: String(close), volume: String(volume ?? 0) };
      bars.set(Number(time), { timestamp: new Date(Number(time)), ...values });
    }
    if (rowsInRange.length === 0) break; // before its first day
    until = since;
  }
  return newestBars(bars.values(), wantedCount);
}
