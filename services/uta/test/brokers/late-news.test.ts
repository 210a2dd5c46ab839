// What a broker tells late, wrongly for a while, or never.
import { eventually } from '@corvask/testing/eventually.ts';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { refusalReports } from '@corvask/uta-protocol/refusal-words.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { startOrderSyncPoller } from '../../src/domain/trading/order-sync-poller.ts';
import { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { openAtAlpaca as openAlpacaAccount } from './alpaca/alpaca-account-fixture.ts';
import { openAtOkx as openOkxAccount } from './ccxt/okx-account-fixture.ts';
import { openAtGateway as openGatewayAccount } from './ibkr/gateway-account-fixture.ts';

const minute = 60_000;
const stop = { action: 'SELL', orderType: 'STP', totalQuantity: '2', auxPrice: '90', tif: 'GTC' } as const;

interface Opened {
  account: UnifiedTradingAccount;
  clock: Clock;
}

/** Lets the account look after its orders for so long. */
async function passMinutes({ account, clock }: Opened, minutes: number): Promise<void> {
  const poller = startOrderSyncPoller(() => [account], { clock, observeIntervalMs: 2 * minute, log: () => {} });
  await pause(minutes * minute, clock);
  await poller.stop();
}

const trades = ({ git }: UnifiedTradingAccount) =>
  git.tradeHistory().map(({ side, quantity, price = 'an unknown price' }) => `${side} ${quantity} at ${price}`);
const statuses = ({ git }: UnifiedTradingAccount) => git.orderHistory().map(({ status }) => status);

test('an order whose day was over while nobody looked has ended unfilled, if as much is held as before', async () => {
  await using opened = await openGatewayAccount();
  const { gateway, account, push } = opened;
  const buy = { nerithId: 'ibkr|265598', action: 'BUY', totalQuantity: '2', tif: 'DAY' } as const;
  account.stagePlaceOrder({ ...buy, orderType: 'MKT' });
  await push();
  await passMinutes(opened, 40);
  account.stagePlaceOrder({ ...buy, orderType: 'LMT', lmtPrice: '50' });
  await push();
  gateway.orders.splice(1);
  opened.clock.set(24 * 60 * minute);
  await passMinutes(opened, 10);
  expect(statuses(account)).toEqual(['cancelled', 'filled']);
  expect(account.git.status().refused).toMatchObject([{ operations: [expect.stringMatching(/ended unfilled/)], outcomes: ['expired'] }]);
});

test('what a stop has sold while the computer was off is told within minutes, though the gateway has forgotten the stop', async () => {
  await using opened = await openGatewayAccount();
  const { gateway, account, push } = opened;
  account.stagePlaceOrder({ nerithId: 'ibkr|265598', action: 'BUY', orderType: 'MKT', totalQuantity: '4' });
  account.stagePlaceOrder({ ...stop, nerithId: 'ibkr|265598' });
  await push();
  const showFor = async (minutes: number) => {
    for (let half = 0; half < 2 * minutes; half += 1) {
      await account.reader.getPositions(undefined, { isFresh: true }); // as an open page does
      await passMinutes(opened, 0.5);
    }
  };
  await showFor(8);
  gateway.orders.splice(1);
  gateway.book.positions.set(265598, { size: new Decimal(2), cost: new Decimal(100) });
  await showFor(4);
  const told = account.git.status().refused?.map(({ operations }) => operations.join());
  expect(told).toEqual([expect.stringMatching(/^2 of your 4 AAPL are gone → Probably the work of your own order/), expect.any(String)]);
});

test('a stop that was filled over night, of which the gateway tells nothing the next day, has ended with an unknown outcome', async () => {
  await using opened = await openGatewayAccount();
  const { gateway, account, push } = opened;
  account.stagePlaceOrder({ ...stop, nerithId: 'ibkr|265598' });
  await push();
  const [order] = gateway.orders.splice(0);
  await passMinutes(opened, 3);
  expect(statuses(account)).toEqual(['submitted']);
  await passMinutes(opened, 6);
  expect([statuses(account), account.git.getPendingOrderIds()]).toEqual([['unknown'], []]);
  expect(account.git.status().refused).toMatchObject([{ operations: [expect.stringMatching(/^Sell 2 AAPL/)], outcomes: ['unknown'] }]);
  // It was there all the same.
  gateway.orders.push(order!);
  await passMinutes(opened, 3);
  expect([statuses(account), account.git.getPendingOrderIds()]).toMatchObject([['submitted'], [{ symbol: 'AAPL' }]]);
  gateway.setPrice(265598, 89);
  await passMinutes(opened, 1);
  expect([statuses(account), trades(account)]).toEqual([['filled'], ['SELL 2 at 89']]);
});

test('a purchase of as many coins as are held waits on while the exchange knows of no orders for some minutes', async () => {
  await using opened = await openOkxAccount();
  const { okx, account, push } = opened;
  await account.reader.getPositions();
  const buy = { nerithId: 'okx|SOL/USDT', action: 'BUY', totalQuantity: '2' } as const;
  account.stagePlaceOrder({ ...buy, orderType: 'MKT' });
  await push();
  account.stagePlaceOrder({ ...buy, orderType: 'LMT', lmtPrice: '50' });
  await push();
  okx.orders.splice(0);
  await passMinutes(opened, 4);
  expect(statuses(account)).toEqual(['submitted', 'filled']);
});

const fillsAtNight = [
  {
    broker: 'Alpaca',
    nerithId: 'alpaca|AAPL',
    open: async () => {
      const opened = await openAlpacaAccount();
      const { alpaca } = opened;
      return { opened, fill: () => (alpaca.setPrice('AAPL', 111), Object.assign(alpaca.orders[0]!, { filledAt: '2030-01-01T02:40:00Z' })) };
    },
  },
  ...[{}, { sz: new Decimal(3), state: 'canceled' }].map((rest) => ({
    broker: 'state' in rest ? 'OKX, which has cancelled the rest,' : 'OKX',
    nerithId: 'okx|SOL/USDT',
    open: async () => {
      const opened = await openOkxAccount();
      const { okx } = opened;
      return { opened, fill: () => (okx.setPrice('SOL-USDT', 111), Object.assign(okx.orders[0]!, { fillTime: '1893465600000', ...rest })) };
    },
  })),
  {
    broker: 'Interactive Brokers',
    nerithId: 'ibkr|265598',
    open: async () => {
      const opened = await openGatewayAccount();
      const { gateway } = opened;
      return {
        opened,
        fill: () => (Object.assign(gateway.orders[0]!, { filledAt: '20291231 21:40:00 US/Eastern' }), gateway.setPrice(265598, 111)),
      };
    },
  },
];

test.for(fillsAtNight.flatMap((one) => (['slept', 'was off'] as const).map((absence) => ({ ...one, absence }))))(
  '$broker tells when a stop was filled while this computer $absence',
  async ({ open, nerithId, absence }) => {
    const { opened, fill } = await open();
    await using _ = opened;
    const { clock, push } = opened;
    let { account } = opened;
    account.stagePlaceOrder({ ...stop, action: 'BUY', auxPrice: '110', nerithId });
    await push();
    if (absence === 'was off') await account.close();
    fill();
    clock.set(12 * 60 * minute);
    if (absence === 'was off') {
      const ledger = { savedState: account.git.exportState() };
      account = new UnifiedTradingAccount(opened.connectAgain(), { clock, log: { info: () => {}, warn: () => {} }, ledger });
      await account.connection.connect();
    }
    await passMinutes({ account, clock }, 5);
    const timestamp: unknown = expect.stringMatching(/^2030-01-01T12:/);
    expect(account.git.tradeHistory()).toMatchObject([{ quantity: '2', timestamp, filledAt: '2030-01-01T02:40:00.000Z' }]);
    await account.close();
  },
);

test('a part that was filled while the computer was off is told as filled by then at the latest, where the gateway has forgotten when', async () => {
  await using opened = await openGatewayAccount();
  const { clock, gateway, push } = opened;
  opened.account.stagePlaceOrder({
    nerithId: 'ibkr|265598',
    action: 'BUY',
    orderType: 'LMT',
    lmtPrice: '80',
    totalQuantity: '2',
    tif: 'GTC',
  });
  await push();
  await opened.restart(() => {
    gateway.fill(gateway.orders[0]!.permId, 1);
    clock.set(3 * 24 * 60 * minute);
  });
  await passMinutes(opened, 5);
  expect(opened.account.git.tradeHistory()).toMatchObject([{ quantity: '1', price: '80', isLatest: true }]);
});

test.for(['an hour of looks', 'a week of sleep', 'a week off'] as const)('a fill without a price gets it after %s', async (meanwhile) => {
  await using opened = await openGatewayAccount();
  const { gateway, clock, push } = opened;
  let { account } = opened;
  await account.reader.getPositions(); // the page of the account shows them
  gateway.setState({ isSlow: true });
  for (const request of ['fills', 'completed orders']) gateway.fail({ request, act: 'silence', times: Infinity });
  account.stagePlaceOrder({ ...stop, action: 'BUY', orderType: 'MKT', auxPrice: undefined, tif: 'DAY', nerithId: 'ibkr|265598' });
  await push();
  await passMinutes(opened, meanwhile === 'an hour of looks' ? 60 : 1);
  expect([trades(account), account.health]).toEqual([['BUY 2 at an unknown price'], 'healthy']);
  expect(gateway.requests.filter((request) => request === 'hello')).toHaveLength(1);
  gateway.heal();
  if (meanwhile !== 'an hour of looks') clock.set(7 * 24 * 60 * minute);
  if (meanwhile === 'a week off') {
    await account.close();
    const ledger = { savedState: account.git.exportState() };
    account = new UnifiedTradingAccount(opened.connectAgain(), { clock, log: { info: () => {}, warn: () => {} }, ledger });
    await account.connection.connect();
  }
  await passMinutes({ account, clock }, meanwhile === 'an hour of looks' ? 70 : 5);
  expect([statuses(account), trades(account), account.git.status().refused]).toEqual([['filled'], ['BUY 2 at 100'], undefined]);
  await account.close();
});

test('what a cancelled order has filled is a trade, however late it is told', async () => {
  const limit = { action: 'BUY', orderType: 'LMT', totalQuantity: '5', lmtPrice: '90', tif: 'GTC' } as const;
  {
    await using opened = await openGatewayAccount();
    const { gateway, account, push } = opened;
    account.stagePlaceOrder({ ...limit, nerithId: 'ibkr|265598' });
    account.stageCancelOrder({ orderId: (await push()).submitted[0]!.orderId! });
    await push();
    await passMinutes(opened, 30);
    Object.assign(gateway.orders[0]!, { filled: new Decimal(2), averagePrice: new Decimal(90) });
    gateway.book.positions.set(265598, { size: new Decimal(2), cost: new Decimal(90) });
    await passMinutes(opened, 40);
    expect([statuses(account), trades(account)]).toEqual([['cancelled'], ['BUY 2 at 90']]);
    expect(refusalReports(account.git.status())).toMatchObject([{ outcome: 'turnedUp', reason: 'Cancelled after it had filled 2 at 90' }]);
  }
  await using opened = await openAlpacaAccount();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder({ ...limit, nerithId: 'alpaca|AAPL' });
  const { orderId = '' } = (await push()).submitted[0]!;
  alpaca.fill(orderId, 1);
  account.stageCancelOrder({ orderId });
  await push();
  await passMinutes(opened, 30);
  const average = new Decimal(88);
  Object.assign(alpaca.orders[0]!, { filled: new Decimal(3), average });
  alpaca.positions.set('AAPL', { qty: new Decimal(3), average });
  await passMinutes(opened, 40);
  expect([statuses(account), trades(account)]).toEqual([['cancelled'], ['BUY 2 at 87', 'BUY 1 at 90']]);
});

test('an open page that no longer lists an order has the ledger ask at once how it has ended', async () => {
  await using opened = await openOkxAccount();
  const { okx, account, push, clock } = opened;
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '5', lmtPrice: '90' });
  await push();
  await account.reader.getWaitingOrders();
  okx.fill(okx.orders[0]!.ordId, '5');
  await pause(15_000, clock);
  await account.reader.getWaitingOrders();
  await eventually(() => expect(statuses(account)).toEqual(['filled']));
});

