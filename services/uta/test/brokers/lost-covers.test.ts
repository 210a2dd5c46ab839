// Written options that lose what covers them while nobody looks: from then on they can cost any amount.
import { pause } from '@corvask/base/clock.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { refusalReports } from '@corvask/uta-protocol/refusal-words.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

/**
 * The expected texts below give their terms: lowerCall is the AAPL call 100 and call the 110, both
 * of 2030-01-18, put is the 100 of that day, laterPut the 90 and laterCall the 500 of 2030-02-15.
 * One contract stands for 100 shares, hence 11000.00 USD for call.
 */
const [AAPL, SPY, lowerCall, call, put, laterPut, lowerPut, laterCall] = [265598, 756733, 900001, 900002, 900003, 910022, 910020, 910041];

type Opened = Awaited<ReturnType<typeof openAtGateway>>;

/** In the broker's own app, or by the broker itself. */
const hold = ({ gateway }: Opened, conId: number, size: number) =>
  gateway.book.positions.set(conId, { size: new Decimal(size), cost: new Decimal(5) });

/** As the service does it, with no page open. */
async function passMinutes(opened: Opened, minutes = 2) {
  // Each pass is ten seconds, so the default of 2 minutes makes 12 passes and 0.5 makes 3. Several
  // tests depend on this: news that comes after one minute but not after half of one would be
  // missed by coarser steps.
  for (let pass = 0; pass < 6 * minutes; pass += 1) {
    await pause(10_000, opened.clock); // the gateway answers meanwhile
    // This sync is what lets the ledger hear of changes made directly in the gateway’s book.
    // Without it, hold and setPrice would stay unnoticed until something else reads the account.
    await opened.account.orderSync.sync();
  }
}

/**
 * Without a limit price the order goes at the market. Without a quantity it is 100 for AAPL and 1
 * for anything else, so that one default sale of shares matches one written call.
 */
type DayOrder = [conId: number, action: 'BUY' | 'SELL', lmtPrice?: string | undefined, totalQuantity?: string];

/** In one commit, at the market or at a limit. */
async function trade({ account }: Opened, orders: DayOrder[], sentBy?: '@agent') {
  // All orders are staged before the one commit, so that they are weighed and sent as a single
  // plan. A roll, for example, is one call of this function with two orders, not two calls.
  for (const [conId, action, lmtPrice, totalQuantity = conId === AAPL ? '100' : '1'] of orders) {
    await account.market.learnInstrument(`ibkr|${conId}`);
    const terms = lmtPrice ? { orderType: 'LMT', lmtPrice } : { orderType: 'MKT' };
    account.stagePlaceOrder({ nerithId: `ibkr|${conId}`, action, ...terms, totalQuantity, tif: 'DAY' });
  }
  await account.push(account.commit('trade').hash, sentBy);
}

/**
 * Other refusals, such as expired orders or shares that are gone, are left out by the prefix of
 * the outcome. What remains are pairs of title and reason, in the order of the reports, and an
 * empty array means that nothing about cover is told.
 */
const toldBy = ({ account }: Opened) =>
  refusalReports(account.git.status()).flatMap(({ outcome, title, reason }) => (outcome?.startsWith('cover') ? [[title, reason]] : []));

/** What the owner reads before he decides. */
async function warningsOf({ operationReader }: Opened['account'], operations: JsonOperation[]): Promise<string[]> {
  // Readings come from the account, while limits, the paper flag and the time are fixed, so that
  // the warnings depend on the operations and holdings alone.
  const readings = await operationReader.read(operations, { once: true });
  return weigh(operations, { ...readings, limits: [], isPaper: false, now: 0 }).operations.flatMap(({ warnings }) => warnings);
}
const cancellationWarnings = (account: Opened['account'], orderId: string) => warningsOf(account, [{ action: 'cancelOrder', orderId }]);

/**
 * Title and reason for one call at 110 that lacks all of its 100 shares: 100 times 110 is
 * 11000.00. The pair is compared whole, so a change of wording in the product has to be made here
 * too.
 */
const uncoveredCall = [
  'A written option can cost more than planned: AAPL call 110 2030-01-18',
  'You may have to deliver 100 AAPL for 11000.00 USD, which you don’t hold: if the price rises, you lose, without any limit. This ends once you have bought them, or the option back',
];

/** Nobody but the owner knows which of them he wants. */
const oneOfBothCalls = [
  `${uncoveredCall[0]} and AAPL call 100 2030-01-18`,
  uncoveredCall[1]!.replace('the option back', 'bought back what you don’t want of that'),
];

/**
 * The same lack for an order that has not filled yet. The remedy differs: cancelling the order is
 * enough, whereas a written option has to be bought back or given its shares.
 */
const uncoveredSale = [
  'An option that waits to be written can cost more than planned: AAPL call 110 2030-01-18',
  'You may have to deliver 100 AAPL for 11000.00 USD, which you don’t hold then: if the price rises, you lose, without any limit. Cancel the order for it, unless you want that',
];

/**
 * cover and written make the covered start, with one contract written. lose takes the cover away,
 * and told is what must be read afterwards, where an empty array stands for a loss the owner
 * already knows of.
 */
interface Case {
  name: string;
  cover: [conId: number, size: number];
  written: number;
  lose: (opened: Opened) => unknown;
  told: string[][];
}

