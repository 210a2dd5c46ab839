// The part of an operation in its account's money, and what the owner is warned of: the same on his page as in what agents read.
import type { AccountInfo } from './broker.ts';
import type { WaitingOrder } from './holding.ts';
import type { JsonForm } from './json-form.ts';
import type { Operation } from './ledger.ts';

/** Whatever is not known stays out. */
export interface OrderMoney {
  /** Whether it takes money out of the account or brings some; nothing for a cancellation. */
  side?: 'BUY' | 'SELL' | undefined;
  amount?: number | undefined;
  /** How the amount is bounded. */
  bound: 'at most' | 'at least' | 'about';
  currency: string;
  quantity?: number | undefined;
  last?: number | undefined;
  limit?: number | undefined;
  /** It pays for itself in cash, unlike a future. */
  isPaidInCash: boolean;
}

interface Known {
  /** The order that is changed. */
  order?: Pick<WaitingOrder, 'contract' | 'order'> | undefined;
  position?: { side: 'long' | 'short'; quantity: string } | undefined;
  /** The price now. */
  last?: number | undefined;
}

const paidInCash = new Set(['', 'STK', 'FUND', 'CRYPTO', 'OPT', 'FOP', 'BOND', 'WAR']);

export function moneyOf(operation: JsonForm<Operation>, { order, position, last }: Known): OrderMoney {
  const contract = 'contract' in operation ? operation.contract : order?.contract;
  const isPaidInCash = contract === undefined || paidInCash.has(contract.secType);
  const common = { last, currency: contract?.currency ?? '', bound: 'about' as const, isPaidInCash };
  if (operation.action === 'closePosition') {
    const quantity = Number(operation.quantity ?? position?.quantity) || undefined;
    const side = position && (position.side === 'short' ? 'BUY' : 'SELL');
    return { ...common, side, quantity, amount: product(quantity, last, operation.contract.multiplier) };
  }
  const placed = operation.action === 'placeOrder' ? operation.order : operation.action === 'modifyOrder' && order?.order;
  if (!placed || contract === undefined) return common;
  const terms = { ...placed, ...(operation.action === 'modifyOrder' && operation.changes) };
  const side = terms.action === 'SELL' ? 'SELL' : 'BUY';
  const limit = ['LMT', 'STP LMT'].includes(terms.orderType) ? Number(terms.lmtPrice) || undefined : undefined;
  const basis = limit ?? (terms.orderType === 'STP' ? Number(terms.auxPrice) : last);
  const quantity = Number(terms.totalQuantity) || undefined;
  const amount = terms.cashQty === undefined ? product(quantity, basis, contract.multiplier) : Number(terms.cashQty);
  const bound = limit === undefined ? 'about' : side === 'BUY' ? 'at most' : 'at least';
  return { ...common, side, quantity, limit, amount, bound };
}

const product = (quantity: number | undefined, price: number | undefined, multiplier: string): number | undefined =>
  quantity === undefined || price === undefined ? undefined : quantity * price * (Number(multiplier) || 1);

export interface CashEffect {
  now: number;
  after: number;
  currency: string;
}

/** The cash once all of it is carried out; nothing where that can't be summed up. */
export function cashAfter(
  moneys: readonly OrderMoney[],
  worth: Pick<AccountInfo, 'baseCurrency' | 'totalCashValue'>,
): CashEffect | undefined {
  const moving = moneys.filter(({ side }) => side !== undefined);
  const isComparable = moving.every(
    ({ amount, currency, isPaidInCash }) => amount !== undefined && currency === worth.baseCurrency && isPaidInCash,
  );
  if (moving.length === 0 || !isComparable) return undefined;
  const now = Number(worth.totalCashValue);
  const after = moving.reduce((sum, { side, amount = 0 }) => sum + (side === 'SELL' ? amount : -amount), now);
  return { now, after, currency: worth.baseCurrency };
}

/** From here on a limit is more likely a slip than a plan. */
const farOff = 0.1;

export function limitWarning({ side, last, limit }: OrderMoney, share: (part: number) => string): string | undefined {
  if (last === undefined || limit === undefined) return undefined;
  const worse = side === 'BUY' ? limit / last - 1 : 1 - limit / last;
  return worse > farOff ? `The limit is ${share(worse)} worse than the price now.` : undefined;
}

export function cashWarning(cash: CashEffect | undefined, money: (amount: string, currency: string) => string): string | undefined {
  if (cash === undefined || cash.after >= 0 || cash.after >= cash.now) return undefined;
  return `This costs ${money(String(-cash.after), cash.currency)} more than your cash. The broker may lend it to you, or refuse.`;
}
