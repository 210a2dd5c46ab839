import type { BrokerHealthInfo } from '@corvask/uta-protocol/account-summary.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { BrokerConnectionEvent } from '@corvask/uta-protocol/broker.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { BrokerConnection } from './broker-connection.ts';
import { MockBroker } from './brokers/mock/mock-broker.ts';

const SECOND = 1000;

function connection({
  tier = 'trading' as const,
  broker = new MockBroker({ label: 'Paper' }),
}: { tier?: 'trading' | 'data'; broker?: MockBroker } = {}) {
  const clock = manualClock();
  const lines: string[] = [];
  const notices: BrokerHealthInfo[] = [];
  const log = (line: string) => lines.push(line);
  let tell: ((event: BrokerConnectionEvent) => void) | null = null;
  Object.assign(broker, { setConnectionStateListener: (listener: typeof tell) => (tell = listener) });
  const link = new BrokerConnection({
    broker,
    tier,
    clock,
    log: { info: log, warn: log },
    onHealthChange: (info) => notices.push(info),
    onReached: async () => {},
  });
  return { link, broker, clock, lines, notices, transport: (event: BrokerConnectionEvent) => tell?.(event) };
}

const read = (link: BrokerConnection, broker: MockBroker) =>
  link
    .callBroker(() => broker.getPositions())
    .then(
      () => 'read',
      (error: BrokerError) => error.code,
    );

async function reads(count: number, link: BrokerConnection, broker: MockBroker) {
  const outcomes: string[] = [];
  for (let index = 0; index < count; index += 1) outcomes.push(await read(link, broker));
  return outcomes;
}

test('a funded account climbs to its private data, a data account stops before it', async () => {
  const funded = connection();
  await funded.link.connect();
  expect(funded.link.getHealthInfo()).toMatchObject({ status: 'healthy', reach: 'readable', tier: 'trading', connecting: false });
  expect(funded.lines).toEqual(['UTA[mock-paper]: connecting (target readable)…', 'UTA[mock-paper]: readable (trading) in 0.0s']);
  const data = connection({ tier: 'data' });
  await data.link.connect();
  expect([data.link.health, data.link.reach, data.broker.callCount('getAccount')]).toEqual(['healthy', 'connected', 0]);
});

test('a read waits a moment for a slow connect, then fails fast', async () => {
  const { link, broker, clock } = connection();
  const opened = Promise.withResolvers<void>();
  broker.init = () => opened.promise;
  void link.connect();
  const early = read(link, broker);
  await clock.advance(1499);
  expect(link.getHealthInfo()).toMatchObject({ status: 'healthy', connecting: true });
  expect(broker.callCount('getPositions')).toBe(0);
  await clock.advance(1);
  expect(await early).toBe('CONNECTING');
  const late = read(link, broker);
  opened.resolve();
  expect(await late).toBe('read');
});

test('failures in a row make an account degraded, then offline, and only a probe brings it back', async () => {
  const { link, broker, clock, notices } = connection();
  await link.connect();
  broker.setFailMethod('getPositions');
  broker.setFailMethod('getAccount');
  expect([await reads(2, link, broker), link.health]).toEqual([['UNKNOWN', 'UNKNOWN'], 'healthy']);
  await read(link, broker);
  expect([link.health, clock.waiting()]).toEqual(['degraded', [5 * SECOND]]);
  await reads(3, link, broker);
  expect(link.getHealthInfo()).toMatchObject({ status: 'offline', consecutiveFailures: 6, recovering: true });

  expect([await read(link, broker), broker.callCount('getPositions')]).toEqual(['CONNECTING', 6]);
  const pauses: number[] = [];
  for (let attempt = 0; attempt < 6; attempt += 1) {
    const [pause = 0] = clock.waiting();
    pauses.push(pause / SECOND);
    await clock.advance(pause);
  }
  expect(pauses).toEqual([5, 10, 20, 40, 60, 60]);
  expect(link.getHealthInfo()).toMatchObject({ status: 'offline', reach: 'connected', consecutiveFailures: 6 });

  broker.clearFailMethod('getAccount');
  broker.clearFailMethod('getPositions');
  link.nudgeRecovery();
  await clock.advance(0);
  expect(link.getHealthInfo()).toMatchObject({ status: 'healthy', consecutiveFailures: 0, recovering: false });
  expect([await read(link, broker), clock.waiting()]).toEqual(['read', []]);
  expect(notices.at(-1)?.status).toBe('healthy');
});

