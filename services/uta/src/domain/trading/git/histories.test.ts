/*
 * Feeds made-up commits to the read side of the ledger and checks what it tells of them: trades,
 * order history, log, cost basis and open orders. A test writes groups of entries, each an
 * operation with a partial result, and commitsOf makes one commit of each group. The place of a
 * group in the list sets its hash (c0, c1) and its minute after midnight UTC on 1 January 2030,
 * and expectations rely on both. The commits then go in that order into a fresh LedgerHistory,
 * which a LedgerReader answers from. Histories come back newest first, so expected rows run
 * against the order of the entries.
 */
import { systemClock } from '@corvask/base/clock.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import { UNSET_DOUBLE } from '@corvask/ibkr/unset.ts';
import type { GitCommit, GitState, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { commitLog } from './commit-log.ts';
import { toHistoryContract } from './history-rows.ts';
import { LedgerHistory } from './ledger-history.ts';
import { LedgerOrders } from './ledger-orders.ts';
import { LedgerReader } from './ledger-reader.ts';
import { placeOperation, stock } from './simulated-ledger-fixture.ts';
import { lastKnownState } from './commit-record.ts';

/** A synchronisation has one operation for all its results. */
type Entry = [operation: Operation<WireOrder> | undefined, result?: Partial<OperationResult>];

/**
 * Leaves out `success`, because commitsOf fills it in: true unless the status is 'rejected'. A
 * result that is 'unknown', 'user-rejected' or 'withdrawn' therefore has to bring its own
 * `success: false`, which wins since the result is spread last.
 */
const submitted = (orderId: string): Partial<OperationResult> => ({ status: 'submitted', orderId });
/**
 * Quantity and price are strings, as the ledger stores them. The quantity is what the order has
 * filled in all, not what came since the last news: telling '3' twice for one order still makes
 * one trade of 3.
 */
const filled = (orderId: string, filledQty: string, filledPrice: string): Partial<OperationResult> => ({
  status: 'filled',
  orderId,
  filledQty,
  filledPrice,
});
const buy = (quantity = 1, symbol = 'AAPL') => placeOperation('BUY', quantity, symbol);
const sell = (quantity = 1) => placeOperation('SELL', quantity);
/**
 * Names neither a side nor a quantity nor an order type. The test that uses it passes shortState,
 * so that the commits show a short holding, and expects the history to make a market purchase of
 * it.
 */
const close: Operation<WireOrder> = { action: 'closePosition', contract: stock('AAPL') };
/**
 * Only the first result brings the operation; the others have undefined there, and commitsOf gives
 * them the action 'syncOrders'. Three results thus make a commit with one operation and three
 * results, so the two lists don't match by index.
 */
const sync = (...results: Partial<OperationResult>[]): Entry[] =>
  results.map((result, index) => [index === 0 ? { action: 'syncOrders' } : undefined, result]);
/**
 * The delta has a sign and the filled quantity has none: '-0.5' is stored as a fill of '0.5', and
 * the sale shows only in the sign of `quantityDelta`. The price serves both as mark and as fill
 * price.
 */
const reconcile = (quantityDelta: string, price: string): Entry => [
  { action: 'reconcileBalance', nerithId: 'sim|AAPL', quantityDelta, markPrice: price },
  { status: 'filled', filledQty: new Decimal(quantityDelta).abs().toFixed(), filledPrice: price },
];

/** An order whose answer was lost, found when the ledger had booked so much of it as a difference. */
const foundLater = ({ contract, order }: ReturnType<typeof placeOperation>, orderId: string, bookedQty: string): Entry => [
  { action: 'observeExternalOrder', contract, order, clientOrderId: `sent as ${orderId}` },
  { ...submitted(orderId), bookedQty },
];

const emptyState = lastKnownState([]);
/**
 * A short holding has a positive quantity, here 2, and is told from a long one by `side` alone.
 */
const shortState: GitState = {
  ...emptyState,
  positions: [
    {
      contract: stock('AAPL'),
      currency: 'USD',
      side: 'short',
      quantity: new Decimal(2),
      avgCost: '100',
      marketPrice: '100',
      marketValue: '200',
      unrealizedPnL: '0',
      realizedPnL: '0',
      multiplier: '1',
    },
  ],
};

/** One commit a minute, each a list of operations with their results. */
const commitsOf = (commits: Entry[][], stateAfter = emptyState): GitCommit<WireOrder>[] =>
  commits.map((entries, minute) => ({
    hash: `c${minute}`,
    parentHash: null,
    message: `commit ${minute}`,
    operations: entries.flatMap(([operation]) => operation ?? []),
    results: entries.flatMap(([operation, result]) =>
      result
        ? { action: operation?.action ?? 'syncOrders', success: result.status !== 'rejected', status: 'submitted' as const, ...result }
        : [],
    ),
    stateAfter,
    timestamp: new Date(Date.UTC(2030, 0, 1, 0, minute)).toISOString(),
  }));

/**
 * Commits must come oldest first, since later ones tell the fate of orders that earlier ones
 * placed. Every call builds a new history, so a test that changes the state of one, as
 * settleBefore does, leaves no trace in another.
 */
function historyOf(commits: GitCommit<WireOrder>[]): LedgerHistory {
  const history = new LedgerHistory();
  for (const commit of commits) history.addCommit(commit);
  return history;
}

/**
 * The real clock will do as long as an expectation doesn't depend on the present time. The test of
 * the pause after an order does, and builds its own reader with a fixed `now`.
 */
const ledgerOf = (commits: GitCommit<WireOrder>[]) => new LedgerReader(historyOf(commits), systemClock);

test('an order that gets the id of an earlier one takes nothing of it out of the histories', () => {
  const ledger = ledgerOf(
    commitsOf([
      [[buy(9), submitted('7')]],
      [[buy(4), filled('7', '4', '100')]],
      [[sell(4), filled('7', '4', '110')]],
      [[buy(2), submitted('7')]],
    ]),
  );
  expect(ledger.tradeHistory().map(({ side, price }) => `${side} ${price}`)).toEqual(['SELL 110', 'BUY 100']);
  // The first purchase, of 9, was still open when its id '7' went to another order. No later news
  // of '7' can be put down to it, so its outcome stays unknown, and neither the fills of 4 nor the
  // last order's waiting may be credited to it.
  const states = ['BUY submitted', 'SELL filled', 'BUY filled', 'BUY unknown'];
  expect(ledger.orderHistory().map(({ side, status }) => `${side} ${status}`)).toEqual(states);
  const outcomes = [/waits/, /filled: 4 at 110/, /filled: 4 at 100/, /outcome unknown/].map((words) => expect.stringMatching(words));
  expect(ledger.log().map(({ operations }) => operations[0]?.change)).toEqual(outcomes);
});

// The cost is the average of what is still held. In the second case 1 at 100 and 3 at 200 give 700
// / 4 = 175, and the repeated news of order '2' adds nothing. Selling leaves the average as it is,
// selling out starts it anew, and selling more than is held ends at 0, not below. A sale can also
// be told before its purchase: 2 are sold, 1 is bought at 300, then 3 at 100 are told. The sale
// takes two of those three, which leaves 100 and 300, on average 200.
test.for<[string, Entry[][], { avgCost: string; qty: string; trades: string[] }]>([
  ['no fill', [[[buy(), submitted('1')]]], { avgCost: '-', qty: '-', trades: [] }],
  [
    'fills told by synchronisation, each order once',
    [
      [
        [buy(), submitted('1')],
        [buy(3), submitted('2')],
      ],
      sync(filled('1', '1', '100'), filled('2', '3', '200')),
      sync(filled('2', '3', '200')),
    ],
    { avgCost: '175', qty: '4', trades: ['BUY 3 @200', 'BUY 1 @100'] },
  ],
  [
    'sold out, then bought again',
    [[[buy(4), filled('1', '4', '175')]], [[sell(4), filled('2', '4', '180')]], [[buy(), filled('3', '1', '50')]]],
    { avgCost: '50', qty: '1', trades: ['BUY 1 @50', 'SELL 4 @180', 'BUY 4 @175'] },
  ],
  [
    'more sold than held',
    [[[buy(2), filled('1', '2', '10')]], [[sell(5), filled('2', '5', '10')]]],
    { avgCost: '0', qty: '0', trades: ['SELL 5 @10', 'BUY 2 @10'] },
  ],
  [
    'a sale told before the purchase that it came from',
    [
      [[buy(3), submitted('1')]],
      [
        [sell(2), filled('2', '2', '200')],
        [buy(1), filled('3', '1', '300')],
      ],
      sync(filled('1', '3', '100')),
    ],
    { avgCost: '200', qty: '2', trades: ['BUY 3 @100', 'BUY 1 @300', 'SELL 2 @200'] },
  ],
  [
    'another instrument, and a fill of nothing',
    [
      [
        [buy(1, 'MSFT'), submitted('1')],
        [buy(), submitted('2')],
      ],
      sync(filled('1', '1', '9'), filled('2', '0', '9')),
      sync(filled('2', '1', '10')),
    ],
    { avgCost: '10', qty: '1', trades: ['BUY 1 @10', 'BUY 1 @9'] },
  ],
  [
    'the exit of a bracket',
    [
      [[buy(2), { ...filled('1', '2', '10'), legs: [{ orderId: 'stop' }, { orderId: 'target' }] }]],
      sync(filled('target', '2', '12'), { status: 'cancelled', orderId: 'stop' }),
    ],
    { avgCost: '0', qty: '0', trades: ['SELL 2 @12', 'BUY 2 @10'] },
  ],
  [
    'a part filled before the cancel',
    [
      [[buy(5), submitted('1')]],
      [
        [
          { action: 'cancelOrder', orderId: '1' },
          { ...filled('1', '2', '10'), status: 'cancelled' },
        ],
      ],
    ],
    { avgCost: '10', qty: '2', trades: ['BUY 2 @10'] },
  ],
  [
    'an order that a change replaced by a new one',
    [
      [
        [sell(1), submitted('1')],
        [buy(5), submitted('2')],
      ],
      [[{ action: 'modifyOrder', orderId: '2', changes: {} }, submitted('2b')]],
      sync(filled('2b', '5', '10')),
    ],
    { avgCost: '10', qty: '5', trades: ['BUY 5 @10'] },
  ],
  [
    'drift that was booked',
    [[reconcile('3', '10')], [reconcile('-1', '20')]],
    { avgCost: '10', qty: '2', trades: ['SELL 1 @20', 'BUY 3 @10'] },
  ],
  [
    'a sale that waited while others came, in a ledger that doesn’t say so',
    [[[buy(10), filled('1', '10', '20')]], [[sell(10), submitted('2')]], [reconcile('10', '100')], sync(filled('2', '10', '89'))],
    { avgCost: '60', qty: '10', trades: ['SELL 10 @89', 'BUY 10 @100', 'BUY 10 @20'] },
  ],
  [
    'coins that were in another wallet for a while, and bore interest',
    [[reconcile('10', '100')], [reconcile('-10', '300')], [reconcile('10.5', '310')], [reconcile('-0.5', '300')], [reconcile('10', '200')]],
    { avgCost: '155', qty: '20', trades: ['BUY 10 @200', 'SELL 0.5 @300', 'BUY 10.5 @310', 'SELL 10 @300', 'BUY 10 @100'] },
  ],
  [
    'a lost purchase that was booked as a difference, in a holding that was halved since',
    [
      [[buy(10), filled('1', '10', '50')]],
      [reconcile('2', '120')],
      [[sell(6), filled('2', '6', '130')]],
      [foundLater(buy(2), 'lost', '2')],
      sync(filled('lost', '2', '110')),
    ],
    { avgCost: '60', qty: '6', trades: ['BUY 2 @110', 'SELL 6 @130', 'BUY 10 @50'] },
  ],
  [
    'a lost purchase of what was sold and bought anew by the time it is found',
    [
      [reconcile('2', '120')],
      [[sell(2), filled('1', '2', '130')]],
      [[buy(2), filled('2', '2', '90')]],
      [foundLater(buy(2), 'lost', '2')],
      sync(filled('lost', '2', '100')),
    ],
    { avgCost: '90', qty: '2', trades: ['BUY 2 @100', 'BUY 2 @90', 'SELL 2 @130'] },
  ],
  [
    'a withdrawal, then a lost purchase that looked like its return',
    [
      [[buy(1), filled('1', '1', '100')]],
      [reconcile('-1', '150')],
      [reconcile('1', '210')],
      [foundLater(buy(1), 'lost', '1')],
      sync(filled('lost', '1', '200')),
    ],
    { avgCost: '200', qty: '1', trades: ['BUY 1 @200', 'SELL 1 @150', 'BUY 1 @100'] },
  ],
  [
    'a lost sale, then a deposit of as many',
    [
      [[buy(1), filled('1', '1', '100')]],
      [reconcile('-1', '150')],
      [foundLater(sell(1), 'lost', '1')],
      sync(filled('lost', '1', '149')),
      [reconcile('1', '210')],
    ],
    { avgCost: '210', qty: '1', trades: ['BUY 1 @210', 'SELL 1 @149', 'BUY 1 @100'] },
  ],
  [
    'two lost purchases of which one was booked, and both took it for their own',
    [
      [reconcile('2', '120')],
      [foundLater(buy(2), 'first', '2'), foundLater(buy(1), 'second', '1')],
      sync(filled('first', '2', '100'), filled('second', '1', '103')),
    ],
    { avgCost: '101', qty: '3', trades: ['BUY 1 @103', 'BUY 2 @100'] },
  ],
  [
    'a deposit, and less of it that an order has filled late',
    [[[buy(1), filled('1', '1', '100')]], [reconcile('5', '130')], sync({ ...filled('1', '2', '100'), bookedQty: '2' })],
    { avgCost: '120', qty: '6', trades: ['BUY 1 @100', 'BUY 4 @130', 'BUY 1 @100'] },
  ],
  [
    'a price that is no number',
    [[[buy(), filled('1', '1', 'n/a')]], [[buy(), filled('2', '1', '7')]]],
    { avgCost: '7', qty: '1', trades: ['BUY 1 @7'] },
  ],
])('cost basis and trades: %s', ([, entries, expected]) => {
  // Differences that come back keep their old cost. In the case of the wallet 10 coins at 100
  // leave and 10.5 return at 310: ten count at 100 again and only the 0.5 at 310, so 1155 / 10.5 =
  // 110. After 0.5 has gone, 10 more at 200 make (1100 + 2000) / 20 = 155. A return at the market
  // price would give another average.
  const commits = commitsOf(entries);
  // An order found late puts its own price in place of the booked one, as if it had been known
  // from the start. In the halved holding 10 at 50 and 2 at 110 make 720 / 12 = 60, and the sale
  // of 6 keeps that average; with the booked 120 it would be about 61.67.
  const cost = ledgerOf(commits).costBasis({ nerithId: 'sim|AAPL' });
  // What an order takes over from a booked difference leaves the row of that difference, so no
  // unit shows twice. Of the deposit of 5 one unit turns out to be a late fill of order '1', so 4
  // remain: (100 + 4 × 130 + 100) / 6 = 120. Where two found orders claim the same 2 units, these
  // are taken out only once, and 3 are held.
  const trades = ledgerOf(commits)
    .tradeHistory()
    .map(({ side, quantity, price }) => `${side} ${quantity} @${price}`);
  // A dash stands for an instrument of which the ledger knows no cost basis at all, as when
  // nothing has filled. A holding that was sold out has one, with '0' for both numbers.
  expect({ avgCost: cost?.avgCost.toFixed() ?? '-', qty: cost?.qty.toFixed() ?? '-', trades }).toEqual(expected);
});

// The commit of the sale says with `resultsMeanwhile` that one result was recorded while the sale
// was on its way, here the purchase of 5 at 90. Selling 2 of them must leave 3 at 90, and as a
// known cost, not an estimate.
test('what a limit order buys while its sale goes out is sold, not gone', () => {
  const [placed, bought, sold] = commitsOf([[[buy(5), submitted('1')]], sync(filled('1', '5', '90')), [[sell(2), filled('2', '2', '95')]]]);
  const ledger = ledgerOf([placed!, bought!, { ...sold!, resultsMeanwhile: 1 }]);
  expect(ledger.costBasis({ nerithId: 'sim|AAPL' })).toMatchObject({ qty: new Decimal(3), avgCost: new Decimal(90), isEstimate: false });
});

// The purchase is worth 2 × 90 = 180. It must not open a long holding: the quantity ends at 0,
// though the ledger holds a purchase of 2.
test('buying back a short position is a purchase that leaves nothing held', () => {
  const commits = commitsOf([[[sell(2), filled('1', '2', '100')]], [[close, filled('2', '2', '90')]]], shortState);
  expect(ledgerOf(commits).tradeHistory()).toMatchObject([{ side: 'BUY', value: '180' }, { side: 'SELL' }]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ side: 'BUY', orderType: 'MKT' }, { side: 'SELL' }]);
  expect(ledgerOf(commits).costBasis({ nerithId: 'sim|AAPL' })?.qty.toFixed()).toBe('0');
});

