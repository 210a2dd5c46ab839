/*
 * Simulates a trading venue in memory, with cash, positions, orders and mark prices as its shared
 * state. A new mark price is stored first and then fills the submitted orders it reaches; fills by
 * hand take the same path through `fillOrder`, which changes the holdings, then the cash, then the
 * order's own record. Deposits, withdrawals and trades from outside bypass the orders and mark the
 * holdings they touch as `wallet`. Amounts are parsed into decimals on entry and turned into
 * strings again for the state snapshot.
 */
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import type { Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal, UNSET_DOUBLE } from '@corvask/ibkr/unset.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import { Decimal } from 'decimal.js';
import { buildContract, type ContractInput } from '../../contract-validation.ts';
import { multiplierToDecimal } from '../../position.ts';
import { MockPositions, nativeKeyOf, type MockPositionEntry } from './mock-positions.ts';

export type Amount = Decimal | string | number;
export type TradeSide = 'BUY' | 'SELL';

export interface MockOrderEntry {
  id: string;
  contract: Contract;
  order: Order;
  status: string;
  filledQuantity?: Decimal;
  avgFillPrice?: Decimal;
}

export interface SimulatorState {
  cash: string;
  markPrices: { nativeKey: string; price: string }[];
  positions: {
    nativeKey: string;
    symbol: string;
    localSymbol?: string;
    secType?: string;
    side: 'long' | 'short';
    quantity: string;
    avgCost: string;
    avgCostSource?: 'wallet';
    expiry?: string;
    strike?: number;
    right?: string;
    multiplier?: string;
  }[];
  pendingOrders: {
    orderId: string;
    nativeKey: string;
    symbol: string;
    action: string;
    orderType: string;
    /** What is left to fill. */
    totalQuantity: string;
    lmtPrice?: string;
    auxPrice?: string;
  }[];
}

/** What an instrument costs until its mark price is set. */
export const defaultMarkPrice = new Decimal(100);

/**
 * The venue behind a simulated account: money, holdings, orders and mark prices, with a control panel that moves prices,
 * fills orders by hand and brings in money and trades from outside. A refused operation changes nothing.
 */
export class MockVenue {
  protected readonly name: string;
  protected readonly positions: MockPositions;
  protected readonly orders = new Map<string, MockOrderEntry>();
  protected cash: Decimal;
  readonly #markPrices = new Map<string, Decimal>();
  /** The first contract seen under each native key; kept when the position is gone. */
  protected readonly contractRegistry = new Map<string, Contract>();

  constructor(name: string, cash: number) {
    this.name = name;
    this.positions = new MockPositions(name);
    this.cash = new Decimal(cash);
  }

  /** Gives the ids of the orders that the new price filled. */
  setMarkPrice(nativeKey: string, price: Amount): string[] {
    const mark = parsePlainDecimal(price);
    // Stored before the orders are looked at, so the new price is already the mark for whatever
    // the fills below compute.
    this.#markPrices.set(nativeKey, mark);
    const filled: string[] = [];
    // `submittedOrders` gives a fresh array, so orders that become Filled during the loop don't
    // disturb it.
    for (const entry of this.submittedOrders()) {
      if (nativeKeyOf(entry.contract) !== nativeKey || !isPriceReached(entry.order, mark)) continue;
      // The order fills whole and at the mark, not at its limit: a BUY with limit 105 and a mark
      // of 100 pays 100.
      this.fillOrder(entry.id, { price: mark });
      filled.push(entry.id);
    }
    return filled;
  }

  /** Moves a mark price by a percentage: 5 is up 5 %. */
  tickPrice(nativeKey: string, deltaPercent: number): string[] {
    const mark = this.getMarkPrice(nativeKey);
    if (mark === undefined) throw new Error(`${this.name}: tickPrice — no markPrice for ${nativeKey}; call setMarkPrice first`);
    // A mark of 200 moved by -5 gives 200 × 95 / 100 = 190. Going through `setMarkPrice` lets the
    // tick fill orders too.
    return this.setMarkPrice(nativeKey, mark.mul(parsePlainDecimal(deltaPercent).add(100)).div(100));
  }

  getMarkPrice(nativeKey: string): Decimal | undefined {
    return this.#markPrices.get(nativeKey);
  }

