// Alpaca takes no purchase at the market beside a stop for the same share: that makes way in one press, and comes back for all that is held then.
import { cp } from 'node:fs/promises';
import { pause, systemClock } from '@corvask/base/clock.ts';
import type { ConnectorUtaReview } from '@corvask/connector-protocol/uta-review.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { openAlpaca, unopenedAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import type { LimitSetting } from '@corvask/uta-protocol/limits.ts';
import type { PlaceOrderParams } from '@corvask/uta-protocol/order-params.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { expect, test } from 'vitest';
import { createUtaRequests } from '#src/services/connector/uta-approvals.ts';
import { jsonFormOf } from '../../../src/domain/trading/git/commit-record.ts';
import { openLedgerFile } from '../../../src/domain/trading/git/ledger-file.ts';
import { closeAtOnce } from '../../../src/domain/trading/one-shot-order.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';
import { openServed } from '../served-account-fixture.ts';

const order = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'MKT', tif: 'GTC', totalQuantity: '10' } as const;
/**
 * Spread over `order`, this keeps its ten shares and turns it into a sale at the market once the
 * price falls to 80.
 */
const stop = { action: 'SELL', orderType: 'STP', auxPrice: '80' } as const;
const exits = { stopLoss: { price: '80' }, takeProfit: { price: '130' } };
const log = { info() {}, warn() {} };

/** Ten shares, and what waits beside them. */
async function openWith(...beside: Partial<PlaceOrderParams>[]) {
  const home = await tempHome();
  // The tests count on a price of 100: ten shares take 1,000 of the 10,000, and 500 more are
  // beyond the account's means.
  const { alpaca, clock, broker, connectAgain } = unopenedAlpaca({ cash: '10000' });
  // Also handed to the tests, so that a second account can be opened on another connection and a
  // copied ledger.
  const open = async (connection: IBroker, root: string) => {
    const ledger = await openLedgerFile('alpaca', root, { warn: () => undefined });
    const account = new UnifiedTradingAccount(connection, { clock, log, ledger });
    await account.connection.connect();
    await account.market.learnInstrument(order.nerithId);
    return account;
  };
  const account = await open(broker, home.root);
  const push = () => account.push(account.commit('Before').hash);
  // One push for each, in the order given: a stop can only guard shares that an earlier entry has
  // bought.
  for (const terms of beside) {
    account.stagePlaceOrder({ ...order, ...terms });
    expect((await push()).rejected).toEqual([]);
  }
  // Boils the working orders down to texts such as `SELL 15 STP`, sized by what was ordered, not
  // by what is left to fill.
  const waiting = async () =>
    ((await broker.getOpenOrders?.()) ?? [])
      .filter(isWorking)
      .map((one) => `${one.order.action} ${one.order.totalQuantity.toFixed()} ${one.order.orderType}`);
  /** What the owner's page offers him beside what an agent proposes. */
  const readMakingWay = async () => {
    // Reads the staged operations, which a commit leaves in place, and lists the ids of the orders
    // that would have to be cancelled for them.
    const staged = jsonFormOf(account.git.status().staged);
    const readings = await account.operationReader.read(staged, { once: true });
    const { operations } = weigh(staged, { ...readings, limits: [], isPaper: false, now: Date.now() });
    return operations.flatMap((one) => one.ordersMakingWay.map(({ orderId }) => orderId));
  };
  /** What becomes of his press. */
  const buy = async (terms: Partial<PlaceOrderParams> = {}) => {
    account.stagePlaceOrder({ ...order, totalQuantity: '5', ...terms });
    const { hash } = account.commit('The month');
    // The third argument names the orders that may be cancelled for this push. The setup above
    // passes none.
    return account.push(hash, undefined, await account.ordersMakingWay(await readMakingWay()));
  };
  return {
    account,
    alpaca,
    broker,
    clock,
    home,
    open,
    connectAgain,
    buy,
    waiting,
    async [Symbol.asyncDispose]() {
      // The account goes first, as its ledger lies in the directory that is disposed of next.
      await account.close();
      await home[Symbol.asyncDispose]();
    },
  };
}
type Opened = Awaited<ReturnType<typeof openWith>>;

