import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import type { ReferenceBoardService } from '../domain/market-data/reference/reference-data.ts';

const boards = {
  movers: 'movers',
  calendar: 'calendar',
  macro: 'macro',
  valuation: 'valuation',
  'term-structure': 'termStructure',
  'global-macro': 'globalMacro',
  shipping: 'shipping',
  fed: 'fed',
} as const satisfies Record<string, keyof ReferenceBoardService>;

export const createReferenceBoardTools = (reference: ReferenceBoardService) => ({
  marketGetBoard: defineTool({
    description: [
      'Read a finished market board — the same boards the Brivora UI renders.',
      [
        'Available boards:',
        '- movers: gainers/losers/most-active + value/growth/size screener lists (intraday)',
        '- calendar: upcoming earnings, IPOs and ex-dividend dates (14-day window by default)',
        '- macro: 14 US macro series cards — rates, labor, CPI YoY, oil, dollar, M2, sentiment (FRED)',
        '- valuation: S&P 500 PE / Shiller CAPE / earnings yield / dividend yield (multpl)',
        '- term-structure: BTC/ETH futures curve with annualized basis vs perpetual (Deribit)',
        "- global-macro: 7 countries × CPI/short-rate/CLI/house/equity indices (OECD; house prices by quarter, the rest monthly — check each cell's date)",
        '- shipping: daily transit volume at 6 maritime chokepoints (IMF PortWatch)',
        '- fed: balance sheet, primary dealer positioning, FOMC documents',
      ].join('\n'),
      "meta.origin tells you who served it ('hub' = hosted Helmspar, 'local' = this instance's own keys); meta.stale means the upstream refresh failed and you are seeing the last good snapshot. For sector rotation use the sectorRotation tool.",
    ].join('\n\n'),
    inputSchema: z
      .object({
        board: z.enum(Object.keys(boards) as [keyof typeof boards, ...(keyof typeof boards)[]]).describe('Which board to read'),
        days: z.number().int().min(1).max(370).optional().describe('calendar only: forward window in days (default 14)'),
      })
      .meta({ examples: [{ board: 'macro' }] }),
    execute: ({ board, days }) => (board === 'calendar' ? reference.calendar({ days }) : reference[boards[board]]()),
  }),
});

export const createSectorRotationTools = (reference: Pick<ReferenceBoardService, 'rotation'>) => ({
  sectorRotation: defineTool({
    description: [
      'Read sector rotation — which GICS sectors capital is rotating into or out of.',
      'Compares the 11 SPDR sector ETFs (XLK/XLF/XLV/XLY/XLP/XLE/XLI/XLB/XLU/XLRE/XLC) plus SPY as the benchmark, across 1D/1W/1M/3M/6M, on two volume axes (dollar-volume share + RVOL) and price momentum.',
      'Each row carries: returns + rel_strength (vs SPY) per period; momentum_acceleration (short-window pace vs long-window pace); dollar_volume and dv_share (capital weight); dv_share_change (this sector taking a bigger/smaller slice of sector volume than its recent norm — the rotation signal); rvol (null until the day is over); and rotation_score.',
      'rotation_score is the blended cross-sectional rank (momentum acceleration + dollar-volume share change). Rows come sorted by it, descending — top = rotating in, bottom = rotating out. SPY is returned separately as the benchmark.',
      'This is the broad-sector lens. For a specific theme (robotics, uranium, cybersecurity, ...) use etfSearch + etfGetInfo to go one level deeper. See the methodology field for the exact definitions and the fund-flow-proxy caveat.',
    ].join('\n\n'),
    inputSchema: z.object({}).meta({ examples: [{}] }),
    execute: () => reference.rotation(),
  }),
});
