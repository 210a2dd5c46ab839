// The decisions on trades and their results, from the accounts' ledgers.
import * as z from 'zod';
import { defineTool, type Tool } from '../core/tool-center.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';
import { handleBrokerError, requireAccounts, noAccountsError, optionalSource } from './trading-accounts.ts';
import { compactCommit } from './trading-compact.ts';

/** How many rows of an account a short answer has. */
const SHORT_ROWS = 20;

const pageFields = {
  before: z
    .string()
    .refine((text) => /^\d{4}-/.test(text) && !Number.isNaN(Date.parse(text)), 'has to begin with year, month and day: 2026-03-02')
    .optional()
    .describe('Only what is older than this time: `before` in an answer that has more'),
  all: z.boolean().optional().describe('Every row there is'),
};

interface Page {
  limit?: number | undefined;
  before?: string | undefined;
  all?: boolean | undefined;
}
type Row = { timestamp: string };

/**
 * The newest rows of each account. Where a short answer leaves some out, `before` tells from which time on these are complete in all accounts:
 * what goes on from there begins with some of them again.
 */
async function newestRows<T extends Row>(
  accounts: readonly UTAAccountSDK[],
  { limit, before, all = false, isShort }: Page & { isShort: boolean | undefined },
  usual: number,
  read: (account: UTAAccountSDK, limit: number, before?: string) => Promise<T[]>,
): Promise<{ rows: T[]; before?: string | undefined }> {
  const most = all ? Infinity : (limit ?? (isShort ? SHORT_ROWS : usual));
  const isOwnLimit = isShort && !all && limit === undefined;
  const since = before === undefined ? undefined : new Date(before).toISOString();
  const histories = await Promise.all(accounts.map((account) => read(account, isOwnLimit ? most + 1 : most, since)));
  const rows = histories.flat();
  if (!isOwnLimit || histories.every(({ length }) => length <= most)) return { rows };
  const left = histories.flatMap((history) => history[most]?.timestamp ?? []).toSorted();
  const complete = rows.filter(({ timestamp }) => timestamp > left.at(-1)!);
  // What happened in one moment can't be told apart by its time.
  if (complete.length === 0) return newestRows(accounts, { before, all: true, isShort }, usual, read);
  return { rows: histories.flatMap((history) => history.slice(0, most)), before: complete.map(({ timestamp }) => timestamp).toSorted()[0] };
}

/** A list, as long as nothing is missing in it. */
const historyAnswer = (name: string, { rows, before }: { rows: Row[]; before?: string | undefined }): object =>
  before === undefined
    ? rows
    : { hasMore: true, before, note: `These are the newest ${rows.length}: "before" gives older ones, "all" every one`, [name]: rows };

export function createHistoryTools(manager: UTAManagerSDK) {
  /** The rows name the account as `account`: their own `source` tells where an order came from. */
  const historyTool = (
    name: 'orders' | 'trades',
    description: string,
    read: (account: UTAAccountSDK, limit: number, before?: string) => Promise<Row[]>,
  ): Tool =>
    defineTool({
      isNeverShortened: true,
      description,
      inputSchema: z
        .object({
          source: optionalSource(),
          limit: z.number().int().min(1).max(200).optional().describe('Max rows per account (default 50)'),
          ...pageFields,
        })
        .meta({ examples: [{ source: 'alpaca-paper', limit: 20 }] }),
      execute: async ({ source, ...page }, { isShort }) => {
        const accounts = await manager.resolve(source);
        if (accounts.length === 0) return noAccountsError(manager, source);
        try {
          const newest = await newestRows(accounts, { ...page, isShort }, 50, async (account, limit, before) =>
            (await read(account, limit, before)).map((row) => ({ account: account.id, ...row })),
          );
          if (newest.rows.length > 0) return historyAnswer(name, newest);
          const when = page.before === undefined ? 'yet' : `before ${page.before}`;
          return { [name]: [], message: `No ${missingLists[name]} ${when}.` };
        } catch (error) {
          return handleBrokerError(error);
        }
      },
    });

  return {
    tradingLog: defineTool({
      isNeverShortened: true,
      description:
        'View your trading decision history (like "git log --stat").\nIMPORTANT: Check this BEFORE making new trading decisions.',
      inputSchema: z
        .object({
          source: optionalSource(),
          limit: z.number().int().min(1).optional().describe('Number of recent commits (default 20 per account)'),
          symbol: z.string().optional().describe('Filter commits by symbol'),
          ...pageFields,
        })
        .meta({ examples: [{ source: 'alpaca-paper', limit: 10 }] }),
      execute: async ({ source, symbol, ...page }, { isShort }) => {
        const accounts = await requireAccounts(manager, source, manager.resolve(source));
        const { rows, before } = await newestRows(accounts, { ...page, isShort }, SHORT_ROWS, async (account, limit, olderThan) =>
          (await account.log({ limit, before: olderThan, ...(symbol && { symbol }) })).map((entry) => ({ source: account.id, ...entry })),
        );
        const newestFirst = rows.toSorted((a, b) => Date.parse(b.timestamp) - Date.parse(a.timestamp));
        return historyAnswer('commits', { rows: page.all ? newestFirst : newestFirst.slice(0, page.limit), before });
      },
    }),

    tradingShow: defineTool({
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

    orderHistory: historyTool(
      'orders',
      'Order history — one row per order with its lifecycle collapsed (submitted → filled/cancelled/rejected, fill price+qty, source "external" for orders placed outside Nerith), and one per refused change or cancellation ("refused" names the order). Prefer this over tradingLog when analyzing what happened to orders.',
      (account, limit, before) => account.orderHistory(limit, before),
    ),

    tradeHistory: historyTool(
      'trades',
      'Trade history — fills only, with execution price/qty/value. Entries with source "reconcile" are balance drift folded in at observed price (external transfers, fees), not real fills.',
      (account, limit, before) => account.tradeHistory(limit, before),
    ),
  };
}

const missingLists = { orders: 'order history', trades: 'trades' };
