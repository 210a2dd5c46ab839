import type { Clock } from '@corvask/base/clock.ts';
import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { readInstrument } from '../domain/analysis/bar-source.ts';
import { simulate, type ExitRule } from '../domain/analysis/simulate.ts';
import { barAssetClasses, type BarService } from '../domain/market-data/bars/bar.ts';

const description = `Backtest ONE entry + ONE exit rule over dated bars (no lookahead past asOf). Answers "would this exit rule have saved a purchase of X on that date?" — a reusable replacement for hand-rolling an equity path.

Exit rules:
  trailing_stop exitPct=N — exit when the close falls N% from the running peak
  ma_break exitPeriod=N — exit on the first close below its N-bar SMA
  stop exitPct=N — exit when the close falls N% below entry
  target exitPct=N — exit when the close rises N% above entry
  hold — never exit; measure entry to asOf

Returns entry and exit (date, price, reason), returnPct, MFE/MAE (maximum favourable and adverse excursion in percent), peak and trough, and a sampled path. open=true means that no exit triggered by asOf and the return is mark-to-market. Prices are adjusted for splits, not for dividends: what was paid out is only in returnWithDividendsPct, which sources of shares may tell. Compare by it.

Source: a barId pins one; a query may be a symbol or a name, and auto-picks the freshest source of what it means (realtime broker before delayed vendor). The answer's name tells what that is. Where it may mean several things, the error lists them. A vendor symbol may need asset=.`;

const exitRules = ['trailing_stop', 'ma_break', 'stop', 'target', 'hold'] as const;

export const createSimulateTools = ({ barService, clock }: { barService: BarService; clock: Clock }) => ({
  simulate: defineTool({
    description,
    inputSchema: z
      .object({
        query: z.string().optional().describe('Symbol/keyword — auto-picks the freshest source. Omit if barId given.'),
        barId: z.string().optional().describe('Pin a source, e.g. "alpaca-paper|XLE". Wins over query.'),
        asset: z.enum(barAssetClasses).optional().describe('Needed only for a VENDOR barId/symbol.'),
        entryDate: z.string().describe('Enter at the close of the first bar on/after this date (YYYY-MM-DD).'),
        exitRule: z.enum(exitRules).describe('Which built-in exit.'),
        exitPct: z.number().positive().optional().describe('Percent for trailing_stop / stop / target.'),
        exitPeriod: z.number().int().positive().optional().describe('SMA period for ma_break.'),
        interval: z.string().optional().describe('Bar interval (default "1d").'),
        asOf: z.string().optional().describe('Evaluate up to here (YYYY-MM-DD). Default: now.'),
      })
      .meta({ examples: [{ query: 'XLE', entryDate: '2026-04-01', exitRule: 'trailing_stop', exitPct: 8 }] }),
    execute: async ({ query, barId, asset, entryDate, exitRule, exitPct, exitPeriod, interval, asOf }) => {
      const exit = ruleOf(exitRule, exitPct, exitPeriod);
      if ('error' in exit) return exit;
      const asked = { entryDate, exit, interval: interval || undefined, asOf: asOf || undefined, now: clock.now() };
      const simulation = await readInstrument(
        barService,
        { query, barId, asset },
        (ref) => simulate(barService, ref, asked),
        (result) => 'error' in result,
      );
      if ('error' in simulation) return simulation;
      const { result, facts, notes } = simulation;
      const note = [...notes, 'note' in result && result.note].filter(Boolean).join(' ');
      return { ...facts, ...result, ...(note && { note }) };
    },
  }),
});

function ruleOf(type: (typeof exitRules)[number], pct: number | undefined, period: number | undefined): ExitRule | { error: string } {
  if (type === 'hold') return { type };
  if (type === 'ma_break') return period ? { type, period } : { error: 'exitRule "ma_break" needs exitPeriod (the SMA length).' };
  return pct ? { type, pct } : { error: `exitRule "${type}" needs exitPct (a percent).` };
}
