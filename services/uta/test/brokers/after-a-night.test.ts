// The computer has slept while the exchange went on, and its owner opens the first page. It asks how they stand every three seconds.
import { pause } from '@corvask/base/clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { expect, test } from 'vitest';
import { routeClient } from '../../../../test/route-client.ts';
import { FxService } from '../../src/domain/trading/fx-service.ts';
import { startOrderSyncPoller } from '../../src/domain/trading/order-sync-poller.ts';
import { createSnapshotService } from '../../src/domain/trading/snapshot/snapshot-service.ts';
import { UTAManager } from '../../src/domain/trading/uta-manager.ts';
import { serviceRoutes } from '../../src/http/service-routes.ts';
import { openAtOkx } from './ccxt/okx-account-fixture.ts';

/**
 * Loading a broker engine always fails here; the account under test comes ready made from
 * openAtOkx and is added to the manager by hand.
 */
const loadBrokerEngine = () => Promise.reject(new Error('none'));
/**
 * Nine hours, 32,400,000 ms. It is handed to clock.set in one step, unlike the other waits, which
 * go through pause.
 */
const night = 9 * 60 * 60_000;
/**
 * One contract under two names: orders are staged with the first, and the simulated exchange takes
 * the second in setPrice. They have to be changed together.
 */
const [nerithId, instId] = ['okx|BTC/USDT:USDT', 'BTC-USDT-SWAP'];

type OpenedOkx = Awaited<ReturnType<typeof openAtOkx>>;

/** The system at work, with its first page open. */
function startSystem(home: string, { account, clock }: OpenedOkx) {
  const manager = new UTAManager({ home, clock, log: { info() {}, warn() {}, error() {} }, loadBrokerEngine });
  manager.add(account);
  const fxService = new FxService({ warn: () => undefined });
  const snapshotService = createSnapshotService({ utaManager: manager, home });
  // The looks go through the service's routes, so they see the answer that a page would get and
  // not the inner state of the manager.
  const ask = routeClient(serviceRoutes({ utaManager: manager, fxService, snapshotService, loadBrokerEngine }));
  // The poller gets a function, not a list, so that it can ask the manager for its accounts again.
  // It shares the clock with pause, which is what lets a test move it on.
  const poller = startOrderSyncPoller(() => manager.resolve(), { clock, log() {} });
  // Reduces the answer for the one wallet to two fields. toEqual ignores undefined fields, so a
  // look equal to {} means neither behind nor anything to tell.
  const look = async () => {
    const [, { wallets }] = (await ask('GET', '/wallets')) as [number, { wallets: Record<string, WalletStatus> }];
    const { isBehind, refused } = wallets['okx']!;
    // With no refused list this stays undefined. A list whose entries have no outcomes gives [],
    // which does not equal {}, so a refusal without an outcome would not pass as quiet.
    return { isBehind, told: refused?.flatMap(({ outcomes = [] }) => outcomes) };
  };
  // Waits before it looks, so 15,000 ms give five looks, the first after three seconds, and 0 ms
  // give none.
  const lookFor = async (ms: number) => {
    const looks = [];
    for (let passed = 0; passed < ms; passed += 3000) {
      await pause(3000, clock);
      looks.push(await look());
    }
    return looks;
  };
  return { look, lookFor, stop: () => poller.stop() };
}

interface Night {
  name: string;
  happens?: (okx: OpenedOkx['okx']) => void;
  /**
   * The exact outcomes of the last look. A row without them expects that look to be quiet.
   */
  told?: string[];
  /** For so long after it has woken, the computer has no network. */
  offlineMs?: number;
  /** It falls asleep while it waits for the answer that tells what is held. */
  isAsking?: true;
}

/**
 * The stop stays in the list as canceled, so the exchange can still tell of it, unlike in the
 * liquidation row, where the lists are emptied.
 */
const closeInApp: Night['happens'] = ({ positions, algos }) => {
  positions.clear();
  for (const algo of algos) algo.state = 'canceled';
};

