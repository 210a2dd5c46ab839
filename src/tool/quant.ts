import { errorMessage } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { runScript } from '../domain/analysis/quant/run-script.ts';
import type { BarMeta, BarService } from '../domain/market-data/bars/bar.ts';

/** The description of the quant language for agents: they know nothing else of it. */
const language = `Run a technical-analysis script over K-lines from explicit sources (barId-keyed). Get barIds from searchBars first (or from searchContracts for broker-only sources).

A script is one or more \`name = bars(...)\` bindings and a final result expression:
  s = bars("alpaca-paper|AAPL", "1d", count=250)
  sma(s.close, 50) - sma(s.close, 200)

bars(barId, interval, count=, asOf=, start=, end=, asset=)
  barId: "{source}|{symbol}" from searchBars — a broker ("alpaca-paper|AAPL"), an opt-in keyless exchange source ("binance-readonly|BTC/USDT") or a vendor ("yfinance|AAPL", "fmp|AAPL"). Prefer a broker or keyless exchange barId for anything time-sensitive: yfinance is a delayed free fallback, and its end-of-day bars can lag a day or two.
  interval: "1m" "5m" "15m" "30m" "1h" "4h" "1d" "1w"
  count: number of most recent bars
  asset: REQUIRED for vendor barIds — "equity", "crypto", "currency" or "commodity" (broker barIds infer it)

Series columns: s.open, s.high, s.low, s.close, s.volume

Functions:
  sma(col, n), ema(col, n), stdev(col), max(col), min(col), sum(col), average(col), median(col)
  rsi(col, n=14), bbands(col, n, k=2), macd(col, fast, slow, signal), atr(high, low, close, n)
  rvol(volume, n=20), obv(close, volume), mfi(high, low, close, volume, n=14), vwap(high, low, close, volume)
  roc(col, n) [% change over n], zscore(col, n) [how extended vs trailing window], slope(col, n) [linreg trend, signed/rankable]
  correlation(col, col) [−1..1], highest(col, n), lowest(col, n) [today included; highest(col, n, 1) is of the n bars before today, for "a new high"]

Indicators return the LATEST value directly (a scalar) — do NOT index them. Only raw columns are series: index them with s.close[-1] (latest), s.close[-n] (n-back). Arithmetic: + - * /.

Panels: batch many computations in one call by returning a dict {"label": expr, ...} or a list [expr, ...]. Each entry must still be a single value (a scalar/record), max 50 entries.
  a = bars("alpaca-paper|AAPL", "1h", count=100)
  b = bars("alpaca-paper|AAPL", "4h", count=100)
  c = bars("alpaca-paper|AAPL", "1d", count=100)
  {"1h": rsi(a.close, 14), "4h": rsi(b.close, 14), "1d": rsi(c.close, 14)}
  → { "1h": 41.2, "4h": 55.8, "1d": 63.1 }

A barId targets one source, so a script can also compare two of them, e.g. as a basis check:
  a = bars("alpaca-paper|AAPL", "1d", count=5)
  b = bars("yfinance|AAPL", "1d", count=5, asset="equity")
  a.close[-1] - b.close[-1]

Returns { value, dataRange } on success, or { error: { kind, message, suggestion } } on failure. Most kinds are script problems to fix. Kind "data-source" means that the fetch itself failed (rate limit, blocked client, network, bad barId) — that is NOT a script bug: do not rewrite the expression, follow the suggestion, and tell the user when data is simply unavailable.

lastBarMayGrow in dataRange means that the time of the newest bar isn't over: its close is the price so far, and rvol compares a part of a day with whole ones.

With dates=true the answer also has the dates of the bars. A single interval keeps the compact dates[barId] and dataRange[barId] keys; one barId fetched at several intervals uses "barId@interval" keys in both maps ("...@1h", "...@4h"), and each dataRange entry carries its interval.`;

/** What a short answer says of a source: where a figure is from, and how old. */
const shortMetaFields = [
  'barId',
  'asOf',
  'freshness',
  'sourceId',
  'interval',
  'bars',
  'from',
  'to',
  'currency',
  'isLatestActual',
  'staleTradingDays',
  'lastBarMayGrow',
  'barCapability',
] as const satisfies (keyof BarMeta)[];

const rangeOf = (meta: BarMeta) => ({
  ...Object.fromEntries(shortMetaFields.map((name) => [name, meta[name]])),
  ...(meta.quality.excludedRows > 0 && { quality: meta.quality }),
  ...(meta.truncatedRows > 0 && { truncatedRows: meta.truncatedRows }),
});

export const createQuantTools = ({ barService }: { barService: BarService }) => ({
  searchBars: defineTool({
    description:
      'Find K-line sources for a symbol. Returns explicit barIds for market bars, charting or optional calculateQuant calls. Each source retains its own identity, asset class and advertised capability. Vendor barIds require assetClass when fetching; broker barIds do not. Sources can differ in coverage, freshness and entitlement.',
    inputSchema: z
      .object({
        query: z.string().describe('Symbol or keyword, e.g. "AAPL", "BTC", "bitcoin"'),
        limit: z.number().int().positive().optional().describe('Max candidates (default 20)'),
      })
      .meta({ examples: [{ query: 'AAPL' }] }),
    execute: async ({ query, limit }) => {
      const { candidates, failure } = await barService.searchBarSources(query, limit === undefined ? undefined : { limit });
      return { candidates, count: candidates.length, ...(failure && { error: errorMessage(failure) }) };
    },
  }),

  calculateQuant: defineTool({
    description: language,
    inputSchema: z
      .object({
        script: z.string().describe('The quant script (let-bindings + a final result expression).'),
        precision: z.number().int().min(0).max(10).optional().describe('Decimal places (default 4).'),
        dates: z
          .enum(['true', 'false'])
          .optional()
          .describe(
            'Opt-in: return each series date axis. Single-interval scripts use dates[barId]; repeated barIds at multiple intervals use dates["barId@interval"]. Off by default. For a full dated snapshot, prefer marketSnapshot.',
          ),
      })
      .meta({ examples: [{ script: 's = bars("yfinance|AAPL", "1d", count=250, asset="equity")\nsma(s.close, 50)' }] }),
    async execute({ script, precision, dates }, { isShort }) {
      const result = await runScript(script, { barService, precision, withDates: dates === 'true' });
      if ('error' in result || !isShort) return result;
      return { ...result, dataRange: Object.fromEntries(Object.entries(result.dataRange).map(([key, meta]) => [key, rangeOf(meta)])) };
    },
  }),
});