test('what an account has gained is what its positions have, whoever has read them in between', async () => {
  await using opened = await openOkxAccount({ cash: '100000' });
  const { account, clock, okx, push } = opened;
  account.stagePlaceOrder({ nerithId: 'okx|BTC/USDT:USDT', action: 'BUY', orderType: 'MKT', totalQuantity: '1' });
  await push();
  await account.reader.getAccount();
  okx.setPrice('BTC-USDT-SWAP', 51_000);
  await pause(3000, clock);
  const [position] = await account.reader.getPositions(undefined, { isFresh: true });
  expect(Number(position?.unrealizedPnL)).toBeGreaterThan(0);
  expect(await account.reader.getAccount()).toMatchObject({ unrealizedPnL: position?.unrealizedPnL });
});

test('nor does it ask with each look about a stop that is listed only once its entry has filled', async () => {
  await using opened = await openOkxAccount();
  const { requests, account, push, clock } = opened;
  const buy = { nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '5', lmtPrice: '90' } as const;
  account.stagePlaceOrder({ ...buy, stopLoss: { price: '80' } });
  await push();
  await account.orderSync.sync();
  const lookOften = async () => {
    for (let look = 0; look < 3; look += 1) {
      await account.reader.getWaitingOrders();
      await pause(15_000, clock);
    }
  };
  await lookOften();
  const count = requests.length;
  await lookOften();
  expect(requests.slice(count).filter(({ url }) => !url.pathname.endsWith('-pending'))).toEqual([]);
});