test.for<Case>([
  {
    name: 'a stop has sold the shares',
    cover: [AAPL, 100],
    written: call,
    async lose({ account, gateway, push }) {
      account.stagePlaceOrder({
        nerithId: `ibkr|${AAPL}`,
        action: 'SELL',
        orderType: 'STP',
        auxPrice: '80',
        totalQuantity: '100',
        tif: 'GTC',
      });
      // The stop rests at 80 until the price falls to 75. It sells long after the owner confirmed
      // it, which is why the loss of cover is news to him here, unlike in the case where he closes
      // the position himself.
      await push();
      gateway.setPrice(AAPL, 75);
    },
    told: [uncoveredCall],
  },
  {
    name: 'an order has sold half of the shares, as the ledger hears while the owner trades something else',
    cover: [AAPL, 100],
    written: call,
    async lose(opened) {
      await trade(opened, [[AAPL, 'SELL', '150']]);
      // The fill goes into the book directly, with no sync after it. The ledger first hears of it
      // during the trade in SPY, and must not take the 50 missing shares for something the owner
      // was warned of with that trade.
      opened.gateway.book.fill(opened.gateway.orders[0]!.permId, 50);
      await trade(opened, [[SPY, 'BUY', undefined, '1']]);
    },
    told: [[uncoveredCall[0]!, expect.stringMatching(/^You may have to deliver 50 AAPL/)]],
  },
  {
    name: 'the shares were sold in the broker’s app',
    cover: [AAPL, 100],
    written: call,
    // A size replaces the whole position and is not added to it. Zero leaves an entry of size 0 in
    // the book, while tests that need the entry gone delete it.
    lose: (opened) => hold(opened, AAPL, 0),
    told: [uncoveredCall],
  },
  {
    name: 'half of the shares are gone, which leaves one call of two',
    cover: [AAPL, 200],
    written: call,
    async lose(opened) {
      // With 200 shares both calls have cover, and the minutes in between let the ledger learn
      // that. Afterwards 100 shares are left for two calls: one lacks cover, but either could be
      // the one, so both are named.
      hold(opened, lowerCall, -1);
      await passMinutes(opened);
      hold(opened, AAPL, 100);
    },
    told: [oneOfBothCalls],
  },
  {
    name: 'a bought put has gone',
    cover: [laterPut, 1],
    written: put,
    // The put bought for a later month covered the written one. Without it the duty is to buy 100
    // shares at 100, thus 10000.00 USD, and the text names no unlimited loss, as a share can’t
    // fall below zero.
    lose: (opened) => hold(opened, laterPut, 0),
    told: [
      [
        'A written option can cost more than planned: AAPL put 100 2030-01-18',
        'You may have to buy 100 AAPL for 10000.00 USD, however little they are worth then. This ends once you have bought the option back',
      ],
    ],
  },
  {
    name: 'the owner has sold the shares here, and was warned',
    cover: [AAPL, 100],
    written: call,
    async lose({ account, push }) {
      account.stageClosePosition({ nerithId: `ibkr|${AAPL}` });
      await push();
    },
    told: [],
  },
  {
    name: 'the same while the market was closed, so that it was filled later',
    cover: [AAPL, 100],
    written: call,
    async lose({ account, gateway, push }) {
      // The order is pushed while the market is closed and fills once it is open and has a price.
      // The warning was read at the push, so the later fill must still count as the owner’s own
      // act.
      gateway.book.market.isOpen = false;
      account.stageClosePosition({ nerithId: `ibkr|${AAPL}` });
      await push();
      gateway.book.market.isOpen = true;
      gateway.setPrice(AAPL, 99);
    },
    told: [],
  },
  {
    name: 'a put is written with a covered call, and with the order that is to take its profit',
    cover: [AAPL, 200],
    written: call,
    async lose(opened) {
      // The 200 shares cover both calls. The put is written knowingly, and its buy-back at 0.05
      // keeps waiting, so neither the new put nor the open purchase beside it may be reported as a
      // lost cover.
      await trade(opened, [
        [lowerCall, 'SELL'],
        [put, 'SELL'],
        [put, 'BUY', '0.05'],
      ]);
    },
    told: [],
  },
  {
    name: 'one more put is written after the order that is to take the profit of the first one was replaced',
    cover: [AAPL, 100],
    written: put,
    async lose(opened) {
      const { account } = opened;
      await trade(opened, [[put, 'BUY', '0.05']]);
      // The cancellation is only staged here. The next trade commits it together with the new
      // purchase at 0.1, so that the ledger sees one replacement and not an order that ended with
      // nothing in its place.
      account.stageCancelOrder({ orderId: account.git.getPendingOrderIds()[0]!.orderId });
      await trade(opened, [[put, 'BUY', '0.1']]);
      await trade(opened, [[lowerPut, 'SELL']]);
    },
    told: [],
  },
  {
    name: 'the shares are gone, and then the owner sells a call that has ended too early to cover anything',
    cover: [AAPL, 100],
    written: laterCall,
    async lose(opened) {
      hold(opened, AAPL, 0);
      // The bought call ends on 2030-01-18 and the written one on 2030-02-15, so it covers nothing
      // for the last month. Selling it therefore changes nothing in what is lacking, and must not
      // silence the news as if the owner had taken the cover away.
      hold(opened, call, 1);
      await passMinutes(opened);
      await trade(opened, [[call, 'SELL']]);
    },
    told: [[expect.stringMatching(/: AAPL call 500 2030-02-15$/), expect.stringMatching(/^You may have to deliver 100 AAPL/)]],
  },
  {
    name: 'the shares are gone, and then an agent is to roll the call',
    cover: [AAPL, 100],
    written: call,
    async lose(opened) {
      hold(opened, AAPL, 0);
      await passMinutes(opened);
      // The written call already lacks its shares before the agent acts. Its two orders wait at
      // their limits, and a plan that nobody but an agent has read must not make the earlier news
      // disappear.
      await trade(
        opened,
        [
          [call, 'BUY', '0.05'],
          [lowerCall, 'SELL', '9'],
        ],
        '@agent',
      );
    },
    told: [uncoveredCall],
  },
])('$name: a written option without its cover is told for as long as it has none', async ({ cover, written, lose, told }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, ...cover);
  hold(opened, written, -1);
  // The ledger has to see the covered state first. Only against that can a later lack be
  // recognised as a loss, and the empty result proves that the start itself raises no news.
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
  await lose(opened);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual(told);
  // An unrelated commit, five days and a restart: the news has to outlive each of them, as the
  // lack itself lasts. It may neither be pushed out by a newer commit nor live in memory alone.
  await trade(opened, [[SPY, 'BUY', undefined, '1']]);
  opened.clock.set(5 * 24 * 60 * 60_000);
  await opened.restart();
  expect(toldBy(opened)).toEqual(told);
  // Giving back the cover at its first size ends the news without any action by the owner. In the
  // case with two calls that is 200 shares, enough for both.
  hold(opened, ...cover);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
});

/**
 * Two of lowerCall and the one laterCall from the start need 300 shares, which is just what the
 * account holds. Any further call, or any share less, leaves some of them uncovered.
 */
const writeInApp = (opened: Opened) => hold(opened, lowerCall, -2);
/**
 * The order from here sells at 9 or better, so a price of 10 fills it.
 */
const fillCall = ({ gateway }: Opened) => gateway.setPrice(call, 10);
const waitingTitle = /^An option that waits to be written .*: AAPL call 110/;
const writtenTitle = /^A written option .*: AAPL call 110/;

