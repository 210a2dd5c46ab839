// For tests: Bybit's answers with a price of SOL that moves, and a perpetual position that moves with each fill. By Bybit's documents the exits of an order
// are for what of it has filled, and only where that opens a position. Only remembered: each fill has exits of its own, which end with the position, and what
// is left of an order that only reduces is cancelled.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { Decimal } from 'decimal.js';
import { bybitAnswers, refusal, success } from './bybit-fixture.ts';
import { ExchangeBook, fieldsOf, restOf, sideOf, type BookOrder } from './exchange-book-fixture.ts';

/** In which direction a price is waited for. */
const [rising, falling] = [1, 2] as const;
const waitsForPrice = ({ status, triggerPrice, wasSetOff }: BookOrder) => status === 'open' && triggerPrice !== undefined && !wasSetOff;

export function bybitPerpetual() {
  const book = new ExchangeBook({ prices: {}, balances: { USDT: '1000000' } });
  const answerFromBook = bybitAnswers()(book);
  /** The take profit and the stop loss of each fill: once one is set off, the other ends. */
  const exits: BookOrder[][] = [];
  /** Newest first. */
  const fills: object[] = [];
  let price = new Decimal(100);
  /** Below zero when short. */
  let size = new Decimal(0);
  /** What one of these has cost on average. */
  let cost = new Decimal(0);
  let realized = new Decimal(0);

  const isReached = (triggerPrice: string, direction: unknown) =>
    direction === rising ? price.gte(triggerPrice) : price.lte(triggerPrice);
  /** How much of the position an order on this side can close. */
  const closable = (side: BookOrder['side']) => Decimal.max(0, side === 'buy' ? size.neg() : size);

  function fill(order: BookOrder, quantity: Decimal.Value): void {
    const { side, words = {} } = order;
    const [opened, at] = [new Decimal(quantity).sub(closable(side)), order.price ?? price];
    const closed = Decimal.min(quantity, closable(side)).mul(side === 'buy' ? -1 : 1);
    realized = realized.add(closed.mul(cost.neg().add(at)));
    const left = size.sub(closed).abs();
    if (opened.gt(0)) cost = cost.mul(left).add(opened.mul(at)).div(left.add(opened));
    size = size.add(side === 'buy' ? quantity : new Decimal(quantity).neg());
    const named = { execTime: String(book.now()), execId: String(fills.length) };
    fills.unshift({ ...named, symbol: 'SOLUSDT', side: side === 'buy' ? 'Buy' : 'Sell', execQty: String(quantity), execPrice: String(at) });
    order.filled = new Decimal(order.filled).add(quantity).toFixed();
    if (restOf(order) === '0') order.status = 'filled';
    const hasClosedAll = opened.gte(0);
    if (hasClosedAll) for (const exit of exits.flat()) if (exit.side === side) book.cancel(exit.id);
    if (opened.lte(0)) return;
    const placeExit = (stopOrderType: string, triggerPrice: unknown, triggerDirection: number) => {
      const terms = { side: side === 'buy' ? 'sell' : 'buy', quantity: opened.toFixed(), market: 'linear' } as const;
      const more = { stopOrderType, triggerDirection, reduceOnly: true, tpslMode: 'Partial' };
      return triggerPrice === undefined ? [] : [book.place({ ...terms, triggerPrice: triggerPrice as string, words: more })];
    };
    const [profit, loss] = side === 'buy' ? [rising, falling] : [falling, rising];
    exits.push([...placeExit('PartialTakeProfit', words['takeProfit'], profit), ...placeExit('PartialStopLoss', words['stopLoss'], loss)]);
  }

  /** Trades what can trade at this price. */
  function match(order: BookOrder): void {
    const { id, side, price: limit = price, words } = order;
    if (side === 'buy' ? price.gt(limit) : price.lt(limit)) return;
    const quantity = Decimal.min(restOf(order), words?.['reduceOnly'] ? closable(side) : Infinity);
    if (quantity.gt(0)) fill(order, quantity);
    book.cancel(id);
  }

  function setPrice(to: number): void {
    const before = price;
    price = new Decimal(to);
    for (const order of book.openOrders()) if (!waitsForPrice(order)) match(order);
    const placeOnWay = ({ triggerPrice = '0' }: BookOrder) => before.sub(triggerPrice).abs().toNumber();
    for (const order of book.openOrders().toSorted((one, other) => placeOnWay(one) - placeOnWay(other))) {
      if (!waitsForPrice(order) || !isReached(order.triggerPrice!, order.words?.['triggerDirection'])) continue;
      order.wasSetOff = true;
      for (const exit of exits.find((pair) => pair.includes(order)) ?? []) if (exit !== order) book.cancel(exit.id);
      match(order);
    }
  }

  function create(fields: Record<string, string>): unknown {
    const { price: limit, triggerPrice, triggerDirection, qty: quantity, orderLinkId: clientId } = fields;
    const { reduceOnly, takeProfit, stopLoss, tpslMode = '' } = fields;
    const side = sideOf(fields['side']);
    if (triggerPrice && isReached(triggerPrice, triggerDirection)) return refusal(110_093, 'The trigger price is passed already');
    if (!triggerPrice && reduceOnly && closable(side).isZero()) return refusal(110_017, 'Current position is zero');
    const words = { ...filledMembers({ triggerDirection, reduceOnly, takeProfit, stopLoss }), tpslMode };
    const order = book.place({ side, price: limit, triggerPrice, quantity, clientId, market: 'linear', words });
    if (!waitsForPrice(order)) match(order);
    return success({ orderId: order.id, orderLinkId: clientId });
  }

  function answer(request: PeerRequest): unknown {
    const fields = fieldsOf(request);
    const { category, settleCoin = 'USDT' } = fields;
    switch (request.url.pathname) {
      case '/v5/market/tickers':
        return success({ category, list: [{ symbol: 'SOLUSDT', lastPrice: price.toFixed() }] });
      case '/v5/position/list': {
        const terms = { symbol: 'SOLUSDT', side: size.gt(0) ? 'Buy' : 'Sell', positionIdx: 0 };
        const amounts = { size: size.abs().toFixed(), avgPrice: cost.toFixed(), markPrice: price.toFixed(), unrealisedPnl: '0' };
        const isAsked = category === 'linear' && settleCoin === 'USDT';
        return success({ category, list: isAsked && !size.isZero() ? [{ ...terms, ...amounts }] : [] });
      }
      case '/v5/execution/list':
        return success({ category, list: fills });
      case '/v5/order/create':
        return create(fields);
      case '/v5/order/amend': {
        const answered = answerFromBook(request);
        const order = book.find(fields['orderId']);
        if (order?.status === 'open' && !waitsForPrice(order)) match(order);
        return answered;
      }
    }
    return answerFromBook(request);
  }

  return { book, answer, fill, setPrice, size: () => size.toNumber(), realized: () => realized.toNumber() };
}
