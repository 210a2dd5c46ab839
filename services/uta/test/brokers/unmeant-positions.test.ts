// Positions that have arisen without their owner's will: he is told of them for as long as he has them, unless he has decided on them since.
import { pause } from '@corvask/base/clock.ts';
import type { Side } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { brokerApps } from './broker-apps-fixture.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

const [shares, call, higherCall, put, otherShares] = [265598, 900001, 900002, 900003, 756733];
const day = 24 * 60 * 60_000;

type Opened = Awaited<ReturnType<typeof openAtGateway>>;

const lasting = ({ account }: Opened) =>
  account.git.status().refused?.flatMap(({ outcomes = [] }) => outcomes.filter((one) => one !== 'positionChanged')) ?? [];

async function passMinutes(opened: Opened) {
  for (let look = 0; look < 4; look += 1) {
    await opened.account.reader.getPositions(undefined, { isFresh: true });
    await pause(2000, opened.clock); // for what is under way
    await opened.clock.advance(150_000);
    await opened.account.orderSync.sync();
  }
}

async function trade(opened: Opened, conId: number, action: Side, totalQuantity: string, terms: object = { orderType: 'MKT' }) {
  await opened.account.market.learnInstrument(`ibkr|${conId}`);
  opened.account.stagePlaceOrder({ nerithId: `ibkr|${conId}`, action, totalQuantity, orderType: 'MKT', tif: 'GTC', ...terms });
  await opened.push();
  await passMinutes(opened);
}

/** What the broker does by itself: afterwards the account holds this. */
async function hold(opened: Opened, sizes: Partial<Record<number, number>>) {
  const { positions } = opened.gateway.book;
  positions.clear();
  for (const [conId, size = 0] of Object.entries(sizes)) positions.set(Number(conId), { size: new Decimal(size), cost: new Decimal(100) });
  await passMinutes(opened);
}

const stop = { orderType: 'STP', auxPrice: '80' };
const stopOfShort = { orderType: 'STP', auxPrice: '120' };

const origins: [name: string, outcomes: string[], arise: (opened: Opened) => Promise<unknown>][] = [
  [
    'an assigned call without cover, beside a bid from before',
    ['soldByOption'],
    async (opened) => {
      await trade(opened, shares, 'BUY', '100', { orderType: 'LMT', lmtPrice: '70' });
      await trade(opened, call, 'SELL', '1');
      await hold(opened, { [shares]: -100 });
    },
  ],
  [
    'the written leg of a spread, which was assigned',
    ['soldByOption'],
    async (opened) => {
      await trade(opened, higherCall, 'BUY', '1');
      await trade(opened, call, 'SELL', '1');
      await hold(opened, { [higherCall]: 1, [shares]: -100 });
    },
  ],
  [
    'a put that was exercised for shares that he never had',
    ['soldByOption'],
    async (opened) => {
      await trade(opened, put, 'BUY', '1');
      await hold(opened, { [shares]: -100 });
    },
  ],
  [
    'a call whose last day is over, and which the broker still lists',
    ['soldByOption'],
    async (opened) => {
      await trade(opened, call, 'SELL', '1');
      opened.clock.set(17.95 * day);
      await hold(opened, { [call]: -1, [shares]: -100 });
    },
  ],
  [
    'a stop that has sold what was sold on the phone before',
    ['turnedOver'],
    async (opened) => {
      await trade(opened, shares, 'BUY', '100');
      await trade(opened, shares, 'SELL', '100', stop);
      opened.gateway.book.positions.clear();
      opened.gateway.setPrice(shares, 79);
      await passMinutes(opened);
    },
  ],
  [
    'a stop that has sold what was gone, and whose fill the broker tells before that',
    ['turnedOver'],
    async (opened) => {
      await trade(opened, shares, 'BUY', '100');
      await trade(opened, shares, 'SELL', '100', stop);
      await hold(opened, {});
      opened.gateway.setPrice(shares, 79);
      opened.gateway.book.positions.clear();
      await opened.account.orderSync.sync();
      await hold(opened, { [shares]: -100 });
    },
  ],
  [
    'an assigned put, which obliges to that',
    [],
    async (opened) => {
      await trade(opened, put, 'SELL', '1');
      await hold(opened, { [shares]: 100 });
    },
  ],
  ['a sale on the phone', [], (opened) => hold(opened, { [shares]: -100 })],
  ['his own sale', [], (opened) => trade(opened, shares, 'SELL', '100')],
];