test('a trade says where it came from and counts the units of a contract', () => {
  const option = Object.assign(stock('OPT1'), { multiplier: '100' });
  const { order } = buy(2);
  const commits = commitsOf([
    [[{ action: 'observeExternalOrder', contract: option, order }, submitted('x')]],
    sync(filled('x', '2', '1.5')),
    [reconcile('1', '10')],
  ]);
  // The value counts the multiplier: 2 contracts × 1.5 × 100 = 300. The trade belongs to c1, the
  // commit that told the fill, not to c0, where the order was first seen. A difference has no
  // order, so its source is 'reconcile'.
  expect(ledgerOf(commits).tradeHistory()).toMatchObject([
    { source: 'reconcile', contract: { nerithId: 'sim|AAPL' }, value: '10' },
    { source: 'external', orderId: 'x', value: '300', commitHash: 'c1', contract: { symbol: 'OPT1', multiplier: '100' } },
  ]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ orderId: 'x', source: 'external', status: 'filled', avgFillPrice: '1.5' }]);
});

// In the first case the order's 2 units have no told quantity, so the next difference of 5 is
// taken to contain them and 3 remain as a deposit. In the second the 2 were counted when they were
// told, so the 5 come on top. The later difference of 1 stays whole either way: the 2 units may be
// taken off once only.
test.for([
  ['its fill isn’t told, and was booked as a difference with a deposit', {}, '3'],
  ['its fill counts at once, and the difference has come besides', { filledQty: '2' }, '5'],
] as const)('a trade without a price counts once: %s', ([, told, found]) => {
  const commits = commitsOf([[[buy(2), { orderId: '1', status: 'filled', ...told }]], [reconcile('5', '120')], [reconcile('1', '120')]]);
  const rows = ledgerOf(commits).tradeHistory();
  expect(rows.map(({ source, quantity }) => [source, quantity])).toEqual([
    ['reconcile', '1'],
    ['reconcile', found],
    ['order', '2'],
  ]);
});