test('what an order has filled is a trade while its rest waits, before that is sold, and once', async () => {
  await using opened = await openOkxAccount();
  const { okx, account, push } = opened;
  const buy = { nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '5', lmtPrice: '90' } as const;
  account.stagePlaceOrder(buy);
  const { orderId = '' } = (await push()).submitted[0]!;
  const [order] = okx.orders;
  const fill = (quantity: string, fillTime: string) => {
    okx.fill(order!.ordId, quantity);
    Object.assign(order!, { fillTime: String(Date.parse(fillTime)) });
  };
  await passMinutes(opened, 10);
  fill('1', '2030-01-01T00:10:00Z');
  await passMinutes(opened, 0.5);
  expect(account.git.tradeHistory()).toMatchObject([{ quantity: '1', price: '90', filledAt: '2030-01-01T00:10:00.000Z' }]);
  expect(account.git.log()[0]?.operations).toMatchObject([
    { change: expect.stringMatching(/→ filled 1 at 90, and the rest waits at the broker$/) },
  ]);
  // Hundreds of parts are a few commits.
  for (let part = 0; part < 60; part += 1) {
    fill('0.01', '2030-01-01T01:10:00Z');
    await passMinutes(opened, 1);
  }
  expect(account.git.commitCount).toBeLessThan(15);
  expect(account.git.log({ limit: 1, onlyNews: true })).toMatchObject([{ operations: [{ action: 'placeOrder' }] }]);
  fill('0.4', '2030-01-01T01:20:00Z');
  account.stagePlaceOrder({ ...buy, action: 'SELL', orderType: 'MKT', totalQuantity: '2', lmtPrice: undefined });
  await push();
  const [sale, ...purchases] = trades(account);
  expect(sale).toMatch(/^SELL 2 /);
  const bought = () => Decimal.sum(...account.git.tradeHistory().map(({ side, quantity }) => (side === 'BUY' ? quantity! : 0))).toFixed();
  expect(bought()).toBe('2');
  account.stageCancelOrder({ orderId });
  await push();
  await passMinutes(opened, 60);
  expect([statuses(account).toSorted(), trades(account), bought()]).toEqual([['cancelled', 'filled'], [sale, ...purchases], '2']);
  expect(account.git.status().refused).toBeUndefined();
});

