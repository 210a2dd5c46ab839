// An agent, a market, a bad connection and crashes in random order, at the brokers whose orders have ids of their own for each exit.
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { openLedgerFile } from '../../src/domain/trading/git/ledger-file.ts';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';

interface VenueOrder {
  isOpen: boolean;
  isPurchase: boolean;
  filled: Decimal;
  average: Decimal;
}

interface Venue {
  nerithId: string;
  clock: Clock;
  /** A new connection; the one before it is cut off, as when its process is killed. */
  connect: () => Promise<IBroker>;
  orders: () => VenueOrder[];
  setPrice: (price: number) => void;
  /** One more share of a waiting limit order. */
  fill: (index: number) => void;
  lose: (what: 'order' | 'change' | 'cancel', when: 'before' | 'after') => void;
  heal: () => void;
  close: () => Promise<void>;
}

async function atAlpaca(): Promise<Venue> {
  const { alpaca, connectCuttable, clock } = await openAlpaca({ cash: '1000000' });
  const requests = { order: /^POST/, change: /^PATCH/, cancel: /^DELETE/ };
  const working = ['new', 'accepted', 'partially_filled', 'held'];
  let cut: (() => void) | undefined;
  return {
    nerithId: 'alpaca|AAPL',
    clock,
    async connect() {
      cut?.();
      const next = connectCuttable();
      cut = next.cut;
      return next.broker;
    },
    orders: () =>
      alpaca.orders.map(({ status, side, filled, average }) => ({
        isOpen: working.includes(status),
        isPurchase: side === 'buy',
        filled,
        average,
      })),
    setPrice: (price) => alpaca.setPrice('AAPL', price),
    fill(index) {
      const waiting = alpaca.orders.filter(
        ({ status, type, qty, filled }) => status === 'new' && type === 'limit' && qty?.sub(filled).gt(1),
      );
      if (waiting[index]) alpaca.fill(waiting[index].id, 1);
    },
    lose: (what, when) => alpaca.fail({ request: requests[what], act: 'drop', when }),
    heal: alpaca.heal,
    async close() {},
  };
}

async function atGateway(): Promise<Venue> {
  const opened = await openGateway({ cash: '1000000' });
  const { gateway, connectAgain, clock } = opened;
  let { broker } = opened;
  return {
    nerithId: 'ibkr|265598',
    clock,
    async connect() {
      await broker.close();
      broker = connectAgain();
      return broker;
    },
    orders: () =>
      gateway.orders.map(({ status, action, filled, averagePrice: average }) => ({
        isOpen: status === 'Submitted' || status === 'PreSubmitted',
        isPurchase: action === 'BUY',
        filled,
        average,
      })),
    setPrice: (price) => gateway.setPrice(265598, price),
    fill(index) {
      const waiting = gateway.orders.filter(
        ({ status, type, quantity, filled }) => status === 'Submitted' && type === 'LMT' && quantity.sub(filled).gt(1),
      );
      if (waiting[index]) gateway.fill(waiting[index].permId, 1);
    },
    lose: (what, when) => gateway.fail({ request: what === 'cancel' ? 'cancel' : 'order', act: 'drop', when }),
    heal: gateway.heal,
    async close() {
      await broker.close();
      await opened[Symbol.asyncDispose]();
    },
  };
}

const price = fc.integer({ min: 80, max: 120 });
const index = fc.nat({ max: 3 });
const placing = fc.record({
  action: fc.constantFrom('BUY' as const, 'BUY' as const, 'SELL' as const),
  orderType: fc.constantFrom('MKT', 'MKT', 'LMT', 'STP'),
  totalQuantity: fc.integer({ min: 1, max: 4 }),
  at: price,
  hasExits: fc.boolean(),
});
const act = fc.oneof(
  { weight: 5, arbitrary: fc.record({ do: fc.constant('place' as const), order: placing }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constant('kill' as const), order: placing, after: fc.nat({ max: 60 }) }) },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('change' as const), index, at: price }) },
  { weight: 4, arbitrary: fc.record({ do: fc.constantFrom('cancel' as const, 'fill' as const), index }) },
  { weight: 4, arbitrary: fc.record({ do: fc.constant('price' as const), at: price }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constantFrom('close' as const, 'look' as const) }) },
  fc.record({
    do: fc.constant('lose' as const),
    what: fc.constantFrom('order' as const, 'change' as const, 'cancel' as const),
    when: fc.constantFrom('before' as const, 'after' as const),
  }),
);
type Act = typeof act extends fc.Arbitrary<infer Step> ? Step : never;

class Session {
  readonly #venue: Venue;
  readonly #homes: string[] = [];
  account!: UnifiedTradingAccount;

  constructor(venue: Venue) {
    this.#venue = venue;
  }