test.for([
  ['filled', '3', ['2 at undefined', '1 at 100']],
  ['cancelled', '1', ['1 at 100']],
] as const)('a part that had filled at a price counts once when its order is %s without one', ([status, filledQty, trades]) => {
  const order = Object.assign(copyOrder(buy(3).order), { filledQuantity: new Decimal(1) });
  const open = { contract: stock('AAPL'), order, orderId: '1', orderState: { status: 'Submitted' }, avgFillPrice: '100' };
  // The two empty groups are only there to be cut off again: they give the last commit the minute
  // 2 and the hash c2, so that it follows the first two. It is built separately because the open
  // order, with 1 filled at 100, may stand only in the state of the earlier commits.
  const commits = [
    ...commitsOf([[[buy(3), submitted('1')]], sync(submitted('1'))], { ...emptyState, pendingOrders: [open] }),
    ...commitsOf([[], [], sync({ status, orderId: '1', filledQty })]).slice(2),
  ];
  // The price of the first unit is known only from the open order in the state. When 3 are told as
  // filled without a price, that unit keeps its 100 and just the other 2 have none. A cancellation
  // that tells 1 filled adds nothing new.
  const rows = ledgerOf(commits).tradeHistory();
  expect(rows.map(({ quantity, price }) => `${quantity} at ${price}`)).toEqual(trades);
});

