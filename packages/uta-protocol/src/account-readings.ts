// What is to be read of an account before an operation can be weighed, and what of it is missing.
import type { Contract, ContractDetails } from '@corvask/ibkr/contract.ts';
import type { AccountInfo, IBroker, OpenOrder, Quote } from './broker.ts';
import { needsRate, type DollarRates } from './currency-worth.ts';
import { decimalIfSet, isCombination, positionOf, signedSize, type HeldPosition, type WaitingOrder } from './holding.ts';
import type { JsonForm } from './json-form.ts';
import type { Operation } from './ledger.ts';
import type { LimitSetting } from './limits.ts';
import type { NumberFormats } from './number-formats.ts';
import { valueOf, type Reading } from './reading.ts';

export type JsonOperation = JsonForm<Operation>;
/** An order at the broker, in whatever state. */
export type BrokerOrder = WaitingOrder & Partial<Pick<JsonForm<OpenOrder>, 'orderState'>>;

/** What is read of an account for operations, in the form in which the trading service gives it to those who weigh them elsewhere. */
export interface OperationReadings {
  /** What was asked about, by the orders that are there now: a change may have made a new order of one that a page still shows. */
  operations?: readonly JsonOperation[];
  positions: Reading<readonly HeldPosition[]>;
  /** What waits at the broker. Some that have ended since may be among them. */
  openOrders: Reading<readonly BrokerOrder[]>;
  /** The orders that operations cancel or change, whatever has become of them. */
  namedOrders: Reading<readonly BrokerOrder[]>;
  accountInfo: Reading<Pick<AccountInfo, 'baseCurrency' | 'netLiquidation' | 'totalCashValue' | 'cashByCurrency'>>;
  /** Of all currencies that `currenciesIn` gives. */
  rates: Reading<DollarRates>;
  /** By `nerithId`, of all that `instrumentsToPrice` gives. */
  quotes: readonly [nerithId: string, Reading<JsonForm<Quote>>][];
  /** The smallest part that orders are for, or "0" where the broker names none, by `nerithId`, of all that `fractionalCloseIds` gives. */
  quantitySteps: readonly [nerithId: string, Reading<string>][];
  /** How many seconds the pause after the last order for a symbol goes on. */
  cooldownSecondsBySymbol?: readonly [symbol: string, seconds: number][];
  /** The places of purchases that were to buy back what was owed when they were prepared. */
  purchasesBack?: readonly number[];
  /** What the broker says of the exits that come with an order for a perpetual. */
  exitsMayOpen?: IBroker['exitsMayOpen'];
  refusesOptionsOnBothSides?: IBroker['refusesOptionsOnBothSides'] | undefined;
  /** When the exchanges in New York open, while they are closed. */
  nextOpening?: string | undefined;
}

export type TradeBack = JsonForm<{ contract: Contract; order: { action: 'BUY' | 'SELL'; totalQuantity: string } }>;

/** With what those know themselves. */
export interface AccountReadings extends OperationReadings {
  limits: readonly LimitSetting[];
  /** An agent sends the operations without asking the owner, who may sell whatever he holds. */
  unasked?: boolean;
  /** What would bring back what was held before the commit, of which others have gone out already. */
  tradesBack?: readonly TradeBack[];
  /** A paper account, which keeps no exits. */
  isPaper: boolean;
  /** The orders that the broker listed last: they name one that can't be read now. */
  ordersBefore?: readonly BrokerOrder[] | undefined;
  now: number;
  /** For whoever reads the words. */
  formats?: NumberFormats;
}

type OrderReadings = Pick<AccountReadings, 'namedOrders' | 'openOrders'>;

/** For an account of which nothing can be read, or not yet. */
export const unreadAccount = (
  operations: readonly JsonOperation[],
  reading: Exclude<Reading<never>, { state: 'there' }>,
): OperationReadings => {
  const orders = { namedOrders: reading, openOrders: reading };
  const quotes = instrumentsToPrice(operations, orders).map(({ nerithId = '' }): [string, typeof reading] => [nerithId, reading]);
  return { ...orders, positions: reading, accountInfo: reading, rates: reading, quotes, quantitySteps: [] };
};

/** The order that an operation cancels or changes. Undefined when there is none, or it isn't known. */
export function orderOf(operation: JsonOperation, { namedOrders, openOrders }: OrderReadings): BrokerOrder | undefined {
  if (!('orderId' in operation)) return undefined;
  const [open, named] = [openOrders, namedOrders].map((orders) => valueOf(orders)?.find(({ orderId }) => orderId === operation.orderId));
  return open && named ? { ...open, ...named } : (named ?? open); // the list also tells what an order is bound to
}