test('an order that the broker has told as cancelled, and then lists again, waits and can be cancelled', async () => {
  await using opened = await openAlpacaAccount();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder({ ...stop, nerithId: 'alpaca|AAPL' });
  const { orderId = '' } = (await push()).submitted[0]!;
  alpaca.orders[0]!.status = 'canceled';
  await passMinutes(opened, 5);
  expect(statuses(account)).toEqual(['cancelled']);
  alpaca.orders[0]!.status = 'new';
  await passMinutes(opened, 3);
  expect([statuses(account), account.git.getPendingOrderIds()]).toMatchObject([['submitted'], [{ orderId }]]);
  expect(account.git.status().refused).toMatchObject([{ outcomes: ['turnedUp'], isNews: true }]);
  account.stageCancelOrder({ orderId });
  expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
  await passMinutes(opened, 5);
  expect([statuses(account), alpaca.orders[0]!.status]).toEqual([['cancelled'], 'canceled']);
});

test('an order survives a long maintenance after a restart, in which the exchange knows of no orders', async () => {
  await using opened = await openOkxAccount();
  const { okx, push } = opened;
  opened.account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '80' });
  const { orderId = '' } = (await push()).submitted[0]!;
  await opened.restart();
  okx.fail({ request: /^GET trade\/orders-/, act: { text: '{"code":"0","msg":"","data":[]}' }, times: Infinity });
  okx.fail({ request: /^GET trade\/order$/, act: { text: '{"code":"51603","msg":"Order does not exist","data":[]}' }, times: Infinity });
  await passMinutes(opened, 3);
  expect(statuses(opened.account)).toEqual(['submitted']);
  await passMinutes(opened, 12);
  expect(opened.account.git.getPendingOrderIds()).toEqual([]);
  okx.heal();
  await passMinutes(opened, 3);
  expect([statuses(opened.account), opened.account.git.getPendingOrderIds()]).toMatchObject([['submitted'], [{ orderId }]]);
  okx.setPrice('SOL-USDT', 80);
  await passMinutes(opened, 1);
  expect(trades(opened.account)).toEqual(['BUY 1 at 80']);
});

