// Asks demo accounts what their stand-ins hold from memory only. Each answer is printed beside what is remembered: where the two differ, the
// stand-in and its engine are to follow the broker.
import { setTimeout as pause } from 'node:timers/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { AlpacaClient } from '@corvask/uta-broker-alpaca/alpaca-client.ts';
import { configSchema as alpacaSettings } from '@corvask/uta-broker-alpaca/alpaca-settings.ts';
import { GatewayLink } from '@corvask/uta-broker-ibkr/gateway-link.ts';
import { clientIdFor, configSchema as gatewaySettings } from '@corvask/uta-broker-ibkr/gateway-settings.ts';
import { readOpenOrders } from '@corvask/uta-broker-ibkr/order-lists.ts';
import type { IBroker, OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import { readUntil } from '@corvask/uta-protocol/order-sending.ts';
import { floorToStep } from '@corvask/uta-protocol/order-steps.ts';
import { EventName, type Contract as LibraryContract } from '@stoqey/ib';
import { Decimal } from 'decimal.js';
import { connectToExchange } from './try-balances.ts';

/**
 * What each trial below is given. The contract has to start without a position, because `sizeOf`
 * and `closePosition` take whatever is held of it for the trial's own.
 */
interface Trial {
  broker: IBroker;
  /** A share or a perpetual of which nothing is held or ordered. */
  contract: Contract;
  /**
   * The callers use parts below one, such as '0.8', for prices under the market, and '1.2' for one
   * above it.
   */
  priceAt: (part: string) => Decimal;
  /** For about 20 dollars. */
  totalQuantity: Decimal;
}

/** `advice` says what is to be done in the engine where the broker answers otherwise. */
function report(name: string, remembered: RegExp, answer: string, advice?: string): void {
  // A difference is only printed and does not throw, so that the trial goes on to its other
  // questions and tidies up.
  const note = remembered.test(answer) ? '' : ` (REMEMBERED OTHERWISE${advice ? `: ${advice}` : ''})`;
  console.log(`       ${name}: ${answer}${note}`);
}

/**
 * Buys one at the market unless `fields` says otherwise, and gives the id of the order. A refusal
 * is thrown, as the later steps of a trial make no sense without the order.
 */
async function place({ broker, contract }: Trial, fields: Partial<Order>): Promise<string> {
  const {
    success,
    error,
    orderId = '',
  } = await broker.placeOrder(
    contract,
    copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'DAY', totalQuantity: new Decimal(1), ...fields }),
  );
  if (!success) throw new Error(error);
  return orderId;
}

/**
 * The side and the quantity in one text, such as `long 2`, or `nothing` without a position: the
 * words that `isHeld` and the reports compare.
 */
async function sizeOf({ broker, contract }: Trial): Promise<string> {
  const position = (await broker.getPositions()).find((held) => held.contract.nerithId === contract.nerithId);
  return position ? `${position.side} ${position.quantity.toFixed()}` : 'nothing';
}

const isHeld = (size?: string) => size !== 'nothing';
/**
 * An order that the broker doesn't find is not counted as ended, so a wait for it is not fulfilled
 * by its absence.
 */
const hasEnded = (order?: OpenOrder | null) => order != null && !isWorking(order);

