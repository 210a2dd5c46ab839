// The ccxt engine as an owner gets it: made into a pack, installed into a running system, and traded on, with the internet's
// OKX played by a stand-in.
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import { outsideWorld } from '@corvask/testing/outside-world.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { getCurrentVersion } from '#src/core/version.ts';
import { packHost } from './pack-host.ts';
import { startSystem } from './servers.ts';

type System = Awaited<ReturnType<typeof startSystem>>;

const patience = { timeout: 30_000, interval: 200 };
const accounts = async ({ get }: System) => (await get('/api/trading/uta')).body;
const untilHealthy = (system: System) =>
  vi.waitFor(
    async () => expect(await accounts(system)).toMatchObject({ utas: [{ health: { status: 'healthy', connecting: false } }] }),
    patience,
  );

test('an owner installs the pack and trades, and an order outlives kill -9', { timeout: 120_000 }, async () => {
  await using home = await tempHome();
  const okx = okxExchange({ demo: true });
  await using world = await outsideWorld(okx.answer);
  await using host = await packHost({ version: getCurrentVersion() });
  await host.publishOwn('ccxt');
  const start = () => startSystem(home.root, { ...world.env, ...host.env, BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '0' });
  await using system = await start();

  const installed = await system.post('/api/trading/config/broker-packs/ccxt/install');
  expect(installed.body).toMatchObject({ installed: true, source: 'downloaded' });
  const preset = { presetId: 'okx', presetConfig: { mode: 'demo', ...okxKeys } };
  const { id } = (await system.post('/api/trading/config/uta', preset)).body;
  await untilHealthy(system);

  const uta = `/api/trading/uta/${id}`;
  const buy = { nerithId: `${id}|SOL/USDT`, action: 'BUY', message: 'Buy' };
  const bought = await system.post(`${uta}/wallet/place-order`, { ...buy, orderType: 'MKT', totalQuantity: '2' });
  expect(bought.body).toMatchObject({ submitted: [{ status: 'filled', filledQty: '2', filledPrice: '100' }] });
  const { positions } = (await system.get(`${uta}/positions`)).body;
  expect(positions).toMatchObject([{ quantity: '2', avgCost: '100', contract: { symbol: 'SOL' } }]);

  // The order arrives, and everything here dies before it hears of it.
  const died = Promise.withResolvers<void>();
  okx.hold(/POST trade\/order/, died.promise);
  const limit = { ...buy, orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' };
  const pushing = system.post(`${uta}/wallet/place-order`, limit).catch(() => undefined);
  await vi.waitFor(() => expect(okx.orders).toHaveLength(2), patience);
  await system.kill();
  died.resolve();
  await pushing;

  await using next = await start();
  await untilHealthy(next);
  const waiting = async () => (await next.get(`${uta}/orders`)).body.orders;
  await vi.waitFor(async () => expect(await waiting()).toMatchObject([{ orderState: { status: 'Submitted' } }]), patience);
  const [{ orderId }] = await waiting();
  const cancelled = await next.post(`${uta}/wallet/cancel-order`, { orderId, message: 'Not now' });
  expect(cancelled.body.submitted).toMatchObject([{ status: 'cancelled' }]);
  expect(okx.orders.map(({ state }) => state)).toEqual(['filled', 'canceled']);
});
