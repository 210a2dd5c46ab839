import type { Clock } from '@corvask/base/clock.ts';
import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { readInstrument } from '../domain/analysis/bar-source.ts';
import { getSnapshot } from '../domain/analysis/snapshot.ts';
import { barAssetClasses, type BarService } from '../domain/market-data/bars/bar.ts';

const description = `Honest as-of snapshot of a symbol: dated bars (no lookahead past asOf), the most recent ACTUAL print (close, change vs previous close, day high/low, amplitude), a compact technical state (sma20/50, rsi14, distance from the period high/low) and a loud freshness contract.

Use this rather than calculateQuant whenever the question is what a symbol looks or looked like, or to rewind it to a date:
  marketSnapshot --query XLE
  marketSnapshot --query NVDA --as-of 2026-04-15

Why: the quant tool returns latest scalars with no dates and cannot emit a dated series. The snapshot returns the dated path and guarantees no lookahead at asOf.

Source: a barId pins one; a query may be a symbol or a name, and auto-picks the freshest source of what it means (realtime broker before delayed vendor). The answer's name tells what that is. Where it may mean several things, the error lists them. A vendor symbol may need asset=.

FRESHNESS IS LOAD-BEARING. The result carries asOf, isLatestActual and staleTradingDays, and a freshnessWarning when the data does not reach the anchor. When isLatestActual is false, the latest close is STALE: do not report it as the current price (the trap that turns an overnight catalyst into a missed or misread move). Prefer a realtime broker source for anything time-sensitive. With lastBarMayGrow the bar's time is not over, and its close is only the price so far.`;

export const createSnapshotTools = ({ barService, clock }: { barService: BarService; clock: Clock }) => ({
  marketSnapshot: defineTool({
    description,
    inputSchema: z
      .object({
        query: z
          .string()
          .optional()
          .describe('Symbol or keyword (e.g. "XLE", "NVDA"). Auto-picks the freshest source. Omit if barId is given.'),
        barId: z.string().optional().describe('Pin a specific source, e.g. "alpaca-paper|XLE". Takes precedence over query.'),
        asset: z.enum(barAssetClasses).optional().describe('Asset class — needed only for a VENDOR barId/symbol; broker barIds infer it.'),
        asOf: z.string().optional().describe('Point-in-time YYYY-MM-DD. Bars never run past it (no lookahead). Default: now.'),
        interval: z.string().optional().describe('Bar interval (default "1d").'),
        count: z
          .number()
          .int()
          .positive()
          .optional()
          .describe('Analysis window fetched for the levels (default 90; sma50 needs ≥50). NOT the output size.'),
        bars: z
          .number()
          .int()
          .min(0)
          .optional()
          .describe(
            'How many recent dated bars to RETURN in `bars` (default 0 = summary only — latest + levels + freshness). Set e.g. 30/90 when you need the dated path (it can be large). `windowBars` tells how many are available.',
          ),
      })
      .meta({ examples: [{ query: 'XLE' }, { query: 'NVDA', asOf: '2026-04-15', bars: 30 }] }),
    execute: async ({ query, barId, asset, asOf, interval, count, bars }) => {
      const asked = { asOf: asOf || undefined, interval: interval || undefined, count, barsOut: bars, now: clock.now() };
      const reading = await readInstrument(
        barService,
        { query, barId, asset },
        (ref) => getSnapshot(barService, ref, asked),
        ({ latest }) => latest === null,
      );
      if ('error' in reading) return reading;
      const { result: snapshot, facts, notes } = reading;
      const { windowBars, staleTradingDays, latest } = snapshot;
      const missing = windowBars === 0 && `No prices of it around ${snapshot.asOf}. Is the date right? Otherwise call them unknown.`;
      const closed =
        !asOf &&
        staleTradingDays > 0 &&
        staleTradingDays <= 2 &&
        `The warning counts every weekday, also a holiday and one on which trading hasn't begun. If the market is closed, ignore it: this is the latest price, call it "close of ${latest?.date}".`;
      const ofOneBar =
        latest !== null &&
        snapshot.interval !== '1d' &&
        `changePct, dayHigh, dayLow and dayAmplitudePct are those of the last ${snapshot.interval} bar, not of the day: for that, leave the interval out.`;
      const note = [...notes, missing || closed, ofOneBar].filter(Boolean).join(' ');
      return {
        ...facts,
        ...(note && { note }),
        ...snapshot,
      };
    },
  }),
});
