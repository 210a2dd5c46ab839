// The broker engines as an owner gets them: made into a pack, installed into a running system, and traded on, with a stand-in in the
// broker's place.
import { systemClock } from '@corvask/base/clock.ts';
import { alpacaExchange, alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import { ibkrGateway } from '@corvask/testing/ibkr-gateway.ts';
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import { outsideWorld } from '@corvask/testing/outside-world.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { countedAnswers } from '@corvask/uta-broker-ccxt/stand-ins/request-limits-fixture.ts';
import { expect, test } from 'vitest';
import { getCurrentVersion } from '#src/core/version.ts';
import { packHost } from './pack-host.ts';
import { startSystem } from './servers.ts';

type System = Awaited<ReturnType<typeof startSystem>>;

const accounts = async ({ get }: System) => (await get('/api/trading/uta')).body;
const untilHealthy = (system: System) =>
  eventually(async () => expect(await accounts(system)).toMatchObject({ utas: [{ health: { status: 'healthy', connecting: false } }] }));

interface FoundContract {
  contract: { currency: string; nerithId: string };
}

interface Venue extends AsyncDisposable {
  engine: 'ccxt' | 'alpaca' | 'ibkr';
  env: Record<string, string>;
  preset: { presetId: string; presetConfig: object };
  symbol: string;
  /** The next order arrives, but no answer comes until the promise is settled. */
  holdAnswer: (until: Promise<void>) => void;
  orderStates: () => string[];
}

async function okxVenue(): Promise<Venue> {
  const okx = okxExchange({ demo: true });
  const world = await outsideWorld(countedAnswers('okx', systemClock, okx.answer));
  return {
    engine: 'ccxt',
    env: world.env,
    preset: { presetId: 'okx', presetConfig: { mode: 'demo', ...okxKeys } },
    symbol: 'SOL',
    holdAnswer: (until) => okx.delayAnswer(/POST trade\/order/, until),
    orderStates: () => okx.orders.map(({ state }) => state),
    [Symbol.asyncDispose]: () => world[Symbol.asyncDispose](),
  };
}

async function alpacaVenue(): Promise<Venue> {
  const alpaca = alpacaExchange();
  const world = await outsideWorld(alpaca.answer);
  return {
    engine: 'alpaca',
    env: world.env,
    preset: { presetId: 'alpaca', presetConfig: { mode: 'paper', ...alpacaKeys } },
    symbol: 'AAPL',
    holdAnswer: (until) => alpaca.delayAnswer(/POST orders/, until),
    orderStates: () => alpaca.orders.map(({ status }) => status),
    [Symbol.asyncDispose]: () => world[Symbol.asyncDispose](),
  };
}

async function gatewayVenue(): Promise<Venue> {
  const gateway = await ibkrGateway();
  return {
    engine: 'ibkr',
    env: {},
    preset: { presetId: 'ibkr-tws', presetConfig: { port: gateway.port } },
    symbol: 'AAPL',
    holdAnswer: () => gateway.fail({ request: 'order', act: 'silence', when: 'after' }),
    orderStates: () => gateway.orders.map(({ status }) => (status === 'Cancelled' ? 'canceled' : status.toLowerCase())),
    [Symbol.asyncDispose]: () => gateway[Symbol.asyncDispose](),
  };
}

test.for([
  ['ccxt', okxVenue],
  ['alpaca', alpacaVenue],
  ['ibkr', gatewayVenue],
] as const)('an owner installs the pack of %s and trades, and an order outlives kill -9', async ([, open]) => {
  await using home = await tempHome();
  await using venue = await open();
  const { engine, env, preset, symbol } = venue;
  await using host = await packHost({ version: getCurrentVersion() });
  await host.publishOwn(engine);
  const start = () => startSystem(home.root, { ...env, ...host.env, BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '0' });
  await using system = await start();

  const installed = await system.post(`/api/trading/config/broker-packs/${engine}/install`);
  expect(installed.body).toMatchObject({ installed: true, source: 'downloaded' });
  const { id } = (await system.post('/api/trading/config/uta', preset)).body;
  await untilHealthy(system);

  const uta = `/api/trading/uta/${id}`;
  // The search leaves out what an account doesn't tell in time. An exchange lists a coin for each money that it sells it for.
  const { contract } = await eventually(async () => {
    const { results } = (await system.get(`/api/trading/contracts/search?pattern=${symbol}`)).body as { results: FoundContract[] };
    return results.find((found) => ['USD', 'USDT'].includes(found.contract.currency)) ?? expect.unreachable();
  });
  const buy = { nerithId: contract.nerithId, action: 'BUY', message: 'Buy' };
  const bought = await system.post(`${uta}/wallet/place-order`, { ...buy, orderType: 'MKT', totalQuantity: '2' });
  expect(bought.body).toMatchObject({ submitted: [{ status: 'filled', filledQty: '2', filledPrice: '100' }] });
  const { positions } = (await system.get(`${uta}/positions`)).body;
  expect(positions).toMatchObject([{ quantity: '2', avgCost: '100', contract: { symbol } }]);

  // The order arrives, and everything here dies before it hears of it.
  const died = Promise.withResolvers<void>();
  venue.holdAnswer(died.promise);
  const limit = { ...buy, orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' };
  const pushing = system.post(`${uta}/wallet/place-order`, limit).catch(() => undefined);
  await eventually(() => expect(venue.orderStates()).toHaveLength(2));
  await system.kill();
  died.resolve();
  await pushing;

  await using next = await start();
  await untilHealthy(next);
  const waiting = async () => (await next.get(`${uta}/orders`)).body.orders;
  await eventually(async () => expect(await waiting()).toMatchObject([{ orderState: { status: 'Submitted' } }]));
  const [{ orderId }] = await waiting();
  const cancelled = await next.post(`${uta}/wallet/cancel-order`, { orderId, message: 'Not now' });
  expect(cancelled.body.submitted).toMatchObject([{ status: 'cancelled' }]);
  expect(venue.orderStates()).toEqual(['filled', 'canceled']);
});