  /** Without a price at the mark price, without a quantity for all that is left. */
  fillOrder(orderId: string, fill: { price?: Amount; qty?: Amount } = {}): void {
    // A partly filled order is still Submitted and can be filled again; a filled or cancelled one
    // is refused here.
    const entry = this.submittedOrder(orderId);
    if (entry === undefined) throw new Error(`${this.name}: fillOrder — ${orderId} not pending`);
    const { order, contract } = entry;
    const open = order.totalQuantity;
    const quantity = fill.qty === undefined ? open : parsePlainDecimal(fill.qty);
    if (quantity.lte(0)) throw new Error('fillOrder: qty must be positive');
    if (quantity.gt(open)) throw new Error('fillOrder: qty exceeds order totalQuantity');
    const limit = isSetDecimal(order.lmtPrice) ? order.lmtPrice : defaultMarkPrice;
    // The price is the given one, else the contract's mark, else the order's limit, else
    // `defaultMarkPrice`.
    const price = fill.price === undefined ? (this.markOf(contract) ?? limit) : parsePlainDecimal(fill.price);

    // This throws when the holdings refuse the fill, so it has to come before the order's record
    // is changed.
    this.applyTrade(contract, order.action.toUpperCase(), quantity, price);
    const before = entry.filledQuantity ?? new Decimal(0);
    const filled = before.add(quantity);
    // The average is weighted over all fills so far: 4 at 50, then 1 at 60, give (200 + 60) / 5 =
    // 52. On the first fill `before` is 0, so the price that stands in for the missing average has
    // no weight.
    entry.avgFillPrice = (entry.avgFillPrice ?? price).mul(before).add(price.mul(quantity)).div(filled);
    entry.filledQuantity = filled;
    // `totalQuantity` holds what is still open, and the next fill is measured against it: 10 less
    // a fill of 4 leaves 6, and the order stays Submitted.
    if (quantity.lt(open)) order.totalQuantity = open.sub(quantity);
    else entry.status = 'Filled';
  }

  /** Whatever the order's status: what it filled stays filled. */
  cancelPendingOrder(orderId: string): void {
    const entry = this.orders.get(orderId);
    if (entry === undefined) throw new Error(`${this.name}: order ${orderId} not found`);
    entry.status = 'Cancelled';
  }

  /**
   * Raises a holding without moving cash. An existing position keeps its average cost; a new one
   * takes the mark price, or 0 when there is none.
   */
  externalDeposit(deposit: { nativeKey: string; quantity: Amount; contract?: Partial<ContractInput> }): void {
    // A non-empty `localSymbol` wins over `nativeKey`, in keeping with `nativeKeyOf`, which also
    // prefers it.
    const nativeKey = deposit.contract?.localSymbol || deposit.nativeKey;
    const quantity = positiveQuantity(deposit.quantity, 'externalDeposit');
    const held = this.positions.get(nativeKey);
    if (held === undefined) {
      const avgCost = this.getMarkPrice(nativeKey) ?? new Decimal(0);
      this.#openPosition({ contract: this.#outsideContract(nativeKey, deposit.contract), side: 'long', quantity, avgCost });
    } else Object.assign(held, { quantity: held.quantity.add(quantity), avgCostSource: 'wallet' });
  }

  externalWithdraw(nativeKey: string, quantity: Amount): void {
    this.positions.withdraw(nativeKey, parsePlainDecimal(quantity));
  }

  /**
   * Unlike a filled order, a SELL without a holding opens a short here. Cash moves as for any
   * trade.
   */
  externalTrade(trade: { nativeKey: string; side: TradeSide; quantity: Amount; price: Amount; contract?: Partial<ContractInput> }): void {
    const { side } = trade;
    const nativeKey = trade.contract?.localSymbol || trade.nativeKey;
    const quantity = positiveQuantity(trade.quantity, 'externalTrade');
    const price = parsePlainDecimal(trade.price);
    const held = this.positions.get(nativeKey);
    // The contract already held wins over the given one, so the payment below uses the multiplier
    // of the position.
    const contract = held?.contract ?? this.#outsideContract(nativeKey, trade.contract);
    if (held === undefined) this.#openPosition({ contract, side: side === 'BUY' ? 'long' : 'short', quantity, avgCost: price });
    else {
      // Throws when the trade would take more than is held, before `#pay` touches the cash. It may
      // also remove the entry, and then the mark set on `held` no longer shows in the positions.
      this.positions.applyFill(contract, side, quantity, price);
      held.avgCostSource = 'wallet';
    }
    this.#pay(contract, side, quantity, price);
  }