// isPlaced puts a sale of call at 9 in the market beforehand. Without told, the case expects no
// news of lost cover. The size counts the shares that are lacking and is 100 unless given.
test.for<{ name: string; isPlaced?: true; happen: (opened: Opened) => unknown; told?: RegExp; size?: number }>([
  { name: 'while one from here waits', isPlaced: true, happen: writeInApp, told: waitingTitle },
  {
    name: 'beside one too many, while one from here waits',
    isPlaced: true,
    // Three of lowerCall and one laterCall need 400 shares, and the one that waits makes it 500.
    // Of these 300 are held, so 200 are lacking.
    happen: (opened) => hold(opened, lowerCall, -3),
    told: waitingTitle,
    size: 200,
  },
  {
    name: 'beside one too many, before one from here is cancelled',
    isPlaced: true,
    async happen(opened) {
      const { account } = opened;
      hold(opened, lowerCall, -3);
      await passMinutes(opened);
      // Four calls remain on 300 shares after this, but that excess was made in the broker’s app
      // and is no loss of cover by an order from here. Cancelling must end the news about the
      // waiting call and not move it to another one.
      await account.cancelAtOnce(account.git.getPendingOrderIds()[0]!, 'No');
    },
  },
  {
    name: 'by an order that waits there, while one from here waits',
    isPlaced: true,
    happen: ({ gateway: { book, orders } }) => {
      // A copy of the waiting order supplies the fields that don’t matter. The number, client and
      // reference are overwritten so that it can’t be matched to an order from here, and a limit
      // of 900 keeps it waiting.
      const inApp = { number: 0, clientId: 0, ref: '', conId: lowerCall, limit: '900', quantity: new Decimal(2) };
      book.place({ ...orders[0]!, ...inApp });
    },
    told: waitingTitle,
  },
  {
    name: 'before one from here fills that waits',
    isPlaced: true,
    async happen(opened) {
      writeInApp(opened);
      await passMinutes(opened);
      fillCall(opened);
    },
    told: writtenTitle,
  },
  {
    name: 'while the computer is off and one from here fills',
    isPlaced: true,
    // The callback runs while the service is down, so both changes are found together at the next
    // start. Their order can’t be told from what is found, yet the result must be the same as when
    // they were seen one by one.
    happen: (opened) =>
      opened.restart(() => {
        writeInApp(opened);
        fillCall(opened);
      }),
    told: writtenTitle,
  },
  {
    name: 'while the computer is off, before a stop there sells shares',
    happen: (opened) =>
      opened.restart(() => {
        writeInApp(opened);
        // Three calls, of which two are lowerCall, now stand against 200 shares. The 100 that are
        // lacking are told for the call at 100, not for the older one of the next month.
        hold(opened, AAPL, 200);
      }),
    told: /^A written option .*: AAPL call 100/,
  },
  {
    name: 'a moment before one is sold here, whose card can’t tell that yet',
    async happen(opened) {
      writeInApp(opened);
      // There is no sync between the two lines. The card for this sale is drawn up from holdings
      // that don’t show the calls from the app yet, so the owner has not been warned and has to be
      // told later.
      await trade(opened, [[call, 'SELL']]);
    },
    told: writtenTitle,
  },
  {
    name: 'a moment before one is sold here, whose card has told that',
    async happen(opened) {
      writeInApp(opened);
      // Three passes are enough for the ledger to learn of the calls from the app. The card of the
      // next sale can then warn that it has no cover, and what was read there isn’t told again.
      await passMinutes(opened, 0.5);
      await trade(opened, [[call, 'SELL']]);
    },
  },
  {
    name: 'a moment before shares are sold here',
    async happen(opened) {
      writeInApp(opened);
      // The default of 100 shares is sold, which leaves 200 for three calls. As above, the card
      // could not know of the two from the app.
      await trade(opened, [[AAPL, 'SELL']]);
    },
    told: /^A written option .*: AAPL call 100/,
  },
])('calls that have their cover when they are written in the broker’s app $name', async ({ isPlaced, happen, told, size = 100 }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, AAPL, 300);
  hold(opened, laterCall, -1);
  await passMinutes(opened);
  if (isPlaced) await trade(opened, [[call, 'SELL', '9']]);
  // The long wait lets the order and the holdings settle before anything happens, so that the news
  // can be traced to what happen does and not to the start.
  await passMinutes(opened, 6);
  await happen(opened);
  await passMinutes(opened, 3);
  expect(toldBy(opened)).toEqual(told ? [[expect.stringMatching(told), expect.stringContaining(`deliver ${size} AAPL`)]] : []);
});

test('a written option that is worth nothing on its last day obliges to nothing, though the broker lists it until it is cleared', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, clock, gateway } = opened;
  // The clock is moved by a span, not set to a moment, hence the difference. It then stands at
  // 20:00 UTC on the last day of the January options, while they still trade.
  clock.set(Date.UTC(2030, 0, 18, 20) - clock.now());
  hold(opened, AAPL, 100);
  hold(opened, call, -1);
  await passMinutes(opened);
  const sellAtStop = async () => {
    // The price has to be back above 80 before the stop is placed. On the second use it still
    // stands at 75 from the first, and the order would otherwise start on the wrong side of its
    // trigger.
    gateway.setPrice(AAPL, 100);
    account.stagePlaceOrder({ nerithId: `ibkr|${AAPL}`, action: 'SELL', orderType: 'STP', auxPrice: '80', totalQuantity: '100' });
    await opened.push();
    gateway.setPrice(AAPL, 75);
    await passMinutes(opened);
  };
  await sellAtStop();
  expect(toldBy(opened)).toEqual([uncoveredCall]);
  // The time is now past 21:30 UTC and the last day is over. As the call still has a price, it may
  // yet be assigned, so the news stays with a different reason and no sync is needed for that
  // change.
  clock.set(90 * 60_000);
  expect(toldBy(opened)).toEqual([[uncoveredCall[0], expect.stringMatching(/The last day is over, and in the night/)]]); // it still has a price
  gateway.setPrice(call, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
  // The dead call is still in the book at -1. Had it kept its claim on shares, the 100 bought here
  // would go to it and the sale of laterCall would look uncovered from the start.
  await trade(opened, [
    [AAPL, 'BUY'],
    [laterCall, 'SELL'],
  ]);
  await sellAtStop();
  // Exactly one entry, for the call at 500: 100 times 500 is 50000.00. The worthless one isn’t
  // named again although these shares are gone as well.
  expect(toldBy(opened)).toEqual([
    [expect.stringContaining('AAPL call 500'), expect.stringContaining('deliver 100 AAPL for 50000.00 USD')],
  ]);
});

test('of two calls on the shares of one nobody is told any more once the first has ended worthless', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { clock, gateway } = opened;
  clock.set(Date.UTC(2030, 0, 18, 20) - clock.now());
  for (const [id, size] of [
    [AAPL, 200],
    [call, -1],
    [laterCall, -1],
  ] as const)
    hold(opened, id, size);
  await passMinutes(opened, 6);
  // One hundred shares are left for two calls. They are counted for the one that ends first, so
  // the amount is that of the later one, while the title names both, since the owner may choose
  // which to buy back.
  hold(opened, AAPL, 100);
  await passMinutes(opened, 6);
  const isForNextMonth = expect.stringContaining('deliver 100 AAPL for 50000.00 USD'); // the shares go to the first
  expect(toldBy(opened)).toEqual([[expect.stringMatching(/AAPL call 110 .* and AAPL call 500/), isForNextMonth]]);
  gateway.setPrice(call, 0);
  // Two hours later the January call is past its last day and has no value. Its claim on the 100
  // shares ends, they cover the February call, and the news goes without any trade.
  clock.set(2 * 60 * 60_000);
  await passMinutes(opened, 1);
  expect(toldBy(opened)).toEqual([]);
});