export const contractOf = (operation: JsonOperation, context: OrderReadings) =>
  'contract' in operation ? operation.contract : orderOf(operation, context)?.contract;

/** The instruments whose prices count: those that are traded, and what waits for the same symbol. */
export function instrumentsToPrice(operations: readonly JsonOperation[], context: OrderReadings): BrokerOrder['contract'][] {
  const traded = operations.flatMap((operation) => (operation.action === 'cancelOrder' ? [] : (contractOf(operation, context) ?? [])));
  const symbols = new Set(traded.map(({ symbol }) => symbol));
  const waiting = (valueOf(context.openOrders) ?? [])
    .map(({ contract }) => contract)
    .filter((one) => symbols.has(one.symbol) && !isCombination(one));
  return [...new Map([...traded, ...waiting].flatMap((contract) => (contract.nerithId ? [[contract.nerithId, contract]] : []))).values()];
}

/** The currencies whose worth in dollars counts. */
export function currenciesIn(
  operations: readonly JsonOperation[],
  { positions, accountInfo, ...context }: OrderReadings & Pick<AccountReadings, 'positions' | 'accountInfo'>,
): string[] {
  const traded = instrumentsToPrice(operations, context);
  const symbols = new Set(traded.map(({ symbol }) => symbol));
  const held = (valueOf(positions) ?? []).filter(({ contract }) => symbols.has(contract.symbol));
  const own = valueOf(accountInfo)?.baseCurrency ?? '';
  const used = new Set([...traded, ...held].map(({ currency }) => currency).filter((currency) => currency !== own));
  return used.size === 0 ? [] : [...used, own].filter(needsRate);
}

const closesIn = (operations: readonly JsonOperation[]) => operations.filter((operation) => operation.action === 'closePosition');

/** The `nerithId` of each position that is closed, or a part of it, and holds a fraction: not every broker's orders can have it. */
export function fractionalCloseIds(operations: readonly JsonOperation[], positions: AccountReadings['positions']): string[] {
  return closesIn(operations).flatMap(({ contract }) => {
    const size = signedSize(positionOf(valueOf(positions) ?? [], contract));
    return size.isInteger() || !contract.nerithId ? [] : [contract.nerithId];
  });
}

/** The step in the details of an instrument; "0" where the broker names none. */
export const quantityStepOf = (details: ContractDetails | null): string =>
  decimalIfSet(String(details?.['sizeIncrement']))?.toFixed() ?? '0';

export interface MissingReadings {
  /** Something that the words or warnings need is still on its way. */
  isLoading: boolean;
  /** What of that could not be read. */
  failedReadings: string[];
}

/** What is still missing of all that the words, warnings and limits of these operations need. */
export function missingReadingsOf(operations: readonly JsonOperation[], readings: OperationReadings): MissingReadings {
  const names = operations.some((operation) => 'orderId' in operation && orderOf(operation, readings) === undefined);
  const trades = operations.some(({ action }) => action !== 'cancelOrder');
  const orders = operations.some(({ action }) => action === 'placeOrder' || action === 'modifyOrder');
  const needed: [name: string, state: Reading<unknown>['state'] | undefined | false][] = [
    ['the order', names && readings.namedOrders.state],
    ['what is held', trades && readings.positions.state],
    ['the orders that wait', readings.openOrders.state],
  ];
  const measures: typeof needed = [
    ['the price', trades && jointState(readings.quotes)],
    ['the worth of the account', trades && readings.accountInfo.state],
    ['the smallest amount', jointState(readings.quantitySteps)],
    ['the exchange rates', trades && currenciesIn(operations, readings).length > 0 && readings.rates.state],
  ];
  return {
    // The way out of a position or an order waits for no price.
    isLoading: [...needed, ...(orders ? measures : [])].some(([, state]) => state === 'coming'),
    failedReadings: [...needed, ...measures].flatMap(([name, state]) => (state === 'failed' ? [name] : [])),
  };
}

const jointState = (readings: readonly [id: string, Reading<unknown>][]): Reading<unknown>['state'] =>
  (['coming', 'failed'] as const).find((state) => readings.some(([, reading]) => reading.state === state)) ?? 'there';
