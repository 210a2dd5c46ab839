// Short forms of what the trading service answers: an agent pays for every field it reads, and most of them were never set.
import { maxUtaOperationsInChat } from '@corvask/connector-protocol/uta-review.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { UNSET_INTEGER } from '@corvask/ibkr/unset.ts';
import { pricesIn } from '@corvask/uta-protocol/instrument-words.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import { Decimal } from 'decimal.js';
import type { AgentRights } from './trading-authors.ts';

const UNSET_DOUBLE_STR = '1.7976931348623157e+308';
const UNSET_DECIMAL_RE = /^1\.?70141183460469/;

/** The text of a value that was set, and undefined for any other. */
function val(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  const text = Decimal.isDecimal(value) ? value.toFixed() : `${value as string | number | boolean}`;
  // UNSET_INTEGER only counts as a number: as a text it is an amount that can really be meant.
  return text === '' || text === UNSET_DOUBLE_STR || value === UNSET_INTEGER || UNSET_DECIMAL_RE.test(text) ? undefined : text;
}

/** What is no number stays as it is. */
function roundText(value: unknown, places: number): string | undefined {
  const text = val(value);
  if (text === undefined) return undefined;
  return ifPossible(() => parsePlainDecimal(text).toDecimalPlaces(places, Decimal.ROUND_HALF_UP).toFixed()) ?? text;
}
export const money = (value: unknown): string | undefined => roundText(value, 2);
export const price = (value: unknown): string | undefined => roundText(value, 8);

type Fields = Record<string, unknown>;

/** A view of a record. Fields that come out undefined are not there in JSON; anything but a record gives an empty one. */
const recordView =
  <T extends object>(read: (fields: Fields) => T) =>
  (value: unknown): Partial<T> =>
    isRecord(value) ? read(value) : {};

/** The views of a list's items; of anything but a list there are none. */
const listView = <T>(value: unknown, item: (value: unknown) => T): T[] => (Array.isArray(value) ? value.map((one) => item(one)) : []);

const textsOf = <N extends string>(fields: Fields, names: readonly N[], read: (value: unknown) => string | undefined = val) =>
  Object.fromEntries(names.map((name) => [name, read(fields[name])])) as Record<N, string | undefined>;

const unlessDefault = (text: string | undefined, usual: string): string | undefined => (text === usual ? undefined : text);
const rights = new Map<unknown, string>([
  ['C', 'C'],
  ['CALL', 'C'],
  ['P', 'P'],
  ['PUT', 'P'],
]);

export const compactContract = recordView((contract) => ({
  ...textsOf(contract, ['nerithId', 'symbol', 'localSymbol', 'secType', 'currency', 'exchange', 'description']),
  expiry: val(contract['lastTradeDateOrContractMonth']),
  strike: unlessDefault(val(contract['strike']), '0'),
  right: rights.get(contract['right']),
  multiplier: unlessDefault(val(contract['multiplier']), '1'),
  pricesIn: pricesIn({
    secType: val(contract['secType']) ?? '',
    multiplier: val(contract['multiplier']) ?? '',
    currency: val(contract['currency']) ?? '',
  }),
}));

/** Of an order, or of the changes to one. */
export const compactOrderFields = recordView((order) => ({
  ...textsOf(order, ['action', 'orderType', 'totalQuantity', 'cashQty', 'lmtPrice', 'auxPrice', 'trailStopPrice', 'trailingPercent']),
  ...textsOf(order, ['takeProfit', 'tif', 'goodTillDate', 'filledQuantity']),
  outsideRth: order['outsideRth'] === true || undefined,
}));

export const compactOperation = recordView(({ action, contract, order, tpsl, quantity, orderId, changes }): Fields => {
  switch (action) {
    case 'placeOrder':
    case 'observeExternalOrder':
      return { action, contract: compactContract(contract), order: compactOrderFields(order), tpsl };
    case 'closePosition':
      return { action, contract: compactContract(contract), quantity: val(quantity) };
    case 'modifyOrder':
      return { action, orderId, changes: compactOrderFields(changes) };
    case 'cancelOrder':
      return { action, orderId };
    default:
      return { action };
  }
});