test.for<Night>([
  { name: 'nothing has happened' },
  {
    name: 'the position was liquidated, and the exchange has forgotten its stop',
    // The price moves first and the lists are emptied after it, so whatever the fall to 10,000
    // does to the orders is wiped out too. Setting length to 0 empties the arrays in place.
    happens(okx) {
      okx.setPrice(instId, 10_000);
      okx.orders.length = okx.algos.length = 0;
      okx.positions.clear();
    },
    told: ['positionChanged'],
  },
  { name: 'the position was closed in the app', happens: closeInApp, told: ['positionChanged'] },
  { name: 'so it was, and an answer of the evening comes first', happens: closeInApp, told: ['positionChanged'], isAsking: true },
  { name: 'so it was, and there is no network for minutes', happens: closeInApp, told: ['positionChanged'], offlineMs: 4 * 60_000 },
  { name: 'the price has jumped past a stop and its limit', happens: (okx) => okx.setPrice(instId, 45_000), told: ['stopPassed'] },
])('after a night nothing is called well before it is known, and what is wrong is told within seconds: $name', async (row) => {
  await using home = await tempHome();
  await using opened = await openAtOkx({ cash: '100000' });
  const { account, clock, okx } = opened;
  account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '1' });
  account.stagePlaceOrder({
    nerithId,
    action: 'SELL',
    orderType: 'STP LMT',
    auxPrice: '48000',
    lmtPrice: '47900',
    totalQuantity: '1',
    tif: 'GTC',
  });
  await opened.push();
  const system = startSystem(home.root, opened);
  await pause(5 * 60_000, clock);
  // The evening has to be quiet first. Otherwise the isBehind expected after the jump could be
  // left over from the start and would prove nothing about the night.
  expect(await system.look()).toEqual({});
  const waking = Promise.withResolvers<void>();
  if (row.isAsking) {
    okx.delayAnswer(/account\/positions/, waking.promise);
    // Only requests after this point count. An earlier question about positions would end the loop
    // at once, with no held answer on its way.
    const { length } = okx.requests;
    while (!okx.requests.slice(length).some((request) => request.includes('account/positions'))) await pause(1000, clock);
  }
  // The event comes before the clock jumps and before the held answer is let go. In the rows that
  // do not hold one, resolving waking has no effect.
  row.happens?.(okx);
  clock.set(night);
  waking.resolve();
  // Taken with no pause after the jump: already the first answer has to admit that it is behind.
  const looks = [await system.look()];
  if (row.offlineMs) {
    // The pattern matches any request that is not empty, and goes on until heal. Four minutes of
    // this add 80 looks, which all fall under the last check.
    okx.fail({ request: /./, act: 'away', times: Infinity });
    looks.push(...(await system.lookFor(row.offlineMs)));
    okx.heal();
    looks.push(...(await system.lookFor(90_000))); // it is tried again within a minute
  }
  looks.push(...(await system.lookFor(15_000)));
  await system.stop();
  expect(looks[0]).toEqual({ isBehind: true });
  expect(looks.at(-1)).toEqual({ told: row.told });
  // Finds looks that call all well too early: not behind, and silent although the row has
  // something to tell. For the quiet row this is empty in any case, and the last look decides.
  expect(looks.filter(({ isBehind, told }) => !isBehind && row.told && !told)).toEqual([]);
});

interface NightOff {
  name: string;
  market: 'SOL/USDT:USDT' | 'SOL/USDT';
  exit: { orderType: string; totalQuantity: string } & Record<string, string>;
  happens?: (okx: OpenedOkx['okx']) => void;
  /** For so long after the start the exchange knows of no order. */
  emptyMs?: number;
  /** The system was on until a moment ago, although its ledger has nothing new. */
  wasOn?: true;
  /**
   * What the ledger has to say of the exit order in the end. An exit that was overtaken by a sale
   * in the app must be cancelled here, not filled.
   */
  status: string;
  told?: string[];
}

/**
 * An order in the exchange's own form, placed past the account under test. Being reduceOnly, it
 * can make the position smaller but not open one the other way.
 */