/** Does something right before the broker hears of the next cancellation, or once it has answered. */
function aroundCancellation({ broker }: Opened, when: 'before' | 'after', act: () => unknown): void {
  const cancel = broker.cancelOrder.bind(broker);
  broker.cancelOrder = async (orderId) => {
    // Put back before the call, so one cancellation alone is affected and later ones go straight
    // to the broker.
    broker.cancelOrder = cancel;
    if (when === 'before') act();
    const answer = await cancel(orderId);
    if (when === 'after') act();
    return answer;
  };
}

/** The market closes once the stop is cancelled. `happen` is what the next look at the purchase finds, which waits. */
function closeOnceCancelled(opened: Opened, happen: (purchaseId: string) => unknown = () => undefined): void {
  const { alpaca, broker } = opened;
  const read = broker.getOrder.bind(broker);
  // Reads of other orders pass through and leave the trap in place. The first read of an order
  // that is still `accepted` at Alpaca removes it, runs `happen`, and then reads, so the caller
  // sees the change at once.
  broker.getOrder = (orderId) => {
    if (alpaca.orders.find(({ id }) => id === orderId)?.status !== 'accepted') return read(orderId);
    broker.getOrder = read;
    happen(orderId);
    return read(orderId);
  };
  // Closing any earlier would make the push refuse before it cancels anything. Now the stop is
  // gone already, and the purchase is left waiting as `accepted`.
  aroundCancellation(opened, 'after', () => alpaca.setMarketOpen(false));
}

/**
 * `beside` is what is set up first, ten shares and a full stop unless given; `terms` changes the
 * purchase; `happen` arms the trouble after the setup and before the purchase.
 */
interface Circumstances {
  beside?: Partial<PlaceOrderParams>[];
  terms?: Partial<PlaceOrderParams>;
  happen?: (opened: Opened) => unknown;
}
const filled = { status: 'filled' };
const refusedWith = (error: RegExp) => ({ error: expect.stringMatching(error) });
/**
 * The returning stop is sent by the same kind of request, so this has to hit the purchase, which
 * goes out first.
 */
const losePurchase = (when: 'before' | 'after') => (opened: Opened) => opened.alpaca.fail({ request: /POST orders$/, act: 'drop', when });
const halves = [{}, { ...stop, totalQuantity: '4' }, { ...stop, totalQuantity: '6' }];
const refuseCancellation = ({ alpaca }: Opened) =>
  alpaca.fail({ request: /^DELETE/, act: { text: '{"code":42210000,"message":"order is not cancelable"}', status: 422 } });
function loseReturningStop({ alpaca, broker }: Opened): void {
  const place = broker.placeOrder.bind(broker);
  broker.placeOrder = (...asked) => {
    // Waits for the stop, because a fault armed earlier would hit the purchase. The original is
    // put back here, so a repeated attempt gets through.
    if (asked[1].orderType === 'STP') {
      broker.placeOrder = place;
      alpaca.fail({ request: /POST orders$/, act: 'drop' });
    }
    return place(...asked);
  };
}
/** The broker goes on listing what was held before the purchase. */
function listLate({ broker, clock }: Opened): void {
  const [read, from] = [broker.getPositions.bind(broker), clock.elapsed()];
  // Asked once, before the trade, and the same answer is handed out to whoever asks in the next
  // 7,000 ms; from then on the broker is really read.
  const before = read();
  broker.getPositions = () => (clock.elapsed() < from + 7000 ? before : read());
}
const openLater = ({ alpaca, clock }: Opened) =>
  clock.after(5000, () => {
    alpaca.setMarketOpen(true);
    alpaca.setPrice('AAPL', 100);
  });

