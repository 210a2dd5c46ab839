// What Alpaca knows: assets, money, positions and orders, with its rules for them.
import { randomUUID } from 'node:crypto';
import { Decimal } from 'decimal.js';

/**
 * Orders hold the asset itself and not a copy, so a price that `setPrice` writes here counts at
 * once for the orders that wait on it.
 */
export interface AlpacaAsset {
  symbol: string;
  name: string;
  class: 'us_equity' | 'crypto';
  price: Decimal;
  fractionable: boolean;
  /** Not traded for now, such as before its first day. */
  isHalted?: boolean;
  /** Crypto only. */
  minOrderSize?: string;
  increment?: string;
  priceStep?: string;
}

const share = (symbol: string, name: string, price: string, fractionable = true): AlpacaAsset => ({
  symbol,
  name,
  class: 'us_equity',
  price: new Decimal(price),
  fractionable,
});
const coin = (symbol: string, name: string, price: string, minOrderSize: string): AlpacaAsset => ({
  symbol,
  name,
  class: 'crypto',
  price: new Decimal(price),
  fractionable: true,
  minOrderSize,
  increment: '0.000000001',
  priceStep: '0.01',
});

/**
 * Builds new objects for each book, since prices change in place: a price set in one book must not
 * show up in another.
 */
const listedAssets = () => [
  share('AAPL', 'Apple Inc. Common Stock', '100'),
  share('AAPD', 'Direxion Daily AAPL Bear 1X Shares', '20'),
  share('WHOL', 'Whole Shares Only Corp.', '30', false),
  share('F', 'Ford Motor Company', '12'),
  share('PENY', 'Penny Holdings', '0.5'),
  coin('BTC/USD', 'Bitcoin / US Dollar', '50000', '0.0001'),
];

export type Fields = Record<string, string | undefined>;
/**
 * What a request asks for, still as text. `create` turns it into an order, and `place` makes the
 * two exits into legs.
 */
export type OrderFields = Fields & { take_profit?: Fields; stop_loss?: Fields; extended_hours?: boolean };

/**
 * An order of the book, changed in place as it fills or ends. One that has passed `checkRules` has
 * either `qty` or `notional`, never both, and code that finds no `qty` relies on the other.
 */
export interface AlpacaOrder {
  id: string;
  clientOrderId: string;
  asset: AlpacaAsset;
  side: 'buy' | 'sell';
  type: string;
  timeInForce: string;
  orderClass: string;
  qty: Decimal | undefined;
  notional: Decimal | undefined;
  limit: Decimal | undefined;
  stop: Decimal | undefined;
  /** `peak` is the best price since it was placed. */
  trail: { price?: Decimal; percent?: Decimal; peak?: Decimal } | undefined;
  extendedHours: boolean;
  status: string;
  filled: Decimal;
  average: Decimal;
  filledAt?: string;
  replaces: string | undefined;
  replacedBy: string | undefined;
  /**
   * The exits that belong to this order. Placed ones are also entries of `orders` themselves, so
   * that prices reach them, and they wait as "held" until this order is filled.
   */
  legs: AlpacaOrder[];
}

/** With the status and the code of the real one. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: number;
  constructor(status: number, code: number, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

const zero = new Decimal(0);
const invalid = (message: string) => new Refusal(422, 42210000, message);
const asText = (value: Decimal | undefined) => value?.toFixed();

/**
 * Gives undefined for a missing field, and refuses what isn't a plain positive decimal in text
 * with at most nine places: "1.5" passes, while "0", "-1", ".5", "1e3" and the number 1.5 don't.
 */
const amount = (name: string, text: string | undefined): Decimal | undefined => {
  if (text === undefined) return undefined;
  if (typeof text !== 'string' || !/^\d+(\.\d{1,9})?$/.test(text) || Number(text) <= 0) throw invalid(`invalid ${name}`);
  return new Decimal(text);
};

/**
 * "pending_new" is absent on purpose of the rules below: a replacement that still waits to be
 * accepted is neither matched nor counted as a promise to sell.
 */