  /** With what the disk holds at this moment. */
  async start(): Promise<void> {
    const before = this.#homes.at(-1);
    const home = await mkdtemp(join(tmpdir(), 'session-'));
    this.#homes.push(home);
    const broker = await this.#venue.connect();
    if (before !== undefined) await cp(before, home, { recursive: true, filter: (file) => !file.endsWith('.tmp') });
    void this.account?.close().catch(() => undefined);
    const ledger = await openLedgerFile('acct', home, { warn: () => undefined });
    this.account = new UnifiedTradingAccount(broker, { clock: this.#venue.clock, log: { info() {}, warn() {} }, ledger });
    await this.account.connection.connect();
    await this.account.market.learnInstrument(this.#venue.nerithId);
  }

  async perform(step: Act): Promise<void> {
    const { account } = this;
    const venue = this.#venue;
    const { nerithId } = venue;
    const push = () => account.push(account.commit('agent').hash);
    const waiting = 'index' in step ? (account.git.getPendingOrderIds()[step.index]?.orderId ?? 'none') : '';
    if (step.do === 'place' || step.do === 'kill') {
      const { at, hasExits, orderType, ...order } = step.order;
      const [profit, loss] = order.action === 'BUY' ? [125, 75] : [75, 125];
      account.stagePlaceOrder({
        ...order,
        nerithId,
        orderType,
        tif: 'GTC',
        ...(orderType === 'LMT' && { lmtPrice: at }),
        ...(orderType === 'STP' && { auxPrice: at }),
        ...(hasExits && orderType !== 'STP' && { takeProfit: { price: profit }, stopLoss: { price: loss } }),
      });
    }
    switch (step.do) {
      case 'place':
        await push();
        break;
      case 'kill': {
        const sent = venue.orders().length;
        push().catch(() => undefined);
        for (let turn = 0; venue.orders().length === sent && turn < 20_000 && step.after > 10; turn += 1) await nextTurn();
        for (let turn = 0; turn < step.after; turn += 1) await nextTurn();
        await this.start();
        break;
      }
      case 'change':
        account.stageModifyOrder({ orderId: waiting, lmtPrice: step.at });
        await push();
        break;
      case 'cancel':
        account.stageCancelOrder({ orderId: waiting });
        await push();
        break;
      case 'close':
        account.stageClosePosition({ nerithId });
        await push();
        break;
      case 'look':
        await this.look();
        break;
      case 'price':
        venue.setPrice(step.at);
        break;
      case 'fill':
        venue.fill(step.index);
        break;
      case 'lose':
        venue.lose(step.what, step.when);
        break;
    }
  }

  async look(): Promise<void> {
    await eventually(() => expect(this.account.health).toBe('healthy'));
    await this.account.orderSync.sync();
    await this.account.orderSync.observeExternalOrders();
    await this.account.reader.getPositions();
  }

  async settle(): Promise<void> {
    this.#venue.heal();
    for (let looks = 0; looks < 4; looks += 1) {
      await this.look();
      await pause(130_000, this.#venue.clock);
    }
  }

  async close(): Promise<void> {
    await this.account.close();
    await this.#venue.close();
    for (const home of this.#homes) await rm(home, { recursive: true, force: true });
  }
}

/** An average comes over the gateway's wire as a number with fewer digits than the book has. */
const price15 = (average: Decimal.Value) => new Decimal(average).toSignificantDigits(15).toFixed();

const nextTurn = () => new Promise<void>((resolve) => void setImmediate(resolve));

test.for([
  ['Alpaca', atAlpaca],
  ['the gateway', atGateway],
] as const)('at %s, broker and ledger tell the same trades and the same waiting orders', async ([, open]) => {
  await fc.assert(
    fc.asyncProperty(fc.array(act, { minLength: 5, maxLength: 25 }), async (steps) => {
      const venue = await open();
      const session = new Session(venue);
      try {
        await session.start();
        for (const step of steps) await session.perform(step).catch(() => undefined); // refused, or its answer was lost
        await session.settle();
        const { account } = session;
        expect(account.git.getPendingOrderIds()).toHaveLength(venue.orders().filter(({ isOpen }) => isOpen).length);
        for (const { orderId } of account.git.getPendingOrderIds()) account.stageCancelOrder({ orderId });
        if (account.git.status().staged.length > 0) await account.push(account.commit('end').hash);
        await session.settle();

        expect(venue.orders().filter(({ isOpen }) => isOpen)).toEqual([]);
        const done = venue.orders().filter(({ filled }) => filled.gt(0));
        const fills = done.map(
          ({ isPurchase, filled, average }) => `${isPurchase ? 'BUY' : 'SELL'} ${filled.toFixed()} at ${price15(average)}`,
        );
        const trades = account.git
          .tradeHistory(1000)
          .map((trade) => `${trade.side} ${trade.quantity} at ${price15(trade.price ?? 'unknown')}`);
        expect(trades.toSorted()).toEqual(fills.toSorted());
      } finally {
        await session.close();
      }
    }),
    { numRuns: 6 },
  );
});
