// Whole sessions of an owner in random order, with answers that are lost and processes that are killed. Afterwards the exchange, the
// ledger, the positions and both histories have to tell the same, to the last digit.
import { randomUUID } from 'node:crypto';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { Decimal } from 'decimal.js';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from '#test/file-venue/file-venue.ts';
import type { VenueOrder } from '#test/file-venue/venue-book.ts';
import { startUTA } from '#test/servers.ts';

const uta = '/api/trading/uta/paper';
const symbol = 'BTC';
/**
 * Has no action, so that the call that closes a position can spread it as well as those that place
 * orders.
 */
const order = { nerithId: `paper|${symbol}`, message: 'Random' };
const draft = { ...order, action: 'BUY', orderType: 'MKT', totalQuantity: '0.5' };
/**
 * Drawn with equal chance from 17 entries, so an act that stands here twice comes twice as often:
 * a purchase in 2 of 17 draws, a kill in 1 of 17.
 */
const acts = [
  'buy',
  'buy',
  'limit',
  'limit',
  'sell',
  'close',
  'cancel',
  'price',
  'fill',
  'fill',
  'read',
  'read',
  'lose',
  'lose',
  'kill',
  'prepare',
  'decide',
] as const;

/** The same numbers for the same seed. */
function randomOf(seed: number) {
  let state = seed;
  // The result is at least 0 and below 1, so an index made from it stays inside its list. Seed 3
  // gives the state 1163074432 first, which is about 0.5416.
  return () => (state = (state * 1_103_515_245 + 12_345) % 2 ** 31) / 2 ** 31;
}

async function openSession() {
  const home = await tempHome();
  const venue = await installFileVenue(home.root);
  await writeUTAsConfig(() => [venue.account('paper')], home.root);
  let service: Awaited<ReturnType<typeof startUTA>> | undefined;
  // Does nothing before the first start, when there is no service yet.
  const stop = async () => service?.[Symbol.asyncDispose]();
  return {
    venue,
    // The old process has to be gone before the new one opens the same home. The wait for status
    // 200 keeps the next act from failing just because the account isn't connected yet.
    async restart() {
      await stop();
      const next = (service = await startUTA(home.root));
      await eventually(async () => expect((await next.get(`${uta}/account`)).status).toBe(200));
    },
    /** A service that dies meanwhile gives no answer. */
    post: (path: string, body: object = {}) => service?.post(`${uta}/${path}`, body).catch(() => undefined),
    /** Sends an order as an impatient owner does: at once again, and once more after whatever came in between. */
    async click(path: string, body: object) {
      // The three requests share one id of 32 hex digits. It is what lets the service see that
      // they are one order.
      const named = { ...body, clientOrderId: randomUUID().replaceAll('-', '') };
      await Promise.all([this.post(path, named), this.post(path, named)]);
      // An armed failure may have killed the process during the first two requests. The third then
      // reaches a new process, which can know the id only from what was stored.
      if (!this.isRunning()) await this.restart();
      await this.post(path, named);
    },
    // Gives undefined when the service is gone, so whoever reads during the session has to expect
    // that.
    get: async (path: string) => (await service?.get(`${uta}/${path}`).catch(() => undefined))?.body,
    // A process ended by a signal keeps the exit code null, so the signal has to be looked at too.
    // Without any service this is false, which is how the first step of a session starts one.
    isRunning: () => service?.child.exitCode === null && service.child.signalCode === null,
    async kill() {
      service?.child.kill('SIGKILL');
      await service?.ended;
    },
    // The service goes first, since it still works in the home that is removed after it.
    async [Symbol.asyncDispose]() {
      await stop();
      await home[Symbol.asyncDispose]();
    },
  };
}

/**
 * Quantity and price stay the strings of the exchange, so a difference in the last digit fails the
 * test.
 */
const expectedTrade = ({ orderId, action, filled, avgPrice }: VenueOrder) => ({
  orderId,
  side: action,
  quantity: filled,
  price: avgPrice,
  source: 'order',
});
/**
 * Sorts by the number inside the id, so that v-10 comes after v-2. The book is compared as it
 * stands, in the order in which it lists its orders.
 */
const byId = <T extends { orderId?: string }>(rows: T[]) =>
  rows.toSorted((a, b) => (a.orderId ?? '').localeCompare(b.orderId ?? '', 'en', { numeric: true }));