// `held` is the position afterwards and `stops` the sizes that guard it. In the plain case 10 + 5
// = 15 goes under one stop. A sum of 150 at a price of 100 buys 1.5 shares: 11.5 are held, and the
// stop covers the 11 whole ones. Stops of 4 and 3 out of ten keep the second as it is and give the
// first the rest, 15 - 3 = 12.
test.for<[string, held: string, stops: string[], purchase: object, Circumstances]>([
  ['is filled', '15', ['15'], filled, {}],
  ['is for a sum of money', '11.5', ['11'], filled, { terms: { totalQuantity: undefined, cashQty: '150', tif: 'DAY' } }],
  ['is refused', '10', ['10'], refusedWith(/^insufficient .* waits again$/), { terms: { totalQuantity: '500' } }],
  ['gets no answer', '15', ['15'], filled, { happen: losePurchase('after') }],
  ['never arrives', '10', ['10'], { status: 'unknown' }, { happen: losePurchase('before') }],
  [
    'is filled while the broker tells nothing of the account',
    '15',
    ['15'],
    filled,
    {
      // Just the question about the account fails, and for good, so the stop has to come back
      // without an answer to it.
      happen: (opened) =>
        aroundCancellation(opened, 'after', () => opened.alpaca.fail({ request: /GET account$/, act: 503, times: Infinity })),
    },
  ],
  ['is listed seven seconds late', '15', ['15'], filled, { happen: listLate }],
  [
    'comes when its account is being closed',
    '10',
    ['10'],
    refusedWith(/^Not sent: the account was closed .* waits again$/),
    { happen: (opened) => aroundCancellation(opened, 'after', () => void opened.account.git.close(Infinity)) },
  ],
  [
    'has a stop that the exchange is slow to cancel',
    '10',
    ['10'],
    refusedWith(/still waits\. .* may guard the position no more/),
    { happen: ({ alpaca }) => alpaca.setSlowCancellations(true) },
  ],
  [
    'meets a stop that is just selling',
    '4',
    [],
    refusedWith(/^Not sent: the order that it was to replace has filled 6\.$/),
    {
      beside: [{}, { ...stop, totalQuantity: '6' }],
      // 79 is below the stop's 80, so its six shares are sold before the cancellation arrives: 10
      // - 6 = 4 are left, no stop remains, and the purchase is not sent.
      happen: (opened) => aroundCancellation(opened, 'before', () => opened.alpaca.setPrice('AAPL', 79)),
    },
  ],
  ['would wait for the market to open', '10', ['10'], { status: 'cancelled' }, { happen: closeOnceCancelled }],
  ['is filled late', '15', ['15'], filled, { happen: (opened) => closeOnceCancelled(opened, () => openLater(opened)) }],
  [
    'is filled in part',
    '13',
    ['13'],
    { status: 'cancelled', filledQty: '3', orderState: { warningText: expect.stringMatching(/^What was not bought at once/) } },
    { happen: (opened) => closeOnceCancelled(opened, (id) => opened.alpaca.fill(id, 3)) },
  ],
  [
    'has two stops, which guard a part',
    '15',
    ['12', '3'],
    filled,
    { beside: [{}, { ...stop, totalQuantity: '4' }, { ...stop, totalQuantity: '3' }] },
  ],
  [
    'has two stops, and one of them can’t be cancelled',
    '10',
    ['4', '6'],
    refusedWith(/waits again/),
    { beside: halves, happen: refuseCancellation },
  ],
  ['is filled before the connection breaks off as its stop comes back', '15', ['15'], filled, { happen: loseReturningStop }],
  ['has the exits of an earlier one', '15', ['15'], filled, { beside: [exits] }],
  [
    'has the exits of an earlier one and is refused',
    '10',
    ['10'],
    refusedWith(/waits again, but nothing that was to take the profit/),
    { beside: [exits], terms: { totalQuantity: '500' } },
  ],
])('a purchase that %s leaves what is held with its stop', async ([, held, stops, became, { beside = [{}, stop], terms, happen }]) => {
  await using opened = await openWith(...beside);
  const { alpaca, buy, waiting } = opened;
  // Comes after the setup, so that no fault is spent on it.
  happen?.(opened);
  const { submitted, rejected } = await buy(terms);
  const placed = [...submitted, ...rejected].filter(({ action }) => action === 'placeOrder');
  // The stops that came back are placed orders too, but they wait as `submitted`. What is left is
  // the purchase, filled, refused, cancelled or unknown.
  expect(placed.find(({ status }) => status !== 'submitted')).toMatchObject(became);
  expect([alpaca.positions.get('AAPL')?.qty.toFixed(), await waiting()]).toEqual([held, stops.map((size) => `SELL ${size} STP`)]);
});