test.for(origins)('a position by %s is told as %j for as long as it is held, also after a restart', async ([, outcomes, arise]) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  await passMinutes(opened);
  await arise(opened);
  expect(lasting(opened)).toEqual(outcomes);
  opened.clock.set(day);
  await trade(opened, otherShares, 'BUY', '1'); // what was refused before his last decision is told for two days
  opened.clock.set(30 * day);
  await opened.restart();
  expect(lasting(opened)).toEqual(outcomes);
  await hold(opened, {});
  expect(lasting(opened)).toEqual([]);
});

const isCalledAway = async (opened: Opened) => {
  await trade(opened, call, 'SELL', '1');
  await hold(opened, { [shares]: -100 });
};

test.for<[name: string, isToldAfter: boolean, decide: (opened: Opened) => Promise<unknown>]>([
  ['has placed a stop for it', false, (opened) => trade(opened, shares, 'BUY', '100', stopOfShort)],
  ['has bought back a part', false, (opened) => trade(opened, shares, 'BUY', '40')],
  ['has sold more', false, (opened) => trade(opened, shares, 'SELL', '40')],
  ['has bought something else', true, (opened) => trade(opened, otherShares, 'BUY', '1')],
  [
    'waits to sell more, with exits for that',
    true,
    (opened) => trade(opened, shares, 'SELL', '40', { orderType: 'LMT', lmtPrice: '150', stopLoss: { price: '160' } }),
  ],
  [
    'waits to sell more, and has placed one stop for all',
    false,
    async (opened) => {
      await trade(opened, shares, 'SELL', '40', { orderType: 'LMT', lmtPrice: '110' });
      await trade(opened, shares, 'BUY', '140', stopOfShort);
    },
  ],
  [
    'waits for the market to open to buy it back',
    false,
    (opened) => {
      opened.gateway.book.market.isOpen = false;
      return trade(opened, shares, 'BUY', '100');
    },
  ],
  [
    'has placed a purchase that the broker has ended',
    true,
    async (opened) => {
      await trade(opened, shares, 'BUY', '100', { orderType: 'LMT', lmtPrice: '50' });
      opened.gateway.book.cancel(opened.gateway.orders.at(-1)!);
      await passMinutes(opened);
    },
  ],
])('whoever %s is told of the shares that an option has sold: %s', async ([, isToldAfter, decide]) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  await passMinutes(opened);
  await isCalledAway(opened);
  await decide(opened);
  expect(lasting(opened).includes('soldByOption')).toBe(isToldAfter);
  await opened.restart();
  expect(lasting(opened).includes('soldByOption')).toBe(isToldAfter);
});

test('shares that an option has sold are no news beside the stop that their owner has placed before the ledger knew of them', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  await passMinutes(opened);
  await trade(opened, call, 'SELL', '1');
  opened.gateway.book.positions.clear();
  opened.gateway.book.positions.set(shares, { size: new Decimal(-100), cost: new Decimal(100) });
  await trade(opened, shares, 'BUY', '100', stopOfShort);
  expect(opened.account.git.status().refused?.flatMap(({ outcomes }) => outcomes)).toEqual(['positionChanged']);
});

test.for(['OKX', 'Bybit'] as const)(
  'at %s a stop that sold more than was left is told, also where it is found after that',
  async (name) => {
    const app = await brokerApps[name]();
    await using opened = app.opened;
    const { account, clock } = opened;
    await account.market.learnInstrument(app.nerithId);
    const passMinute = async (trades: (() => void)[] = []) => {
      for (let look = 0; look < 12; look += 1) {
        trades[look]?.();
        await account.orderSync.sync({ maxListAgeMs: 5000 });
        await account.reader.getPositions();
        await account.reader.getWaitingOrders();
        await pause(500, clock);
        await clock.advance(4500);
      }
      await account.orderSync.observeExternalOrders();
    };
    await passMinute();
    const buy = () => {
      app.trade('buy', 6);
      app.place('stop', 'sell', 6);
    };
    await passMinute([buy, () => app.trade('sell', 4), () => app.setPrice(79)]);
    await passMinute();
    expect(app.held().toNumber()).toBe(-4);
    expect(account.git.status().refused?.flatMap(({ outcomes = [] }) => outcomes) ?? []).toContain('turnedOver');
  },
);
