// Staging: what an agent wants done is put before the owner. Nothing here reaches a broker.
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { DraftRequest, DraftResult } from '@corvask/uta-protocol/ledger.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import { UTAHttpError } from '@corvask/uta-protocol/uta-http-error.ts';
import * as z from 'zod';
import { defineTool, type ToolCallOptions } from '../core/tool-center.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { previewForAgent } from '../services/uta-client/worded-operations.ts';
import { contractIdDesc, optionalSource, ownershipMarks, requiredSource } from './trading-accounts.ts';
import { pendingNotice, type AgentRights } from './trading-authors.ts';
import { compactStageResult, nextStepOf } from './trading-compact.ts';
import { decidedLately } from './trading-lately.ts';

/** Texts, because a small quantity of a coin does not survive as a number. An empty one counts as absent. */
const positiveNumeric = z
  .string()
  .refine((text) => text === '' || isPositive(text), 'must be a positive numeric string (e.g. "0.001", "150")')
  .transform((text) => text || undefined);

const isPositive = (text: string): boolean => ifPossible(() => parsePlainDecimal(text))?.gt(0) === true;

const optionalAmount = (description: string) => positiveNumeric.optional().describe(description);
const optionalText = (description: string) => z.string().optional().describe(description);

const paramsByOrderType = {
  MKT: 'totalQuantity (or cashQty)',
  LMT: 'totalQuantity + lmtPrice',
  STP: 'totalQuantity + auxPrice (stop trigger)',
  'STP LMT': 'totalQuantity + auxPrice (stop trigger) + lmtPrice',
  TRAIL: 'totalQuantity + auxPrice (trailing offset) or trailingPercent',
  'TRAIL LIMIT': 'totalQuantity + auxPrice (trailing offset) + lmtPrice',
  MOC: 'totalQuantity',
};
const orderType = z.enum(Object.keys(paramsByOrderType) as (keyof typeof paramsByOrderType)[]);
const timeInForce = z.enum(['DAY', 'GTC', 'IOC', 'FOK', 'OPG', 'GTD']);

const stagedNote =
  'NOTE: This stages the operation. Nothing is sent: commit it with tradingCommit or a commitMessage, then the owner pushes.';
const sourceOrContract = optionalSource('Defaults to the account inside nerithId.');
const commitMessage = optionalText('Stage AND commit in one step with this message. Push/approval still required.');
const wallet =
  'Target wallet on multi-wallet venues (e.g. Binance: "spot" / "derivatives"). REQUIRED when the account spans multiple wallets';

