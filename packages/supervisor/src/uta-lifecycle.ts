import type { TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';

/** What a restart flag asks of the trading account service: only the "lite" mode goes without it. */
export function planUTATransition(mode: TradingMode, running: boolean): 'none' | 'start' | 'stop' | 'restart' {
  if (mode === 'lite') return running ? 'stop' : 'none';
  return running ? 'restart' : 'start';
}