test('a call that is assigned after its last day isn’t told to have lost its shares, though the broker lists it for longer than those, but next month’s is', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, clock, gateway } = opened;
  clock.set(Date.UTC(2030, 0, 18, 20) - clock.now());
  // SPY stays in the account throughout, so the list of positions isn’t empty once AAPL and the
  // call have both gone.
  hold(opened, SPY, 1);
  hold(opened, AAPL, 100);
  hold(opened, call, -1);
  await passMinutes(opened, 6);
  await account.market.learnInstrument(`ibkr|${laterCall}`);
  const nextMonth = { nerithId: `ibkr|${laterCall}`, action: 'SELL', orderType: 'LMT', lmtPrice: '9', totalQuantity: '1', tif: 'GTC' };
  // Staged by hand, since trade places orders for the day and this one has to last beyond the
  // night of the assignment.
  account.stagePlaceOrder(nextMonth);
  await account.push(account.commit('trade').hash);
  clock.set(8 * 60 * 60_000);
  // An assignment shows up in two steps: the shares go first, and the call stays listed. In
  // between, the account looks like one with an uncovered call, but the only refusal expected is
  // that the shares are gone.
  gateway.book.positions.delete(AAPL);
  await passMinutes(opened, 4);
  expect(account.git.status().refused).toMatchObject([{ operations: [expect.stringMatching(/^Your 100 AAPL are gone/)] }]);
  gateway.book.positions.delete(call);
  await passMinutes(opened, 4);
  // With the assigned call off the list, what is left without shares is the order for February,
  // and that is told now.
  expect(toldBy(opened)).toEqual([
    [expect.stringMatching(/waits to be written .*AAPL call 500/), expect.stringContaining('deliver 100 AAPL')],
  ]);
});

test.for(['on', 'off'])(
  'once this month’s call was assigned in the night after half a roll, with the computer %s, next month’s is told by itself, with that news',
  async (computer) => {
    await using opened = await openAtGateway({ cash: '1000000' });
    const { clock, gateway } = opened;
    clock.set(Date.UTC(2030, 0, 18, 20) - clock.now());
    hold(opened, AAPL, 100);
    hold(opened, call, -1);
    await passMinutes(opened, 6);
    await trade(opened, [
      [call, 'BUY', '0.05'],
      [laterCall, 'SELL'],
    ]);
    const assign = () => {
      // The purchase at 0.05 is the first order placed in this test, and it waits until it is
      // cancelled here. The sale of laterCall beside it went at the market, which is what leaves
      // the roll half done.
      gateway.book.cancel(gateway.orders[0]!); // its day is over
      for (const id of [AAPL, call]) gateway.book.positions.delete(id);
    };
    clock.set(2 * 60 * 60_000);
    // With the computer on, the end of the purchase is noticed hours before the assignment, so
    // both calls are told first. With it off, everything is found at once after the restart. The
    // final news must be alike for both.
    if (computer === 'on') {
      gateway.book.cancel(gateway.orders[0]!);
      await passMinutes(opened, 4);
      expect(toldBy(opened)).toEqual([[expect.stringMatching(/AAPL call 110 .* and AAPL call 500/), expect.anything()]]);
    }
    clock.set(12 * 60 * 60_000);
    await (computer === 'on' ? assign() : opened.restart(assign));
    await passMinutes(opened, 0.5);
    // After half a minute nothing is said yet, not even about the two calls from before. One
    // minute more brings the news, so a half-seen assignment isn’t reported with the wrong call.
    expect(toldBy(opened)).toEqual([]);
    await passMinutes(opened, 1);
    // The purchase that ended leaves a report of its own, which is filtered out here. The two that
    // remain must carry one timestamp: the missing shares and the call they leave uncovered are
    // told as one event.
    const news = refusalReports(opened.account.git.status()).filter(({ outcome }) => outcome !== 'expired' && outcome !== 'ended');
    expect(news).toMatchObject([
      { title: expect.stringMatching(/planned: AAPL call 500 2030-02-15$/), reason: expect.stringMatching(/ for 50000.00 USD/) },
      { title: expect.stringMatching(/^Your 100 AAPL are gone/), timestamp: news[0]?.timestamp },
    ]);
  },
);

test.for([
  { name: 'was written is told on once this month’s has ended worthless', told: /^A written option .*: AAPL call 500/ },
  {
    name: 'waits is told on once this month’s is bought back',
    limit: '900',
    told: /^An option that waits to be written .*: AAPL call 500/,
  },
])('after a stop has sold the shares, next month’s call that $name', async ({ limit, told }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, clock, gateway, push } = opened;
  clock.set(Date.UTC(2030, 0, 18, 20) - clock.now());
  hold(opened, AAPL, 100);
  hold(opened, call, -1);
  await passMinutes(opened, 6);
  // Without a limit the call is written at once, and with 900 it keeps waiting. The owner does
  // this knowingly, as the 100 shares already serve the January call.
  await trade(opened, [[laterCall, 'SELL', limit]]);
  account.stagePlaceOrder({ nerithId: `ibkr|${AAPL}`, action: 'SELL', orderType: 'STP', auxPrice: '80', totalQuantity: '100', tif: 'GTC' });
  await push();
  gateway.setPrice(AAPL, 75);
  await passMinutes(opened);
  // Only the January call is told at first, as the shares that the stop sold were counted for it.
  expect(toldBy(opened)).toEqual([[expect.stringContaining('AAPL call 110'), expect.anything()]]);
  // The January call ends either by a purchase or by expiring without value. Its lack of cover
  // then ends too, and the news has to pass to the February call instead of disappearing with it.
  if (limit) await trade(opened, [[call, 'BUY']]);
  else {
    gateway.setPrice(call, 0);
    clock.set(2 * 60 * 60_000);
    gateway.book.positions.delete(call);
  }
  await passMinutes(opened, 4);
  expect(toldBy(opened)).toEqual([[expect.stringMatching(told), expect.stringContaining('deliver 100 AAPL')]]);
});