export function createOrderTools(manager: UTAManagerSDK, readRights: () => Promise<AgentRights>, lastDrafts: Map<string, number>) {
  /** Stages one operation and, when there is a message, commits it: both are done, or neither. */
  async function stageAndMaybeCommit(
    account: UTAAccountSDK,
    stage: (request: DraftRequest) => Promise<JsonForm<DraftResult>>,
    message: string | undefined,
    { by, onCommit }: Pick<ToolCallOptions, 'by' | 'onCommit'>,
  ) {
    if (message && !message.trim()) throw new Error('commitMessage is blank. Nothing was staged.');
    const author = `${account.id} ${by}`;
    const draftedAt = lastDrafts.get(author);
    const result = await stage({ by, commitMessage: message, draftedAt }).catch(async (cause: unknown) => {
      if (!(cause instanceof UTAHttpError) && !wasNeverSent(cause)) {
        throw new Error(`${errorMessage(cause)} — it may be staged all the same: look at tradingStatus before you place it again`, {
          cause,
        });
      }
      const status = await account.status().catch(() => undefined);
      if (!status?.pendingHash) throw cause;
      lastDrafts.set(author, Date.now());
      throw new Error(pendingNotice(status, by, await readRights()), { cause });
    });
    const { operation, earlier = [], committed } = result;
    const rights = await readRights();
    if (committed) {
      lastDrafts.delete(author);
      onCommit?.({ accountId: account.id, hash: committed.hash });
    } else lastDrafts.set(author, Date.now());
    const [{ ownerReads, comesTo }, lately] = await Promise.all([
      previewForAgent(account, [...earlier, operation], { weighedBefore: earlier.length, unasked: rights.maySend }),
      'contract' in operation && decidedLately([account], by, operation.contract.symbol).catch(() => undefined),
    ]);
    return {
      source: account.id,
      ...ownershipMarks(account),
      ...compactStageResult(result),
      ownerReads: ownerReads.slice(-1),
      ...(earlier.length > 0 ? { draftsBefore: ownerReads.slice(0, -1), allComeTo: comesTo } : { comesTo }),
      ...lately,
      ...(committed && {
        committed: { hash: committed.hash, message: committed.message, operationCount: committed.operationCount },
        nextStep: nextStepOf([...earlier, operation], rights),
      }),
    };
  }

  /** The account that is named, or else the one that the contract belongs to. */
  const accountFor = async (source: string | undefined, nerithId: string) => {
    const id = source || parseNerithId(nerithId)?.utaId;
    if (id) return manager.resolveOne(id);
    throw new BrokerError('CONFIG', `Invalid nerithId "${nerithId}": it is ACCOUNT|SYMBOL, and \`nerith-uta contract search\` gives it.`);
  };

  return {
    placeOrder: defineTool({
      description: [
        'Stage an order. It is sent when the owner pushes it.',
        'BEFORE placing orders: check tradingLog, getPortfolio, verify strategy alignment.',
        stagedNote,
        'Required params by orderType:',
        ...Object.entries(paramsByOrderType).map(([type, params]) => `  ${type}: ${params}`),
        'Optional: attach takeProfit and/or stopLoss for automatic exit orders.',
      ].join('\n'),
      inputSchema: z
        .object({
          source: sourceOrContract,
          nerithId: z.string().describe(contractIdDesc),
          symbol: optionalText('Human-readable symbol (optional, for display only)'),
          action: z.enum(['BUY', 'SELL']).describe('Order direction'),
          orderType: orderType.describe('Order type'),
          totalQuantity: optionalAmount('Number of shares/contracts as a decimal string (e.g. "0.001"). Mutually exclusive with cashQty.'),
          cashQty: optionalAmount('Notional dollar amount (mutually exclusive with totalQuantity).'),
          lmtPrice: optionalAmount(
            'Limit price as a decimal string (required for LMT, STP LMT, TRAIL LIMIT). String preserves satoshi-scale precision.',
          ),
          auxPrice: optionalAmount('Stop trigger price for STP/STP LMT; trailing offset amount for TRAIL/TRAIL LIMIT.'),
          trailStopPrice: optionalAmount('Initial trailing stop price (TRAIL/TRAIL LIMIT only).'),
          trailingPercent: optionalAmount('Trailing stop percentage offset (alternative to auxPrice for TRAIL).'),
          tif: timeInForce.default('DAY').describe('Time in force'),
          goodTillDate: optionalText('Expiration datetime for GTD orders'),
          outsideRth: z.boolean().optional().describe('Allow execution outside regular trading hours'),
          parentId: optionalText('Parent order ID (bracket orders)'),
          ocaGroup: optionalText('One-Cancels-All group name'),
          // A misspelt limit must not turn a stop-limit order into one at any price.
          takeProfit: z
            .strictObject({ price: z.string().describe('Take profit price') })
            .optional()
            .describe('Take profit order (single-level, full quantity)'),
          stopLoss: z
            .strictObject({
              price: z.string().describe('Stop loss trigger price'),
              limitPrice: optionalText('Limit price for stop-limit SL (omit for stop-market)'),
            })
            .optional()
            .describe('Stop loss order (single-level, full quantity)'),
          subAccountId: optionalText(
            `${wallet} — staging loud-refuses without it and lists the valid ids. Single-wallet brokers ignore it.`,
          ),
          commitMessage: optionalText(
            'Stage AND commit in one step with this message (your trading thesis). Push/approval still required.',
          ),
        })
        .meta({
          examples: [
            {
              nerithId: 'alpaca-paper|AAPL',
              action: 'BUY',
              orderType: 'MKT',
              totalQuantity: '1',
              commitMessage: 'Entry: momentum breakout',
            },
          ],
        }),
      execute: async ({ source, commitMessage: message, ...order }, call) => {
        const account = await accountFor(source, order.nerithId);
        return stageAndMaybeCommit(account, (request) => account.stagePlaceOrder(order, request), message, call);
      },
    }),

    modifyOrder: defineTool({
      description: `Stage an order modification.\n${stagedNote}`,
      inputSchema: z
        .object({
          source: requiredSource,
          orderId: z.string().describe('Order ID to modify'),
          totalQuantity: optionalAmount('New quantity. Decimal string (e.g. "0.001").'),
          lmtPrice: optionalAmount('New limit price. Decimal string.'),
          auxPrice: optionalAmount('New stop trigger price or trailing offset (depends on order type). Decimal string.'),
          trailStopPrice: optionalAmount('New initial trailing stop price. Decimal string.'),
          trailingPercent: optionalAmount('New trailing stop percentage. Decimal string.'),
          takeProfit: optionalAmount('New take profit price of a stop whose tpsl names one. Decimal string.'),
          orderType: orderType.optional().describe('New order type'),
          tif: timeInForce.optional().describe('New time in force'),
          goodTillDate: optionalText('New expiration date'),
          commitMessage,
        })
        .meta({ examples: [{ source: 'alpaca-paper', orderId: '1', lmtPrice: '150' }] }),
      execute: async ({ source, commitMessage: message, ...changes }, call) => {
        const account = await manager.resolveOne(source);
        return stageAndMaybeCommit(account, (request) => account.stageModifyOrder(changes, request), message, call);
      },
    }),

    closePosition: defineTool({
      description: `Stage a position close.\n${stagedNote}`,
      inputSchema: z
        .object({
          source: sourceOrContract,
          nerithId: z.string().describe(contractIdDesc),
          symbol: optionalText('Human-readable symbol. Optional.'),
          qty: optionalAmount('Number of shares to sell. Decimal string. Default: sell all.'),
          subAccountId: optionalText(`${wallet}. Single-wallet brokers ignore it.`),
          commitMessage,
        })
        .meta({ examples: [{ nerithId: 'alpaca-paper|AAPL', commitMessage: 'Exit: thesis invalidated' }] }),
      execute: async ({ source, commitMessage: message, ...close }, call) => {
        const account = await accountFor(source, close.nerithId);
        return stageAndMaybeCommit(account, (request) => account.stageClosePosition(close, request), message, call);
      },
    }),

    cancelOrder: defineTool({
      description: `Stage an order cancellation.\n${stagedNote}`,
      inputSchema: z
        .object({ source: requiredSource, orderId: z.string().describe('Order ID to cancel'), commitMessage })
        .meta({ examples: [{ source: 'alpaca-paper', orderId: '1', commitMessage: 'Cancel: stale level' }] }),
      execute: async ({ source, commitMessage: message, orderId }, call) => {
        const account = await manager.resolveOne(source);
        return stageAndMaybeCommit(account, (request) => account.stageCancelOrder({ orderId }, request), message, call);
      },
    }),
  };
}
