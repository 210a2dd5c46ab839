import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { openUTA } from '#test/servers.ts';

const uta = '/api/trading/uta';
const simulator = '/api/simulator/uta/paper';

const account = (id: string, more: object = {}) =>
  utaConfigSchema.parse({ id, label: id, presetId: 'mock-simulator', presetConfig: { cash: 10_000 }, ...more });

test('a paper account over the whole API, and again after a restart', async () => {
  await using home = await tempHome();
  await using service = await openUTA(home.root);
  expect((await service.get('/__uta/health')).body).toEqual({
    ok: true,
    project: expect.any(String),
    startedAt: expect.any(String),
    utas: 0,
  });

  // Accounts
  const guards = [{ type: 'symbol-whitelist', options: { symbols: ['AAPL', 'MSFT'] } }];
  await writeUTAsConfig(() => [account('paper'), account('guarded', { guards }), account('off', { enabled: false })], home.root);
  for (const id of ['paper', 'guarded']) {
    expect(await service.post(`${uta}/${id}/reconnect`)).toEqual({ status: 200, body: { success: true, message: `${id} reconnected` } });
  }
  expect((await service.get(uta)).body.utas).toMatchObject([
    { id: 'paper', health: { status: 'healthy', reach: 'readable' } },
    { id: 'guarded', health: { status: 'healthy' } },
  ]);
  expect((await service.post('/api/trading/test-connection', { presetId: 'mock-simulator' })).body).toMatchObject({
    success: true,
    account: { netLiquidation: '100000' },
    positions: [],
  });
  const found = await service.get('/api/trading/contracts/search?pattern=AAPL&source=paper');
  expect(found.body).toMatchObject({ count: 1, utasConfigured: 2, results: [{ source: 'paper', contract: { nerithId: 'paper|AAPL' } }] });
  const [{ contract }] = found.body.results;
  expect((await service.post(`${uta}/paper/quote`, { nerithId: contract.nerithId })).body).toMatchObject({ last: '100', ask: '100.01' });

  const snapshots = async () => (await service.get(`${uta}/paper/snapshots`)).body.snapshots;
  await eventually(async () => expect(await snapshots()).toHaveLength(1)); // before any order

  // The road of an order: stage, commit, push by hash
  const wallet = `${uta}/paper/wallet`;
  const buy = { nerithId: contract.nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10' };
  const limit = { ...buy, orderType: 'LMT', totalQuantity: 4, lmtPrice: '95' };
  expect((await service.post(`${wallet}/stage-place-order`, { ...buy, totalQuantity: '0x1F' })).status).toBe(400);
  const { status, body: staged } = await service.post(`${wallet}/stage-place-order`, buy);
  expect({ status, ...staged }).toMatchObject({ status: 200, staged: true, index: 0, operation: { order: { totalQuantity: '10' } } });
  expect(staged.operation.order).not.toHaveProperty('lmtPrice');
  await service.post(`${wallet}/stage-place-order`, limit);
  expect(await service.post(`${wallet}/push`, { expectedPendingHash: 'x' })).toEqual({ status: 400, body: { error: 'Nothing to push' } });
  const { hash } = (await service.post(`${wallet}/commit`, { message: 'Build a position' })).body;
  expect((await service.post(`${wallet}/stage-place-order`, buy)).body.error).toMatch(/^A commit is awaiting approval/);
  for (const [expectedPendingHash, code] of [
    [' ', 'PENDING_HASH_REQUIRED'],
    ['wrong', 'PENDING_HASH_CONFLICT'],
  ]) {
    expect(await service.post(`${wallet}/push`, { expectedPendingHash })).toMatchObject({ status: 409, body: { code } });
  }
  expect((await service.get(`${uta}/paper/positions`)).body.positions).toEqual([]);
  const pushed = await service.post(`${wallet}/push`, { expectedPendingHash: ` ${hash} ` });
  expect(pushed).toMatchObject({
    status: 200,
    body: { hash, operationCount: 2, submitted: [{ status: 'filled' }, { status: 'submitted' }], rejected: [] },
  });
  const limitId: string = pushed.body.submitted[1].orderId;

  // A rejected commit sends nothing
  await service.post(`${wallet}/stage-close-position`, { nerithId: contract.nerithId });
  const closing = (await service.post(`${wallet}/commit`, { message: 'Get out' })).body;
  const rejected = await service.post(`${wallet}/reject`, { expectedPendingHash: closing.hash, reason: 'not yet' });
  expect(rejected.body.message).toBe('[rejected] Get out — not yet');

  // Guards judge each operation on its own
  const pushGuarded = async () => {
    for (const symbol of ['AAPL', 'GME']) {
      await service.post(`${uta}/guarded/wallet/stage-place-order`, { ...buy, nerithId: `guarded|${symbol}`, totalQuantity: '1' });
    }
    const prepared = (await service.post(`${uta}/guarded/wallet/commit`, { message: 'Two' })).body;
    return (await service.post(`${uta}/guarded/wallet/push`, { expectedPendingHash: prepared.hash })).body;
  };
  expect(await pushGuarded()).toMatchObject({
    submitted: [{ status: 'filled' }],
    rejected: [{ error: '[guard:symbol-whitelist] Symbol GME is not in the allowed list' }],
  });

  // Part fills, cancels and closes
  await service.post(`${simulator}/orders/${limitId}/fill`, { price: '95', qty: 1 });
  expect((await service.post(`${uta}/paper/sync`)).body.updatedCount).toBe(0);
  expect(await service.post(`${simulator}/orders/${limitId}/fill`, { qty: '9' })).toMatchObject({ status: 400 });
  const cancelled = await service.post(`${wallet}/cancel-order`, { orderId: limitId, message: 'Enough' });
  expect(cancelled.body).toMatchObject({ submitted: [{ orderId: limitId, status: 'cancelled' }] });
  const dip = await service.post(`${wallet}/place-order`, { ...limit, totalQuantity: '2', lmtPrice: '90', message: 'Buy the dip' });
  expect((await service.post(`${simulator}/mark-price`, { nativeKey: 'AAPL', price: 90 })).body).toEqual({
    filled: [dip.body.submitted[0].orderId],
  });
  await service.post(`${uta}/paper/sync`); // tells only what the service has not found out by itself before
  expect((await service.get(`${uta}/paper/order-history`)).body.orders[0]).toMatchObject({
    status: 'filled',
    filledQty: '2',
    avgFillPrice: '90',
  });
  await service.post(`${simulator}/mark-price`, { nativeKey: 'AAPL', price: '120' });
  expect(
    (await service.post(`${wallet}/close-position`, { nerithId: contract.nerithId, qty: '13.5', message: 'Too much' })).body,
  ).toMatchObject({
    error: expect.stringContaining('exceeds the open AAPL position size 13'),
  });
  await service.post(`${wallet}/close-position`, { nerithId: contract.nerithId, qty: '3', message: 'Take a profit' });
  expect((await service.get(`${uta}/paper/positions`)).body.positions).toMatchObject([{ quantity: '10', marketPrice: '120' }]);

  // Histories, snapshots and the curve
  const history = async (from: Pick<typeof service, 'get'>) => ({
    log: (await from.get(`${wallet}/log`)).body.commits,
    orders: (await from.get(`${uta}/paper/order-history`)).body.orders,
    trades: (await from.get(`${uta}/paper/trade-history`)).body.trades,
    shown: (await from.get(`${wallet}/show/${hash}`)).body,
    snapshots: (await from.get(`${uta}/paper/snapshots`)).body.snapshots,
    curve: (await from.get('/api/trading/snapshots/equity-curve')).body.points,
  });
  await eventually(async () => expect(await snapshots()).toHaveLength(6));
  const told = await history(service);
  expect(told.trades).toMatchObject([
    { side: 'SELL', quantity: '3', price: '120' },
    { side: 'BUY', quantity: '2', price: '90' },
    { side: 'BUY', quantity: '1', price: '95' },
    { side: 'BUY', quantity: '10', price: '100' },
  ]);
  expect(told.log).toHaveLength(6);
  expect(told.log.at(-1)).toMatchObject({ hash, message: 'Build a position' });
  expect(told.snapshots.map(({ trigger }: { trigger: string }) => trigger)).toContain('post-reject');
  expect(Number(told.curve.at(-1).equity)).toBeCloseTo(
    Object.values<string>(told.curve.at(-1).accounts).reduce((sum, value) => sum + Number(value), 0),
  );

  // Everything is still there
  await service.stop();
  await using next = await openUTA(home.root);
  expect(await history(next)).toEqual(told);
  expect((await next.get(`${wallet}/status`)).body).toMatchObject({
    staged: [],
    pendingHash: null,
    head: told.log[0].hash,
    commitCount: 6,
  });
  const again = await next.post(`${wallet}/place-order`, { ...buy, message: 'Once more' });
  expect(told.orders.map(({ orderId }: { orderId: string }) => orderId)).not.toContain(again.body.submitted[0].orderId);
});
