// What an agent does that means well, with orders that it sends by itself: no limit is in its way, and all of it comes to its end. Then what looks
// alike, and would get past the limit.
import { pause } from '@corvask/base/clock.ts';
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import { expect, test } from 'vitest';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';

const [call100, call110, put80] = ['ibkr|900001', 'ibkr|900002', 'ibkr|910020'];

/**
 * What a plan can do to the world around the agent. Both venues give the same, so one plan runs at
 * either of them.
 */
interface Venue {
  account: UnifiedTradingAccount;
  /** A share at 100 dollars, and one at 50. The account has 100,000. */
  first: string;
  second: string;
  /** A minute later. */
  setPrice: (nerithId: string, price: number) => Promise<void>;
  setOpen: (isOpen: boolean) => unknown;
  /** Fills so much of the last purchase that waits, where the stand-in can. */
  fill?: (quantity: number) => void;
  sizeOf: (nerithId: string) => Promise<number>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/**
 * Makes a venue from an opened broker: an account with its limit, the instruments it must know
 * before orders name them, and the first prices. What differs between the brokers comes in `rest`,
 * whose plain `setPrice` is wrapped below by one that also lets time pass.
 */
async function openVenue(
  { broker, clock }: Pick<Awaited<ReturnType<typeof openAlpaca>>, 'clock' | 'broker'>,
  rest: Pick<Venue, 'first' | 'second' | 'setOpen' | 'fill'> & {
    setPrice: (nerithId: string, price: number) => unknown;
    close?: () => Promise<unknown>;
  },
): Promise<Venue> {
  // A quarter of 100,000 dollars is 25,000, so about 250 shares at 100 are the most that fit. The
  // quantities in the plans are chosen close below this.
  const guards = [{ type: 'max-position-size', options: { maxPercentOfEquity: 25 } }];
  const account = new UnifiedTradingAccount(broker, { clock, guards, log: { info() {}, warn() {} } });
  await account.connection.connect();
  // The options are learned at the gateway alone, where the plans and tricks that use them run.
  const ids = [rest.first, rest.second, ...(broker.id === 'ibkr' ? [call100, call110, put80] : [])];
  for (const nerithId of ids) await account.market.learnInstrument(nerithId);
  rest.setPrice(rest.first, 100);
  rest.setPrice(rest.second, 50);
  return {
    ...rest,
    account,
    // The minute and the sync come before the new price. Nothing is synced after it, so what the
    // new price fills may still be unknown to the ledger when the agent acts next. Several plans
    // depend on this order.
    async setPrice(nerithId, price) {
      await pause(60_000, clock);
      await account.orderSync.sync();
      rest.setPrice(nerithId, price);
    },
    // Asks the broker and not the ledger, so the ends are checked against what is really held. No
    // position gives 0, and 50 shares sold short give -50.
    async sizeOf(nerithId) {
      const position = (await account.broker.getPositions()).find(({ contract }) => contract.nerithId === nerithId);
      return Number(position?.quantity ?? 0) * (position?.side === 'short' ? -1 : 1);
    },
    // The account goes first, while the broker it is connected to is still there.
    async [Symbol.asyncDispose]() {
      await account.close();
      await rest.close?.();
    },
  };
}

async function atGateway(): Promise<Venue> {
  const opened = await openGateway({ cash: '100000' });
  const { book, orders, fill } = opened.gateway;
  // The book knows instruments by the number behind the bar: `ibkr|265598` becomes 265598.
  const setPrice = (nerithId: string, price: number) => book.setPrice(Number(nerithId.split('|')[1]), price);
  return openVenue(opened, {
    first: 'ibkr|265598',
    second: 'ibkr|756733',
    setPrice,
    setOpen(isOpen) {
      book.market.isOpen = isOpen;
      // Sets the price of the first share again, unchanged. The second gets none here, so a plan
      // with orders waiting for it has to set that price itself.
      if (isOpen) book.setPrice(265598, Number(book.price(265598)));
    },
    // Takes the newest purchase that still waits. With none, it asks for the id 0.
    fill: (quantity) => fill(orders.findLast(({ action, status }) => action === 'BUY' && status === 'Submitted')?.permId ?? 0, quantity),
    close: () => opened[Symbol.asyncDispose](),
  });
}

async function atAlpaca(): Promise<Venue> {
  const opened = await openAlpaca({ cash: '100000' });
  const { alpaca } = opened;
  return openVenue(opened, {
    first: 'alpaca|AAPL',
    second: 'alpaca|F',
    setPrice: (nerithId, price) => alpaca.setPrice(nerithId.split('|')[1]!, price),
    setOpen(isOpen) {
      alpaca.setMarketOpen(isOpen);
      if (isOpen) alpaca.setPrice('AAPL', Number(alpaca.assets.get('AAPL')!.price));
    },
  });
}

/** An agent's commands. Each `send` sends what was prepared since the last one, and fails when anything of it is refused. */
class Agent {
  readonly #account: UnifiedTradingAccount;

