import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import { currencyWorth } from '../currency-worth.ts';
import { orderSide } from '../git/fills.ts';
import { multiplierToDecimal, positionIn, toDecimal } from '../position.ts';
import { numberOption, type GuardContext, type TradingGuard } from './trading-guard.ts';

/**
 * Refuses an order that would make one symbol more than a share of the account, once all that waits there is filled as well. What makes
 * a position smaller always passes.
 */
export class MaxPositionSizeGuard implements TradingGuard {
  readonly name = 'max-position-size';
  readonly #maxPercent: Decimal;

  constructor(options: Record<string, unknown>) {
    this.#maxPercent = numberOption(this.name, options, 'maxPercentOfEquity', 25);
  }

  async check(guarded: GuardContext): Promise<string | undefined> {
    const asked = await orderedBy(guarded);
    if (asked === undefined) return undefined;
    const [positions, account] = await Promise.all([guarded.broker.getPositions(), guarded.broker.getAccount()]);
    const context = { ...guarded, positions, account };
    const equity = toDecimal(account.netLiquidation);
    if (equity.lte(0)) return undefined;
    const { contract, order } = asked;
    const alike = positions.filter((held) => held.contract.symbol === contract.symbol);
    const own = positionIn(context.broker, contract, alike);
    const size = signed(own, own?.quantity);
    const value = signed(own, own?.marketValue);
    const direction = orderSide(order) === 'SELL' ? -1 : 1;
    const isByCash = isSetDecimal(order.cashQty) && order.cashQty.gt(0);
    const amount = new Decimal(isByCash ? order.cashQty : order.totalQuantity).mul(direction);
    const before = isByCash ? value : size;
    if (before.mul(direction).lt(0) && amount.abs().lte(before.abs())) return undefined;

    const unit = isByCash ? await worthOf(context, contract.currency) : await unitValue(context, asked, own);
    if (unit === undefined) return `Nobody tells a price of ${contract.symbol}, so the size of the position is not known`;
    const held = own ? value.mul(await worthOf(context, own.currency)) : value;
    let others = new Decimal(0);
    for (const other of alike) {
      if (other !== own) others = others.add(toDecimal(other.marketValue).mul(await worthOf(context, other.currency)));
    }
    const waiting = await waitingValue(context, asked);
    const percent = held.add(amount.mul(unit)).add(waiting.mul(direction)).abs().add(others).div(equity).mul(100);
    if (percent.lte(this.#maxPercent)) return undefined;
    const refusal = `Position for ${contract.symbol} would be ${percent.toFixed(1)}% of equity (limit: ${this.#maxPercent.toFixed()}%)`;
    return waiting.isZero() ? refusal : `${refusal}, with the orders that wait for it`;
  }
}

interface AccountContext extends GuardContext {
  positions: Position[];
  account: AccountInfo;
}

interface Asked {
  contract: Contract;
  order: Order;
}

/** An order as it would be at the broker; a change may make one larger. */
async function orderedBy({ operation, broker }: GuardContext): Promise<Asked | undefined> {
  if (operation.action === 'placeOrder') return operation;
  if (operation.action !== 'modifyOrder') return undefined;
  const found = await broker.getOrder(operation.orderId);
  if (!found) return undefined;
  const { contract, order } = found;
  const isLarger = operation.changes.totalQuantity?.gt(order.totalQuantity) === true;
  if (!isLarger && order.parentId !== 0) {
    const entry = (await broker.getOpenOrders?.(contract))?.find((open) => open.order.orderId === order.parentId);
    if (entry && orderSide(entry.order) !== orderSide(order)) return undefined; // an exit, whose position is yet to come
  }
  return { contract, order: Object.assign(order, operation.changes) };
}

/** What other orders on the same side have yet to fill. Ten that fit one by one would be ten times the limit. */
async function waitingValue(context: AccountContext, { contract, order }: Asked): Promise<Decimal> {
  const { broker, operation, positions } = context;
  const changed = 'orderId' in operation ? operation.orderId : undefined;
  let sum = new Decimal(0);
  for (const open of (await broker.getOpenOrders?.(contract)) ?? []) {
    if (open.orderId === changed || open.endsWithPosition || open.contract.symbol !== contract.symbol) continue;
    if (orderSide(open.order) !== orderSide(order)) continue;
    const { cashQty, totalQuantity, filledQuantity } = open.order;
    const own = positionIn(broker, open.contract, positions);
    const rest = isSetDecimal(filledQuantity) ? new Decimal(totalQuantity).sub(filledQuantity) : new Decimal(totalQuantity);
    if (isSetDecimal(totalQuantity)) sum = sum.add(rest.mul((await unitValue(context, open, own)) ?? 0));
    else if (isSetDecimal(cashQty)) sum = sum.add(new Decimal(cashQty).mul(await worthOf(context, open.contract.currency)));
  }
  return sum;
}

const signed = (held: Position | undefined, amount: Decimal | string = '0'): Decimal =>
  toDecimal(amount).mul(held?.side === 'short' ? -1 : 1);

/** What one unit of a currency is worth to the account. A coin may be paid with another one, which has a price itself. */
async function worthOf({ positions, account, fx }: AccountContext, currency: string): Promise<Decimal> {
  const coin = positions.find(({ contract }) => contract.secType === 'CRYPTO' && contract.symbol === currency);
  return coin ? toDecimal(coin.marketPrice) : currencyWorth(currency, account.baseCurrency || undefined, fx);
}

/** The most that one unit can come to: a purchase costs its limit at most, a sale may bring more than that. */
async function unitValue(context: AccountContext, { contract, order }: Asked, own: Position | undefined): Promise<Decimal | undefined> {
  const rate = await worthOf(context, contract.currency);
  const limit = isSetDecimal(order.lmtPrice) ? order.lmtPrice.mul(rate) : undefined;
  const multiplier = multiplierToDecimal(contract.multiplier);
  if (limit && orderSide(order) === 'BUY') return limit.mul(multiplier);
  const quoted = async () => toDecimal((await context.broker.getQuote(contract).catch(() => undefined))?.last).mul(rate);
  const market = own ? toDecimal(own.marketPrice).mul(await worthOf(context, own.currency)) : await quoted();
  const stop = order.orderType.startsWith('STP') && isSetDecimal(order.auxPrice) ? order.auxPrice.mul(rate) : 0;
  const price = Decimal.max(market, limit ?? 0, stop);
  return price.gt(0) ? price.mul(multiplier) : undefined;
}
