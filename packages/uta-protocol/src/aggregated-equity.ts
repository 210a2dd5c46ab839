import type { BrokerHealth } from './account-summary.ts';

/** Amounts are decimal texts in USD. */
export interface AggregatedEquity {
  totalEquity: string;
  totalCash: string;
  totalUnrealizedPnL: string;
  totalRealizedPnL: string;
  /** Present when some amount was converted without a true rate. */
  fxWarnings?: string[];
  accounts: AccountEquity[];
}

export interface AccountEquity {
  id: string;
  label: string;
  baseCurrency: string;
  equity: string;
  cash: string;
  unrealizedPnL: string;
  health: BrokerHealth;
}