/** What perpetuals do with the stops that are placed alone from here. */
export async function tryRememberedAtOkx(trial: Trial): Promise<void> {
  // The given quantity is taken as half, and each purchase here is for twice that, so that a half
  // can be sold or taken off without falling below the given size.
  const { broker, contract, priceAt, totalQuantity: half } = trial;
  const all = { totalQuantity: half.mul(2), tif: 'GTC' };
  // Leaves a long position and a stop for all of it, a tenth below the market. The caller has to
  // end both before the next purchase.
  const buyWithStop = async () => {
    await place(trial, all);
    await readUntil(systemClock, () => sizeOf(trial), isHeld); // else the stop may open a position
    return place(trial, { ...all, action: 'SELL', orderType: 'STP', auxPrice: priceAt('0.9') });
  };

  const first = await buyWithStop();
  const advice = 'tell "onlyReduces" of stops with an id of ours in families/okx.ts';
  report('a stop is listed as one that only reduces', /true/, String((await broker.getOrder(first))?.onlyReduces === true), advice);
  // Sells everything with the stop still in place, then waits to see whether the exchange ends the
  // stop by itself.
  await broker.closePosition(contract);
  const left = (await readUntil(systemClock, () => broker.getOrder(first), hasEnded))?.orderState.status ?? 'gone';
  report('that stop once all is sold', /Cancelled|gone/, left, 'no stop is "endsWithPosition" in families/okx.ts');
  // If the stop still waits, it would act on the position of the next step.
  await broker.cancelOrder(first);

  // Now half is sold, while the stop is still for the whole. What remains after it has been
  // triggered shows whether it sells only what is held.
  const second = await buyWithStop();
  await broker.closePosition(contract, half);
  const details = await broker.getContractDetails(contract);
  const followPrice = async () => {
    // Keeps the stop just under the market, so that a small fall triggers it: a last price of
    // 50000 gives 49995, which is then rounded down to a whole tick. This is repeated each second
    // for up to two minutes, until the order has ended.
    const price = new Decimal((await broker.getQuote(contract)).last).mul('0.9999');
    await broker.modifyOrder(second, { auxPrice: floorToStep(price, String(details?.['minTick'])) });
    return broker.getOrder(second);
  };
  await readUntil(systemClock, followPrice, hasEnded, { forMs: 120_000, everyMs: 1000 });
  // `nothing` means that the stop sold just the half that was left, a short position that it sold
  // the whole, and a long one that it was not triggered in time.
  const size = await sizeOf(trial);
  report(
    'what a stop for all leaves once half was sold before',
    /nothing/,
    size,
    'short: remove "endingStopParams" from families/okx.ts; long: try again',
  );
  await broker.cancelOrder(second);
  if (size !== 'nothing') await broker.closePosition(contract);

  // Both lie a fifth away from the market, so that neither is likely to be triggered during the
  // trial.
  const exits = { stopLoss: { price: priceAt('0.8').toFixed() }, takeProfit: { price: priceAt('1.2').toFixed() } };
  // The stop and the profit come back as one leg, whose order id stands for both of them below.
  const { legs: [pair] = [] } = await broker.placeOrder(contract, copyOrder({ ...all, action: 'BUY', orderType: 'MKT' }), exits);
  const makeSmaller = () => broker.modifyOrder(pair?.orderId ?? '', { totalQuantity: half });
  // The change is sent again until it is accepted; if it never is, the last refusal is what gets
  // reported.
  const smaller = await readUntil(systemClock, makeSmaller, (answer) => answer?.success === true);
  // An accepted change may still have lost one of the two prices, so the order that comes back is
  // looked at too.
  const isWhole = smaller?.order?.tpsl?.takeProfit !== undefined;
  const pairAnswer = smaller?.success ? `made smaller, ${isWhole ? 'with' : 'without'} its profit` : (smaller?.error ?? 'no answer');
  report(
    'a stop and a profit that came with an order',
    /with its profit/,
    pairAnswer,
    'no "changeRequest" for two prices in families/okx.ts',
  );
  await broker.closePosition(contract);
  await broker.cancelOrder(pair?.orderId ?? '');
}

/** What a limit order that only reduces a perpetual does to the stop of that. */
export async function tryRememberedAtBitget(trial: Trial, settings: object): Promise<void> {
  const { broker, contract, priceAt, totalQuantity } = trial;
  // A connection of its own to the exchange, used for the limit order that only reduces and for
  // cancelling it.
  const { exchange } = await connectToExchange(settings);
  await broker.placeOrder(contract, copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'GTC', totalQuantity }), {
    stopLoss: { price: priceAt('0.8').toFixed() },
  });
  const readStops = async () => (await broker.getOpenOrders!(contract))!.filter(({ order }) => order.orderType === 'STP');
  // The stop has to be seen before the limit order is placed; otherwise its absence afterwards
  // would say nothing about that order.
  const stops = await readUntil(systemClock, readStops, (now) => now !== undefined && now.length > 0);
  const [symbol, amount, price] = [contract.localSymbol, totalQuantity.toNumber(), priceAt('1.2').toNumber()];
  // For the whole position and a fifth above the market, so that it waits there beside the stop
  // instead of being filled.
  const { id } = await exchange.createOrder(symbol, 'limit', 'sell', amount, price, { reduceOnly: true });
  // Gives the exchange time to end the stop, if it does so.
  await pause(5000);
  const answer = !stops?.length ? 'there was none' : (await readStops()).length > 0 ? 'waits on' : 'was cancelled';
  report('a stop beside a reduce-only limit order for all', /cancelled|none/, answer, 'remove "limitsMayEndStops" from families/bitget.ts');
  await exchange.cancelOrder(id!, symbol);
  await broker.closePosition(contract);
  // The stops are read anew, as the exchange may have ended them in the meantime.
  for (const { orderId } of await readStops()) await broker.cancelOrder(orderId);
}