test.concurrent.for([3, 5, 7])('after session %i everybody tells the same', async (seed) => {
  await using session = await openSession();
  const { venue, post, get } = session;
  const click = session.click.bind(session);
  const random = randomOf(seed);
  // Takes one number from the sequence at each call. A draw that is added or left out changes the
  // rest of the session for that seed.
  const pick = <T>(choices: readonly T[]): T => choices[Math.floor(random() * choices.length)]!;
  // Counts the acts that may bring an order to the exchange, once for the three requests of a
  // click. It is an upper bound, as some of them are lost or rejected.
  let sent = 0;
  for (let step = 0; step < 30; step += 1) {
    if (!session.isRunning()) await session.restart();
    const { orders, positions } = venue.book();
    const waiting = orders.find(({ status }) => status === 'Submitted');
    const held = positions[symbol]?.quantity ?? '0';
    // Between 0.01 and 3.01, with 2 or 8 decimals, so that sums with many digits occur.
    const quantity = (random() * 3 + 0.01).toFixed(pick([2, 8]));
    switch (pick(acts)) {
      case 'buy':
        sent += 1;
        await click('wallet/place-order', { ...order, action: 'BUY', orderType: 'MKT', totalQuantity: quantity });
        break;
      case 'limit':
        sent += 1;
        await click('wallet/place-order', {
          ...order,
          action: 'BUY',
          orderType: 'LMT',
          totalQuantity: quantity,
          lmtPrice: '90',
          tif: 'GTC',
        });
        break;
      case 'sell':
        // Without a position there is nothing to sell, and the step passes without an act.
        // Otherwise the sale is capped at what is held: with 0.5 held and 1.23 drawn, 0.5 is sold.
        if (held === '0') break;
        sent += 1;
        await click('wallet/place-order', {
          ...order,
          action: 'SELL',
          orderType: 'MKT',
          totalQuantity: Decimal.min(held, quantity).toFixed(),
        });
        break;
      case 'close':
        if (held === '0') break;
        sent += 1;
        await click('wallet/close-position', { ...order, cancelFirst: waiting ? [waiting.orderId] : [] });
        break;
      case 'cancel':
        if (waiting) await post('wallet/cancel-order', { orderId: waiting.orderId, message: 'Cancel' });
        break;
      case 'price':
        venue.setPrice(symbol, (50 + random() * 100).toFixed(2));
        break;
      case 'fill':
        // The second choice is half of what is still open: of 2 with 1 filled, it fills 0.5. So an
        // order can end partly filled.
        if (waiting) venue.fill(waiting.orderId, pick([undefined, new Decimal(waiting.quantity).sub(waiting.filled).div(2).toFixed()]));
        break;
      case 'read':
        await get('positions');
        break;
      case 'lose':
        // This only arms the failure. It strikes at a later order, whichever act sends that one.
        venue.fail({ method: 'placeOrder', when: pick(['before', 'after']), act: pick(['timeout', 'drop', 'die']) });
        break;
      case 'prepare':
        await post('wallet/stage-place-order', draft);
        await post('wallet/commit', { message: 'An agent' });
        break;
      case 'decide': {
        const status = await get('wallet/status');
        if (!status?.pendingHash) break;
        sent += 1;
        const approval = { expectedPendingHash: status.pendingHash };
        // Two decisions on the same hash race, either two pushes or a rejection and a push. Only
        // one order is counted for both.
        await Promise.all([post(`wallet/${pick(['push', 'reject'])}`, approval), post('wallet/push', approval)]);
        break;
      }
      case 'kill':
        await session.kill();
    }
  }
  // A failure that is still armed would otherwise disturb the final comparison.
  venue.heal();
  await session.restart();

  await eventually(async () => {
    await post('sync');
    const { positions } = await get('positions');
    const { trades } = (await get('trade-history?limit=1000')) as { trades: TradeHistoryEntry[] };
    const rows = ((await get('order-history?limit=1000')) as { orders: OrderHistoryEntry[] }).orders;
    const book = venue.book();
    // Fewer are fine, since an order can be lost before it arrives. More would mean that a
    // repeated request was sent twice.
    expect(book.orders.length).toBeLessThanOrEqual(sent);
    // An order that was cancelled after a partial fill counts as a trade too. One that still waits
    // is left out, even if part of it has filled.
    const ended = book.orders.filter(({ status, filled }) => status !== 'Submitted' && filled !== '0');
    expect(byId(trades)).toMatchObject(ended.map(expectedTrade));
    // Rows without an order id have no counterpart in the book and are left out. The lengths are
    // compared too, so a surplus row fails.
    expect(byId(rows.filter(({ orderId }) => orderId !== undefined))).toMatchObject(
      book.orders.map(({ orderId, action, status }) => ({ orderId, side: action, status: status.toLowerCase(), source: 'nerith' })),
    );
    expect(positions.map((position: { quantity: string }) => position.quantity)).toEqual(
      Object.values(book.positions).map(({ quantity }) => quantity),
    );
  });
});
