import type { Position } from './broker.ts';

export interface PriceChange {
  /** "all", a position's symbol, or the `nerithId` of a position without one. */
  symbol: string;
  /** "@150" sets a price, "+10%" and "-5%" move it. */
  change: string;
}

interface Totals<P> {
  equity: string;
  unrealizedPnL: string;
  totalPnL: string;
  positions: P[];
}

type PositionRow = { symbol: string; qty: string } & Pick<Position, 'side' | 'avgCost' | 'unrealizedPnL' | 'marketValue'>;
export type CurrentPosition = PositionRow & { marketPrice: string };
export type SimulatedPosition = PositionRow & { simulatedPrice: string; pnlChange: string; priceChangePercent: string };

export interface PriceSimulationResult {
  success: boolean;
  error?: string;
  currentState: Totals<CurrentPosition>;
  simulatedState: Totals<SimulatedPosition>;
  summary: { totalPnLChange: string; equityChange: string; equityChangePercent: string; worstCase: string };
}