test('a sale by a stop is told from one that was pressed', () => {
  const stop = placeOperation('SELL', 1, 'AAPL', { orderType: 'STP', auxPrice: new Decimal(90) });
  const tpsl = { takeProfit: { price: '110' }, stopLoss: { price: '90' } };
  const commits = commitsOf([
    [[buy(2), filled('a', '2', '100')]],
    [[stop, submitted('b')]],
    sync(filled('b', '1', '89')),
    [[sell(1), filled('c', '1', '95')]],
    // Exits that the exchange keeps as one order
    ...['d', 'e'].map((id): Entry[] => [
      [
        { ...buy(1), tpsl },
        { ...filled(id, '1', '100'), legs: [{ orderId: `${id} exits` }] },
      ],
    ]),
    sync(filled('d exits', '1', '89.5')),
    sync(filled('e exits', '1', '110')),
  ]);
  // Newest first, the two marked trades are 'd exits' and 'b'. Order 'b' is itself a stop order.
  // The exits of 'd' and 'e' have one id for both stop and target, so the price has to decide:
  // 89.5 lies at the stop of 90, while 110 is the target.
  expect(
    ledgerOf(commits)
      .tradeHistory()
      .map(({ isByStop }) => isByStop),
  ).toEqual([undefined, true, undefined, undefined, undefined, true, undefined]);
});

