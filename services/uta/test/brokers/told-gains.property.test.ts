// The price goes straight to an order, whatever else waits on its way: what that then takes or brings is what its card has said before it was sent.
// `GAIN_RUNS=1000` tries more orders.
import { pause } from '@corvask/base/clock.ts';
import { succeeds } from '@corvask/base/error-code.ts';
import type { AccountReadings, JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { exitGain } from '@corvask/uta-protocol/exit-gain.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { throughJson } from '../../src/domain/trading/git/commit-record.ts';
import { answer } from '../../src/http/json-exchange.ts';
import { venues, type Venue } from './venues-fixture.ts';

const size = fc.integer({ min: 1, max: 6 });
const order = fc.record({
  action: fc.constantFrom('BUY' as const, 'SELL' as const),
  price: fc.integer({ min: 88, max: 112 }).filter((price) => price !== 100),
  size,
  /** How far its own exits are. */
  exits: fc.option(fc.constantFrom(1, 4, 20), { nil: undefined }),
});
type Order = typeof order extends fc.Arbitrary<infer One> ? One : never;

const cases = fc.record({
  held: fc.integer({ min: -6, max: 6 }),
  waiting: fc.array(order, { maxLength: 4 }),
  /** The price has been there since, so that some have filled. */
  turn: fc.integer({ min: 91, max: 109 }),
  last: order,
  /** Of an order that waits: its price, or its size. None where a new one is placed. */
  change: fc.option(fc.record({ index: fc.nat({ max: 3 }), isPrice: fc.boolean() }), { nil: undefined }),
});

type Case = typeof cases extends fc.Arbitrary<infer One> ? One : never;

const buying = (price: number, quantity: number, exits?: 1 | 4 | 20): Order => ({ action: 'BUY', price, size: quantity, exits });
const selling = (price: number, quantity: number): Order => ({ action: 'SELL', price, size: quantity, exits: undefined });
const examples: Omit<Case, 'change'>[] = [
  // What a bid buys on the way counts in the cost, also of an order for more than is held.
  { held: 3, waiting: [buying(96, 1, 20)], turn: 100, last: selling(90, 2) },
  { held: 3, waiting: [buying(96, 1, 1)], turn: 100, last: selling(90, 4) },
  // The position has been turned round. What was placed to end the former one sells no more, while the target that came with that may.
  { held: 1, waiting: [selling(91, 2), selling(89, 1)], turn: 91, last: buying(88, 1) },
  { held: 0, waiting: [buying(96, 1, 4), selling(92, 2)], turn: 92, last: buying(101, 1) },
];

/** A limit waits for a better price than now, and a stop for a worse one. Exits lie between whole prices, so that one order trades at each. */
function termsOf({ action, price, size: totalQuantity, exits }: Order) {
  const way = action === 'BUY' ? 1 : -1;
  const terms = { action, totalQuantity: `${totalQuantity}`, tif: 'GTC' } as const;
  if ((price - 100) * way > 0) return { ...terms, orderType: 'STP', auxPrice: `${price}` };
  const own = exits && { stopLoss: { price: price - way * (exits + 0.5) }, takeProfit: { price: price + way * (exits + 0.25) } };
  return { ...terms, orderType: 'LMT', lmtPrice: `${price}`, ...own };
}

function movePrice({ setPrice }: Venue, from: number, to: number): void {
  for (let price = from; price !== to;) setPrice((price += Math.sign(to - from) / 4));
}

/** Gives the price for which the order waits then. Nothing where it is refused. */
async function prepare({ account, nerithId }: Venue, last: Order, change: { index: number; isPrice: boolean } | undefined) {
  if (!change) {
    const place = { nerithId, ...termsOf(last) };
    if (!(await succeeds(account.assertTradeFeasible({ place })))) return undefined;
    account.stagePlaceOrder(place);
    return last.price;
  }
  const waiting = (await account.broker.getOpenOrders!())?.filter(({ attachedTo }) => attachedTo === undefined)[change.index];
  if (!waiting) return undefined;
  const field = waiting.order.orderType === 'LMT' ? 'lmtPrice' : 'auxPrice';
  const price = waiting.order[field].toNumber();
  const isOtherWay = (price - 100) * (last.price - 100) < 0;
  const terms = change.isPrice ? { [isOtherWay ? 'takeProfit' : field]: `${last.price}` } : { totalQuantity: `${last.size}` };
  const modify = { orderId: waiting.orderId, ...terms };
  if (!(await succeeds(account.assertChangeFeasible({ modify })))) return undefined;
  account.stageModifyOrder(modify);
  return change.isPrice ? last.price : price;
}

async function readCard({ account, clock }: Venue) {
  const operations = throughJson(account.git.status().staged) as unknown as JsonOperation[];
  for (;;) {
    const readings = (await answer(await account.operationReader.read(operations)).json()) as AccountReadings;
    const { isLoading, operations: weighed } = weigh(operations, { ...readings, limits: [], isPaper: false, now: clock.now() });
    if (!isLoading) return weighed[0]!;
  }
}

test.for(['Interactive Brokers', 'perpetuals at OKX', 'perpetuals at Bybit'])(
  'at %s an order takes and brings what its card says',
  async (name) => {
    const property = fc.asyncProperty(cases, async ({ held, waiting, turn, last, change }) => {
      fc.pre(new Set([...waiting, last].map(({ price }) => price)).size > waiting.length);
      await using venue = await venues[name]!();
      const { account, clock, nerithId, realized, size: sizeNow } = venue;
      await account.market.learnInstrument(nerithId);
      const push = () => account.push(account.commit('test').hash);
      const position = { action: held > 0 ? 'BUY' : 'SELL', orderType: 'MKT', totalQuantity: `${Math.abs(held)}` };
      for (const terms of [...(held === 0 ? [] : [position]), ...waiting.map(termsOf)]) {
        account.stagePlaceOrder({ nerithId, ...terms });
        await push();
      }
      movePrice(venue, 100, turn);
      movePrice(venue, turn, 100);
      await account.orderSync.sync();
      await pause(60_000, clock); // until no fill counts as one that is listed late
      const price = await prepare(venue, last, change);
      if (price === undefined) return;
      const card = await readCard(venue);
      if ((await push()).rejected.length > 0) return;
      movePrice(venue, 100, price + Math.sign(100 - price) / 4);
      const [before, sizeBefore] = [realized!(), sizeNow()];
      venue.setPrice(price);
      const { gain } = exitGain(card);
      if (!gain) return;
      const [told, booked] = [
        [gain, card.quantity],
        [realized!() - before, Math.abs(sizeNow() - sizeBefore)],
      ].map((figures) => figures.map((figure) => Number(figure).toFixed(4)));
      expect(told).toEqual(booked);
    });
    await fc.assert(property, {
      numRuns: Number(process.env['GAIN_RUNS'] ?? 50),
      examples: examples.map((one): [Case] => [{ ...one, change: undefined }]),
    });
  },
);
