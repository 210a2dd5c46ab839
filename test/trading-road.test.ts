// The whole system on a fresh home, from the first account to a fill that survives kill -9.
import { readdir, readFile } from 'node:fs/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { accountServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { ToolCenter } from '#src/core/tool-center.ts';
import { wrapToolExecute } from '#src/core/tool-execution.ts';
import { createTradingTools } from '#src/tool/trading.ts';
import { startSystem } from './servers.ts';
import { tradingClient } from './trading-client.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';

/** Calls a trading tool as the runtime offers it to agents. */
async function callTool(uta: ServerAddress, name: string, args: Record<string, unknown>): Promise<unknown> {
  // A fresh registry for each call, so no tool state carries over from one call to the next. The
  // tool reaches the trading service through the client for `uta`, not through the web API.
  const tools = new ToolCenter(async () => []);
  tools.register(createTradingTools(tradingClient(uta)), 'trading');
  const { content } = await wrapToolExecute(tools.get(name)!)(args);
  // A first part that is not text gives null, which then fails the caller's expectation instead of
  // breaking the parse.
  return JSON.parse(content[0]?.type === 'text' ? content[0].text : 'null');
}

test('an owner makes an account, an agent prepares an order, the owner pushes it, and the fill stays', async () => {
  await using home = await tempHome();
  await using system = await startSystem(home.root);
  // The file is there as soon as `startSystem` resolves. The pattern pins the host to loopback and
  // leaves the port open.
  const endpoint = JSON.parse(await readFile(home.path('state/cli-endpoint.json'), 'utf8')) as object;
  expect(endpoint).toMatchObject({ url: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/cli$/) as string });
  // Without an account the system is in lite mode and trading is unavailable. The same question
  // after the account is made gives `pro` with the source `auto`: the mode follows from the
  // account, and nobody sets it.
  expect((await system.get('/api/trading/status')).body).toMatchObject({ available: false, reason: 'lite_mode' });

  const { status, body: account } = await system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
  expect(status).toBe(201);
  const uta = `/api/trading/uta/${account.id}`;
  // The answer 201 does not say that the account can trade yet, so the test waits until it is
  // healthy before an order is prepared.
  await eventually(async () =>
    expect((await system.get('/api/trading/uta')).body).toMatchObject({ utas: [{ health: { status: 'healthy' } }] }),
  );
  expect((await system.get('/api/trading/status')).body).toMatchObject({ available: true, mode: 'pro', modeSource: 'auto', utas: 1 });

  const order = { nerithId: `${account.id}|AAPL`, action: 'BUY', orderType: 'LMT', totalQuantity: '2', lmtPrice: '95' };
  const staged = await callTool(system.uta, 'placeOrder', { ...order, commitMessage: 'Buy the dip' });
  expect(staged).toMatchObject({ source: account.id, committed: { message: 'Buy the dip' } });
  // The agent's tool has only committed the order. The owner reads the hash of what is pending and
  // pushes exactly that.
  const pending = (await system.get(`${uta}/wallet/status`)).body;
  const pushed = await system.post(`${uta}/wallet/push`, { expectedPendingHash: pending.pendingHash });
  expect(pushed).toMatchObject({ status: 200, body: { submitted: [{ status: 'submitted' }], rejected: [] } });
  // The order for 2 at a limit of 95 was submitted but not filled. Moving the price to 95 meets
  // the limit, and after the sync one trade of 2 at 95 is expected.
  await system.post(`/api/simulator/uta/${account.id}/mark-price`, { nativeKey: 'AAPL', price: '95' });
  await system.post(`${uta}/sync`);

  // Takes `get` from whichever system it is given, so the same two questions can be put before the
  // kill and after the restart and the answers compared whole.
  const history = async ({ get }: Pick<typeof system, 'get'>) => [
    (await get(`${uta}/wallet/log`)).body.commits,
    (await get(`${uta}/trade-history`)).body.trades,
  ];
  const before = await history(system);
  expect(before).toMatchObject([[{}, { message: 'Buy the dip' }], [{ side: 'BUY', quantity: '2', price: '95' }]]);
  await system.kill();
  await using next = await startSystem(home.root);
  // The accounts load while the new system starts, so the comparison is repeated until it holds.
  // It is `toEqual` on purpose: a commit or trade that was lost or doubled would differ.
  await eventually(async () => expect(await history(next)).toEqual(before));
  expect((await next.get('/api/trading/config')).body.utas).toEqual([account]);
});

test('the system runs on when nobody can read its messages, ends when its runtime is told to, and leaves nothing behind', async () => {
  await using home = await tempHome();
  await using system = await startSystem(home.root);
  // The output is closed before the account is made, so that the message about the trading service
  // meets a pipe without a reader.
  system.closeOutput();
  await system.post('/api/trading/config/uta', { presetId: 'mock-simulator' }); // starts the trading service, which says so
  await eventually(async () => expect((await system.get('/api/trading/status')).body).toMatchObject({ utas: 1 }));
  // The holder of the runtime's lock is the runtime itself, not the process that the test started.
  // What is expected next is that the outer process ends by its own exit with code 1, not by a
  // signal.
  process.kill((await lockHolder(home.path('state/runtime.lock')))!.pid, 'SIGTERM');
  expect(await system.ended).toEqual([1, null]);
  expect((await readdir(home.path('state'))).filter((name) => name.endsWith('.sock'))).toEqual([]);
});

test('a trading service that dies is told at once, and is started again by itself', async () => {
  await using home = await tempHome();
  await using system = await startSystem(home.root);
  await system.post('/api/trading/config/uta', { presetId: 'mock-simulator' });
  const status = async () => (await system.get('/api/trading/status')).body;
  await eventually(async () => expect(await status()).toMatchObject({ utas: 1 }));
  // SIGKILL cannot be caught, so the service has no chance to say goodbye or tidy up. The others
  // must notice its death themselves.
  process.kill((await lockHolder(accountServiceLock(home.root)))!.pid, 'SIGKILL');
  // This state lasts only until the service is started again, so the polling follows the kill
  // directly.
  await eventually(async () => expect(await status()).toMatchObject({ reason: 'stopped' }));
  expect((await system.get('/api/trading/uta')).body).toMatchObject({ error: 'UTA unavailable', reason: 'stopped' });
  await eventually(async () => expect(await status()).toMatchObject({ utas: 1 }));
  const text = expect.stringMatching(/^The trading service ended unexpectedly on .*, and was started again\. If an order still waited/);
  // The array has one element, so a single death must lead to exactly one notice.
  await eventually(async () => expect((await system.get('/api/notices')).body.notices).toMatchObject([{ text }]));
});
