// The owner writes calls here and in his broker's app, and trades their shares. Whatever has no cover then is told, unless he knows it: from a card, or since
// he has written it so in the app. What has cover says the broker's own book. `COVER_RUNS=1000` tries more histories.
import { pause } from '@corvask/base/clock.ts';
import { isOpen } from '@corvask/testing/ibkr-book.ts';
import { refusalReports } from '@corvask/uta-protocol/refusal-words.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

const [shares, call, higherCall] = [265598, 900001, 900002];
const units = (conId: number): number => (conId === shares ? 1 : 100);

const elsewhere = fc.oneof(
  {
    weight: 3,
    arbitrary: fc.record({ do: fc.constant('app' as const), conId: fc.constantFrom(call, higherCall), lots: fc.constantFrom(-2, -1, 1) }),
  },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('app' as const), conId: fc.constant(shares), lots: fc.constantFrom(-2, -1, 1) }) },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('fill' as const) }) },
);
const act = fc.oneof(
  { weight: 4, arbitrary: elsewhere },
  { weight: 3, arbitrary: fc.record({ do: fc.constant('write' as const), conId: fc.constantFrom(call, higherCall), waits: fc.boolean() }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('sell shares' as const) }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('cancel' as const) }) },
  {
    weight: 1,
    arbitrary: fc.record({ do: fc.constant('night' as const), meanwhile: fc.array(elsewhere, { minLength: 1, maxLength: 3 }) }),
  },
);
type Act = typeof act extends fc.Arbitrary<infer One> ? One : never;
type Elsewhere = typeof elsewhere extends fc.Arbitrary<infer One> ? One : never;

/** Until the ledger has booked what has changed in the app, also where no option was held before: it looks less often then. */
const calmMinutes = 10;

class Trial {
  readonly opened: Awaited<ReturnType<typeof openAtGateway>>;
  /** For how many shares the owner knows to have written calls without cover. */
  known = 0;
  /** What the broker has listed by now, with what was traded here since: that is what cards tell. */
  readonly #listed = new Map<number, number>();

  constructor(opened: Trial['opened']) {
    this.opened = opened;
  }

  get #waiting() {
    return this.opened.gateway.orders.filter(isOpen);
  }

  readonly #sizeOf = (conId: number): number => Number(this.opened.gateway.book.positions.get(conId)?.size ?? 0);
  readonly #listedSizeOf = (conId: number): number => this.#listed.get(conId) ?? 0;

  /** How many shares are missing once all that waits has filled, or now. */
  missing(sizeOf = this.#sizeOf, waiting = this.#waiting.length): number {
    return Math.max(0, (waiting - sizeOf(call) - sizeOf(higherCall)) * 100 - sizeOf(shares));
  }

  hold(conId: number, size: number): void {
    const { positions } = this.opened.gateway.book;
    if (size === 0) positions.delete(conId);
    else positions.set(conId, { size: new Decimal(size), cost: new Decimal(5) });
  }

  async rest(minutes: number): Promise<void> {
    for (let look = 0; look < 3 * minutes; look += 1) {
      await pause(20_000, this.opened.clock);
      await this.opened.account.orderSync.sync();
    }
    if (minutes > 0) for (const conId of [shares, call, higherCall]) this.#listed.set(conId, this.#sizeOf(conId));
    if (minutes > 3) this.known = Math.min(this.known, this.missing()); // the ledger has heard of cover that has come
  }

  #happen(one: Elsewhere): void {
    const [order] = this.#waiting;
    if (one.do === 'fill' && order) {
      this.#listed.set(order.conId, this.#listedSizeOf(order.conId) - 1);
      this.opened.gateway.book.fill(order.permId, 1);
    }
    if (one.do !== 'app') return;
    const size = this.#sizeOf(one.conId) + (one.lots * 100) / units(one.conId);
    if (one.conId === shares ? size < 0 : size > 0) return;
    const before = this.missing(this.#sizeOf, 0);
    this.hold(one.conId, size);
    // Who buys one back has those left that he had counted on.
    if (one.conId !== shares) this.known = Math.max(0, this.known + this.missing(this.#sizeOf, 0) - before);
  }

  async #sell(conId: number, waits: boolean): Promise<void> {
    const { account, push } = this.opened;
    const before = this.missing(this.#listedSizeOf);
    const size = 100 / units(conId);
    await account.market.learnInstrument(`ibkr|${conId}`);
    const terms = waits ? { orderType: 'LMT', lmtPrice: '50' } : { orderType: 'MKT' };
    account.stagePlaceOrder({ nerithId: `ibkr|${conId}`, action: 'SELL', totalQuantity: `${size}`, tif: 'GTC', ...terms });
    await push();
    if (!waits) this.#listed.set(conId, this.#listedSizeOf(conId) - size);
    const told = this.missing(this.#listedSizeOf);
    this.known += told - before;
    if (conId !== shares) this.known = Math.max(this.known, told);
  }

  async perform(one: Act): Promise<void> {
    const { opened } = this;
    const [pending] = opened.account.git.getPendingOrderIds();
    if (one.do === 'write') await this.#sell(one.conId, one.waits);
    else if (one.do === 'sell shares') await (this.#sizeOf(shares) > 0 && this.#sell(shares, false));
    else if (one.do === 'cancel') await (pending && opened.account.cancelAtOnce(pending, 'No'));
    else if (one.do === 'night') await opened.restart(() => one.meanwhile.forEach((other) => this.#happen(other)));
    else this.#happen(one);
  }
}

test('calls without cover are told unless their owner knows that they have none', async () => {
  const steps = fc.array(fc.record({ act, minutes: fc.constantFrom(0, 1, 4) }), { minLength: 2, maxLength: 6 });
  await fc.assert(
    fc.asyncProperty(steps, fc.boolean(), async (all, isCalm) => {
      await using opened = await openAtGateway({ cash: '1000000' });
      const trial = new Trial(opened);
      trial.hold(shares, 300);
      trial.hold(call, -1);
      await trial.rest(6);
      for (const one of all) {
        await trial.perform(one.act);
        await trial.rest(isCalm ? calmMinutes : one.minutes);
      }
      await trial.rest(calmMinutes);
      const news = refusalReports(opened.account.git.status()).filter(({ outcome }) => outcome?.startsWith('cover'));
      const missing = trial.missing();
      const story = JSON.stringify(
        { missing, known: trial.known, news, log: opened.account.git.log().map(({ message }) => message) },
        null,
        1,
      );
      // Where much happens at once, it may be told once more what he has done in the app: the ledger can't know what came first.
      const isCertain = isCalm && all.every((one) => one.act.do !== 'night' || one.act.meanwhile.length === 1);
      if (missing > trial.known) expect(news, story).toHaveLength(1);
      else if (isCertain) expect(news, story).toEqual([]);
    }),
    { numRuns: Number(process.env['COVER_RUNS'] ?? 20) },
  );
});