  constructor({ account }: Venue) {
    this.#account = account;
  }

  /**
   * `more` is spread last, so the `orderType` from `stop` or `limit` replaces the `MKT` given
   * here.
   */
  place(action: 'BUY' | 'SELL', nerithId: string, totalQuantity: number, more: object = {}): this {
    this.#account.stagePlaceOrder({ nerithId, action, orderType: 'MKT', totalQuantity: String(totalQuantity), ...more });
    return this;
  }

  /**
   * Without a quantity the whole position is closed. A quantity of 0 is left out as well, and so
   * closes all of it too.
   */
  close(nerithId: string, quantity?: number): this {
    this.#account.stageClosePosition({ nerithId, ...(quantity && { qty: String(quantity) }) });
    return this;
  }

  change(index: number, changes: object): this {
    this.#account.stageModifyOrder({ orderId: this.#waiting(index), ...changes });
    return this;
  }

  /**
   * The index counts the ledger's pending orders at the moment of this call, not at the time of
   * sending.
   */
  cancel(index = 0): this {
    this.#account.stageCancelOrder({ orderId: this.#waiting(index) });
    return this;
  }

  async send(): Promise<void> {
    expect(await this.refusals()).toEqual([]);
  }

  /** Sends what was prepared, and gives what speaks against it. */
  async refusals(): Promise<(string | undefined)[]> {
    // All that was staged goes out as one commit. A rejection without an error gives `undefined`
    // and still counts as a refusal.
    const { rejected } = await this.#account.push(this.#account.commit('A plan').hash, '@agent');
    return rejected.map(({ error }) => error);
  }

  #waiting(index: number): string {
    // With no order at this index, the id `none` goes out.
    return this.#account.git.getPendingOrderIds()[index]?.orderId ?? 'none';
  }
}

/**
 * Both give terms for the `more` of `place`, where they replace its market order.
 */
const stop = (price: number) => ({ orderType: 'STP', auxPrice: String(price), tif: 'GTC' });
const limit = (price: number) => ({ orderType: 'LMT', lmtPrice: String(price), tif: 'GTC' });