test('coins that were booked before the exchange told of their purchase count once', async () => {
  await using opened = await openOkxAccount();
  const { okx, account, push } = opened;
  account.stagePlaceOrder({ nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '80' });
  await push();
  okx.fail({ request: /^GET trade\/order/, act: { text: '{"code":"51603","msg":"Order does not exist","data":[]}' }, times: Infinity });
  okx.setPrice('SOL-USDT', 80);
  for (let quarter = 0; quarter < 3; quarter += 1) {
    await passMinutes(opened, 15);
    await account.reader.getPositions();
  }
  okx.heal();
  await passMinutes(opened, 60);
  const [position] = await account.reader.getPositions();
  expect([String(position?.quantity), trades(account), String(account.git.costBasis(position!.contract)?.qty)]).toEqual([
    '1',
    ['BUY 1 at 80'],
    '1',
  ]);
  expect(statuses(account)).toEqual(['filled']);
});

test.for(['slept', 'was off'])(
  'a trade whose answer was lost has its price although the computer %s before it was found',
  async (absence) => {
    await using opened = await openOkxAccount();
    const { okx, clock, push } = opened;
    const order = { nerithId: 'okx|SOL/USDT', orderType: 'MKT' } as const;
    const tradeWithoutAnswer = async (action: 'BUY' | 'SELL', totalQuantity: string, laterPrice: number) => {
      okx.fail({ request: /^POST trade/, act: 'drop', when: 'after' });
      okx.fail({ request: /^GET trade/, act: 503, times: 1000 });
      opened.account.stagePlaceOrder({ ...order, action, totalQuantity });
      await push();
      clock.set(60 * minute);
      okx.heal();
      okx.setPrice('SOL-USDT', laterPrice);
      if (absence === 'was off') await opened.restart();
      const { account } = opened;
      for (let look = 0; look < 4; look += 1) {
        await account.reader.getPositions(); // books the difference
        await pause(2 * minute, clock);
      }
      await passMinutes(opened, 5);
      const [position] = await account.reader.getPositions();
      return [trades(account), position?.avgCost];
    };
    expect(await tradeWithoutAnswer('BUY', '2', 120)).toEqual([['BUY 2 at 100'], '100']);
    expect(await tradeWithoutAnswer('SELL', '1', 150)).toEqual([['SELL 1 at 120', 'BUY 2 at 100'], '100']);
  },
);