/** Ten shares with their stop, five more that wait for their owner, and his phone. */
async function openChat(guards: LimitSetting[] = []) {
  const { alpaca, broker, clock } = await openAlpaca({ cash: '10000' });
  const served = await openServed({ broker, clock, keys: ['AAPL'] }, guards);
  const { account, sdk } = served;
  const propose = (terms: Partial<PlaceOrderParams> = {}) => {
    account.stagePlaceOrder({ ...order, ...terms });
    return account.commit('The month').hash;
  };
  await account.push(propose());
  await account.push(propose(stop));
  // Committed but not pushed, which is what the review finds pending.
  propose({ totalQuantity: '5' });
  const answers: { review?: ConnectorUtaReview; result?: object; message?: string }[] = [];
  const tell = async (one: object) => void answers.push(one);
  const request = createUtaRequests({
    accounts: { listUTAs: async () => [{ id: sdk.id, label: sdk.label, health: { tier: 'trading' } }], get: async () => sdk },
    tradingModePolicy: async () => ({ mode: 'pro' }),
    client: { presentUta: tell, failUta: tell },
    clock: systemClock,
    warn: () => undefined,
  });
  const ids = { requestId: 'r', connectorId: 'telegram', createdAt: new Date().toISOString() };
  // The review has to come first: it yields the hash that an approval must name.
  await request({ ...ids, action: 'review' });
  const { pendingHash, remarks } = answers.pop()!.review!.accounts[0]!;
  return {
    alpaca,
    broker,
    remarks,
    sdk,
    pendingHash: pendingHash!,
    async approve() {
      await request({ ...ids, action: 'push', utaId: sdk.id, pendingHash: pendingHash! });
      return answers.pop();
    },
    [Symbol.asyncDispose]: () => served[Symbol.asyncDispose](),
  };
}

test('who approves the purchase in a chat reads the same there, and his stop is back', async () => {
  await using chat = await openChat();
  expect(chat.remarks).toContain(
    'Your approval cancels what is in its way. The stop comes back right afterwards, for all that you hold then.',
  );
  expect(await chat.approve()).toMatchObject({ result: { kind: 'pushed', message: expect.stringContaining('Sell 15 AAPL') } });
});

test('nothing makes way for a purchase that the owner’s own limit refuses', async () => {
  // 15 shares at 100 are 1,500 of 10,000, so 15.0% against the 12 allowed.
  await using chat = await openChat([{ type: 'max-position-size', options: { maxPercentOfEquity: 12 } }]);
  expect(chat.remarks?.join()).toMatch(
    /Your own limit will stop it: AAPL would be 15.0% of this account, and you allow 12.0%(?!.*makes? way|.*comes? back)/,
  );
  await chat.approve();
  // Still the two orders of the setup: the purchase filled, the stop never cancelled, and nothing
  // new sent.
  expect(chat.alpaca.orders.map(({ status }) => status)).toEqual(['filled', 'new']);
});