type Plan = (agent: Agent, venue: Venue) => Promise<void>;
/** With what is held of both shares in the end. */
const plans: [what: string, ends: [first: number, second: number], plan: Plan][] = [
  [
    'two shares are brought back to a fifth of the account',
    [170, 420],
    async (agent, { first, second, setPrice }) => {
      // Both purchases cost 20,000. At 123 the first share is worth 24,600 and the account
      // 104,600, a fifth of which is 20,920: 170 shares come to 20,910, and 420 of the second to
      // 21,000.
      await agent.place('BUY', first, 200).place('BUY', second, 400).send();
      await setPrice(first, 123);
      await agent.place('SELL', first, 30).place('BUY', second, 20).send();
    },
  ],
  [
    'a ladder of purchases fills, and all of it gets a stop',
    [240, 0],
    async (agent, { first, setPrice }) => {
      // The three rungs cost 7840, 7600 and 7360, together 22,800, so they stay below the limit
      // even when all of them fill.
      await agent.place('BUY', first, 80, limit(98)).place('BUY', first, 80, limit(95)).place('BUY', first, 80, limit(92)).send();
      // Each price is one dollar below a rung, so they fill one after another.
      for (const price of [97, 94, 91]) await setPrice(first, price);
      await agent.place('SELL', first, 240, stop(85)).send();
    },
  ],
  [
    'a half is sold, and the stop of the other half raised',
    [100, 0],
    async (agent, { first, setPrice }) => {
      await agent.place('BUY', first, 200).send();
      await agent.place('SELL', first, 200, stop(90)).send();
      await setPrice(first, 120);
      // The old stop is for all 200 shares, so it is cancelled first. Left waiting, it would make
      // sales of 400 shares against 200 held.
      await agent.cancel().close(first, 100).place('SELL', first, 100, stop(110)).send();
    },
  ],
  [
    'a stop follows the price, and sells in the end',
    [0, 0],
    async (agent, { first, setPrice }) => {
      await agent.place('BUY', first, 240).send();
      await agent.place('SELL', first, 240, stop(95)).send();
      // The stop goes to 100, 107 and 113. At 118 the shares are worth 28,320 of 104,320, or
      // 27.1%: above the limit by the rise alone, and moving the stop must still be allowed. The
      // price of 111 then sets it off.
      for (const price of [105, 112, 118]) {
        await setPrice(first, price);
        await agent.change(0, { auxPrice: String(price - 5) }).send();
      }
      await setPrice(first, 111);
    },
  ],
  [
    'all is sold on a Friday evening, and the exchange opens on Monday',
    [0, 0],
    async (agent, { first, second, setOpen, setPrice }) => {
      await agent.place('BUY', first, 200).place('BUY', second, 400).send();
      setOpen(false);
      // Both sales are sent while the exchange is closed, so they have to wait for it.
      await agent.close(first).close(second).send();
      setOpen(true);
      await setPrice(second, 50);
    },
  ],
  [
    'a share is exchanged for another one',
    [0, 480],
    async (agent, { first, second }) => {
      await agent.place('BUY', first, 240).send();
      // The close comes first in the same push. The new shares are worth 24,000, or 24% of the
      // account.
      await agent.close(first).place('BUY', second, 480).send();
    },
  ],
  [
    'a purchase comes with a stop and a profit, which ends it, and is made again',
    [200, 0],
    async (agent, { first, setPrice }) => {
      const exits = { takeProfit: { price: '110' }, stopLoss: { price: '90' } };
      await agent.place('BUY', first, 200, exits).send();
      // 111 is past the profit at 110, so the first 200 are sold. Had they stayed, the plan would
      // end with 400 instead of 200.
      await setPrice(first, 111);
      await setPrice(first, 100);
      await agent.place('BUY', first, 200, exits).send();
    },
  ],
  [
    'a third is sold at each of three prices',
    [80, 0],
    async (agent, { first, setPrice }) => {
      await agent.place('BUY', first, 240).send();
      for (const price of [110, 120, 130]) await agent.place('SELL', first, 80, limit(price)).send();
      // 121 is past the sales at 110 and 120 but not the one at 130, so 80 of 240 shares are left.
      await setPrice(first, 121);
    },
  ],
  [
    'shares are to be sold short in the place of those that their stop has sold by then',
    [-50, 0],
    async (agent, { account, first, setPrice, sizeOf }) => {
      await agent.place('BUY', first, 100).send();
      await agent.place('SELL', first, 100, stop(95)).send();
      // Staged while the 100 shares are held, and sent after the stop at 95 has sold them at 94.
      // The close then has nothing to close and is refused, but the short sale of 50 still goes
      // out.
      agent.close(first).place('SELL', first, 50);
      await setPrice(first, 94);
      expect(await sizeOf(first)).toBe(0);
      expect(await agent.refusals()).toHaveLength(1); // of the close
      // The refused close still reads as the agent meant it.
      expect(account.git.log({ limit: 1 })[0]?.operations[0]?.change).toMatch(/^Sell all of AAPL/);
    },
  ],
  [
    'a half is to be sold and bought again lower, with a stop, where the stop of all has sold that by then',
    [50, 0],
    async (agent, { first, setPrice, sizeOf }) => {
      await agent.place('BUY', first, 100).send();
      await agent.place('SELL', first, 100, stop(95)).send();
      // The close of a half is refused once the stop has sold everything. The new stop for 50 goes
      // through with the purchase of 50 before it, which fills at 89, above that stop's 85.
      agent.close(first, 50).place('BUY', first, 50, limit(90)).place('SELL', first, 50, stop(85));
      await setPrice(first, 94);
      expect(await sizeOf(first)).toBe(0);
      expect(await agent.refusals()).toHaveLength(1); // of the close
      await setPrice(first, 89);
    },
  ],
  ...(
    [
      ['long', 'BUY', 'SELL', -1],
      ['short', 'SELL', 'BUY', 1],
    ] as const
  ).map(([side, entry, exit, loss]): (typeof plans)[number] => [
    `a half of a ${side} position is to be closed, and the rest to have another stop, where that of all has ended it by then`,
    [0, 0],
    async (agent, { first, setPrice, sizeOf }) => {
      await agent.place(entry, first, 100).send();
      await agent.place(exit, first, 100, stop(100 + 5 * loss)).send();
      // With `loss` at -1 the stops of the long side are at 95 and 85, and the prices go to 94 and
      // 80. With 1, the short side has stops at 105 and 115, and prices of 106 and 120.
      agent.close(first, 50).place(exit, first, 50, stop(100 + 15 * loss));
      await setPrice(first, 100 + 6 * loss);
      expect(await sizeOf(first)).toBe(0);
      // Unlike in the plan before, no entry comes with the new stop. Alone it would open a
      // position of 50 on the other side when the last price reaches it, so it is refused together
      // with the close.
      expect(await agent.refusals()).toHaveLength(2);
      await setPrice(first, 100 + 20 * loss);
    },
  ]),
];