// The order went out at 00:00 and its news came at 00:01. A time between them is shown as told.
// One that is 30 seconds too early is put down to differing clocks and raised to the time of the
// order. A day too early, later than the news, or NaN can't be right, and no time is shown.
test.for([
  ['between the order and its news', Date.UTC(2030, 0, 1, 0, 0, 30), '2030-01-01T00:00:30.000Z'],
  ['in the minute of the order, by its clock', Date.UTC(2029, 11, 31, 23, 59, 30), '2030-01-01T00:00:00.000Z'],
  ['before the order', Date.UTC(2029, 11, 31), undefined],
  ['after its news', Date.UTC(2030, 0, 2), undefined],
  ['at no time', NaN, undefined],
] as const)('a fill that the broker tells as made %s, the trades and the log have as of %s', ([, filledAt, shown]) => {
  const ofCancelled = { ...filled('3', '1', '100'), status: 'cancelled', filledAt } as const;
  const news = sync({ ...filled('1', '1', '100'), filledAt }, { status: 'filled', orderId: '2', filledAt }, ofCancelled);
  const commits = commitsOf([['1', '2', '3'].map((orderId): Entry => [buy(), submitted(orderId)]), news]);
  const ledger = ledgerOf(commits);
  expect(ledger.tradeHistory().map((trade) => trade.filledAt)).toEqual([shown, shown, shown]);
  // The three fills have the same time, yet one trade alone may be marked as the latest, that of
  // the result told last. Without a usable time none is marked.
  expect(ledger.tradeHistory().flatMap(({ orderId, isLatest }) => (isLatest ? orderId : []))).toEqual(shown ? ['3'] : []);
  // The log has an entry for each result of a synchronisation, though the commit has a single
  // operation. A cancelled order shows no time there, even though its filled part has one among
  // the trades.
  expect(ledger.log()[0]?.operations.map((told) => told.filledAt)).toEqual([shown, shown, undefined]);
});

test('what an account held when it was first read is told from what came later', () => {
  const commits = commitsOf([[reconcile('150', '1')], [reconcile('20', '1')]]);
  const [later, first] = ledgerOf(commits).tradeHistory();
  expect([first?.isFirstReading, later?.isFirstReading]).toEqual([true, undefined]);
});