test('a second question tells within seconds that a broker fails; one slow answer does not, nor a broker that is always slow', async () => {
  const { link, broker, clock } = connection();
  await link.connect();
  const isFailing = () => link.getHealthInfo().failingSince !== undefined;
  const answerAfter = (seconds: number, method: 'getPositions' | 'getAccount') => {
    const answer = broker[method].bind(broker);
    Object.assign(broker, { [method]: () => new Promise((resolve) => void clock.after(seconds * SECOND, () => resolve(answer()))) });
  };
  const readWhileWatching = async (seconds: number) => {
    const reading = read(link, broker);
    const failingSeconds: number[] = [];
    for (let second = 1; second <= seconds; second += 1) {
      await clock.advance(SECOND);
      if (isFailing()) failingSeconds.push(second);
    }
    return { answer: await reading, failingSeconds };
  };
  answerAfter(15, 'getPositions');
  expect(await readWhileWatching(15)).toEqual({ answer: 'read', failingSeconds: [] });
  answerAfter(15, 'getAccount');
  for (let round = 0; round < 3; round += 1) expect(await readWhileWatching(30)).toEqual({ answer: 'read', failingSeconds: [] });

  const other = connection();
  await other.link.connect();
  other.broker.getPositions = () => new Promise(() => {});
  other.broker.getAccount = () => new Promise(() => {});
  void read(other.link, other.broker);
  await other.clock.advance(8 * SECOND);
  expect(other.link.getHealthInfo()).toMatchObject({ failingSince: expect.any(Date), status: 'healthy' });
  other.broker.getAccount = () => Promise.reject(new Error('The broker refuses the key'));
  expect(await other.link.callBroker(() => other.broker.getAccount()).catch(() => 'refused')).toBe('refused');
  await other.clock.advance(0);
  expect(other.link.getHealthInfo()).toMatchObject({ failingSince: expect.any(Date), lastError: 'The broker refuses the key' });
  expect(await other.link.callBroker(async () => 'read')).toBe('read');
  expect(other.link.getHealthInfo().failingSince).toBeUndefined();
});

test('only a lost question about the market counts as a failure', async () => {
  const { link } = connection();
  await link.connect();
  const ask = (refusal: string) => expect(link.callThatMayBeRefused(() => Promise.reject(new Error(refusal)))).rejects.toThrow(refusal);
  for (let count = 0; count < 7; count += 1) await ask('no such symbol');
  expect(link.getHealthInfo()).toMatchObject({ status: 'healthy', consecutiveFailures: 0 });
  for (let count = 0; count < 6; count += 1) await ask('fetch failed');
  expect(link.health).toBe('offline');
});

test('what an engine knows by itself does not hide that the broker refuses', async () => {
  const { link, broker } = connection();
  await link.connect();
  broker.getPositions = () => Promise.reject(new BrokerError('NETWORK', 'The broker refuses the key'));
  for (let round = 0; round < 3; round += 1) {
    await read(link, broker);
    await link.callThatMayStayLocal(() => broker.searchContracts('AAPL'));
    await link.callThatMayBeRefused(async () => undefined); // the orders of an exchange that lists one market at a time
  }
  expect(link.getHealthInfo()).toMatchObject({ status: 'degraded', lastError: 'The broker refuses the key' });
  await link.close();
});