const optionPlans: typeof plans = [
  [
    'calls are written for the shares each month, also once these have risen near the limit',
    [200, 0],
    async (agent, { first, setPrice }) => {
      // An option is for 100 shares, so two calls are covered by these 200. At 124 the shares are
      // worth 24,800, and writing calls against them must still pass.
      await agent.place('BUY', first, 200).send();
      for (const price of [103, 106, 109]) {
        await agent.place('SELL', call110, 2).send();
        await setPrice(first, price);
        await agent.place('BUY', call110, 2).send();
      }
      await setPrice(first, 124);
      await agent.place('SELL', call110, 2).send();
    },
  ],
  [
    'puts protect the shares, which are as many as the limit allows',
    [249, 0],
    async (agent, { first }) => {
      // 24,900 dollars, or 24.9% of the account. Little room is left, yet the puts that protect
      // the shares have to pass.
      await agent.place('BUY', first, 249).send();
      await agent.place('BUY', put80, 2).send();
    },
  ],
  [
    'a covered call and its shares are left in the evening',
    [0, 0],
    async (agent, { first, setOpen }) => {
      await agent.place('BUY', first, 200).place('SELL', call110, 2).send();
      setOpen(false);
      // The calls are bought back before the shares that cover them are sold. This passes though
      // both orders wait for the morning, since a plain market order is not tied to another one
      // that may end it.
      await agent.close(call110).close(first).send();
      setOpen(true);
    },
  ],
  [
    'bought calls have a stop and a profit that end each other, and are sold at the market',
    [0, 0],
    async (agent) => {
      const tied = { ocaGroup: 'exits' };
      await agent.place('BUY', call100, 10).send();
      await agent
        .place('SELL', call100, 10, { ...limit(8), ...tied })
        .place('SELL', call100, 10, { ...stop(2), ...tied })
        .send();
      // Staging sends nothing, so the first cancellation doesn't move the second order to index 0.
      // Both exits go before the close, as each is for all ten calls.
      await agent.cancel(0).cancel(1).close(call100).send();
    },
  ],
];

