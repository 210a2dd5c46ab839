// The simulated venue as a broker: a paper account in memory, which needs no network and no key. Market orders fill at once,
// the others wait for a mark price that crosses their trigger.
import { Contract, copyContract, type ContractDescription, type ContractDetails } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type {
  AccountInfo,
  BrokerCapabilities,
  HistoricalBar,
  HistoricalBarParams,
  IBroker,
  MarketClock,
  OpenOrder,
  OrderChanges,
  PlaceOrderResult,
  Position,
  Quote,
  Tpsl,
  OrderAbility,
} from '@corvask/uta-protocol/broker.ts';
import { endingSide } from '@corvask/uta-protocol/holding.ts';
import { withChanges } from '@corvask/uta-protocol/order-abilities.ts';
import { Decimal } from 'decimal.js';
import * as z from 'zod';
import { aggregateAccountFromPositions, buildPosition, derivePositionMath } from '../../position.ts';
import { possibleTickers, secTypeOf } from './mock-listing.ts';
import { nativeKeyOf } from './mock-positions.ts';
import { MockVenue, defaultMarkPrice, type Amount, type MockOrderEntry } from './mock-venue.ts';

/**
 * Whatever is left out gets a default in the constructor. `accountInfo` is more than a starting
 * value: once given, it replaces the computed account for good.
 */
export interface MockBrokerOptions {
  id?: string;
  label?: string;
  cash?: number;
  accountInfo?: Partial<AccountInfo>;
}

export const DEFAULT_CAPABILITIES: BrokerCapabilities = {
  supportedSecTypes: ['STK', 'CRYPTO'],
  supportedOrderTypes: ['MKT', 'LMT', 'STP', 'STP LMT'],
  historicalBars: { supported: true, quality: 'realtime' },
};

/**
 * Wider than `supportedSecTypes` above: these are the types for which `orderAbilities` describes
 * orders.
 */
const secTypes = ['STK', 'FUND', 'CRYPTO', 'OPT', 'FOP', 'FUT', 'WAR', 'IOPT', 'IND', 'CASH', 'BOND', 'CMDTY', 'CFD', 'CRYPTO_PERP', 'BAG'];

/** Exits are taken and left out, as the owner reads before he decides. */
const abilities: readonly OrderAbility[] = [
  {
    secTypes,
    orderTypes: DEFAULT_CAPABILITIES.supportedOrderTypes,
    amounts: ['quantity'],
    forces: ['DAY', 'GTC', 'IOC', 'FOK', 'OPG', 'GTD'],
    outsideHours: true,
    exits: ['takeProfit', 'stopLoss', 'stopLossLimit'],
  },
];

/**
 * The arguments are kept as they were passed, not copied, so an object that its caller changes
 * later also looks changed here.
 */
