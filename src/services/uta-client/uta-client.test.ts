import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { createUTAClient, type UTAClient } from '@corvask/uta-protocol/uta-client.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import type { UTARestartResult } from '../uta-supervision.ts';
import { UTAManagerSDK, type UTAManagerSDKOptions } from './uta-manager-sdk.ts';

type Answer = { status?: number; body: object } | 'cut';

/** A trading service with these accounts, and the runtime's client of it. */
async function tradingService({
  ids = [],
  answers = {},
  ...options
}: { ids?: readonly string[]; answers?: Record<string, Answer | (() => Answer)> } & Partial<UTAManagerSDKOptions> = {}) {
  const requests: string[] = [];
  const utas = ids.map((id) => ({
    id,
    label: id.toUpperCase(),
    asVendor: id !== 'private',
    capabilities: {
      historicalBars: { supported: true, ...(id === 'mixed' && { quality: 'delayed', qualityBySecType: { STK: 'realtime' } }) },
    },
    health: { tier: id.endsWith('readonly') ? 'data' : 'trading' },
  }));
  const peer = await httpPeer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString();
    requests.push(`${request.method} ${request.url?.replace('/api/trading/', '')} ${body}`.trim());
    const path = request.url?.replace('/api/trading/', '').split('?')[0] ?? '';
    const found = answers[path];
    const answer = (typeof found === 'function' ? found() : found) ?? { body: path === 'uta' ? { utas } : {} };
    if (answer === 'cut') return request.socket.destroy();
    return response.writeHead(answer.status ?? 200).end(JSON.stringify(answer.body));
  });
  const client: UTAClient = createUTAClient({ baseUrl: peer.url, project: 'own' });
  const manager = new UTAManagerSDK({
    client,
    unavailableReason: async () => undefined,
    readonlyMutationReason: async () => undefined,
    readAccounts: async () => [],
    restartService: async () => ({ triggered: true, ready: true }),
    ...options,
  });
  return { manager, requests, [Symbol.asyncDispose]: () => peer[Symbol.asyncDispose]() };
}

const ids = ['alpaca-paper', 'alpaca-live', 'alpacax', 'bybit', 'bybit-readonly'];

test.for<[source: string | undefined, options: { tradingOnly?: boolean }, found: string[], one: string]>([
  ['alpaca', {}, ['alpaca-paper', 'alpaca-live'], 'Source "alpaca" is ambiguous — 2 UTAs match. Use an explicit accountId.'],
  ['bybit', {}, ['bybit', 'bybit-readonly'], 'bybit'],
  ['bybit-readonly', { tradingOnly: true }, ['bybit-readonly'], 'bybit-readonly'],
  ['alp', {}, [], 'No UTA matched source "alp". There is: alpaca-paper, alpaca-live, alpacax, bybit, bybit-readonly'],
  [undefined, { tradingOnly: true }, ids.slice(0, 4), 'Source "" is ambiguous — 5 UTAs match. Use an explicit accountId.'],
])('the source %s with %o', async ([source, options, found, one]) => {
  await using service = await tradingService({ ids });
  expect((await service.manager.resolve(source, options)).map(({ id }) => id)).toEqual(found);
  const resolved = service.manager.resolveOne(source).then(
    ({ id }) => id,
    (error: Error) => error.message,
  );
  expect(await resolved).toBe(one);
});

test('the lite mode asks the service nothing', async () => {
  await using service = await tradingService({ ids, unavailableReason: async () => 'lite' });
  const { manager } = service;
  const reads = [
    manager.listUTAs(),
    manager.resolve(),
    manager.getFxRates(),
    manager.searchContracts('x'),
    manager.has('bybit'),
    manager.size(),
  ];
  expect(await Promise.all(reads)).toEqual([[], [], [], [], false, 0]);
  expect(await manager.getBarCapabilities()).toEqual(new Map());
  await expect(manager.getAggregatedEquity()).rejects.toThrow('lite');
  expect(await manager.reconnectUTA('bybit')).toEqual({ success: false, error: 'lite' });
  await manager.removeUTA('bybit');
  expect(service.requests).toEqual([]);
});

test('readonly is asked at each push, and lets an order be prepared', async () => {
  let reason: string | undefined;
  await using service = await tradingService({ ids: ['a'], readonlyMutationReason: async () => reason });
  const account = await service.manager.resolveOne('a');
  await account.push('h');
  reason = 'Trading mode is readonly';
  await expect(account.push('h')).rejects.toThrow(/^Trading mode is readonly$/);
  await expect(account.simulatePriceChange([])).rejects.toThrow(reason);
  await account.stageCancelOrder({ orderId: '1' });
  await account.commit('why');
  expect(service.requests.slice(1)).toEqual([
    'POST uta/a/wallet/push {"expectedPendingHash":"h"}',
    'POST uta/a/wallet/stage-cancel-order {"orderId":"1"}',
    'POST uta/a/wallet/commit {"message":"why"}',
  ]);
});