/** The keys are those of a paper account. */
export async function tryRememberedAtAlpaca(trial: Trial, settings: object): Promise<void> {
  const { broker, contract, priceAt } = trial;
  // Both purchases wait, one under the market and one above it, while the share is sold at the
  // market. The question is whether the broker refuses that sale because of the account's own
  // order on the other side.
  const purchases: [string, Partial<Order>][] = [
    ['a sale beside a purchase that waits', { orderType: 'LMT', lmtPrice: priceAt('0.8') }],
    ['a sale beside a purchase that waits for a higher price', { orderType: 'STP', auxPrice: priceAt('1.2') }],
  ];
  for (const [name, purchase] of purchases) {
    await place(trial, {});
    const waiting = await place(trial, purchase);
    const sold = await broker.closePosition(contract);
    report(name, /could trade with another one of yours/, sold.error ?? 'taken');
    await broker.cancelOrder(waiting);
    // A refused sale leaves the share in the account. With the waiting purchase cancelled, it is
    // sold again, so that the next round starts from nothing.
    if (!sold.success) await broker.closePosition(contract);
  }
  // The last question goes to the API itself through a client of its own, since it is about
  // another share than that of the trial.
  const client = new AlpacaClient(alpacaSettings.parse(settings), { fetch, clock: systemClock });
  const assets = await client.read((api) => api.trading.assets.getV2Assets({ status: 'active' }));
  // The first US share that is active and yet not tradable. Without one, the question is left out.
  const closed = assets.find(({ tradable, _class: kind }) => !tradable && kind === 'us_equity');
  if (closed === undefined) return;
  // The limit of one cent makes a fill unlikely, should the order be taken after all.
  const order = { symbol: closed.symbol, side: 'buy', type: 'limit', qty: '1', limitPrice: '0.01', timeInForce: 'day' } as const;
  // Either outcome becomes a text: an accepted order is cancelled and told as `taken`, a refusal
  // gives its message.
  const answer = client.sendChange((api) => api.trading.orders.postOrder({ createOrderRequest: order }));
  report(
    `an order for ${closed.symbol}, which is listed as not tradable`,
    /not tradable/,
    await answer.then(({ id: orderId = '' }) => broker.cancelOrder(orderId).then(() => 'taken'), errorMessage),
  );
}

/** The gateway is logged in to a paper account. */
export async function tryRememberedAtGateway(trial: Trial, settings: object): Promise<void> {
  const { broker, priceAt } = trial;
  const parsed = gatewaySettings.parse(settings);
  // A second connection to the same gateway under another client id, so that an order of `broker`
  // belongs to another program from its point of view.
  const link = new GatewayLink({ ...parsed, clientId: clientIdFor('another program') }, systemClock);
  try {
    const waiting = await place(trial, { orderType: 'LMT', lmtPrice: priceAt('0.8') });
    // The broker's order id begins with the permanent id and an exclamation mark: `123!…` belongs
    // to the order whose `permId` is 123.
    const order = (await readOpenOrders(link)).find(({ permId }) => waiting.startsWith(`${permId}!`));
    const { orderId: orderNumber = 0 } = order?.libraryOrder ?? {};
    const cancelled = link.ask<void>(({ api }) => void api.cancelOrder(orderNumber), { orderNumber });
    report('cancelling an order of another program', /not found/i, await cancelled.then(() => 'taken', errorMessage));
    // The order is then cancelled by the broker that placed it, whatever the other connection
    // achieved.
    await broker.cancelOrder(waiting);

    // Changes one euro into dollars, and back.
    const euro = { ...trial, contract: broker.resolveNativeKey('12087792') };
    await broker.getContractDetails(euro.contract);
    await place(euro, { action: 'SELL' });
    // The gateway sends positions one by one and then an end mark. The listeners are set before
    // the request, so that no answer can come too early for them, and only positions in currencies
    // are collected.
    const rows = await link.ask<string[]>(({ api, on, end }) => {
      const positions: string[] = [];
      on(EventName.position, (_: string, { secType, localSymbol }: LibraryContract, size: number) => {
        if (String(secType) === 'CASH') positions.push(`${localSymbol} ${size}`);
      });
      on(EventName.positionEnd, () => end(positions));
      api.reqPositions();
    });
    report('positions that changed money leaves, beside the cash', /EUR/, rows.join(', ') || 'none');
    // Buys back the one euro that was sold; both orders use the quantity of one that `place` fills
    // in.
    await place(euro, { action: 'BUY' });
  } finally {
    await link.close();
  }
}