const compactLeg = recordView(({ orderId, kind }) => ({ orderId, kind }));

/** What became of one operation. */
const compactResult = recordView(({ action, success, status, orderId, filledQty, filledPrice, error, legs, orderState }) => {
  const { rejectReason, warningText }: Fields = isRecord(orderState) ? orderState : {};
  return {
    action,
    success,
    status,
    orderId: val(orderId),
    filledQty: val(filledQty),
    filledPrice: price(filledPrice),
    error: val(error),
    legs: Array.isArray(legs) && legs.length > 0 ? listView(legs, compactLeg) : undefined,
    rejectReason: val(rejectReason),
    warning: val(warningText),
  };
});

export const compactStatus = recordView(({ staged, pendingMessage, pendingHash, head, commitCount }) => ({
  staged: listView(staged, compactOperation),
  awaitingApproval: pendingMessage ? { message: pendingMessage, hash: pendingHash ?? null } : null,
  head: head ?? null,
  commitCount,
}));

export const compactStageResult = recordView(({ staged, index, operation }) => ({ staged, index, operation: compactOperation(operation) }));

/** What a commit leads to. */
export function nextStepOf(operations: readonly { action: string }[], { maySend, approvalChats }: AgentRights): string {
  if (maySend) return 'Not sent yet. The owner lets agents send orders: `nerith-uta git push` sends this one.';
  const fitsChat = operations.length <= maxUtaOperationsInChat(operations);
  return `Awaiting user approval — they approve in the Web UI${fitsChat ? orInChat(approvalChats) : ''} (push executes there).`;
}

/** Where else than on his page the owner can approve orders. */
export const orInChat = (approvalChats: readonly string[]): string =>
  approvalChats.length > 0 ? `, or in ${approvalChats.join(' or ')}: /uta` : '';

export const compactPushResult = recordView(({ hash, message, operationCount, submitted, rejected }) => ({
  hash,
  message,
  operationCount,
  submitted: listView(submitted, compactResult),
  rejected: listView(rejected, compactResult),
}));

const worthNames = ['netLiquidation', 'totalCashValue', 'unrealizedPnL', 'realizedPnL'] as const;

export const compactCommit = recordView(({ hash, parentHash, message, timestamp, operations, results, stateAfter }) => {
  const state: Fields = isRecord(stateAfter) ? stateAfter : {};
  const { positions, pendingOrders } = state;
  return {
    hash,
    parentHash,
    message,
    timestamp,
    operations: listView(operations, compactOperation),
    results: listView(results, compactResult),
    stateAfter: {
      ...textsOf(state, worthNames, money),
      positionCount: Array.isArray(positions) ? positions.length : 0,
      pendingOrderCount: Array.isArray(pendingOrders) ? pendingOrders.length : 0,
    },
  };
});

export const compactContractDetails = recordView((details): Fields =>
  Object.fromEntries(
    Object.entries(details).flatMap(([name, value]) => {
      if (name === 'contract') return [[name, compactContract(value)]];
      const text = typeof value === 'object' ? undefined : val(value);
      return text === undefined || text === '0' || text === 'false' ? [] : [[name, value]];
    }),
  ),
);

export const compactAccountInfo = recordView((account) => ({
  baseCurrency: account['baseCurrency'],
  ...textsOf(account, [...worthNames, 'buyingPower', 'initMarginReq', 'maintMarginReq'], money),
  ...(account['hasUnknownGains'] === true && {
    unrealizedPnLNote: 'coins that were not bought here count from their price when they were first seen: nobody knows their real gain',
  }),
  cashByCurrency: isRecord(account['cashByCurrency'])
    ? Object.fromEntries(Object.entries(account['cashByCurrency']).map(([currency, amount]) => [currency, money(amount)]))
    : undefined,
  dayTradesRemaining: account['dayTradesRemaining'] ?? undefined,
}));
