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

const loadBrokerEngine = () => Promise.reject(new Error('none'));
const night = 9 * 60 * 60_000;
const [nerithId, instId] = ['okx|BTC/USDT:USDT', 'BTC-USDT-SWAP'];

interface Night {
  name: string;
  happens?: (okx: Awaited<ReturnType<typeof openAtOkx>>['okx']) => void;
  told?: string[];
  /** For so long after it has woken, the computer has no network. */
  offlineMs?: number;
  /** It falls asleep while it waits for the answer that tells what is held. */
  isAsking?: true;
}

const closeInApp: Night['happens'] = ({ positions, algos }) => {
  positions.clear();
  for (const algo of algos) algo.state = 'canceled';
};

test.for<Night>([
  { name: 'nothing has happened' },
  {
    name: 'the position was liquidated, and the exchange has forgotten its stop',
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
  const manager = new UTAManager({ home: home.root, clock, log: { info() {}, warn() {}, error() {} }, loadBrokerEngine });
  manager.add(account);
  const fxService = new FxService({ warn: () => undefined });
  const snapshotService = createSnapshotService({ utaManager: manager, home: home.root });
  const ask = routeClient(serviceRoutes({ utaManager: manager, fxService, snapshotService, loadBrokerEngine }));
  const poller = startOrderSyncPoller(() => manager.resolve(), { clock, log() {} });
  await pause(5 * 60_000, clock);
  const look = async () => {
    const [, { wallets }] = (await ask('GET', '/wallets')) as [number, { wallets: Record<string, WalletStatus> }];
    const { isBehind, refused } = wallets['okx']!;
    return { isBehind, told: refused?.flatMap(({ outcomes = [] }) => outcomes) };
  };
  expect(await look()).toEqual({});
  const waking = Promise.withResolvers<void>();
  if (row.isAsking) {
    okx.delayAnswer(/account\/positions/, waking.promise);
    const { length } = okx.requests;
    while (!okx.requests.slice(length).some((request) => request.includes('account/positions'))) await pause(1000, clock);
  }
  row.happens?.(okx);
  clock.set(night);
  waking.resolve();
  const looks = [await look()];
  const lookFor = async (ms: number) => {
    for (let passed = 0; passed < ms; passed += 3000) {
      await pause(3000, clock);
      looks.push(await look());
    }
  };
  if (row.offlineMs) {
    okx.fail({ request: /./, act: 'away', times: Infinity });
    await lookFor(row.offlineMs);
    okx.heal();
    await lookFor(90_000); // it is tried again within a minute
  }
  await lookFor(15_000);
  await poller.stop();
  expect(looks[0]).toEqual({ isBehind: true });
  expect(looks.at(-1)).toEqual({ told: row.told });
  expect(looks.filter(({ isBehind, told }) => !isBehind && row.told && !told)).toEqual([]);
});
