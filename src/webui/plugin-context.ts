import type { ConfigSections } from '../core/config-sections.ts';
import type { ToolCallLog } from '../core/tool-call-log.ts';
import type { ToolCenter } from '../core/tool-center.ts';
import type { MarketData } from '../domain/market-data/market-data.ts';
import type { INewsProvider } from '../domain/news/news-archive.ts';
import type { TradingModePolicy } from '../services/trading-mode.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';
import type { UTARestartResult } from '../services/uta-supervision.ts';

/** The services that several routers share. A subsystem that lands adds its field here and its step in `runtime.ts`. */
export interface PluginContext {
  /** One object for the life of the process; writing a section replaces it in place, so look at each use. */
  config: ConfigSections;
  toolCenter: ToolCenter;
  toolCallLog: ToolCallLog;
  /** The mode in force now; ask at each use. */
  tradingModePolicy: () => Promise<TradingModePolicy>;
  /** To be called when the owner has added a trading account. True for the first one, for which the trading service has to be started. */
  tradingAccountAdded: () => boolean;
  market: MarketData;
  newsProvider: INewsProvider | undefined;
  /** Where the trading service answers. */
  uta: ServerAddress;
  utaManager: UTAManagerSDK;
  /** Has the supervisor start the trading service anew. */
  restartUTA: () => Promise<UTARestartResult>;
  utaRuns: () => Promise<boolean>;
}