test('of options on an index only the difference is paid: nobody is told that he delivers or buys anything', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account } = opened;
  const [indexPut, indexCall, upperCall] = [910050, 910051, 910052];
  // The bought call covers the written one above it. Selling indexCall therefore takes that cover
  // away, while the sale of indexPut opens a new duty of its own.
  hold(opened, indexCall, 1);
  hold(opened, upperCall, -1);
  await passMinutes(opened);
  for (const id of [indexPut, indexCall]) {
    await account.market.learnInstrument(`ibkr|${id}`);
    account.stagePlaceOrder({ nerithId: `ibkr|${id}`, action: 'SELL', orderType: 'MKT', totalQuantity: '1', tif: 'DAY' });
  }
  const difference = 'You may have to pay the difference if 100 times SPX is';
  // The first text is for the put at 4900 and the second for upperCall at 5200, each times 100. It
  // is the sale of the cover that warns, so the second text names the call that should be bought
  // back first.
  expect(await warningsOf(account, jsonFormOf(account.git.status().staged))).toEqual([
    `${difference} below 490000.00 USD, however low it falls.`,
    `${difference} above 520000.00 USD then: if it rises, you lose, without any limit. Buy back SPX call 5200 2030-01-18 first.`,
  ]);
  // The staged sales were never pushed, so this loss comes from outside and is told. The amount is
  // again 100 times 5200.
  hold(opened, indexCall, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([
    [
      'A written option can cost more than planned: SPX call 5200 2030-01-18',
      `${difference} above 520000.00 USD: if it rises, you lose, without any limit. This ends once you have bought the option back`,
    ],
  ]);
});

test('a call isn’t told to have no cover any more as soon as the broker lists shares for it, as after an assignment', async () => {
  await using opened = await openAtGateway();
  hold(opened, AAPL, 100);
  hold(opened, call, -1);
  await passMinutes(opened);
  hold(opened, AAPL, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
  hold(opened, AAPL, 100);
  // No sync follows the return of the shares. One reading of the positions is enough to withdraw
  // the news, so that a page doesn’t show holdings and a warning that contradict each other.
  await opened.account.broker.getPositions(); // as for a page
  expect(toldBy(opened)).toEqual([]);
});

const deliverFor = (price: string) =>
  `In all, you may have to deliver 100 AAPL for ${price} USD, which you don’t hold: if the price rises, you lose, without any limit`;
// The account holds 200 shares and one laterCall, which leaves 100 shares free. One more call
// fits, a second one lacks 100 shares, and a put has nothing that covers it. Amounts follow the
// option written last: 11000.00 or 10000.00, not 50000.00 for the older call.
test.for([
  ['a call', call, -1, undefined],
  ['a call too many', call, -2, deliverFor('11000.00')],
  ['one too many that ends before the others', lowerCall, -2, deliverFor('10000.00')],
  ['a put', put, -1, 'You may have to buy 100 AAPL for 10000.00 USD, however little they are worth then'],
] as const)(
  'whoever writes %s in the broker’s app reads what has no cover, while that is so, and of no loss',
  async ([, conId, size, obligation]) => {
    await using opened = await openAtGateway({ cash: '1000000' });
    hold(opened, AAPL, 200);
    hold(opened, laterCall, -1);
    await passMinutes(opened);
    hold(opened, conId, size);
    await passMinutes(opened);
    // All reports are read here, not just those about cover, because this news belongs to the
    // entry for what was done in the app. Comparing the whole array shows that there is no second
    // report of a loss.
    const reasons = () => refusalReports(opened.account.git.status()).map(({ reason }) => reason);
    const reason = 'No order from here has done that';
    const told = [obligation ? `${reason}. ${obligation}` : reason];
    expect(reasons()).toEqual(told);
    await opened.restart();
    expect(reasons()).toEqual(told);
    // The 100 further shares and the bought put cover each of the variants. The sentence on the
    // duty goes, but the fact that no order from here did this stays.
    hold(opened, AAPL, 300);
    hold(opened, laterPut, 1);
    await opened.account.broker.getPositions(); // as for a page
    expect(reasons()).toEqual([reason]);
  },
);

test('nor is he who does so in the broker’s app while the purchase of shares for another one waits here', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, SPY, 1);
  hold(opened, put, -1);
  await passMinutes(opened);
  // The purchase waits at 50 and the call at 9, so neither has filled. The 100 shares on order are
  // meant for that call, and the one written in the app next must not be reported as having taken
  // them.
  await trade(opened, [
    [AAPL, 'BUY', '50'],
    [call, 'SELL', '9'],
  ]);
  await passMinutes(opened, 6);
  hold(opened, lowerCall, -1);
  await passMinutes(opened, 3);
  expect(toldBy(opened)).toEqual([]);
});

test('nor is he who has one without cover already, while the purchase of shares for that and for another one waits', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, lowerCall, -1);
  await passMinutes(opened);
  // The 200 shares on order are enough for the call held without cover and for the one that waits.
  // Nothing has been lost against the start, where lowerCall had no shares either.
  await trade(opened, [
    [AAPL, 'BUY', '50', '200'],
    [call, 'SELL', '9'],
  ]);
  await passMinutes(opened, 3);
  expect(toldBy(opened)).toEqual([]);
});

test('nor is he of what he has written in the broker’s app and bought back here at once: that has covered nothing', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, put, -2);
  await passMinutes(opened);
  // Two later puts are written in the app and closed here before a sync has shown them. The
  // purchase that closes them must not be taken for a cover of the two older puts, which would
  // then seem to have lost it again.
  hold(opened, laterPut, -2);
  await opened.account.market.learnInstrument(`ibkr|${laterPut}`);
  opened.account.stageClosePosition({ nerithId: `ibkr|${laterPut}` });
  await opened.push();
  await passMinutes(opened, 4);
  expect(toldBy(opened)).toEqual([]);
});

test('nor of the next one that waits, once the first was assigned', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, SPY, 1);
  hold(opened, lowerCall, -1);
  await passMinutes(opened);
  await trade(opened, [[call, 'SELL', '9']]);
  hold(opened, lowerCall, 0);
  // Without shares to deliver, the assignment leaves the account short of 100. The log has that as
  // its own entry, and the waiting call had no shares before either, so no loss of cover is told
  // for it.
  hold(opened, AAPL, -100);
  await passMinutes(opened);
  expect(opened.account.git.log()[0]?.message).toMatch(/^100 short AAPL have come/);
  expect(toldBy(opened)).toEqual([]);
});

