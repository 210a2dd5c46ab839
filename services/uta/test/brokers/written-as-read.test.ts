// The owner reads what an option that he writes obliges him to, and its cover changes before he presses the button.
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { routeClient } from '../../../../test/route-client.ts';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import { FxService } from '../../src/domain/trading/fx-service.ts';
import { createSnapshotService } from '../../src/domain/trading/snapshot/snapshot-service.ts';
import { UTAManager } from '../../src/domain/trading/uta-manager.ts';
import { createUTAApp } from '../../src/http/uta-app.ts';
import { openAtGateway } from './ibkr/gateway-account-fixture.ts';

const [shares, call, put, lowerPut] = [265598, 900002, 900003, 910020];
type Opened = Awaited<ReturnType<typeof openAtGateway>>;

const hold = ({ gateway }: Opened, conId: number, size: number) =>
  size === 0 ? gateway.book.positions.delete(conId) : gateway.book.positions.set(conId, { size: new Decimal(size), cost: new Decimal(5) });

interface Case {
  name: string;
  held: [conId: number, size: number][];
  /** 200 shares, by an order from here. */
  isBoughtLate?: true;
  written?: number;
  meanwhile: (opened: Opened) => unknown;
  isSent?: true;
}

const cases: Case[] = [
  { name: 'he has sold the shares in the app', held: [[shares, 200]], meanwhile: (opened) => hold(opened, shares, 0) },
  { name: 'a part of the shares is sold', held: [[shares, 200]], meanwhile: (opened) => hold(opened, shares, 150) },
  { name: 'he has written others in the app', held: [[shares, 200]], meanwhile: (opened) => hold(opened, 900001, -1) },
  { name: 'the put that limits his loss is gone', held: [[lowerPut, 2]], written: put, meanwhile: (opened) => hold(opened, lowerPut, 0) },
  { name: 'enough shares are left', held: [[shares, 300]], meanwhile: (opened) => hold(opened, shares, 200), isSent: true },
  { name: 'he has read that they have no cover', held: [[shares, 100]], meanwhile: (opened) => hold(opened, shares, 150), isSent: true },
  { name: 'he has just bought the shares, which the gateway lists late', held: [], isBoughtLate: true, meanwhile() {}, isSent: true },
  { name: 'he now holds such calls', held: [[shares, 200]], meanwhile: (opened) => hold(opened, call, 2), isSent: true },
];

/** For 8 s the gateway tells of the purchase only by its order. */
async function buyUnlisted({ account, gateway, clock, push }: Opened) {
  const { positions } = gateway.book;
  const [before, entries, boughtAt] = [new Map(positions), positions.entries.bind(positions), clock.elapsed()];
  positions[Symbol.iterator] = () => (clock.elapsed() < boughtAt + 8000 ? before.entries() : entries());
  account.stagePlaceOrder({ nerithId: `ibkr|${shares}`, action: 'BUY', orderType: 'MKT', totalQuantity: '200' });
  await push();
}

const loadBrokerEngine = () => Promise.reject(new Error('none'));

async function openPage(opened: Opened) {
  const home = await tempHome();
  const manager = new UTAManager({ home: home.root, clock: opened.clock, log: { info() {}, warn() {}, error() {} }, loadBrokerEngine });
  manager.add(opened.account);
  const fxService = new FxService({ warn: () => undefined });
  const snapshotService = createSnapshotService({ utaManager: manager, home: home.root });
  const ask = routeClient(
    createUTAApp({ startedAt: '', project: 'own', utaManager: manager, fxService, snapshotService, loadBrokerEngine }),
  );
  return {
    ask: (act: string, body: object) => ask('POST', `/api/trading/uta/ibkr/wallet/${act}`, body),
    async read(operations: JsonOperation[]) {
      const readings = await opened.account.operationReader.read(operations, { once: true });
      return weigh(operations, { ...readings, limits: [], isPaper: false, now: 0 }).endedPositionsText;
    },
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

test.for(cases.flatMap((one) => (['card', 'form', 'agent'] as const).map((way) => [way, one.name, one] as const)))(
  'what was to be written by a %s goes out as it was read, or not at all: %s',
  async ([way, , { held, isBoughtLate, written = call, meanwhile, isSent }]) => {
    await using opened = await openAtGateway({ cash: '1000000' });
    const { account, gateway } = opened;
    for (const [conId, size] of held) hold(opened, conId, size);
    await account.market.learnInstrument(`ibkr|${written}`);
    await account.reader.getPositions(undefined, { isFresh: true });
    await account.orderSync.sync();
    if (isBoughtLate) await buyUnlisted(opened);
    const { length } = gateway.orders;
    await using page = await openPage(opened);
    const order = { nerithId: `ibkr|${written}`, action: 'SELL', orderType: 'MKT', totalQuantity: '2', tif: 'DAY' };
    const by = way === 'agent' ? '@agent' : undefined;
    const { operation } = account.draft(() => account.stagePlaceOrder(order), by ? { by } : {});
    const endedPositionsText = await page.read([jsonFormOf(operation)]);
    if (way === 'form') account.git.takeBack({ operation });
    const hash = way === 'form' ? undefined : account.commit('Income', by).hash;
    meanwhile(opened);
    const [status, answer] = await (way === 'form'
      ? page.ask('place-order', { ...order, message: 'Own', endedPositionsText })
      : page.ask('push', { expectedPendingHash: hash, endedPositionsText, by }));
    expect([status, gateway.orders.length - length]).toEqual(isSent ? [200, 1] : [way === 'form' ? 400 : 409, 0]);
    if (!isSent) expect(answer).toMatchObject({ error: expect.stringContaining('has changed meanwhile, and nothing was sent') });
  },
);