interface MockCall {
  method: string;
  args: unknown[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

const maxCalls = 1000;
/**
 * Settings may come as text, so '7' becomes 7, text that is no number is refused, and a missing
 * value gives the default.
 */
const configSchema = z.object({ cash: z.coerce.number().default(100_000) });
const dayMs = 86_400_000;
/**
 * Bounds the array that `getHistorical` builds, whatever limit or start it is asked for.
 */
const maxBars = 10_000;

const emptyAccountInfo: AccountInfo = {
  baseCurrency: 'USD',
  netLiquidation: '0',
  totalCashValue: '0',
  unrealizedPnL: '0',
  realizedPnL: '0',
};

/**
 * Adds the broker's side to the venue it extends: cash, positions, orders and matching are
 * inherited, while this class logs calls, numbers orders, fails on demand and translates to the
 * protocol's types. Contracts and orders are copied on the way in and out, so that callers cannot
 * alter the venue's state through an object they hold.
 */
export class MockBroker extends MockVenue implements IBroker {
  static readonly configSchema = configSchema;
  static readonly configFields = [{ name: 'cash', type: 'number', label: 'Starting cash (USD)', default: 100_000 }];
  /**
   * Throws on a config that the schema refuses. A missing label is not passed on, so the
   * constructor's default applies.
   */
  static fromConfig({ id, label, brokerConfig }: { id: string; label?: string; brokerConfig: unknown }): MockBroker {
    return new MockBroker({ id, ...(label !== undefined && { label }), ...configSchema.parse(brokerConfig) });
  }

  brokerEngine = 'mock';
  readonly id: string;
  readonly label: string;

  #callLog: MockCall[] = [];
  readonly #failMethods = new Set<string>();
  #failRemaining = 0;
  /**
   * Shared by placed and injected orders, so a number that was drawn here is not drawn again.
   */
  #nextOrderId = 1;
  /** Orders of an earlier start. Nothing is left of them, so those that were open have ended. */
  #earlierOrders: ReadonlySet<string> = new Set();
  /**
   * While this is set, `getAccount` returns it and computes nothing.
   */
  #accountOverride: AccountInfo | undefined;

  constructor({ id = 'mock-paper', label = 'Mock Paper Account', cash = 100_000, accountInfo }: MockBrokerOptions = {}) {
    // This name also opens the error messages, so a failure tells which simulated account it came
    // from.
    super(`MockBroker[${id}]`, cash);
    this.id = id;
    this.label = label;
    if (accountInfo !== undefined) this.setAccountInfo(accountInfo);
  }

  async init(): Promise<void> {
    this.#record('init');
    // Logged first, then failed: a simulated failure still counts as a call. `getAccount` and
    // `getPositions` keep the same order.
    this.#checkFail('init');
  }

  async close(): Promise<void> {
    this.#record('close');
  }

  async searchContracts(pattern: string): Promise<ContractDescription[]> {
    this.#record('searchContracts', pattern);
    return possibleTickers(pattern).map((nativeKey) => ({ contract: this.resolveNativeKey(nativeKey) }));
  }

  async getContractDetails(query: Contract): Promise<ContractDetails> {
    this.#record('getContractDetails', query);
    // The query is reduced to its key and resolved anew, so a contract that came with little more
    // than a symbol goes back with a security type and a currency.
    return { contract: this.resolveNativeKey(nativeKeyOf(query)), longName: 'Mock Contract' };
  }

  /**
   * Replaces the ids remembered so far and moves the counter past them, so that a new order cannot
   * take the id of an old one. Without this a restarted simulator would begin at 1 again.
   */
  adoptOrderIds(orderIds: Iterable<string>): void {
    this.#earlierOrders = new Set(orderIds);
    for (const id of this.#earlierOrders) {
      // An id of another form gives NaN, and a comparison with NaN is false, so it leaves the
      // counter alone. With 'mock-ord-11' the next number is 12.
      const number = Number(/^(?:mock-ord|injected)-(\d+)$/.exec(id)?.[1]);
      if (number >= this.#nextOrderId) this.#nextOrderId = number + 1;
    }
  }

  /**
   * A market order is traded first and stored afterwards; any other type is only stored and waits
   * for a mark price. Whether a holding covers a waiting sale is therefore not checked here but at
   * its fill. `tpsl` goes into the call log and nowhere else.
   */
  async placeOrder(contract: Contract, order: Order, tpsl?: Tpsl): Promise<PlaceOrderResult> {
    this.#record('placeOrder', contract, order, tpsl);
    // Drawn before the trade is tried, so a refused order leaves a gap in the numbering.
    const number = this.#nextOrderId++;
    // An unset quantity, as in an order by amount of money, becomes 0 and does not enter the
    // arithmetic as a placeholder.
    const quantity = isSetDecimal(order.totalQuantity) ? order.totalQuantity : new Decimal(0);
    const { action, orderType, tif, lmtPrice, auxPrice } = order;
    const entry: MockOrderEntry = {
      id: `mock-ord-${number}`,
      contract: copyContract(contract),
      order: copyOrder({ orderId: number, action, orderType, tif, lmtPrice, auxPrice, totalQuantity: quantity }),
      status: 'Submitted',
    };
    if (orderType === 'MKT') {
      const price = this.markOf(contract) ?? defaultMarkPrice;
      try {
        this.applyTrade(contract, action.toUpperCase(), quantity, price);
      } catch (error) {
        // A trade that the venue refuses becomes a result, not an exception. Returning here also
        // keeps the order out of `orders`, so it can't be looked up later.
        return { success: false, error: (error as Error).message };
      }
      Object.assign(entry, { status: 'Filled', filledQuantity: quantity, avgFillPrice: price });
    }
    this.orders.set(entry.id, entry);
    return acceptedResult(entry);
  }

  /**
   * Only a pending order can change; for any other id the answer is a failed result. New terms are
   * not matched at once, even if the current mark would already meet them: the order waits for the
   * next price.
   */
  async modifyOrder(orderId: string, changes: OrderChanges): Promise<PlaceOrderResult> {
    this.#record('modifyOrder', orderId, changes);
    const entry = this.submittedOrder(orderId);
    if (entry === undefined) return notPendingResult(orderId);
    entry.order = withChanges(entry.order, changes);
    return acceptedResult(entry);
  }

  async cancelOrder(orderId: string): Promise<PlaceOrderResult> {
    this.#record('cancelOrder', orderId);
    const entry = this.submittedOrder(orderId);
    if (entry === undefined) return notPendingResult(orderId);
    // The entry stays in the map, so `getOrder` can still tell how the order ended.
    entry.status = 'Cancelled';
    return acceptedResult(entry);
  }

  /**
   * Ends a position by a market order on its opposite side, for all of it unless a quantity is
   * given. It runs through `placeOrder`, so the log shows two calls and a refusal comes back in
   * the same form.
   */
  async closePosition(contract: Contract, quantity?: Decimal): Promise<PlaceOrderResult> {
    this.#record('closePosition', contract, quantity);
    const key = nativeKeyOf(contract);
    const held = this.positions.get(key);
    if (held === undefined) return { success: false, error: `No open position for ${key}` };
    const action = endingSide(held);
    // Takes the contract of the holding and not the caller's, which may lack details such as the
    // multiplier.
    return this.placeOrder(held.contract, copyOrder({ action, orderType: 'MKT', totalQuantity: quantity ?? held.quantity }));
  }

  async getAccount(subAccountId?: string): Promise<AccountInfo> {
    this.#record('getAccount', subAccountId);
    this.#checkFail('getAccount');
    if (this.#accountOverride !== undefined) return { ...this.#accountOverride };
    // Every position is valued afresh at its present price, so a new mark shows in the next answer
    // without any update step.
    const values = [...this.positions.values()].map((held) => ({
      side: held.side,
      ...derivePositionMath({ ...held, marketPrice: this.priceOf(held), multiplier: held.contract.multiplier }),
    }));
    // Net liquidation is cash plus longs minus shorts: 97900 in cash and 20 held at 110 give
    // 100100, while 100100 and a short of 2 at 40 give 100020. Realized profit is reported as '0',
    // but it is contained in the cash.
    return {
      baseCurrency: 'USD',
      netLiquidation: aggregateAccountFromPositions(this.cash, values).netLiquidation.toString(),
      totalCashValue: this.cash.toString(),
      unrealizedPnL: values.reduce((sum, { unrealizedPnL }) => sum.add(unrealizedPnL), new Decimal(0)).toString(),
      realizedPnL: '0',
    };
  }

  /**
   * Not affected by `setAccountInfo`: the positions are the simulated ones even while the
   * account's totals are overridden.
   */
  async getPositions(subAccountId?: string): Promise<Position[]> {
    this.#record('getPositions', subAccountId);
    this.#checkFail('getPositions');
    return [...this.positions.values()].map((held) =>
      buildPosition({
        contract: copyContract(held.contract),
        currency: held.contract.currency || 'USD',
        side: held.side,
        quantity: held.quantity,
        avgCost: held.avgCost.toString(),
        marketPrice: this.priceOf(held).toString(),
        realizedPnL: '0',
        ...(held.avgCostSource && { avgCostSource: held.avgCostSource }),
      }),
    );
  }

  /**
   * Leaves out ids that it doesn't know, so the result may be shorter than the question. Orders of
   * an earlier start are left out as well, although `getOrder` answers for them. Each id also adds
   * a `getOrder` call to the log.
   */
  async getOrders(orderIds: string[]): Promise<OpenOrder[]> {
    this.#record('getOrders', orderIds);
    const found = await Promise.all(orderIds.map((id) => this.getOrder(id)));
    return found.flatMap((order) => (order !== undefined && this.orders.has(order.orderId) ? [order] : []));
  }

  async getOrder(orderId: string): Promise<OpenOrder | undefined> {
    this.#record('getOrder', orderId);
    const entry = this.orders.get(orderId);
    if (entry !== undefined) return toOpenOrder(entry);
    if (!this.#earlierOrders.has(orderId)) return undefined;
    // Nothing but the id was remembered, so the contract and the order are blank and only the
    // status says something.
    return { contract: new Contract(), order: copyOrder({}), orderState: { status: 'Cancelled' }, orderId };
  }

  async getOpenOrders(): Promise<OpenOrder[]> {
    this.#record('getOpenOrders');
    return this.submittedOrders().map(toOpenOrder);
  }

  /**
   * Bid and ask lie 0.01 on either side of the mark, 99.99 and 100.01 at a price of 100. Market
   * orders nevertheless fill at the mark itself.
   */
  async getQuote(contract: Contract): Promise<Quote> {
    this.#record('getQuote', contract);
    const price = this.markOf(contract) ?? defaultMarkPrice;
    return {
      contract: copyContract(contract),
      last: price.toString(),
      bid: price.sub('0.01').toString(),
      ask: price.add('0.01').toString(),
      volume: '1000000',
      timestamp: new Date(),
    };
  }

  /** Made-up daily bars that rise by 0.1 a day: as many as asked for, or since the start, or 30. */
  async getHistorical(contract: Contract, params: HistoricalBarParams): Promise<HistoricalBar[]> {
    this.#record('getHistorical', contract, params);
    const base = (this.markOf(contract) ?? defaultMarkPrice).toNumber();
    const end = (params.end ?? new Date()).getTime();
    // Both ends count: from the 8th to the 10th is two days and gives 3 bars.
    const sinceStart = params.start ? Math.floor((end - params.start.getTime()) / dayMs) + 1 : (params.limit ?? 30);
    // The smallest bound wins, and a start after the end or a negative limit comes out as 0
    // instead of an invalid array length. With a start and a smaller limit, the newest bars are
    // the ones kept.
    const count = Math.max(0, Math.min(sinceStart, params.limit ?? maxBars, maxBars));
    return Array.from({ length: count }, (_, day) => {
      // The current mark is the close of the oldest bar, not of the newest: three bars from 100
      // close at 100, 100.1 and 100.2.
      const close = base + day * 0.1;
      // Counted back from the end, so the last bar falls exactly on it.
      return {
        timestamp: new Date(end - (count - 1 - day) * dayMs),
        open: String(close - 0.5),
        high: String(close + 1),
        low: String(close - 1),
        close: String(close),
        volume: '1000',
      };
    });
  }

  async getMarketClock(): Promise<MarketClock> {
    this.#record('getMarketClock');
    return { isOpen: true };
  }

  getCapabilities(): BrokerCapabilities {
    return DEFAULT_CAPABILITIES;
  }

  orderAbilities(): readonly OrderAbility[] {
    return abilities;
  }

  getNativeKey(contract: Contract): string {
    return nativeKeyOf(contract);
  }

  /**
   * Never fails: a key that the registry doesn't know becomes a contract in USD with the key as
   * its symbol. A known one is copied, so the caller can't change the registered contract.
   */
  resolveNativeKey(nativeKey: string): Contract {
    const known = this.contractRegistry.get(nativeKey);
    return known === undefined
      ? Object.assign(new Contract(), { symbol: nativeKey, localSymbol: nativeKey, secType: secTypeOf(nativeKey), currency: 'USD' })
      : copyContract(known);
  }

  /**
   * Like any new mark price it can fill waiting orders, and it throws if one of those fills is
   * refused.
   */
  setQuote(symbol: string, price: Amount): void {
    this.setMarkPrice(symbol, price);
  }

  fillPendingOrder(orderId: string, price: Amount): void {
    this.fillOrder(orderId, { price });
  }

  // For tests: states and failures that the simulation itself would not reach

  setPositions(positions: Pick<Position, 'contract' | 'side' | 'quantity' | 'avgCost' | 'marketPrice' | 'avgCostSource'>[]): void {
    // Replaces all positions but leaves the cash as it is, so the two need not fit together
    // afterwards.
    this.positions.clear();
    for (const { contract, side, quantity, avgCost, marketPrice, avgCostSource } of positions) {
      // Contracts without a key or an id all share 'unknown', so the last of them replaces the
      // others.
      this.positions.set(nativeKeyOf(contract) || contract.nerithId || 'unknown', {
        contract: copyContract(contract),
        side,
        quantity: new Decimal(quantity),
        avgCost: new Decimal(avgCost),
        marketPriceOverride: new Decimal(marketPrice),
        ...(avgCostSource && { avgCostSource }),
      });
    }
  }

  setOrders(orders: Pick<OpenOrder, 'contract' | 'order' | 'orderState'>[]): void {
    this.orders.clear();
    for (const { contract, order, orderState } of orders) {
      // An order with a number is stored under that number alone, so 7 becomes '7' and not
      // 'mock-ord-7'. Only an order without one, or with 0, draws from the counter.
      const id = order.orderId ? String(order.orderId) : `injected-${this.#nextOrderId++}`;
      this.orders.set(id, { id, contract: copyContract(contract), order: copyOrder(order), status: orderState.status });
    }
  }

  /** From now on this is what the account answers, whatever it holds. */
  setAccountInfo(info: Partial<AccountInfo>): void {
    // Builds on an earlier override, so successive calls add up; fields that were never given are
    // those of an empty account.
    const next = { ...(this.#accountOverride ?? emptyAccountInfo), ...info };
    this.#accountOverride = { ...next, baseCurrency: next.baseCurrency || 'USD' };
  }

  /** Lets the next calls of `init`, `getAccount` and `getPositions` fail, whichever come. */
  setFailMode(count: number): void {
    this.#failRemaining = count;
  }

  /**
   * Has an effect only for the methods that call `#checkFail`: `init`, `getAccount` and
   * `getPositions`. It lasts until `clearFailMethod`.
   */
  setFailMethod(method: string): void {
    this.#failMethods.add(method);
  }

  clearFailMethod(method: string): void {
    this.#failMethods.delete(method);
  }

  /** The newest calls that it was given. */
  calls(method?: string): MockCall[] {
    return this.#callLog.filter((call) => method === undefined || call.method === method);
  }

  callCount(method: string): number {
    return this.calls(method).length;
  }

  lastCall(method: string): MockCall | undefined {
    return this.calls(method).at(-1);
  }

  resetCalls(): void {
    this.#callLog = [];
  }

  #record(method: string, ...args: unknown[]): void {
    this.#callLog.push({ method, args, timestamp: Date.now() });
    // The 1001st call pushes out the oldest, so counts are exact only up to 1000 calls since the
    // last reset.
    if (this.#callLog.length > maxCalls) this.#callLog.shift();
  }

  /**
   * A failure set by method comes first and does not use up the count of `setFailMode`, so both
   * can be active together.
   */
  #checkFail(method: string): void {
    const always = this.#failMethods.has(method);
    if (!always && this.#failRemaining <= 0) return;
    if (!always) this.#failRemaining -= 1;
    throw new Error(`${this.name}: simulated ${method} failure`);
  }
}

/** A copy: what was handed out before never changes with a later fill. */
function toOpenOrder({ id, contract, order, status, filledQuantity, avgFillPrice }: MockOrderEntry): OpenOrder {
  // `filledQuantity` is a Decimal object and so truthy even at 0. Only an order without any fill
  // leaves it out, and then the order keeps its own value, which readers test with `isSetDecimal`.
  return {
    contract: copyContract(contract),
    order: Object.assign(copyOrder(order), filledQuantity && { filledQuantity }),
    orderState: { status },
    orderId: id,
    ...(avgFillPrice && { avgFillPrice: avgFillPrice.toFixed() }),
  };
}

const acceptedResult = ({ id, status }: MockOrderEntry): PlaceOrderResult => ({ success: true, orderId: id, orderState: { status } });
/**
 * The same answer for an unknown id and for an order that has already ended, so a caller can't
 * tell the two apart by it.
 */
const notPendingResult = (orderId: string): PlaceOrderResult => ({ success: false, error: `Order ${orderId} not found or not pending` });