test('the order history shows every order in its newest state, the newest first', () => {
  const limit = placeOperation('BUY', 1, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal('1e-7') });
  const commits = commitsOf([
    [[limit, submitted('a')], [sell(2), submitted('b')], [buy(3), { status: 'rejected', error: 'no money' }], [buy(4)]],
    [
      [
        { action: 'cancelOrder', orderId: 'a' },
        { status: 'cancelled', orderId: 'a' },
      ],
      [{ action: 'modifyOrder', orderId: 'b', changes: {} }, submitted('b2')],
    ],
    sync(filled('b2', '2', '10')),
  ]);
  const rows = ledgerOf(commits).orderHistory();
  // Rows stand by when an order was placed, not by when it last changed, so 'a' and 'b2' stay
  // below the refused ones. The characters 14 to 16 of the time are its minute, which is the
  // number of the commit that settled the order. The purchase of 4 has no result and counts as
  // rejected; it has to be the last entry of its commit, because commitsOf leaves no gap and later
  // results would move up to it.
  expect(
    rows.map(({ orderId, quantity, status, error, resolvedAt }) => [orderId, quantity, status, error, resolvedAt?.slice(14, 16)]),
  ).toEqual([
    [undefined, '4', 'rejected', undefined, undefined],
    [undefined, '3', 'rejected', 'no money', undefined],
    ['b2', '2', 'filled', undefined, '02'],
    ['a', '1', 'cancelled', undefined, '01'],
  ]);
  // A price of 1e-7 must be written out in digits, since Decimal's own toString would give it with
  // an exponent. A limit of 0 means no limit.
  expect(rows.at(-1)).toMatchObject({ side: 'BUY', orderType: 'LMT', limitPrice: '0.0000001', source: 'nerith', message: 'commit 0' });
  expect(ledgerOf(commits).orderHistory(2)).toEqual(rows.slice(0, 2));
  expect(ledgerOf(commits).orderHistory(0)).toEqual(rows);
});

test.for([
  [submitted('a'), { quantity: '20', limitPrice: '95', stopPrice: '94' }],
  [
    { status: 'rejected', error: 'too late' },
    { quantity: '10', limitPrice: '90' },
  ],
] as const)('after a change that the broker answered with %o an order has the terms %o', ([changed, terms]) => {
  const limit = placeOperation('BUY', 10, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90) });
  const changes = { totalQuantity: new Decimal(20), lmtPrice: new Decimal(95), auxPrice: new Decimal(94) };
  const commits = commitsOf([[[limit, submitted('a')]], [[{ action: 'modifyOrder', orderId: 'a', changes }, changed]]]);
  // The last row is the order itself: a refused change adds a newer row of its own above it. The
  // refused change must leave the order at 10 and 90.
  expect(ledgerOf(commits).orderHistory().at(-1)).toMatchObject({ orderId: 'a', orderType: 'LMT', ...terms });
});

test('the order history has a row for each change and cancellation that was refused', () => {
  const refused = { status: 'rejected', error: 'too late' } as const;
  const changes = { totalQuantity: new Decimal(3) };
  const commits = commitsOf([
    [[sell(2), submitted('a')]],
    [
      [{ action: 'modifyOrder', orderId: 'a', changes }, refused],
      [{ action: 'cancelOrder', orderId: 'gone' }, refused],
      [
        { action: 'cancelOrder', orderId: 'a' },
        { status: 'user-rejected', success: false },
      ],
    ],
  ]);
  // The refused change shows the quantity that was asked for, 3, while the order keeps its 2. The
  // order 'gone' was never in the ledger, so nothing is known of its contract. The cancellation
  // that the owner turned down has no row, and the length of the list is checked too.
  expect(ledgerOf(commits).orderHistory()).toMatchObject([
    { refused: { action: 'cancelOrder', orderId: 'gone' }, contract: {}, ...refused },
    {
      refused: { action: 'modifyOrder', orderId: 'a' },
      contract: { symbol: 'AAPL' },
      side: 'SELL',
      quantity: '3',
      commitHash: 'c1',
      ...refused,
    },
    { orderId: 'a', quantity: '2', status: 'submitted' },
  ]);
});

test.for([
  [
    'that the venue ended before it replaced it',
    [sync({ status: 'cancelled', orderId: 'a' })],
    submitted('b'),
    ['b', 'submitted', undefined],
  ],
  ['that filled with the change', [], filled('a', '1', '5'), ['a', 'filled', '1']],
] as const)('the order history shows a changed order %s', ([, before, changed, expected]) => {
  const commits = commitsOf([[[buy(), submitted('a')]], ...before, [[{ action: 'modifyOrder', orderId: 'a', changes: {} }, changed]]]);
  expect(
    ledgerOf(commits)
      .orderHistory()
      .map((row) => [row.orderId, row.status, row.filledQty]),
  ).toEqual([expected]);
});