test('a call without cover is told on while another one waits to be written in the broker’s app, and once that is cancelled', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { gateway } = opened;
  hold(opened, AAPL, 100);
  hold(opened, call, -1);
  await passMinutes(opened);
  // This purchase is there to leave an order in the gateway, which serves as the template for the
  // one placed in the app below.
  await trade(opened, [[SPY, 'BUY', undefined, '1']]);
  hold(opened, AAPL, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
  const inApp = { number: 0, clientId: 0, ref: '', conId: laterCall, action: 'SELL', type: 'LMT', limit: '900', tif: 'GTC' };
  const other = gateway.book.place({ ...gateway.orders[0]!, ...inApp });
  await passMinutes(opened, 4);
  // One pending order shows that the ledger has taken in the order from the app. Without this
  // check, the next line would also pass if that order had gone unnoticed.
  expect(opened.account.git.getPendingOrderIds()).toHaveLength(1);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
  // The end of that order is an event about another call. It must neither add an entry nor end the
  // news of the first one, whose shares are still lacking.
  gateway.book.cancel(other);
  await passMinutes(opened, 4);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
});

test('of a call without cover that waits, its owner knows: nothing is told once he has bought its shares, and the other call once those are gone', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, AAPL, 100);
  await passMinutes(opened);
  // At 900 the sale doesn’t fill. It has the 100 shares to itself until the next line writes a
  // call at the market that ends earlier.
  await trade(opened, [[laterCall, 'SELL', '900']]);
  await trade(opened, [[call, 'SELL']]); // takes the cover of the one that waits
  await trade(opened, [[AAPL, 'BUY']]);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
  // The owner’s own sale leaves 100 shares for two calls, as before his purchase. When those go as
  // well, only the call that still had them is told, and the waiting one, which he left without
  // cover himself, isn’t.
  await trade(opened, [[AAPL, 'SELL']]);
  hold(opened, AAPL, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
});

test('of a call that waits to be written beside its shares nothing is told before it is known what the account holds', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  // No minutes pass before the trade, so these 5 shares are not yet known to the ledger when the
  // orders are staged. The sum after the purchase, 105, differs from what the orders alone would
  // explain.
  hold(opened, AAPL, 5);
  await trade(opened, [
    [AAPL, 'BUY', '99'],
    [call, 'SELL', '9'],
  ]);
  opened.gateway.setPrice(AAPL, 99);
  // Each minute is checked on its own, because a false alarm could appear and vanish again while
  // the holdings are being learned.
  for (let minute = 0; minute < 8; minute += 1) {
    await passMinutes(opened, 1);
    expect(toldBy(opened)).toEqual([]);
  }
});

test('a call that waits to be written is told once a stop has sold its shares, and again once it is written', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, gateway, push } = opened;
  hold(opened, AAPL, 200);
  await passMinutes(opened, 6);
  await account.market.learnInstrument(`ibkr|${call}`);
  // Two sales at different limits, so that a later price can fill one and leave the other. Both
  // have cover at first, with 200 shares for two calls.
  for (const lmtPrice of ['9', '12'])
    account.stagePlaceOrder({ nerithId: `ibkr|${call}`, action: 'SELL', orderType: 'LMT', lmtPrice, totalQuantity: '1', tif: 'GTC' });
  await push();
  account.stagePlaceOrder({ nerithId: `ibkr|${AAPL}`, action: 'SELL', orderType: 'STP', auxPrice: '80', totalQuantity: '200', tif: 'GTC' });
  await push();
  gateway.setPrice(AAPL, 75);
  await passMinutes(opened);
  // Two waiting calls need 200 shares at 110, thus 22000.00 USD. The title is the same as for one,
  // since both are of the same option, but the advice changes to cancelling what isn’t wanted.
  expect(toldBy(opened)).toEqual([
    [uncoveredSale[0], expect.stringMatching(/deliver 200 AAPL for 22000\.00 USD.* Cancel what you don’t want of that$/)],
  ]);
  // A price of 10 fills the sale at 9 and leaves the one at 12. The news changes from waiting to
  // written and names 100 shares, so the order that still waits isn’t told a second time.
  gateway.setPrice(call, 10);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
});

test('a call without cover is told where only the sale of a roll has filled, since the old call was assigned, until its owner rolls that himself', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, gateway, push } = opened;
  hold(opened, AAPL, 100);
  hold(opened, lowerCall, -1);
  await passMinutes(opened);
  for (const id of [lowerCall, call]) await account.market.learnInstrument(`ibkr|${id}`);
  const roll = { orderType: 'LMT', totalQuantity: '1', tif: 'GTC' };
  account.stagePlaceOrder({ ...roll, nerithId: `ibkr|${lowerCall}`, action: 'BUY', lmtPrice: '0.05' });
  account.stagePlaceOrder({ ...roll, nerithId: `ibkr|${call}`, action: 'SELL', lmtPrice: '9' });
  await push();
  // The assignment takes the shares and the old call together. With its purchase cancelled next,
  // the sale at 9 is all that remains of the roll, and it would write a call with no shares behind
  // it.
  gateway.book.positions.clear();
  gateway.book.cancel(gateway.orders[0]!);
  await passMinutes(opened, 3);
  expect(toldBy(opened)).toEqual([uncoveredSale]);
  gateway.setPrice(call, 10);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([uncoveredCall]);
  // The owner now rolls the uncovered call into lowerCall. That one has no shares either, but he
  // has read so on its card, and the news about the old one ends with its purchase.
  account.stagePlaceOrder({ nerithId: `ibkr|${call}`, action: 'BUY', orderType: 'MKT', totalQuantity: '1', tif: 'DAY' });
  account.stagePlaceOrder({ nerithId: `ibkr|${lowerCall}`, action: 'SELL', orderType: 'MKT', totalQuantity: '1', tif: 'DAY' });
  await push();
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
});

interface BuyAndWrite {
  bought: number;
  written: number;
  saleLimit?: string;
}

/** A purchase at a limit that waits, and a sale, both for the day and in one commit. */
/** Beside an order for an option, the broker takes none the other way: what is to be bought back is written first. */
const buyAndWrite = (opened: Opened, { bought, written, saleLimit }: BuyAndWrite) => {
  // At 0.05 the purchase waits. The sale goes at the market unless it has a limit, so the written
  // side normally exists before the bought one.
  const orders: DayOrder[] = [
    [bought, 'BUY', '0.05'],
    [written, 'SELL', saleLimit],
  ];
  return trade(opened, bought === written ? orders.toReversed() : orders);
};

/**
 * The title is matched by containing the one for call, as for a roll it goes on with the second
 * call. The reason has to mention the open purchase, which would end the lack by itself.
 */
const waitingForPurchase = [
  expect.stringContaining(uncoveredCall[0]!),
  expect.stringMatching(/limit\. Once the purchase that still waits is filled, /),
];
/**
 * No shares are held, so the call depends wholly on the purchase of 100 that waits beside it.
 */
const shares = { bought: AAPL, totalQuantity: '100', written: call, held: [], told: [uncoveredCall] };
/**
 * The 100 shares cover the old call. Until that is bought back, the new one makes two calls on
 * them, so once the purchase has ended both are named.
 */