test.for<[answer: Answer, message: RegExp, code: string]>([
  [
    'cut',
    /^The trading service stopped answering: socket hang up — outcome unknown: look at the order history before placing this again$/,
    'NETWORK',
  ],
  [
    { status: 409, body: { error: 'Pending commit changed', code: 'PENDING_HASH_CONFLICT' } },
    /^Pending commit changed$/,
    'PENDING_HASH_CONFLICT',
  ],
])('a push that is answered with %o', async ([answer, message, code]) => {
  await using service = await tradingService({ ids: ['a'], answers: { 'uta/a/wallet/push': answer } });
  const account = await service.manager.resolveOne('a');
  const error = BrokerError.from(await account.push('h').catch((thrown: unknown) => thrown));
  expect(error.message).toMatch(message);
  expect(error.code).toBe(code);
  expect(service.requests).toHaveLength(2);
});

test('an account gives what the service wraps, and asks for no ids when it has none', async () => {
  const contract = { nerithId: 'a b|X', secType: 'STK' };
  await using service = await tradingService({
    ids: ['a b'],
    answers: {
      'uta/a%20b/orders': { body: { orders: [1] } },
      'uta/a%20b/wallet/show/none': { status: 404, body: { error: 'Commit not found' } },
      'uta/a%20b/wallet/show/bad': { status: 500, body: { error: 'damaged' } },
      'contracts/search': {
        body: {
          results: [
            { source: 'a b', contract },
            { source: 'other', contract },
          ],
        },
      },
    },
  });
  const account = await service.manager.resolveOne('a b');
  expect(await account.getOrders()).toEqual([1]);
  await account.getOrders(['1', '2']);
  expect(await account.searchContracts('X')).toEqual([{ contract }]);
  expect(await account.show('none')).toBeUndefined();
  await expect(account.show('bad')).rejects.toThrow('damaged');
  expect(service.requests.slice(1, 4)).toEqual([
    'GET uta/a%20b/orders',
    'GET uta/a%20b/orders?ids=1%2C2',
    'GET contracts/search?pattern=X&source=a+b',
  ]);
});

test('bars are as good as the account says for the kind of instrument', async () => {
  const details = { body: { contract: { secType: 'STK' } } };
  await using service = await tradingService({ ids: ['private', 'plain', 'mixed'], answers: { 'uta/mixed/contracts/details': details } });
  const { manager } = service;
  expect([...(await manager.getBarCapabilities())]).toEqual([
    ['plain', 'realtime'],
    ['mixed', 'delayed'],
  ]);
  expect((await manager.getBarCapabilities('mixed|X')).get('mixed')).toBe('realtime');
});

test('an account is reloaded alone, after the reload that is under way', async () => {
  const busy: Answer = { status: 500, body: { success: false, error: 'Reconnect already in progress' } };
  const answers = [busy, { body: { success: true, message: 'done' } }];
  await using service = await tradingService({ answers: { 'uta/a/reconnect': () => answers.shift() ?? busy } });
  expect(await service.manager.reconnectUTA('a')).toEqual({ success: true, message: 'done' });
});

const never = () => Promise.reject(new Error('restarted'));

test('an account that is taken in while the service starts anew does not have it start once more', async () => {
  const answers: Answer[] = ['cut', { body: { success: true, message: 'done' } }];
  await using service = await tradingService({ answers: { 'uta/a/reconnect': () => answers.shift() ?? 'cut' }, restartService: never });
  expect(await service.manager.reconnectUTA('a')).toEqual({ success: true, message: 'done' });
});

test('an account that the service has taken in at its start is not connected once more', async () => {
  const health = { ok: true, startedAt: new Date(Date.now() + 1000).toISOString(), utas: 1 };
  const answers = { 'uta/a/reconnect': 'cut' as const, '/__uta/health': { body: health } };
  await using service = await tradingService({ answers, restartService: never });
  expect(await service.manager.reconnectUTA('a')).toMatchObject({ success: true });
  expect(service.requests.filter((request) => request.includes('reconnect'))).toHaveLength(1);
});

test.for<[restart: UTARestartResult, result: object]>([
  [
    { triggered: true, ready: true },
    { success: true, message: 'UTA restarted' },
  ],
  [
    { triggered: true, ready: false, error: 'too late' },
    { success: false, error: 'too late' },
  ],
  [
    { triggered: true, ready: false },
    { success: false, error: 'UTA restart did not complete' },
  ],
])('a service that does not answer is restarted: %o', async ([restart, result]) => {
  await using service = await tradingService({ answers: { 'uta/a/reconnect': 'cut' }, restartService: async () => restart, startingMs: 0 });
  expect(await service.manager.reconnectUTA('a')).toEqual(result);
});