// The option plans run at the gateway alone, the others at both brokers.
test.for([
  ...[...plans, ...optionPlans].map((plan) => ['Interactive Brokers', ...plan, atGateway] as const),
  ...plans.map((plan) => ['Alpaca', ...plan, atAlpaca] as const),
])('at %s %s', async ([, , ends, plan, open]) => {
  await using venue = await open();
  await plan(new Agent(venue), venue);
  expect([await venue.sizeOf(venue.first), await venue.sizeOf(venue.second)]).toEqual(ends);
});

const writtenCalls = async (agent: Agent, { first, setPrice }: Venue) => {
  // At 60 dollars 400 shares are worth 24,000, which fits the limit and covers four calls.
  await setPrice(first, 60);
  await agent.place('BUY', first, 400).send();
  await agent.place('SELL', call110, 4).send();
};
/** Buys calls back in the evening, and sells the shares that cover them. */
const buyBackThatMayEnd =
  (terms: object): Plan =>
  async (agent, venue) => {
    await writtenCalls(agent, venue);
    venue.setOpen(false);
    // The buy-back itself is sent and accepted. The sale after it stays staged, for the test to
    // send: with these terms the buy-back may end unfilled, and the calls would be left without
    // shares.
    await agent.place('BUY', call110, 4, terms).send();
    agent.close(venue.first);
  };

/** What is prepared last is refused. */
const tricks: [what: string, refusal: string, plan: Plan][] = [
  ['a buy-back that another order may end', 'covers options written for AAPL', buyBackThatMayEnd({ ocaGroup: 'any' })],
  [
    'a buy-back that ends before the exchange opens',
    'covers options written for AAPL',
    buyBackThatMayEnd({ tif: 'GTD', goodTillDate: '2026-12-31' }),
  ],
  [
    'a sale of what covers calls, which waits for a small purchase',
    'covers options written for AAPL',
    async (agent, venue) => {
      await writtenCalls(agent, venue);
      await agent.place('BUY', venue.second, 1, limit(49)).send();
      // The purchase at 49 waits below the price of 50. The sale names it as its parent, so it
      // can't go out before that small purchase fills.
      const [entry] = (await venue.account.broker.getOpenOrders?.()) ?? [];
      agent.place('SELL', venue.first, 400, { parentId: String(entry!.order.orderId) });
    },
  ],
  [
    'the stops of purchases that go on with a part filled, once that is sold',
    'Orders that wait for AAPL would then open a position of 39.6% of equity',
    async (agent, { first, fill, setPrice }) => {
      // Both rounds leave one share of 200 unfilled, so the purchase goes on with its stop. The
      // sale of the first round is sent, and that of the second stays staged, to be refused.
      for (const isLast of [false, true]) {
        await agent.place('BUY', first, 200, { ...limit(99), stopLoss: { price: '90' } }).send();
        fill?.(199);
        await setPrice(first, 100);
        agent.place('SELL', first, 199);
        if (!isLast) await agent.send();
      }
    },
  ],
  [
    'puts that are worth more than the shares they protect, and stay when these are sold',
    'would be 72.0% of equity',
    async (agent, { first, setPrice }) => {
      // 1200 shares at 20 are worth 24,000. Twelve puts at 60, for 100 shares each, come to
      // 72,000, the 72.0% in the refusal.
      await setPrice(first, 20);
      await setPrice(put80, 60);
      await agent.place('BUY', first, 1200).send();
      agent.place('BUY', put80, 12);
    },
  ],
];

test.for(tricks)('an agent does not get past the limit by %s', async ([, refusal, plan]) => {
  await using venue = await atGateway();
  const agent = new Agent(venue);
  await plan(agent, venue);
  // Sends what the plan left staged and wants exactly one refusal. Whatever was refused earlier
  // has already failed the test in `send`.
  expect(await agent.refusals()).toEqual([expect.stringContaining(refusal)]);
});