test('an account that cannot reach its broker says so and tries again', async () => {
  const { link, broker, clock, lines } = connection();
  broker.setFailMethod('init');
  await expect(link.connect()).rejects.toMatchObject({ code: 'NETWORK', message: 'MockBroker[mock-paper]: simulated init failure' });
  expect(link.getHealthInfo()).toMatchObject({ status: 'offline', reach: 'down', consecutiveFailures: 6, recovering: true });
  await clock.advance(5 * SECOND);
  expect(lines.at(-1)).toBe(
    'UTA[mock-paper]: recovery attempt 1 reached "down" (target "readable"): MockBroker[mock-paper]: simulated init failure',
  );
  link.nudgeRecovery();
  link.nudgeRecovery();
  await clock.advance(0);
  expect([broker.callCount('init'), clock.waiting()]).toEqual([3, [5 * SECOND]]);
  broker.clearFailMethod('init');
  await clock.advance(5 * SECOND);
  expect([link.health, lines.at(-1)]).toEqual(['healthy', 'UTA[mock-paper]: auto-recovery succeeded (readable)']);
});

test('a quote does not end the way back to the private data', async () => {
  const { link, broker, clock } = connection();
  broker.setFailMethod('getAccount');
  await link.connect();
  expect(link.getHealthInfo()).toMatchObject({ status: 'degraded', reach: 'connected', recovering: true });
  for (let second = 0; second < 4; second += 1) {
    expect(await read(link, broker)).toBe('read');
    expect(link.getHealthInfo()).toMatchObject({ status: 'degraded', recovering: false });
    await clock.advance(SECOND);
  }
  broker.clearFailMethod('getAccount');
  await clock.advance(SECOND);
  expect(link.health).toBe('healthy');
});

test('a dead transport takes the account down until it climbs again', async () => {
  const { link, broker, clock, transport } = connection();
  await link.connect();
  const answer = Promise.withResolvers<void>();
  const begun = link.callBroker(() => answer.promise);
  transport({ state: 'dead' });
  answer.resolve();
  await begun;
  expect(link.getHealthInfo()).toMatchObject({
    status: 'offline',
    consecutiveFailures: 6,
    recovering: true,
    lastError: 'Broker transport reported a dead connection',
  });
  transport({ state: 'alive' });
  expect(broker.callCount('init')).toBe(1);
  transport({ state: 'restored' });
  await clock.advance(0);
  expect([link.health, broker.callCount('init')]).toEqual(['healthy', 2]);
});

test('the first connect decides, whatever the transport said meanwhile', async () => {
  const { link, broker, transport } = connection();
  const opened = Promise.withResolvers<void>();
  broker.init = () => opened.promise;
  const connected = link.connect();
  transport({ state: 'dead', error: 'no' });
  expect(link.health).toBe('offline');
  opened.resolve();
  await connected;
  expect(link.getHealthInfo()).toMatchObject({ status: 'healthy', consecutiveFailures: 0 });
});

test('wrong credentials disable an account for good', async () => {
  const { link, broker, clock, transport } = connection();
  // A broker pack brings its own error class.
  broker.init = () => Promise.reject(Object.assign(new Error('bad key'), { name: 'BrokerError', permanent: true }));
  await expect(link.connect()).rejects.toMatchObject({ code: 'CONFIG', message: 'bad key' });
  await expect(link.callBroker(() => broker.getPositions())).rejects.toThrow(
    'Account "Paper" is disabled due to configuration error: bad key',
  );
  link.nudgeRecovery();
  transport({ state: 'dead' });
  await clock.advance(600 * SECOND);
  expect([link.health, link.disabled, clock.waiting(), broker.callCount('getPositions')]).toEqual(['offline', true, [], 0]);
});

test('after closing nothing reaches the broker', async () => {
  const { link, broker, clock, transport } = connection();
  broker.setFailMethod('init');
  await link.connect().catch(() => undefined);
  await link.close();
  transport({ state: 'restored' });
  link.nudgeRecovery();
  await clock.advance(600 * SECOND);
  expect(await read(link, broker)).toBe('CONNECTING');
  expect(broker.calls().map(({ method }) => method)).toEqual(['init', 'close']);
});