const roll = {
  bought: call,
  totalQuantity: '1',
  written: lowerCall,
  held: [
    [AAPL, 100],
    [call, -1],
  ],
  told: [oneOfBothCalls],
};
// A told after the spread replaces the shared one. If the owner cancels the purchase of shares, he
// has read the warning and isn’t told, whereas an agent’s cancellation counts like the broker’s. A
// replacement by the owner leaves the news as it was, since a purchase still waits.
test.for([
  { name: 'shares', ...shares, endedBy: 'the broker' },
  { name: 'shares', ...shares, endedBy: 'an agent' },
  { name: 'shares', ...shares, endedBy: 'the owner', told: [] },
  { name: 'the call before it', ...roll, endedBy: 'the broker' },
  { name: 'the call before it', ...roll, endedBy: 'an agent' },
  { name: 'the call before it', ...roll, endedBy: 'the owner for another one', told: [waitingForPurchase] },
])(
  'a call is without cover while the purchase of $name beside it waits, and once that has ended by $endedBy',
  async ({ bought, totalQuantity, written, held, endedBy, told }) => {
    await using opened = await openAtGateway({ cash: '1000000' });
    const { account, gateway } = opened;
    for (const [id = 0, size = 0] of held) hold(opened, id, size);
    await passMinutes(opened);
    await buyAndWrite(opened, { bought, written });
    await passMinutes(opened, 1);
    // The news is held back for the first minute, so that a roll whose two sides fill shortly
    // after one another doesn’t raise it. From the second minute on the lack is told.
    expect(toldBy(opened)).toEqual([]); // most rolls have filled by then
    await passMinutes(opened, 1);
    expect(toldBy(opened)).toEqual([waitingForPurchase]);
    // The amount is for the option just written: 10000.00 for lowerCall in a roll and 11000.00 for
    // call beside the purchase of shares.
    const isAsOnItsCard = expect.stringContaining(`for ${written === lowerCall ? '10000' : '11000'}.00 USD`);
    expect(toldBy(opened)).toEqual([[expect.anything(), isAsOnItsCard]]);
    const [{ orderId } = { orderId: '' }] = account.git.getPendingOrderIds();
    // The card for cancelling the purchase must warn of the same duty. This is what justifies that
    // the owner isn’t told again when he goes on with it.
    expect(await cancellationWarnings(account, orderId)).toEqual([
      expect.stringMatching(/^You may have to deliver 100 AAPL .* which you don’t hold then/),
    ]);
    if (endedBy === 'the broker') gateway.book.cancel(gateway.orders[0]!); // its day is over
    else {
      account.stageCancelOrder({ orderId });
      const another = { nerithId: `ibkr|${bought}`, action: 'BUY', orderType: 'LMT', lmtPrice: '0.1', totalQuantity, tif: 'DAY' } as const;
      if (endedBy === 'the owner for another one') account.stagePlaceOrder(another);
      await account.push(account.commit('no more').hash, endedBy === 'an agent' ? '@agent' : undefined);
    }
    await passMinutes(opened);
    expect(toldBy(opened)).toEqual(told);
    // Two hundred shares are enough for each row, whether one call is open or two.
    hold(opened, AAPL, 200);
    await passMinutes(opened);
    expect(toldBy(opened)).toEqual([]);
  },
);

test.for([
  ['waits', '9', uncoveredSale],
  ['was written', undefined, uncoveredCall],
])('next month’s call that %s beside this month’s is told once the shares are called away', async ([, limit, told]) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, AAPL, 100);
  hold(opened, lowerCall, -1);
  await passMinutes(opened);
  // The January call already has the 100 shares, so this one is knowingly without cover of its own
  // while both are open.
  await trade(opened, [[call, 'SELL', limit as string | undefined]]);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]); // the owner has read it
  // Shares and January call go together, as when the shares are called away. The total lack is
  // still 100, but it now falls on the later call with nothing beside it, and that is new to the
  // owner.
  for (const id of [AAPL, lowerCall]) hold(opened, id, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([told]);
});

test.for([
  { name: 'alike', written: [call], told: uncoveredCall[0] },
  {
    name: 'of several strikes and months',
    written: [call, lowerCall, laterCall],
    told: expect.stringMatching(/AAPL call 110 .* and AAPL call 100/),
  },
])(
  'who has written calls $name without cover on purpose reads of them only while he has fewer shares than then',
  async ({ written, told }) => {
    await using opened = await openAtGateway({ cash: '1000000' });
    hold(opened, AAPL, 100);
    await passMinutes(opened);
    // Three contracts in each row: three of one option, or one of each of three. They need 300
    // shares against 100, a lack of 200 that the owner accepted on the cards.
    for (const id of written) await trade(opened, [[id, 'SELL', undefined, String(3 / written.length)]]);
    await passMinutes(opened);
    // With 90 shares the lack is 210, more than he accepted, and the whole of it is told, not just
    // the 10. Back at 100 it is as he left it, and the news ends.
    for (const [size, news] of [
      [90, [[told, expect.stringContaining('deliver 210 AAPL')]]],
      [100, []],
    ] as const) {
      hold(opened, AAPL, size);
      await passMinutes(opened, 6);
      expect(toldBy(opened)).toEqual(news);
    }
  },
);

// A negative fill is a part of the sale, a positive one a part of the purchase. In the first row
// 400 shares stand against 4 calls, then 6, 5 and 4, so 200, 100 and no shares are lacking. In the
// second row the calls go from 4 to 2, 3 and 4, and none lacks cover.
test.for([
  {
    name: 'the next calls are written before the last ones are bought back',
    bought: call,
    fills: [-2, 1, 1],
    told: ['200', '100', undefined],
  },
  { name: 'the last calls are bought back before the next ones are written', bought: call, fills: [2, -1, -1], told: [], commits: 2 },
  { name: 'calls are written before their shares are bought', bought: AAPL, fills: [-2, 100, 100], told: ['200', '100', undefined] },
])('while orders fill part by part and $name, what has no cover by then is told', async ({ bought, fills, told, commits = 3 }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { gateway, account } = opened;
  hold(opened, SPY, 1);
  if (bought === call) {
    hold(opened, AAPL, 400);
    hold(opened, call, -4);
  }
  await passMinutes(opened, 6);
  await trade(opened, [
    [bought, 'BUY', '0.05', bought === AAPL ? '400' : '4'],
    [lowerCall, 'SELL', '9', '4'],
  ]);
  const { commitCount } = account.git;
  for (const [index, change] of fills.entries()) {
    // The last two orders are those of this trade, in the order in which they were staged: the
    // purchase first and then the sale.
    const [purchase, sale] = gateway.orders.slice(-2);
    gateway.fill((change > 0 ? purchase : sale)!.permId, Math.abs(change));
    // The first part has a full minute without news and then a second one, after which it is told.
    // Later parts change an existing entry, and half a minute is enough for that.
    await passMinutes(opened, index === 0 ? 1 : 0.5);
    if (index === 0) {
      expect(toldBy(opened)).toEqual([]); // most have filled by then
      await passMinutes(opened, 1);
    }
    const size = told[index];
    const reasons = toldBy(opened).map(([, reason]) => reason);
    expect(reasons).toEqual(size ? [expect.stringMatching(`deliver ${size} .* still waits`)] : []);
  }
  // The count includes what the parts have added since the trade. The second row expects one
  // commit less, as there no news about cover has to begin, change or end.
  expect(account.git.commitCount).toBe(commitCount + commits); // hundreds of parts that change no cover leave one trace
});

