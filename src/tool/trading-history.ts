// The decisions on trades and their results, from the accounts' ledgers.
import * as z from 'zod';
import { tool, type Tool } from '../core/tool-center.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';
import { handleBrokerError, requireAccounts, noAccountsError, optionalSource } from './trading-accounts.ts';
import { compactCommit } from './trading-compact.ts';

export function createHistoryTools(manager: UTAManagerSDK) {
  /** The rows name the account as `account`: their own `source` tells where an order came from. */
  const history = (description: string, read: (account: UTAAccountSDK, limit?: number) => Promise<object[]>, missing: object): Tool =>
    tool({
      description,
      inputSchema: z
        .object({
          source: optionalSource(),
          limit: z.number().int().min(1).max(200).optional().describe('Max rows per account (default 50)'),
        })
        .meta({ examples: [{ source: 'alpaca-paper', limit: 20 }] }),
      execute: async ({ source, limit }) => {
        const accounts = await manager.resolve(source);
        if (accounts.length === 0) return noAccountsError(manager, source);
        try {
          const rows = await Promise.all(
            accounts.map(async (account) => (await read(account, limit)).map((row) => ({ account: account.id, ...row }))),
          );
          return rows.some(({ length }) => length > 0) ? rows.flat() : missing;
        } catch (error) {
          return handleBrokerError(error);
        }
      },
    });

  return {
    tradingLog: tool({
      description:
        'View your trading decision history (like "git log --stat").\nIMPORTANT: Check this BEFORE making new trading decisions.',
      inputSchema: z
        .object({
          source: optionalSource(),
          limit: z.number().int().min(1).optional().describe('Number of recent commits (default: as many as fit)'),
          symbol: z.string().optional().describe('Filter commits by symbol'),
        })
        .meta({ examples: [{ source: 'alpaca-paper', limit: 10 }] }),
      execute: async ({ source, limit, symbol }, { cutsLongLists }) => {
        const most = limit ?? (cutsLongLists ? 10_000 : undefined);
        const entries = [];
        for (const account of await requireAccounts(manager, source, manager.resolve(source))) {
          const log = await account.log({ ...(most && { limit: most }), ...(symbol && { symbol }) });
          entries.push(...log.map((entry) => ({ source: account.id, ...entry })));
        }
        return entries.toSorted((a, b) => Date.parse(b.timestamp) - Date.parse(a.timestamp)).slice(0, limit);
      },
    }),

    tradingShow: tool({
      description:
        'View details of a specific trading commit (like "git show <hash>"): the results of that moment, and what has become of the orders today.',
      inputSchema: z.object({ hash: z.string().describe('Commit hash (8 characters)') }).meta({ examples: [{ hash: '00000000' }] }),
      execute: async ({ hash }) => {
        for (const account of await manager.resolve()) {
          const commit = await account.show(hash);
          if (commit === undefined) continue;
          const [entry] = await account.log({ hash, limit: 1 });
          return { source: account.id, ...compactCommit(commit), today: entry?.operations.map(({ change }) => change) };
        }
        return { error: `Commit ${hash} not found in any account` };
      },
    }),

    orderHistory: history(
      'Order history — one row per order with its lifecycle collapsed (submitted → filled/cancelled/rejected, fill price+qty, source "external" for orders placed outside Nerith), and one per refused change or cancellation ("refused" names the order). Prefer this over tradingLog when analyzing what happened to orders.',
      (account, limit) => account.orderHistory(limit),
      { orders: [], message: 'No order history yet.' },
    ),

    tradeHistory: history(
      'Trade history — fills only, with execution price/qty/value. Entries with source "reconcile" are balance drift folded in at observed price (external transfers, fees), not real fills.',
      (account, limit) => account.tradeHistory(limit),
      { trades: [], message: 'No trades yet.' },
    ),
  };
}
