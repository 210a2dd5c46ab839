// The broker engine of the make-believe exchange, as an installed pack brings it. Its only setting is the directory of the books.
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { BrokerConnectionEvent, IBroker, OpenOrder, OrderLeg, PlaceOrderResult } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import * as z from 'zod';
import { aggregateAccountFromPositions, buildPosition } from '#uta/domain/trading/position.ts';
import { changeBook, fill, applyFault, priceOf, readBook, type VenueBook, type VenueOrder } from './venue-book.ts';

export const BROKER_PACK_API_VERSION = 1;
export const BROKER_ENGINE = 'ccxt';
/**
 * The value under `exchange` is used as a directory path. An empty string fails the parse, so
 * createBroker throws before it returns a broker.
 */
export const configSchema = z.object({ exchange: z.string().min(1) });

// A pack brings its own copy of the decimal class.
const PackDecimal = Decimal.clone();

/**
 * `||` rather than `??`, so an empty localSymbol also falls back to symbol.
 */
const nativeKey = ({ localSymbol, symbol }: Contract) => localSymbol || symbol;
/**
 * Sets symbol and localSymbol alike, so nativeKey gives back the very string that was passed in;
 * book keys survive the round trip through a contract.
 */
const contractOf = (symbol: string): Contract =>
  Object.assign(new Contract(), { symbol, localSymbol: symbol, secType: 'CRYPTO', exchange: 'FILE', currency: 'USD' });

/**
 * Turns a book entry into the protocol's shape. A stop order at '95' gets auxPrice 95, any other
 * type gets lmtPrice, and an empty price sets neither. The fill fields are left out while `filled`
 * is exactly the string '0'.
 */
const openOrderOf = ({ orderId, symbol, action, orderType, quantity, price, status, filled, avgPrice }: VenueOrder): OpenOrder => ({
  contract: contractOf(symbol),
  order: copyOrder({
    action,
    orderType,
    totalQuantity: new PackDecimal(quantity),
    ...(price && { [orderType === 'STP' ? 'auxPrice' : 'lmtPrice']: new PackDecimal(price) }),
    ...(filled !== '0' && { filledQuantity: new PackDecimal(filled) }),
  }),
  orderState: { status },
  orderId,
  ...(filled !== '0' && { avgFillPrice: avgPrice }),
});

/**
 * Hands back the entry itself, not a copy, so modifyOrder and cancelOrder change the book by
 * assigning to it. An order in any other status counts as not found.
 */
const working = (book: VenueBook, orderId: string) =>
  book.orders.find((order) => order.orderId === orderId && order.status === 'Submitted');

const answer = ({ orderId, status }: VenueOrder): PlaceOrderResult => ({ success: true, orderId, orderState: { status } });
const refuse = (error: string): PlaceOrderResult => ({ success: false, error });

function enter(
  book: VenueBook,
  symbol: string,
  order: Pick<VenueOrder, 'action' | 'orderType' | 'quantity' | 'price' | 'clientId'>,
): VenueOrder {
  // The id comes from the length of the list: the first order is v-1, the next v-2. Orders must
  // therefore stay in the list even when cancelled, or an id would be given out twice.
  const entered: VenueOrder = { orderId: `v-${book.orders.length + 1}`, symbol, ...order, status: 'Submitted', filled: '0', avgPrice: '0' };
  book.orders.push(entered);
  // A market order goes to `fill` at once for its full quantity; other types stay 'Submitted'
  // here.
  if (order.orderType === 'MKT') fill(book, entered, order.quantity, priceOf(book, symbol));
  return entered;
}