test('an order that fills part by part is never told to be for too much, also where a page has listed the orders a moment ago', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { gateway, account, clock } = opened;
  hold(opened, call, -4);
  await passMinutes(opened);
  await trade(opened, [[call, 'BUY', '0.05', '4']]);
  for (let part = 0; part < 3; part += 1) {
    await pause(6_000, clock);
    // The list is read before the part fills and is 4 seconds old at the sync, within the 5
    // seconds allowed there. It may thus still show 4 to be bought when just 3 written calls are
    // left, which must not look like an order for too much.
    await account.reader.listOpenOrders();
    await pause(4_000, clock);
    gateway.fill(gateway.orders.at(-1)!.permId, 1);
    await account.orderSync.sync({ maxListAgeMs: 5_000 });
    expect(account.git.status().refused).toBeUndefined();
  }
});

test('who writes more of an option while its buy-back waits reads before that the broker refuses it', async () => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { account, gateway } = opened;
  hold(opened, AAPL, 200);
  hold(opened, call, -1);
  await trade(opened, [[call, 'BUY', '0.05']]);
  account.stagePlaceOrder({ nerithId: `ibkr|${call}`, action: 'SELL', orderType: 'LMT', lmtPrice: '9', totalQuantity: '1', tif: 'DAY' });
  const operations = account.git.status().staged.map((one) => jsonFormOf(one));
  const readings = await account.operationReader.read(operations, { once: true });
  const [more] = weigh(operations, { ...readings, limits: [], isPaper: false, now: 0 }).operations;
  // The warning is a term of the new sale, and it names the purchase that stands in its way. It
  // has to be readable before the push, as afterwards there is just a refusal.
  expect(more?.words.terms).toContainEqual({ name: 'while', text: expect.stringContaining('so the broker will refuse it: Buy 1 AAPL') });
  await account.push(account.commit('more').hash);
  // One order in the gateway means that the sale was refused, so the forecast above was right.
  expect(gateway.orders).toHaveLength(1);

  // In one plan neither is there yet.
  await account.market.learnInstrument(`ibkr|${laterCall}`);
  const sale = { nerithId: `ibkr|${laterCall}`, orderType: 'LMT', totalQuantity: '1', tif: 'GTC' } as const;
  account.stagePlaceOrder({ ...sale, action: 'SELL', lmtPrice: '50' });
  account.stagePlaceOrder({ ...sale, action: 'BUY', lmtPrice: '0.05' });
  const plan = account.git.status().staged.map((one) => jsonFormOf(one));
  const planReadings = await account.operationReader.read(plan, { once: true });
  // Here the first operation is skipped: the sale can be placed, and it is the purchase after it
  // that would meet an order the other way. Both are still staged, so the conflict has to be found
  // within the plan itself.
  const [, buyBack] = weigh(plan, { ...planReadings, limits: [], isPaper: false, now: 0 }).operations;
  expect(buyBack?.words.terms).toContainEqual({
    name: 'while',
    text: expect.stringContaining('so the broker will refuse it: Sell 1 AAPL'),
  });
});

/**
 * Strike times 100 for each: 10000.00 for the put at 100 and 9000.00 for the one at 90 make
 * 19000.00.
 */
const bothPuts = [
  'A written option can cost more than planned: AAPL put 100 2030-01-18 and AAPL put 90 2030-02-15',
  'You may have to buy 200 AAPL for 19000.00 USD, however little they are worth then. This ends once you have bought back what you don’t want of that',
];
// What matters is whether the purchase would have relieved the account. In the second row it
// closes what was just written, in the third the sale at 50 hasn’t filled, and in the fourth the
// 100 shares cover lowerCall. The third row still warns on cancelling, since its sale could fill
// later.
test.for([
  { name: 'a put that was to be rolled', bought: put, written: laterPut, told: [bothPuts] },
  { name: 'the later put back for a profit', bought: laterPut, written: laterPut, told: [] },
  { name: 'the cover of a put that was not written either', bought: lowerPut, written: laterPut, saleLimit: '50', warned: 1, told: [] },
  { name: 'the long call of a spread whose short one the shares cover', bought: call, written: lowerCall, told: [] },
])('beside a put without cover, an order has ended without buying $name', async ({ told, warned = told.length, ...orders }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  const { gateway } = opened;
  hold(opened, AAPL, 100);
  hold(opened, put, -1);
  await passMinutes(opened);
  await buyAndWrite(opened, orders);
  await passMinutes(opened);
  const [{ orderId } = { orderId: '' }] = opened.account.git.getPendingOrderIds();
  expect(await cancellationWarnings(opened.account, orderId)).toHaveLength(warned); // who cancels it is told of nothing afterwards
  // Filled sales stay in the gateway’s list, so they are passed over. In the third row both orders
  // are open and end together.
  for (const one of gateway.orders) if (one.status !== 'Filled') gateway.book.cancel(one); // their day is over
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual(told);
  // Once the first put is gone, the one written here may remain without cover. That was the
  // owner’s own choice, so nothing is left to tell.
  hold(opened, put, 0);
  await passMinutes(opened);
  expect(toldBy(opened)).toEqual([]);
});

test.for([
  { kind: 'put', bought: put, written: laterPut, told: 'buy 200 AAPL for 19000.00 USD' },
  { kind: 'call without shares', bought: call, written: lowerCall, told: 'deliver 200 AAPL for 21000.00 USD' },
])('while a $kind waits to be bought back for a roll, each of both is told at its own price', async ({ bought, written, told }) => {
  await using opened = await openAtGateway({ cash: '1000000' });
  hold(opened, bought, -1);
  await passMinutes(opened);
  await buyAndWrite(opened, { bought, written });
  await passMinutes(opened, 3);
  expect(toldBy(opened)).toEqual([[expect.anything(), expect.stringContaining(told)]]);
});