test.for<[after: string, Entry[], isOver: boolean]>([
  ['they wait as they did', [[buy(), submitted('9')]], false],
  [
    'one is as small as it has to be, and the other cancelled',
    [
      [{ action: 'modifyOrder', orderId: '7', changes: { totalQuantity: new Decimal(2) } }, submitted('7')],
      [
        { action: 'cancelOrder', orderId: '8@SOL/USDT:USDT' },
        { status: 'cancelled', orderId: '8@SOL/USDT:USDT' },
      ],
    ],
    true,
  ],
  [
    'both are as small as only one has to be',
    ['7', '8@SOL/USDT:USDT'].map((orderId) => [
      { action: 'modifyOrder', orderId, changes: { totalQuantity: new Decimal(2) } },
      submitted(orderId),
    ]),
    false,
  ],
])('a warning of orders that an older release has written is told for as long as it is true: %s', ([, after, isOver]) => {
  // The sale of 3 leaves 2, and two orders to sell 5 each still wait. The warning is over only
  // when one of them is down to 2 and the other gone; with both at 2 they could still sell 4.
  const warningText =
    'Other orders to sell still wait, for more than this one leaves. Change their quantity to 2, or they open a new position: 7. Cancel the others: 8@SOL/USDT:USDT (by its exits)';
  const sale = { ...filled('6', '3', '100'), orderState: { status: 'Filled', warningText } };
  const commits = commitsOf([
    [
      [sell(5), submitted('7')],
      [sell(5), submitted('8@SOL/USDT:USDT')],
    ],
    [[sell(3), sale]],
    after,
  ]);
  expect(ledgerOf(commits).show('c1')?.results[0]?.orderState?.warningText).toBe(isOver ? undefined : warningText);
});

// The ids go round in a circle, from 'a' to 'b' and back to 'a'. Whoever follows the replacements
// must come to an end, and the order must still have one row under its newest id.
test('an order that gets a former id back with a second change is found all the same', () => {
  const change = (orderId: string, newId: string): Entry[] => [[{ action: 'modifyOrder', orderId, changes: {} }, submitted(newId)]];
  const commits = commitsOf([[[buy(), submitted('a')]], change('a', 'b'), change('b', 'a')]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ orderId: 'a', status: 'submitted' }]);
});

test.for([
  [{ strike: 0, right: 'CALL' }, { right: 'C' }],
  [{ strike: UNSET_DOUBLE, right: 'X' }, {}],
  [
    { strike: 12.5, right: 'PUT', lastTradeDateOrContractMonth: '20300118' },
    { expiry: '20300118', strike: '12.5', right: 'P' },
  ],
] as const)('the contract %j is shown as %j', ([contract, expected]) => {
  expect(toHistoryContract(contract)).toEqual(expected);
  // Without an argument the contract counts as empty. In the table above, a strike of 0 or
  // UNSET_DOUBLE and a right that isn't known are left out instead of being shown.
  expect(toHistoryContract()).toEqual({});
});

test('an order without a side counts as a purchase', () => {
  const commits = commitsOf([[[{ action: 'placeOrder', contract: stock('AAPL'), order: copyOrder({}) }, filled('1', '1', '1')]]]);
  expect(ledgerOf(commits).tradeHistory()).toMatchObject([{ side: 'BUY' }]);
});

test.for([
  ['was filled before', filled('1', '1', '10'), 'filled', 'too late: the order was filled before it could be cancelled'],
  [
    'goes on',
    { ...submitted('1'), orderState: { status: 'Submitted' } },
    'submitted',
    'not cancelled yet: the order still waits at the broker',
  ],
] as const)('an order that %s is not told as cancelled', ([, result, status, words]) => {
  const cancel = { action: 'cancelOrder', orderId: '1' } as const;
  const commits = commitsOf([[[buy(1), submitted('1')]], [[cancel, result]]]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ status }]);
  // The reader gets an empty LedgerOrders here, so the words have to come from the commits and the
  // result of the cancellation.
  expect(commitLog(commits, { orders: new LedgerOrders() })[0]?.operations[0]?.change).toBe(`Cancel: order 1 → ${words}`);
});

// The result has the status 'submitted' both times. Without an order state this means that the
// cancellation was taken and the order has ended; with 'PendingCancel' the order still waits. It
// has to be either among the pending or among the ended orders, not in both.
test.for([
  ['answered without a state has ended', {}, 'cancelled', []],
  ['that is under way leaves the order waiting', { orderState: { status: 'PendingCancel' } }, 'submitted', ['1']],
] as const)('a cancellation %s, in the history and among the open orders', ([, answer, status, waiting]) => {
  const cancel = { action: 'cancelOrder', orderId: '1' } as const;
  const commits = commitsOf([[[buy(1), submitted('1')]], [[cancel, { ...submitted('1'), ...answer }]]]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ status }]);
  expect(
    historyOf(commits)
      .ledgerOrders.pendingOrReplacedSince('')
      .map(({ orderId }) => orderId),
  ).toEqual(waiting);
  expect([...historyOf(commits).ledgerOrders.endedOrders].map(({ ref }) => ref.orderId)).toEqual(waiting.length === 0 ? ['1'] : []); // the broker is asked again
});

