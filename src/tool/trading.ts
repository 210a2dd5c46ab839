import type { Tool } from '../core/tool-center.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';
import type { TradeReports } from './trade-report.ts';
import { createApprovalTools } from './trading-approval.ts';
import { createContractTools } from './trading-contracts.ts';
import { createHistoryTools } from './trading-history.ts';
import { createHoldingTools } from './trading-holdings.ts';
import type { AgentRights } from './trading-authors.ts';
import { createOrderTools } from './trading-orders.ts';

export interface TradingToolsOptions {
  reports?: TradeReports;
  isAtWork?: AgentRights['isAtWork'];
  approvalChats?: () => Promise<AgentRights['approvalChats']>;
}

/**
 * Everything that agents can do with the trading accounts, in the order in which it is listed to them. Only `tradingPush`
 * sends anything to a broker, and only while `allowAiTrading`, asked at each push, says so. The owner
 * is told then.
 */
export function createTradingTools(
  manager: UTAManagerSDK,
  allowAiTrading = async (): Promise<boolean> => false,
  { reports, isAtWork = () => undefined, approvalChats = async () => [] }: TradingToolsOptions = {},
): Record<string, Tool> {
  const readRights = async (): Promise<AgentRights> => {
    const [maySend, chats] = await Promise.all([allowAiTrading(), approvalChats()]);
    return { maySend, isAtWork, approvalChats: chats };
  };
  const holdings = createHoldingTools(manager);
  const contracts = createContractTools(manager);
  /** When each agent has last staged something on an account without committing it, or was refused that beside a commit that waits. */
  const lastDrafts = new Map<string, number>();
  const orders = createOrderTools(manager, readRights, lastDrafts);
  const approval = createApprovalTools(manager, readRights, lastDrafts, reports);
  const history = createHistoryTools(manager);
  return {
    listUTAs: holdings.listUTAs,
    searchContracts: contracts.searchContracts,
    getContractDetails: contracts.getContractDetails,
    getAccount: holdings.getAccount,
    getPortfolio: holdings.getPortfolio,
    getOrders: holdings.getOrders,
    getOptionContracts: contracts.getOptionContracts,
    getOptionChain: contracts.getOptionChain,
    getOrderBook: contracts.getOrderBook,
    getQuote: contracts.getQuote,
    expandContract: contracts.expandContract,
    getMarketClock: contracts.getMarketClock,
    tradingLog: history.tradingLog,
    tradingShow: history.tradingShow,
    tradingStatus: approval.tradingStatus,
    simulatePriceChange: holdings.simulatePriceChange,
    placeOrder: orders.placeOrder,
    modifyOrder: orders.modifyOrder,
    closePosition: orders.closePosition,
    cancelOrder: orders.cancelOrder,
    tradingCommit: approval.tradingCommit,
    tradingPush: approval.tradingPush,
    tradingReject: approval.tradingReject,
    orderHistory: history.orderHistory,
    tradeHistory: history.tradeHistory,
    tradingSync: approval.tradingSync,
  } satisfies Record<keyof (typeof holdings & typeof contracts & typeof orders & typeof approval & typeof history), Tool>; // none is left out
}