const openStatuses = new Set(['new', 'accepted', 'partially_filled', 'held', 'pending_cancel', 'pending_replace']);

/** The documents say of "replaced" that the order was replaced by another one, "or was updated due to a market event", such as a split. */
export const isOpen = ({ status, replacedBy }: AlpacaOrder) =>
  openStatuses.has(status) || (status === 'replaced' && replacedBy === undefined);

function priceOf(asset: AlpacaAsset, name: string, text: string | undefined): Decimal | undefined {
  const price = amount(name, text);
  if (price === undefined) return undefined;
  // Without a step of its own, the asset follows the size of the order's price, not of its current
  // one: 100.005 is refused, 0.1234 passes.
  const step = asset.priceStep ?? (price.gte(1) ? '0.01' : '0.0001');
  if (!price.mod(step).isZero()) {
    throw invalid(`invalid ${name} ${text}. sub-penny increment does not fulfill minimum pricing criteria`);
  }
  return price;
}

/**
 * Keeps one account in memory. `place` and `replace` only check and record; an order trades when
 * `match` is called for it, directly or through `setPrice`. Refusals are thrown before the book is
 * changed. `cryptoFee` is a fraction: with "0.0025", a purchase of 1 coin adds 0.9975 to the
 * position.
 */
export function alpacaBook({ cash: start, cryptoFee }: { cash: string; cryptoFee: string }) {
  const assets = new Map(listedAssets().map((asset) => [asset.symbol, asset]));
  const positions = new Map<string, { qty: Decimal; average: Decimal }>();
  const orders: AlpacaOrder[] = [];
  /** While cancellations are slow, an order waits as "pending_cancel" until the price moves. */
  const state = { cash: new Decimal(start), isMarketOpen: true, refusesReplacements: false, replacesSlowly: false, cancelsSlowly: false };

  const assetOf = (symbol = '') => {
    const found = assets.get(symbol);
    if (found === undefined) throw new Refusal(404, 40410000, `asset not found for ${symbol}`);
    return found;
  };
  const positionQuantity = (symbol: string) => positions.get(symbol)?.qty ?? zero;

  // Books a trade on the order, the cash and the position, and then settles what hangs on the
  // order: its exits wake up, and the other exit of the same parent shrinks or ends.
  function fill(order: AlpacaOrder, quantity: Decimal, price: Decimal): void {
    const { symbol } = order.asset;
    const total = order.filled.add(quantity);
    // The mean weighted by quantity, so it has to be worked out before `filled` takes the new
    // total. After 2 at 100, another 3 at 110 give (200 + 330) / 5 = 106.
    order.average = order.average.mul(order.filled).add(price.mul(quantity)).div(total);
    order.filled = total;
    order.filledAt = new Date().toISOString();
    // An order by money has no quantity to compare with, so its first fill completes it.
    order.status = order.qty === undefined || total.gte(order.qty) ? 'filled' : 'partially_filled';
    const isBuy = order.side === 'buy';
    state.cash = state.cash.sub(quantity.mul(price).mul(isBuy ? 1 : -1));
    // The fee of a coin is taken from what comes in.
    const received =
      isBuy && order.asset.class === 'crypto' ? quantity.mul(new Decimal(1).sub(cryptoFee)).toDP(9, Decimal.ROUND_DOWN) : quantity;
    const signed = isBuy ? received : received.neg();
    const before = positions.get(symbol) ?? { qty: zero, average: price };
    const qty = before.qty.add(signed);
    // True when the trade goes the way of the position or opens one; a short position has a
    // negative quantity. Then the average moves: 10 at 100 and 10 more at 120 give 110. A trade
    // the other way leaves the average alone.
    const grows = before.qty.mul(signed).gte(0);
    const average = grows ? before.average.mul(before.qty).add(signed.mul(price)).div(qty) : before.average;
    // A position that comes to zero is removed, so that the map lists holdings only.
    if (qty.isZero()) positions.delete(symbol);
    else positions.set(symbol, { qty, average });
    // The other exits of the same parent. For an order that is nobody's leg this is empty.
    const others = orders.flatMap(({ legs }) => (legs.includes(order) ? legs.filter((leg) => leg !== order) : []));
    if (order.status !== 'filled') {
      // With exits for 10 each, a fill of 4 on one leaves 6 on the other.
      for (const other of others) other.qty = other.qty?.sub(quantity); // the rest of the position is theirs
      return;
    }
    for (const leg of order.legs) if (leg.status === 'held') leg.status = 'new';
    for (const other of others) endOrder(other, 'canceled');
  }

  // Goes down to the legs even if the order itself is no longer open: a filled parent keeps its
  // status while its waiting exits end.
  function endOrder(order: AlpacaOrder, status: string): void {
    if (isOpen(order)) order.status = status;
    for (const leg of order.legs) endOrder(leg, status);
  }

  /** The price has come to where the order waits. */
  function isReached({ type, side, limit, stop, trail }: AlpacaOrder, price: Decimal): boolean {
    const isBuy = side === 'buy';
    // A limit is the worst price accepted: the highest for a buyer, the lowest for a seller.
    // Without one, any price will do.
    const within = limit === undefined || (isBuy ? price.lte(limit) : price.gte(limit));
    if (type === 'market' || type === 'limit') return within;
    if (trail !== undefined) {
      // Asking changes the order: the peak has to follow each price before the distance is taken
      // from it. A seller's peak is the highest price, a buyer's the lowest. A sale trailing by 10
      // percent that has seen 120 is reached at 108.
      trail.peak = isBuy ? Decimal.min(trail.peak ?? price, price) : Decimal.max(trail.peak ?? price, price);
      const distance = trail.price ?? trail.peak.mul(trail.percent ?? 0).div(100);
      return isBuy ? price.gte(trail.peak.add(distance)) : price.lte(trail.peak.sub(distance));
    }
    // A stop with a limit needs both at the same price. A purchase with stop 105 and limit 106
    // trades at 105.5, but not at 107.
    return stop !== undefined && (isBuy ? price.gte(stop) : price.lte(stop)) && within;
  }

  // Tries an order at the current price. If it can't trade, "ioc" and "fok" orders end, and others
  // go on waiting.
  function match(order: AlpacaOrder): void {
    const { asset, qty, notional, timeInForce } = order;
    // While the market is closed, shares are left entirely as they are, even "ioc" orders; coins
    // trade on.
    if (!isOpen(order) || order.status === 'held' || (!state.isMarketOpen && asset.class === 'us_equity')) return;
    if (isReached(order, asset.price)) {
      // Fills the whole rest at the asset's price, even where the limit would allow a worse one.
      // An order for 100 dollars at a price of 30 buys 3.333333333, rounded down so that it never
      // costs more than was asked.
      fill(order, qty === undefined ? notional!.div(asset.price).toDP(9, Decimal.ROUND_DOWN) : qty.sub(order.filled), asset.price);
    } else if (timeInForce === 'ioc' || timeInForce === 'fok') endOrder(order, 'canceled');
    else if (order.status !== 'replaced') order.status = order.filled.isZero() ? 'new' : 'partially_filled';
  }

  function setPrice(symbol: string, to: number | string): void {
    const asset = assetOf(symbol);
    asset.price = new Decimal(to);
    // Exits stand behind the order they were placed with, so those that wake up when it fills are
    // tried at this same price in the same pass.
    for (const order of orders) {
      // Comes before the match, so that an order whose cancellation is pending can't fill at the
      // new price. This holds for orders of other assets too.
      if (order.status === 'pending_cancel') endOrder(order, 'canceled');
      if (order.asset === asset) match(order);
    }
  }

  function checkRules({ asset, type, timeInForce, orderClass, qty, notional, extendedHours }: AlpacaOrder): void {
    // False also for an order by money, which therefore falls under the rules for fractions: a
    // fractionable asset, "day", and no exits.
    const isWhole = qty?.isInteger() === true;
    // Refuses both at once as well as neither.
    if ((qty === undefined) === (notional === undefined)) throw invalid('qty or notional is required');
    if (notional !== undefined && type !== 'market') throw invalid('notional orders must be market orders');
    if (notional !== undefined && notional.dp() > 2) throw invalid('notional value must be limited to 2 decimal places');
    if (asset.class === 'crypto') {
      if (!['gtc', 'ioc'].includes(timeInForce)) throw invalid('invalid crypto time_in_force');
      if (!['market', 'limit', 'stop_limit'].includes(type)) throw invalid('invalid order type for crypto order');
      if (orderClass !== '') throw invalid('crypto orders not allowed for advanced order_class: otoco');
      if (qty?.lt(asset.minOrderSize!)) throw new Refusal(403, 40310000, `minimal qty of order ${asset.minOrderSize}`);
      return;
    }
    if (!isWhole && !asset.fractionable) throw new Refusal(403, 40310000, `asset "${asset.symbol}" is not fractionable`);
    if (!isWhole && (timeInForce !== 'day' || orderClass !== '' || type === 'trailing_stop'))
      throw invalid('fractional orders must be DAY orders');
    if (extendedHours && (type !== 'limit' || !['day', 'gtc'].includes(timeInForce)))
      throw invalid('extended hours order must be DAY or GTC limit orders');
    if (orderClass !== '' && !['day', 'gtc'].includes(timeInForce)) throw invalid('bracket orders must be DAY or GTC');
    if (!['market', 'limit'].includes(type) && !['day', 'gtc'].includes(timeInForce))
      throw invalid(`invalid time_in_force for ${type} orders`);
  }

  /**
   * From memory: an order that could trade with one's own is refused, unless it has exits. The reasons that Alpaca names are "opposite side
   * market/stop order exists" and "opposite side limit order exists". How it judges a limit beside a stop isn't known, so that is let pass.
   */
  function checkOwnOrders({ asset, side, type, limit, orderClass }: AlpacaOrder): void {
    if (orderClass !== '') return;
    const couldTrade = (other: AlpacaOrder) => {
      if (type === 'market' || other.type === 'market') return true;
      // Orders what the buyer pays at most against what the seller takes at least: a purchase at
      // 101 meets a waiting sale at 100, one at 99 doesn't.
      const [most, least] = side === 'buy' ? [limit, other.limit] : [other.limit, limit];
      return type === 'limit' && other.type === 'limit' && most!.gte(least!);
    };
    // Exits that are still held can't trade yet, so they don't stand in the way.
    const others = orders.filter((other) => isOpen(other) && other.status !== 'held' && other.asset === asset && other.side !== side);
    if (others.some(couldTrade)) throw new Refusal(403, 40310000, 'potential wash trade detected. use complex orders');
  }

  // Refuses a purchase beyond the cash and a sale beyond what is free to sell. `instead` is the
  // order that the checked one replaces.
  function checkMoney({ asset, side, qty, notional, limit }: AlpacaOrder, instead?: AlpacaOrder): void {
    if (side === 'buy') {
      // A limit counts before the current price: 10 at a limit of 90 need 900, even if the asset
      // stands at 100.
      const cost = notional ?? qty!.mul(limit ?? asset.price);
      if (cost.gt(state.cash)) throw new Refusal(403, 40310000, 'insufficient buying power');
      return;
    }
    // The replaced order and its fellow exits don't count as promised, or a new sale of the same
    // quantity would be refused because of the one it replaces. Without `instead`, nothing is left
    // out.
    const family = orders.find(({ legs }) => instead && legs.includes(instead))?.legs ?? [instead];
    const promised = orders
      .filter(
        (order) => !family.includes(order) && isOpen(order) && order.status !== 'held' && order.side === 'sell' && order.asset === asset,
      )
      .filter(({ orderClass, stop }) => orderClass !== 'bracket' || stop === undefined) // of two exits only one is filled
      .reduce((sum, order) => sum.add(order.qty ?? 0).sub(order.filled), zero);
    // With 10 held, a waiting sale of 4 leaves 6. The two exits of a bracket for 10 promise 10 and
    // not 20, since the one with a stop isn't counted.
    const available = positionQuantity(asset.symbol).sub(promised);
    const wanted = qty ?? notional!.div(asset.price);
    // Shares may be sold short, but only from no position or one that is short already. Coins have
    // to be there.
    if (wanted.lte(available) || (positionQuantity(asset.symbol).lte(0) && asset.class === 'us_equity')) return;
    throw new Refusal(
      403,
      40310000,
      `insufficient qty available for order (requested: ${wanted.toFixed()}, available: ${available.toFixed()})`,
    );
  }

  // Turns fields into an order with status "accepted", without adding it to the book. Used for new
  // orders, for their exits and for replacements, so the checks here hold for all three.
  function create(fields: OrderFields): AlpacaOrder {
    const asset = assetOf(fields['symbol']);
    const [trailPrice, trailPercent] = [amount('trail_price', fields['trail_price']), amount('trail_percent', fields['trail_percent'])];
    const order: AlpacaOrder = {
      id: randomUUID(),
      clientOrderId: fields['client_order_id'] ?? randomUUID(),
      asset,
      side: fields['side'] === 'buy' ? 'buy' : 'sell',
      type: fields['type'] ?? '',
      timeInForce: fields['time_in_force'] ?? '',
      orderClass: fields['order_class'] ?? '',
      qty: amount('qty', fields['qty']),
      notional: amount('notional', fields['notional']),
      limit: priceOf(asset, 'limit_price', fields['limit_price']),
      stop: priceOf(asset, 'stop_price', fields['stop_price']),
      trail:
        trailPrice || trailPercent
          ? { ...(trailPrice && { price: trailPrice }), ...(trailPercent && { percent: trailPercent }) }
          : undefined,
      extendedHours: fields.extended_hours === true,
      status: 'accepted',
      filled: zero,
      average: zero,
      replaces: undefined,
      replacedBy: undefined,
      legs: [],
    };
    // Type and price fields have to agree in both directions: a missing limit is refused like a
    // superfluous one. The next two lines do the same for stop and trail.
    if (order.type.includes('limit') !== (order.limit !== undefined)) throw invalid(`${order.type} orders and limit_price`);
    if (['stop', 'stop_limit'].includes(order.type) !== (order.stop !== undefined)) throw invalid(`${order.type} orders and stop_price`);
    if ((order.type === 'trailing_stop') !== (order.trail !== undefined)) throw invalid(`${order.type} orders and trail`);
    // Compares with ended orders too, so an id can't be used again after a cancellation.
    if (orders.some(({ clientOrderId }) => clientOrderId === order.clientOrderId)) {
      throw new Refusal(422, 40010001, 'client_order_id must be unique');
    }
    return order;
  }

  function place(fields: OrderFields): AlpacaOrder {
    const order = create(fields);
    if (order.asset.isHalted) throw invalid(`asset "${order.asset.symbol}" is not tradable`); // its words are from memory
    checkRules(order);
    checkOwnOrders(order);
    checkMoney(order);
    const { take_profit: profit, stop_loss: loss } = fields;
    // The class has to match the exits that were sent: both make a bracket, one alone an "oto",
    // none the empty class.
    const expected = profit && loss ? 'bracket' : profit || loss ? 'oto' : '';
    if (order.orderClass !== expected) throw invalid(`invalid order_class ${order.orderClass}`);
    // An exit closes what the order opens, so it takes the other side with the same quantity.
    const exit = {
      symbol: fields['symbol'],
      qty: fields['qty'],
      time_in_force: order.timeInForce,
      side: order.side === 'buy' ? 'sell' : 'buy',
    };
    if (profit) order.legs.push(create({ ...exit, type: 'limit', limit_price: profit['limit_price'] }));
    if (loss) {
      const type = loss['limit_price'] === undefined ? 'stop' : 'stop_limit';
      order.legs.push(create({ ...exit, type, stop_price: loss['stop_price'], limit_price: loss['limit_price'] }));
    }
    // Held exits are passed over by `match` until `fill` completes their parent. They carry its
    // class, by which `checkMoney` knows the exits of a bracket.
    for (const leg of order.legs) Object.assign(leg, { status: 'held', orderClass: expected });
    // Only now does the book change: a refused exit leaves no parent behind.
    orders.push(order, ...order.legs);
    return order;
  }

  const orderOf = (id: string) => {
    const found = orders.find((order) => order.id === id);
    if (found === undefined) throw new Refusal(404, 40410000, `order not found for ${id}`);
    return found;
  };

  function replace(id: string, fields: Fields): AlpacaOrder {
    const old = orderOf(id);
    // An order is "accepted" until its first match, and can't be replaced before that; nor can a
    // held exit.
    if (!['new', 'partially_filled'].includes(old.status)) throw invalid(`cannot replace order in "${old.status}" state`);
    if (old.notional !== undefined) throw invalid('notional orders cannot be replaced');
    if (fields['qty'] !== undefined && !/^\d+$/.test(fields['qty'])) throw invalid('qty must be integer');
    if (fields['qty'] !== undefined && !old.qty?.isInteger()) throw invalid('fractional qty cannot be replaced');
    // A replacement names just `trail`, and the old order decides whether that is a price or a
    // percentage.
    const trail = old.trail?.price === undefined ? 'trail_percent' : 'trail_price';
    const next = create({
      symbol: old.asset.symbol,
      side: old.side,
      type: old.type,
      order_class: old.orderClass,
      qty: fields['qty'] ?? asText(old.qty),
      limit_price: fields['limit_price'] ?? asText(old.limit),
      stop_price: fields['stop_price'] ?? asText(old.stop),
      time_in_force: fields['time_in_force'] ?? old.timeInForce,
      client_order_id: fields['client_order_id'],
      ...(old.trail && { [trail]: fields['trail'] ?? asText(old.trail.price ?? old.trail.percent) }),
    });
    checkMoney(next, old);
    Object.assign(next, { replaces: old.id, legs: old.legs });
    orders.push(next);
    if (state.refusesReplacements) next.status = 'rejected';
    else if (state.replacesSlowly) {
      // The old order stays open meanwhile, and the new one isn't open yet.
      old.status = 'pending_replace';
      next.status = 'pending_new';
    } else {
      // The exits now belong to the new order. The old one gets an empty list of its own, so that
      // they no longer have two parents.
      Object.assign(old, { status: 'replaced', replacedBy: next.id, legs: [] });
      // If the old order was itself an exit, the new one takes its place beside the other, so that
      // the fill of one still cancels the other.
      for (const { legs } of orders) if (legs.includes(old)) legs.splice(legs.indexOf(old), 1, next);
    }
    return next;
  }

  function cancel(id: string): void {
    const order = orderOf(id);
    if (!isOpen(order)) throw invalid(`order is already in "${order.status}" state`);
    // The order stays open until the next `setPrice`, for whatever asset, ends it.
    if (state.cancelsSlowly) {
      order.status = 'pending_cancel';
      return;
    }
    endOrder(order, 'canceled');
    // Cancelling one exit ends the other as well, by way of their parent, which keeps its status
    // if it is filled.
    for (const parent of orders) if (parent.legs.includes(order)) endOrder(parent, 'canceled'); // all that belong together
  }

  /** Fills a part of a waiting order at its own price. */
  function fillPart(id: string, quantity: number | string): void {
    const order = orderOf(id);
    fill(order, new Decimal(quantity), order.limit ?? order.asset.price);
  }

  return { state, assets, assetOf, positions, orders, place, match, replace, orderOf, setPrice, cancel, fill: fillPart };
}