test('a clock that is set back by a day hides no waiting order and no trade', async () => {
  await using opened = await openAlpacaAccount();
  const { alpaca, account, clock, push } = opened;
  account.stagePlaceOrder({ ...stop, nerithId: 'alpaca|AAPL' });
  const { orderId = '' } = (await push()).submitted[0]!;
  alpaca.orders[0]!.status = 'canceled';
  await passMinutes(opened, 5);
  expect(statuses(account)).toEqual(['cancelled']);
  clock.set(-24 * 60 * minute);
  alpaca.orders[0]!.status = 'new';
  await passMinutes(opened, 5);
  expect(account.git.getPendingOrderIds()).toMatchObject([{ orderId }]);
  account.stageCancelOrder({ orderId });
  await push();
  clock.set(-24 * 60 * minute);
  Object.assign(alpaca.orders[0]!, { filled: new Decimal(2), average: new Decimal(88) });
  await passMinutes(opened, 20);
  expect(trades(account)).toEqual(['SELL 2 at 88']);
});

const buy = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: '10' };
const sell = { ...buy, action: 'SELL' };

interface TradeCase {
  what: string;
  /** So many shares have come from elsewhere. */
  came?: number;
  /** Orders of a minute ago; the last one waits. */
  earlier?: (typeof buy)[];
  trade: (opened: Awaited<ReturnType<typeof openAlpacaAccount>>, waitingId: string) => unknown;
  /** So long does the broker list what was held before. */
  lateMs?: number;
  held: string[];
  maxMs?: number;
}

const tradeCases: TradeCase[] = [
  { what: 'a first purchase', trade: ({ account }) => account.stagePlaceOrder(buy), lateMs: 2000, held: ['long 10'] },
  { what: 'a short sale', trade: ({ account }) => account.stagePlaceOrder(sell), lateMs: 2000, held: ['short 10'] },
  { what: 'the sale of all that has come from elsewhere', came: 10, trade: ({ account }) => account.stagePlaceOrder(sell), held: [] },
  {
    what: 'the same while the list is late',
    came: 13,
    trade: ({ account }) => account.stagePlaceOrder(sell),
    lateMs: 2000,
    held: ['long 3'],
  },
  {
    what: 'a sale that is bought back',
    earlier: [buy],
    trade: ({ account }) => [sell, buy].map((order) => account.stagePlaceOrder(order)),
    held: ['long 10'],
  },
  {
    what: 'the change of a limit that sells',
    earlier: [buy, Object.assign({ lmtPrice: '120' }, sell, { orderType: 'LMT' })],
    trade: ({ account }, orderId) => account.stageModifyOrder({ orderId, lmtPrice: '99' }),
    lateMs: 2000,
    held: [],
  },
  {
    what: 'the sale of what a purchase had filled that is cancelled first',
    earlier: [Object.assign({ lmtPrice: '90' }, buy, { orderType: 'LMT' })],
    trade: ({ account, alpaca }, orderId) => {
      alpaca.fill(orderId, 4);
      account.stageCancelOrder({ orderId });
      account.stageClosePosition(buy);
    },
    held: [],
  },
  {
    what: 'a sale while others come from elsewhere',
    earlier: [buy],
    trade: ({ account, alpaca }) => {
      alpaca.positions.get('AAPL')!.qty = new Decimal(13);
      account.stagePlaceOrder({ ...sell, totalQuantity: '5' });
    },
    held: ['long 8'],
    maxMs: 5000,
  },
];