test('who approves the purchase on his page as well, while it is on its way from his phone, reads that it is', async () => {
  await using chat = await openChat();
  const { alpaca, broker, pendingHash, sdk } = chat;
  // Two gates: `arrived` tells that the purchase has reached the broker, `mayGoOn` holds it there.
  // Once opened they stay open, so the returning stop passes without a wait.
  const [arrived, mayGoOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const place = broker.placeOrder.bind(broker);
  broker.placeOrder = async (...asked) => {
    arrived.resolve();
    await mayGoOn.promise;
    return place(...asked);
  };
  const approving = chat.approve();
  await arrived.promise;
  // The purchase is still held back, so the last order at Alpaca is the stop.
  const stopId = alpaca.orders.at(-1)!.id;
  await expect(sdk.push(pendingHash, undefined, undefined, [stopId])).rejects.toMatchObject({ busy: true });
  mayGoOn.resolve();
  expect(await approving).toMatchObject({ result: { kind: 'pushed' } });
});

test('while the market is closed nothing makes way, and the purchase goes on waiting for its owner', async () => {
  await using opened = await openWith({}, stop);
  const { account, alpaca, buy, waiting } = opened;
  alpaca.setMarketOpen(false);
  // The refusal comes before any cancellation; the next line finds the purchase still staged and
  // the stop untouched.
  await expect(buy()).rejects.toThrow('The market is closed');
  expect([account.git.status().staged.length, await waiting()]).toEqual([1, ['SELL 10 STP']]);
});

test('a stop from the broker’s app makes way like any other', async () => {
  await using opened = await openWith({});
  opened.alpaca.place({ symbol: 'AAPL', side: 'sell', type: 'stop', qty: '10', stop_price: '80', time_in_force: 'gtc' });
  expect((await opened.buy()).rejected).toEqual([]);
  expect(await opened.waiting()).toEqual(['SELL 15 STP']);
});

test('beside a sale at a limit, which could not come back, no stop makes way', async () => {
  await using opened = await openWith(
    {},
    { ...stop, totalQuantity: '4' },
    { action: 'SELL', orderType: 'LMT', lmtPrice: '130', totalQuantity: '6' },
  );
  expect((await opened.buy()).rejected).toHaveLength(1);
  // Both sizes are as before: the purchase was refused, and neither order gave way.
  expect(await opened.waiting()).toEqual(['SELL 4 STP', 'SELL 6 LMT']);
});

test('of a month’s purchases each has its stop back before the next one loses its own', async () => {
  const ford = { nerithId: 'alpaca|F' };
  await using opened = await openWith({}, stop, ford, { ...ford, ...stop, auxPrice: '9' });
  // Staged but not committed here, so `buy` puts both purchases into one commit, F first.
  opened.account.stagePlaceOrder({ ...order, ...ford });
  await opened.buy();
  // The first four orders are the setup, a purchase and a stop for each share.
  const sent = opened.alpaca.orders.slice(4).map(({ asset, side, qty }) => `${side} ${qty?.toFixed()} ${asset.symbol}`);
  expect(sent).toEqual(['buy 10 F', 'sell 20 F', 'buy 5 AAPL', 'sell 15 AAPL']);
});

/** Sells four of ten shares that were bought with exits, which Alpaca makes no smaller. */
async function sellPart({ account, broker }: Opened) {
  // All that waits is cancelled first, the exit that takes the profit included; only a stop comes
  // back for the rest.
  const cancelFirst = (await broker.getOpenOrders!())?.map(({ orderId }) => orderId) ?? [];
  return closeAtOnce(account, 'A part', { nerithId: order.nerithId, qty: '4', cancelFirst }, Infinity);
}

// Shares on sale and shares guarded must add up to what is held. Filled: 10 - 4 = 6 under the
// stop. Waiting: 4 on sale and 6 guarded make 10. Refused: the stop covers all 10 again. With one
// share filled 9 are held, while the sale still shows its ordered size of 4.
test.for<[string, held: string, waiting: string[], happen?: (opened: Opened) => unknown]>([
  ['is filled', '6', ['SELL 6 STP']],
  ['waits for the market to open', '10', ['SELL 4 MKT', 'SELL 6 STP'], ({ alpaca }) => alpaca.setMarketOpen(false)],
  ['is refused', '10', ['SELL 10 STP'], ({ alpaca }) => alpaca.fail({ request: /POST orders$/, act: { text: '{}', status: 403 } })],
  ['is listed seven seconds late', '6', ['SELL 6 STP'], listLate],
  ['is filled in part', '9', ['SELL 4 MKT', 'SELL 6 STP'], (opened) => closeOnceCancelled(opened, (id) => opened.alpaca.fill(id, 1))],
])('the sale of a part that %s leaves the rest with its stop', async ([, held, left, happen]) => {
  await using opened = await openWith(exits);
  happen?.(opened);
  await sellPart(opened);
  expect([opened.alpaca.positions.get('AAPL')?.qty.toFixed(), (await opened.waiting()).toSorted()]).toEqual([held, left]);
});

test('of a stop that is back and trails the price, its owner reads that it has begun anew', async () => {
  await using opened = await openWith({}, { ...stop, orderType: 'TRAIL', auxPrice: '5' });
  const { rejected } = await opened.buy({ totalQuantity: '500' });
  expect(rejected).toMatchObject([refusedWith(/waits again\. It trails the price, and has begun anew/)]);
});

test('of two stops, one that is made smaller for the sale of a part guards the rest alone', async () => {
  const half = { ...stop, totalQuantity: '5' };
  await using opened = await openWith({}, half, { ...half, auxPrice: '70' });
  const [first = '', second = ''] = (await opened.broker.getOpenOrders!())?.map(({ orderId }) => orderId) ?? [];
  // Ten held less seven sold leaves three, so the first stop shrinks from 5 to 3 and the second
  // goes.
  const reduceFirst = [{ orderId: first, totalQuantity: '3' }];
  const sale = { nerithId: order.nerithId, qty: '7', cancelFirst: [second], reduceFirst };
  expect(await closeAtOnce(opened.account, 'A part', sale, Infinity)).toMatchObject({ ok: true, result: { rejected: [] } });
  expect(await opened.waiting()).toEqual(['SELL 3 STP']);
});

test.for([
  ['purchase', [{}, stop], (opened: Opened) => opened.buy(), undefined],
  ['sale of a part', [exits], sellPart, [expect.stringMatching(/waits again, but nothing that was to take the profit/)]],
] as const)('who is killed after the %s, before the stop is back, has it soon after the next start', async ([, beside, trade, told]) => {
  await using opened = await openWith(...beside);
  await using copy = await tempHome();
  const { broker, home } = opened;
  const place = broker.placeOrder.bind(broker);
  // Lets the trade through, and when the stop is about to come back copies the home directory:
  // that is the ledger as a killed process would leave it. The failure returned here keeps the
  // first account from placing the stop itself.
  broker.placeOrder = async (...asked) => {
    if (asked[1].orderType !== 'STP') return place(...asked);
    await cp(home.root, copy.root, { recursive: true });
    return { success: false, error: 'killed' };
  };
  await trade(opened);
  const account = await opened.open(opened.connectAgain(), copy.root);
  expect(account.git.status().refused?.[0]?.outcomes).toEqual(['stopEnded', 'unknown']);
  await pause(20_000, opened.clock);
  await account.orderSync.sync();
  // Nothing stays refused after the purchase, hence `undefined`; after the sale a note remains
  // that the order that was to take the profit is not back.
  expect(account.git.status().refused?.flatMap(({ operations }) => operations)).toEqual(told);
  // The size is left open, as one trade adds to the ten shares and the other takes from them.
  expect(await opened.waiting()).toEqual([expect.stringMatching(/^SELL \d+ STP$/)]);
  // `opened` disposes of its own account alone, and this one has to close before `copy` goes.
  await account.close();
});