export function createBroker({ id, label, brokerConfig }: { id: string; label: string; brokerConfig: unknown }): IBroker {
  const directory = configSchema.parse(brokerConfig).exchange;
  let listener: ((event: BrokerConnectionEvent) => void) | null = null;

  // Looks up the listener when the drop happens, so one set after the broker was created is still
  // told.
  const onDrop = (error: string) => listener?.({ state: 'dead', error });
  // The frame around each operation on the book, with a chance for a fault on either side. If the
  // second applyFault rejects, `act` has already run: the caller sees an error although the work
  // was done, and findSentOrder can then look for the order by its client id.
  async function call<T>(method: string, act: (book: VenueBook) => T, change = false): Promise<T> {
    await applyFault(directory, method, 'before', onDrop);
    const result = change ? changeBook(directory, act) : act(readBook(directory));
    await applyFault(directory, method, 'after', onDrop);
    return result;
  }
  // Passing true routes `act` through changeBook; a method that alters the book must come this way
  // rather than through a plain `call`.
  const trade = (method: string, act: (book: VenueBook) => PlaceOrderResult) => call(method, act, true);

  return {
    brokerEngine: BROKER_ENGINE,
    id,
    label,
    init: () => call('init', () => undefined),
    close: () => call('close', () => undefined),
    setConnectionStateListener: (next) => void (listener = next),
    searchContracts: (pattern) => call('searchContracts', () => [{ contract: contractOf(pattern) }]),
    getContractDetails: (query) => call('getContractDetails', () => ({ contract: contractOf(nativeKey(query)) })),
    placeOrder: (contract, order: Order, tpsl, clientId) =>
      trade('placeOrder', (book) => {
        const { action, orderType, lmtPrice, auxPrice, totalQuantity } = order;
        // Must come before `enter`, so that a refused order leaves no entry behind.
        if (!isSetDecimal(totalQuantity)) return refuse('This exchange takes quantities only');
        const quantity = totalQuantity.toFixed();
        // The first price that is set wins, the limit price before the stop price; a market order
        // with neither gets ''.
        const price = [lmtPrice, auxPrice].find(isSetDecimal)?.toFixed() ?? '';
        const entered = enter(book, nativeKey(contract), { action, orderType, quantity, price, ...(clientId && { clientId }) });
        // Each exit becomes an order of its own on the opposite side. A BUY of 2 with takeProfit
        // at 110 and one other exit at 90 adds a SELL LMT of 2 at 110 and a SELL STP of 2 at 90.
        // The legs share the parent's clientId, so findSentOrder returns their ids too.
        const legs: OrderLeg[] = Object.entries(tpsl ?? {}).map(([kind, exit]: [string, { price: string }]) => {
          const leg = { action: action === 'BUY' ? 'SELL' : 'BUY', orderType: kind === 'takeProfit' ? 'LMT' : 'STP', quantity } as const;
          return { kind, orderId: enter(book, entered.symbol, { ...leg, price: exit.price, ...(clientId && { clientId }) }).orderId };
        });
        return { ...answer(entered), ...(legs.length > 0 && { legs }) };
      }),
    modifyOrder: (orderId, { totalQuantity, lmtPrice }) =>
      trade('modifyOrder', (book) => {
        const order = working(book, orderId);
        if (order === undefined) return refuse('No such working order');
        // A field that is not set keeps its old value in the book.
        if (isSetDecimal(totalQuantity)) order.quantity = totalQuantity.toFixed();
        if (isSetDecimal(lmtPrice)) order.price = lmtPrice.toFixed();
        return answer(order);
      }),
    cancelOrder: (orderId) =>
      trade('cancelOrder', (book) => {
        const order = working(book, orderId);
        if (order === undefined) return refuse('No such working order');
        order.status = 'Cancelled';
        return answer(order);
      }),
    closePosition: (contract, quantity, clientId) =>
      trade('closePosition', (book) => {
        // A symbol missing from the book counts as zero and is refused below. The sign gives the
        // side: a holding of -3 is closed by a BUY of 3, unless the caller names a smaller or
        // other quantity.
        const held = new Decimal(book.positions[nativeKey(contract)]?.quantity ?? 0);
        if (held.isZero()) return refuse('No such position');
        const action = held.isNeg() ? 'BUY' : 'SELL';
        return answer(
          enter(book, nativeKey(contract), {
            action,
            orderType: 'MKT',
            quantity: (quantity ?? held.abs()).toFixed(),
            price: '',
            ...(clientId && { clientId }),
          }),
        );
      }),
    getAccount: () =>
      call('getAccount', (book) => {
        const positions = positionsOf(book);
        return {
          baseCurrency: book.currency,
          netLiquidation: aggregateAccountFromPositions(book.cash, positions).netLiquidation.toString(),
          totalCashValue: book.cash,
          unrealizedPnL: positions.reduce((sum, { unrealizedPnL }) => sum.add(unrealizedPnL), new Decimal(0)).toString(),
        };
      }),
    getPositions: () => call('getPositions', positionsOf),
    // Results follow the order of the book, not of the ids asked for, and unknown ids are simply
    // absent.
    getOrders: (orderIds) => call('getOrders', (book) => book.orders.filter(({ orderId }) => orderIds.includes(orderId)).map(openOrderOf)),
    // Mapping before taking the first element yields undefined for an unknown id, without calling
    // openOrderOf on nothing.
    getOrder: (orderId) => call('getOrder', (book) => book.orders.filter((order) => order.orderId === orderId).map(openOrderOf)[0]),
    findSentOrder: (clientOrderId) =>
      call('findSentOrder', (book) => book.orders.filter(({ clientId }) => clientId === clientOrderId).map(({ orderId }) => orderId)),
    getOpenOrders: () => call('getOpenOrders', (book) => book.orders.filter(({ status }) => status === 'Submitted').map(openOrderOf)),
    getQuote: (contract) =>
      call('getQuote', (book) => {
        // One price serves as last, bid and ask, so quotes have no spread.
        const price = priceOf(book, nativeKey(contract));
        return { contract: contractOf(nativeKey(contract)), last: price, bid: price, ask: price, volume: '0', timestamp: new Date() };
      }),
    getMarketClock: () => call('getMarketClock', () => ({ isOpen: true })),
    getCapabilities: () => ({ supportedSecTypes: ['CRYPTO'], supportedOrderTypes: ['MKT', 'LMT', 'STP'] }),
    getNativeKey: nativeKey,
    resolveNativeKey: contractOf,
  };
}

/**
 * The book keeps signed quantities as strings: '-3' becomes side 'short' with quantity 3.
 * getAccount and getPositions both build on this, so their figures come from the same valuation.
 */
const positionsOf = (book: VenueBook) =>
  Object.entries(book.positions).map(([symbol, { quantity, avgCost }]) =>
    buildPosition({
      contract: contractOf(symbol),
      currency: 'USD',
      side: quantity.startsWith('-') ? 'short' : 'long',
      quantity: new PackDecimal(quantity).abs(),
      avgCost,
      marketPrice: priceOf(book, symbol),
      realizedPnL: '0',
      // Like an exchange that knows balances only: the account checks them against its ledger.
      avgCostSource: 'wallet',
    }),
  );