test.for(tradeCases.flatMap((one) => [true, false].map((isCounted) => ({ ...one, isCounted }))))(
  '$what is recorded with what is held then, and waits for the list only while that is late; positions are counted: $isCounted',
  async ({ came, earlier = [], trade, lateMs = 0, held, maxMs = lateMs + 500, isCounted }) => {
    await using opened = await openAlpacaAccount({ cash: '100000' });
    const { account, alpaca, clock, push } = opened;
    if (isCounted) await account.reader.getPositions();
    if (came) alpaca.positions.set('AAPL', { qty: new Decimal(came), average: new Decimal(100) });
    for (const order of earlier) account.stagePlaceOrder(order);
    const orderId = earlier.length > 0 ? (await push()).submitted.at(-1)?.orderId : undefined;
    await pause(minute, clock);
    if (isCounted) await account.reader.getPositions();
    const { broker } = account;
    const [getPositions, before, startedAt] = [broker.getPositions.bind(broker), await broker.getPositions(), clock.elapsed()];
    broker.getPositions = async () => (clock.elapsed() < startedAt + lateMs ? before : getPositions());
    trade(opened, orderId ?? '');
    expect((await push()).rejected).toEqual([]);
    expect(clock.elapsed() - startedAt).toBeLessThanOrEqual(maxMs);
    const { positions } = account.git.exportState().commits.at(-1)!.stateAfter;
    expect(positions.map(({ side, quantity }) => `${side} ${quantity.toFixed()}`)).toEqual(held);
  },
);

test('what was bought right before a start counts once, and its sale waits for nothing', async () => {
  await using opened = await openOkxAccount();
  const { okx, push, clock } = opened;
  const order = { nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '2', lmtPrice: '80' };
  opened.account.stagePlaceOrder(order);
  await push();
  okx.setPrice('SOL-USDT-SWAP', 80);
  opened.account.stagePlaceOrder({ ...order, nerithId: 'okx|SOL/USDT' }); // its commit has the position, and not the fill
  await push();
  await opened.restart();
  const { account } = opened;
  await account.orderSync.sync();
  const startedAt = clock.elapsed();
  const [position] = await account.reader.getSettledPositions([account.identity.resolve(order.nerithId)]);
  expect([String(position?.quantity), clock.elapsed() - startedAt < 2000]).toEqual(['2', true]);
});

test('what the last order before a start buys right after it is sold with the rest, although the list is late', async () => {
  await using opened = await openOkxAccount();
  const { okx, push, clock } = opened;
  const order = { nerithId: 'okx|SOL/USDT:USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '2', lmtPrice: '80' };
  opened.account.stagePlaceOrder(order);
  await push();
  await opened.restart();
  const { broker, identity, reader } = opened.account;
  const [getPositions, before] = [broker.getPositions.bind(broker), await broker.getPositions()];
  okx.setPrice('SOL-USDT-SWAP', 80);
  const listedFrom = clock.elapsed() + 2000;
  broker.getPositions = async () => (clock.elapsed() < listedFrom ? before : getPositions());
  const [position] = await reader.getSettledPositions([identity.resolve(order.nerithId)]);
  expect(String(position?.quantity)).toBe('2');
});

test('the limits count what was just bought while the broker still lists what was held before', async () => {
  const { broker, clock } = await openAlpaca({ cash: '100000' });
  const guards = [{ type: 'max-position-size', options: { maxPercentOfEquity: 25 } }, { type: 'cooldown' }];
  const account = new UnifiedTradingAccount(broker, { clock, guards, log: { info: () => {}, warn: () => {} } });
  await account.connection.connect();
  const before = await account.broker.getPositions();
  account.broker.getPositions = async () => before;
  const push = async (order: object) => {
    account.stagePlaceOrder({ ...buy, ...order });
    const { submitted, rejected } = await account.push(account.commit('test').hash, '@agent');
    return [...submitted, ...rejected].map(({ status, error }) => error ?? status);
  };
  expect(await push({ totalQuantity: '200' })).toEqual(['filled']);
  expect(await push({ totalQuantity: '100' })).toEqual([
    expect.stringContaining('[guard:max-position-size] Position for AAPL would be 30'),
  ]);
  const guardWith = (totalQuantity: string) => push({ ...stop, totalQuantity });
  expect([await guardWith('201'), await guardWith('200')]).toEqual([[expect.stringContaining('[guard:cooldown]')], ['submitted']]);
  await account.close();
});