// The later news says cancelled with 0 filled. It may neither change the state of the order nor
// take back the 2 units that were counted as bought.
test('an order that has filled stays so when a commit has taken a broker at its word that forgot it', () => {
  const commits = commitsOf([[[buy(2), { orderId: '1', status: 'filled' }]], sync({ orderId: '1', status: 'cancelled', filledQty: '0' })]);
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ status: 'filled' }]);
  expect(ledgerOf(commits).tradeHistory()).toMatchObject([{ side: 'BUY', quantity: '2' }]);
});

test('of two lost orders of one commit each keeps its own outcome', () => {
  const unanswered = (clientOrderId: string): Entry => [
    { ...buy(1), clientOrderId },
    { success: false, status: 'unknown' },
  ];
  // Both lost orders have the same contract, side and quantity, so only the client order id 'b'
  // tells which one was found. The other stays unknown.
  const found = { ...buy(1), action: 'observeExternalOrder', clientOrderId: 'b' } as Operation<WireOrder>;
  const rows = ledgerOf(commitsOf([[unanswered('a'), unanswered('b')], [[found, filled('7', '1', '10')]]])).orderHistory();
  const statuses = Object.fromEntries(rows.map(({ clientOrderId, status, orderId }) => [clientOrderId, [status, orderId]]));
  expect(statuses).toEqual({ a: ['unknown', undefined], b: ['filled', '7'] });
});

test('a lost order that was taken for one from elsewhere, until the broker told its name, is the one that went out', () => {
  const lost: Entry = [
    { ...buy(1), clientOrderId: 'own' },
    { success: false, status: 'unknown' },
  ];
  const found = { ...buy(1), action: 'observeExternalOrder' } as Operation<WireOrder>;
  const commits = commitsOf([[lost], [[found, submitted('7')]], [[{ ...found, clientOrderId: 'own' } as typeof found, submitted('7')]]]);
  // The second sighting brings the client order id, and with it the row of the foreign order
  // merges into that of the lost one. One row remains, with the source and message of the commit
  // that sent the order.
  expect(ledgerOf(commits).orderHistory()).toMatchObject([{ orderId: '7', status: 'submitted', source: 'nerith', message: 'commit 0' }]);
});

test('after a restart brokers are asked for late news of the last day, and of the last month for a fill without a price', () => {
  const cancel: Entry = [
    { action: 'cancelOrder', orderId: 'cancelled' },
    { orderId: 'cancelled', status: 'cancelled' },
  ];
  const commits = commitsOf([[[buy(), submitted('cancelled')]], [cancel], [[buy(), { orderId: 'unpriced', status: 'filled' }]]]);
  const { ledgerOrders } = historyOf(commits);
  const idsAfterDays = (days: number) => {
    ledgerOrders.settleBefore(Date.UTC(2030, 0, 1 + days));
    return [...ledgerOrders.endedOrders].map(({ ref }) => ref.orderId);
  };
  // The days must rise, because the calls share one ledgerOrders and what has been settled doesn't
  // come back. After one day the cancellation of 00:01 is 23 hours and 59 minutes old and still
  // counts; after two it is dropped. The fill without a price stays through day 29 and is gone by
  // day 32, which Date.UTC carries over into February.
  expect([1, 2, 29, 32].map(idsAfterDays)).toEqual([['cancelled', 'unpriced'], ['unpriced'], ['unpriced'], []]);
});

// Only an order that got out to the broker starts the pause, even if it was refused there or never
// answered. A refusal by a limit has the same status 'rejected' as one by the broker; the two
// results differ only in their error text.
test.for<[string, Partial<OperationResult>, minutesLater: number, seconds: number | undefined]>([
  ['went out', submitted('1'), 1, 60],
  ['went out, and the broker refused it', { status: 'rejected', error: 'No money' }, 1, 60],
  ['went out and was never answered', { success: false, status: 'unknown' }, 1, 60],
  ['was rejected by the owner', { success: false, status: 'user-rejected', error: 'too dear' }, 1, undefined],
  ['was withdrawn by its agent', { success: false, status: 'withdrawn', error: 'a better one comes' }, 1, undefined],
  ['was refused by a limit', { status: 'rejected', error: '[guard:cooldown] Cooldown active' }, 1, undefined],
  ['went out while the clock was hours ahead', submitted('1'), -300, undefined],
])('the pause after an order that %s', ([, result, minutesLater, seconds]) => {
  const commits = commitsOf([[[buy(), result]]]);
  const now = Date.parse(commits[0]!.timestamp) + minutesLater * 60_000;
  const ledger = new LedgerReader(historyOf(commits), { ...systemClock, now: () => now });
  // One minute later gives 60 × 1000 ms. With -300 the order lies five hours ahead of `now`, and
  // the answer is undefined, not a negative time. The `&&` passes an expected undefined through,
  // where a product would be NaN.
  expect(ledger.msSinceOrder('AAPL', 3_600_000)).toBe(seconds && seconds * 1000);
});
