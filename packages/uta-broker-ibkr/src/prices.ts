// Quotes and bars, as far as the account has subscribed to them: the gateway gives delayed ones for the others.
import type { Clock } from '@corvask/base/clock.ts';
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import { barCountOf, newestBars } from '@corvask/uta-protocol/bar-count.ts';
import type { HistoricalBar, HistoricalBarParams, Quote } from '@corvask/uta-protocol/broker.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { BarSizeSetting, EventName, MarketDataType } from '@stoqey/ib';
import type { GatewayLink } from './gateway-link.ts';
import { GatewayRefusal } from './gateway-session.ts';
import { utcTime } from './order-form.ts';

/** The gateway's numbers of what a tick tells, live and delayed. */
const tickNames: Record<number, 'bid' | 'ask' | 'last' | 'close' | 'volume'> = {
  1: 'bid',
  2: 'ask',
  4: 'last',
  8: 'volume',
  9: 'close',
  66: 'bid',
  67: 'ask',
  68: 'last',
  74: 'volume',
  75: 'close',
};
const delayedTicks = new Set([66, 67, 68, 75]);
/** When the last price was traded, live and delayed. */
const timeTicks = new Set([45, 88]);
/** After the first price the others follow soon, if there are any. The gateway itself ends a snapshot after 11 s. */
const trickleMs = 1000;
const quoteLimitMs = 15_000;

export async function readQuote(link: GatewayLink, contract: Contract, clock: Clock): Promise<Quote> {
  const { conId, exchange } = contract;
  let tradedAt: number | undefined;
  let isDelayed = false;
  const values = await link.ask<Map<string, number>>(
    ({ api, id, onAnswer, end }) => {
      const tickValues = new Map<string, number>();
      const finish = () => {
        api.cancelMktData(id); // it would go on counting against the account's limit
        end(tickValues);
      };
      let isTrickling = false;
      const note = (kind: number, value: number | undefined) => {
        const name = tickNames[kind];
        // -1 means that there is none.
        if (name === undefined || value === undefined || value < 0) return;
        tickValues.set(name, value);
        isDelayed ||= delayedTicks.has(kind);
        if (['bid', 'ask', 'last', 'volume'].every((wanted) => tickValues.has(wanted))) finish();
        else if (name !== 'volume' && !isTrickling) clock.after(trickleMs, finish);
        isTrickling ||= name !== 'volume';
      };
      onAnswer(EventName.tickPrice, note);
      onAnswer(EventName.tickSize, note);
      onAnswer(EventName.tickString, (kind: number, value: string) => {
        if (timeTicks.has(kind)) tradedAt = Number(value) * 1000 || undefined;
      });
      onAnswer(EventName.tickSnapshotEnd, () => end(tickValues));
      api.reqMarketDataType(MarketDataType.DELAYED);
      api.reqMktData(id, { conId, exchange }, '', true, false);
    },
    { limitMs: quoteLimitMs },
  );
  const last = values.get('last') ?? values.get('close') ?? values.get('bid') ?? values.get('ask');
  if (last === undefined)
    throw new BrokerError('UNKNOWN', `The broker gives no prices for ${contract.symbol || conId}: is there a subscription?`);
  const fieldOf = (name: string) => values.get(name) && { [name]: String(values.get(name)) };
  const isClose = !['last', 'bid', 'ask'].some((name) => values.has(name));
  return {
    contract: copyContract(contract),
    last: String(last),
    ...fieldOf('bid'),
    ...fieldOf('ask'),
    volume: String(values.get('volume') ?? 0),
    timestamp: new Date(tradedAt ?? clock.now()),
    ...((isDelayed || isClose) && { isDelayed: true }),
  };
}

/** How the gateway calls them, and how much of them it gives at once. */
const intervals: Record<string, [name: BarSizeSetting, page: string]> = {
  '1m': [BarSizeSetting.MINUTES_ONE, '1 D'],
  '5m': [BarSizeSetting.MINUTES_FIVE, '1 W'],
  '15m': [BarSizeSetting.MINUTES_FIFTEEN, '2 W'],
  '30m': [BarSizeSetting.MINUTES_THIRTY, '1 M'],
  '1h': [BarSizeSetting.HOURS_ONE, '1 M'],
  '4h': [BarSizeSetting.HOURS_FOUR, '1 M'],
  '1d': [BarSizeSetting.DAYS_ONE, '1 Y'],
  '1w': [BarSizeSetting.WEEKS_ONE, '5 Y'],
};
const barsLimitMs = 40_000;
const dataServiceErrorCode = 162;

/** Reads backwards from the end, so that a limit leaves the newest. */
export async function readBars(
  link: GatewayLink,
  { conId, exchange, secType }: Contract,
  { interval = '1d', start, end: newest = new Date(), limit }: HistoricalBarParams,
): Promise<HistoricalBar[]> {
  const [size, page] = Object.hasOwn(intervals, interval) ? intervals[interval]! : [];
  if (size === undefined || page === undefined) throw new BrokerError('CONFIG', `The broker has no bars of ${interval}`);
  const what = secType === 'CASH' || secType === 'CFD' ? 'MIDPOINT' : secType === 'CRYPTO' ? 'AGGTRADES' : 'TRADES';
  const from = start?.getTime() ?? -Infinity;
  const wantedCount = barCountOf({ start, limit });
  const bars = new Map<number, HistoricalBar>();
  for (let until = newest.getTime(); bars.size < wantedCount && until >= from;) {
    const answer = link.ask<HistoricalBar[]>(
      ({ api, id, onAnswer, end }) => {
        const rows: HistoricalBar[] = [];
        onAnswer(EventName.historicalData, (time: string, open: number, high: number, low: number, close: number, volume?: number) => {
          if (time.startsWith('finished')) {
            end(rows);
            return;
          }
          const values = { open: String(open), high: String(high), low: String(low), close: String(close) };
          rows.push({ timestamp: timeOf(time), ...values, volume: String(Math.max(volume ?? 0, 0)) });
        });
        api.reqHistoricalData(id, { conId, exchange }, utcTime(until), page, size, what, secType === 'STK' ? 1 : 0, 2, false);
      },
      { limitMs: barsLimitMs },
    );
    const barsOfPage = await answer.catch((error: unknown) => {
      if (error instanceof GatewayRefusal && error.code === dataServiceErrorCode && /no data/i.test(error.message)) return [];
      throw error;
    });
    const inRange = barsOfPage.filter(({ timestamp }) => timestamp.getTime() >= from && timestamp.getTime() <= until);
    for (const bar of inRange) bars.set(bar.timestamp.getTime(), bar);
    const earliest = Math.min(...barsOfPage.map(({ timestamp }) => timestamp.getTime()));
    if (!(earliest <= until)) break; // before its first day
    until = earliest - 1;
  }
  return newestBars(bars.values(), wantedCount);
}

/** Days come as "20240501", everything shorter in seconds since 1970. */
function timeOf(text: string): Date {
  const [, year, month, day] = /^(\d{4})(\d\d)(\d\d)$/.exec(text) ?? [];
  return new Date(year === undefined ? Number(text) * 1000 : Date.UTC(Number(year), Number(month) - 1, Number(day)));
}