  /**
   * Amounts become strings, so decimals aren't squeezed into floating-point numbers. Optional
   * fields that are empty or unset are left out, while a strike of 0 is kept, since only
   * `UNSET_DOUBLE` counts as unset. Filled and cancelled orders don't appear.
   */
  getSimulatorState(): SimulatorState {
    return {
      cash: this.cash.toString(),
      markPrices: [...this.#markPrices].map(([nativeKey, price]) => ({ nativeKey, price: price.toString() })),
      positions: [...this.positions].map(([nativeKey, { contract, side, quantity, avgCost, avgCostSource }]) => ({
        nativeKey,
        symbol: contract.symbol,
        ...(contract.localSymbol && { localSymbol: contract.localSymbol }),
        ...(contract.secType && { secType: contract.secType }),
        side,
        quantity: quantity.toString(),
        avgCost: avgCost.toString(),
        ...(avgCostSource && { avgCostSource }),
        ...(contract.lastTradeDateOrContractMonth && { expiry: contract.lastTradeDateOrContractMonth }),
        ...(contract.strike !== UNSET_DOUBLE && { strike: contract.strike }),
        ...(contract.right && { right: contract.right }),
        ...(contract.multiplier && { multiplier: contract.multiplier }),
      })),
      pendingOrders: this.submittedOrders().map(({ id, contract, order }) => ({
        orderId: id,
        nativeKey: nativeKeyOf(contract),
        symbol: contract.symbol,
        action: order.action,
        orderType: order.orderType,
        totalQuantity: order.totalQuantity.toString(),
        ...(isSetDecimal(order.lmtPrice) && { lmtPrice: order.lmtPrice.toString() }),
        ...(isSetDecimal(order.auxPrice) && { auxPrice: order.auxPrice.toString() }),
      })),
    };
  }

  /**
   * Undefined when no mark was set; the callers choose their own fallback.
   */
  protected markOf(contract: Contract): Decimal | undefined {
    return this.#markPrices.get(nativeKeyOf(contract));
  }

  /**
   * An override on the position beats the mark price, and without either the position is valued at
   * its cost, which shows no gain or loss.
   */
  protected priceOf({ contract, marketPriceOverride, avgCost }: MockPositionEntry): Decimal {
    return marketPriceOverride ?? this.markOf(contract) ?? avgCost;
  }

  protected submittedOrders(): MockOrderEntry[] {
    return [...this.orders.values()].filter(({ status }) => status === 'Submitted');
  }

  protected submittedOrder(orderId: string): MockOrderEntry | undefined {
    const entry = this.orders.get(orderId);
    return entry?.status === 'Submitted' ? entry : undefined;
  }

  #rememberContract(contract: Contract): void {
    const key = nativeKeyOf(contract);
    if (key !== '' && !this.contractRegistry.has(key)) this.contractRegistry.set(key, copyContract(contract));
  }

  /** Holdings first: when they refuse the fill, no money moves. */
  protected applyTrade(contract: Contract, side: string, quantity: Decimal, price: Decimal): void {
    this.#rememberContract(contract);
    this.positions.applyFill(contract, side, quantity, price);
    this.#pay(contract, side, quantity, price);
  }

  #pay(contract: Contract, side: string, quantity: Decimal, price: Decimal): void {
    // With a multiplier of 100, 2 contracts at 3 come to 600, which a BUY takes from the cash and
    // any other side adds to it.
    const value = quantity.mul(price).mul(multiplierToDecimal(contract.multiplier));
    this.cash = side === 'BUY' ? this.cash.sub(value) : this.cash.add(value);
  }

  #openPosition(entry: MockPositionEntry): void {
    this.positions.set(nativeKeyOf(entry.contract), { ...entry, avgCostSource: 'wallet' });
  }

  /**
   * Fills the gaps in what was given. `||` replaces empty strings as well as missing values, and
   * `localSymbol` comes after the spread so that the key in use can't be overridden.
   */
  #outsideContract(nativeKey: string, given: Partial<ContractInput> = {}): Contract {
    const contract = buildContract({
      ...given,
      symbol: given.symbol || nativeKey,
      secType: given.secType || 'CRYPTO',
      exchange: given.exchange || 'MOCK',
      currency: given.currency || 'USD',
      localSymbol: nativeKey,
    });
    this.#rememberContract(contract);
    return contract;
  }
}

/**
 * A limit waits for a better price and a stop for a worse one: a BUY limit at 95 is reached at 95
 * or below, a BUY stop at 95 at 95 or above, and a SELL mirrors both. Both stop types go by
 * `auxPrice` alone. An unset price is never reached, and other order types wait for `fillOrder`.
 */
function isPriceReached({ orderType, action, lmtPrice, auxPrice }: Order, mark: Decimal): boolean {
  const buys = action.toUpperCase() === 'BUY';
  if (orderType === 'LMT') return isSetDecimal(lmtPrice) && (buys ? mark.lte(lmtPrice) : mark.gte(lmtPrice));
  if (orderType === 'STP' || orderType === 'STP LMT') return isSetDecimal(auxPrice) && (buys ? mark.gte(auxPrice) : mark.lte(auxPrice));
  return false;
}

function positiveQuantity(value: Amount, operation: string): Decimal {
  const quantity = parsePlainDecimal(value);
  if (quantity.lte(0)) throw new Error(`${operation}: quantity must be positive`);
  return quantity;
}