const sellInApp = { side: 'sell', instId: 'SOL-USDT-SWAP', reduceOnly: 'true' } as const;
const limit = { orderType: 'LMT', lmtPrice: '110' };
const stop = { orderType: 'STP', auxPrice: '80' };
test.for<NightOff>([
  {
    name: 'a stop from the exchange’s app has sold all that a limit here was for',
    market: 'SOL/USDT:USDT',
    exit: { ...limit, totalQuantity: '20' },
    // 89 is past the trigger at 90, so the app's stop sells, while the limit at 110 is not
    // reached.
    happens(okx) {
      okx.placeAlgo({ ...sellInApp, ordType: 'conditional', sz: '40', slTriggerPx: '90', slOrdPx: '-1' });
      okx.setPrice(sellInApp.instId, 89);
    },
    status: 'cancelled',
    told: ['positionChanged'],
  },
  {
    name: 'its owner has closed in the app what a limit here was to sell by half',
    market: 'SOL/USDT:USDT',
    exit: { ...limit, totalQuantity: '10' },
    happens: (okx) => void okx.place({ ...sellInApp, ordType: 'market', sz: '40' }),
    status: 'cancelled',
    told: ['positionChanged'],
  },
  {
    name: 'he has cancelled the stop of his coins there',
    market: 'SOL/USDT',
    exit: { ...stop, totalQuantity: '20' },
    happens: ({ algos }) => void (algos[0]!.state = 'canceled'),
    status: 'cancelled',
    told: ['stopEnded'],
  },
  {
    name: 'nothing has happened, and the exchange’s lists are empty at first',
    market: 'SOL/USDT',
    exit: { ...stop, totalQuantity: '20' },
    emptyMs: 12_000,
    status: 'submitted',
  },
  {
    name: 'the system was on, and is started anew while the exchange’s lists are empty for two minutes',
    market: 'SOL/USDT',
    exit: { ...stop, totalQuantity: '20' },
    emptyMs: 2 * 60_000,
    wasOn: true,
    status: 'submitted',
  },
])('after a night with the computer off, what has ended is told before all is called well, and never as filled: $name', async (row) => {
  await using home = await tempHome();
  await using opened = await openAtOkx({ cash: '100000' });
  const { clock, okx } = opened;
  const order = { nerithId: `okx|${row.market}`, totalQuantity: '20' };
  opened.account.stagePlaceOrder({ ...order, action: 'BUY', orderType: 'MKT' });
  // The exit is spread last, so its own totalQuantity wins over the 20 of the purchase: in the row
  // that sells by half, 10.
  opened.account.stagePlaceOrder({ ...order, action: 'SELL', tif: 'GTC', ...row.exit });
  await opened.push();
  const evening = startSystem(home.root, opened);
  await evening.lookFor(5 * 60_000);
  // Stopped before anything happens, so no poller sees the event until the system starts again in
  // the morning.
  await evening.stop();
  row.happens?.(okx);
  // Takes the canceled orders out of both lists in place. The filtered copy is made before splice
  // empties the list, so no waiting order is lost.
  for (const list of [okx.orders, okx.algos]) list.splice(0, Infinity, ...(list as never[]).filter(({ state }) => state !== 'canceled'));
  clock.set(night);
  if (row.emptyMs) {
    // The lists answer with success and no rows, and a question about a single order says that it
    // does not exist. Taken at its word, this would mean that the stop is gone.
    okx.fail({ request: /^GET trade\/orders-/, act: { text: '{"code":"0","msg":"","data":[]}' }, times: Infinity });
    okx.fail({ request: /^GET trade\/order/, act: { text: '{"code":"51603","msg":"Order does not exist","data":[]}' }, times: Infinity });
  }
  // The time is read after the jump, so the snapshot is of the morning and newer than the
  // evening's ledger. Without wasOn this is undefined.
  await opened.restart({ newerSnapshot: row.wasOn && { timestamp: new Date(clock.now()).toISOString(), positions: [] } });
  const morning = startSystem(home.root, opened);
  const looks = [await morning.look(), ...(await morning.lookFor(row.emptyMs ?? 0))];
  okx.heal();
  looks.push(...(await morning.lookFor(90_000)));
  await morning.stop();
  expect(looks[0]).toEqual({ isBehind: true });
  expect(looks.at(-1)).toEqual({ told: row.told });
  // With something to tell, no look may be both up to date and silent. With nothing to tell, no
  // look may tell anything, not even while the lists are empty.
  expect(looks.filter(({ isBehind, told }) => (row.told ? !isBehind && !told : told))).toEqual([]);
  expect(opened.account.git.orders.history.at(-1)).toMatchObject({ result: { status: row.status } });
});
