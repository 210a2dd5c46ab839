/*
 * Drives the adapter host through `openChatService`, where a test decides what each chat platform
 * does. Setting `ready` to a promise holds a start open until the test resolves it, and `refusal`
 * makes a start fail. Results are read from `host.health()`, from what `reconcile` and `reconnect`
 * give, and from what the chat received. Tests about time limits pass a manual clock and must
 * advance it themselves; the others let a few microtasks or one `setImmediate` go by, to reach the
 * exact moment between two steps of the host.
 */
import { setImmediate } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { botToken, openChatService } from '../../test/chat-service.ts';

const statuses = ({ host }: Awaited<ReturnType<typeof openChatService>>) =>
  Object.fromEntries(host.health().adapters.map(({ id, status }) => [id, status]));

// `installEnabledAdapters` passes over an id that the registry does not know, and `health()` then
// calls it degraded from the configuration alone, before and after the start.
test('a bot that lacks a setting holds up nobody', async () => {
  const clock = manualClock();
  await using service = await openChatService({ clock, connectors: { discord: {}, telegram: {}, matrix: {} } });
  service.chat('discord').refusal = new Error('Discord setting botToken is required');
  service.host.installEnabledAdapters();
  expect(statuses(service)).toEqual({ discord: 'starting', telegram: 'starting', matrix: 'degraded' });
  await service.host.start();
  expect(statuses(service)).toEqual({ discord: 'degraded', telegram: 'healthy', matrix: 'degraded' });
  expect(clock.waiting()).toEqual([]);
});

test('a platform that never answers leaves the next its turn', async () => {
  const clock = manualClock();
  await using service = await openChatService({ clock, connectors: { discord: {}, telegram: {} } });
  service.chat('discord').ready = new Promise(() => undefined);
  const starting = service.host.start();
  // Exactly the turn that `start()` grants one platform: at 30,000 ms it moves on to telegram,
  // while discord's own start stays pending.
  await clock.advance(30_000);
  await starting;
  expect(statuses(service)).toEqual({ discord: 'starting', telegram: 'healthy' });
  // Not awaited at once, as that would hang: `stop()` gives discord's unfinished start 2000 ms,
  // and this clock moves only when told to.
  const stopping = service.host.stop();
  await clock.advance(2000);
  await stopping;
});

test('a bot that is just coming up gets what was for it, one that cannot does not', async () => {
  await using service = await openChatService();
  const { promise, resolve } = Promise.withResolvers<void>();
  service.chat().ready = promise;
  void service.host.start();
  const tell = () =>
    service.call('POST', '/v1/uta/fail', { requestId: 'r', connectorId: 'telegram', reason: 'expired', message: 'Too late.' });
  // Left pending on purpose: the call polls while the health says "starting", and the start can't
  // end before `resolve()` below.
  const early = tell();
  await setImmediate();
  resolve();
  expect((await early).status).toBe(200);
  const anew = service.host.reconnect('telegram');
  await setImmediate(); // by now the old one is being stopped
  expect((await tell()).status).toBe(200);
  await anew;
  expect(service.chat().received).toEqual(['Too late.', 'Too late.']);
  // A start that has failed is no longer coming up, so the call reaches the adapter and fails with
  // its error instead of waiting out the ten seconds.
  service.chat().refusal = new Error('fetch failed');
  await service.host.reconnect('telegram').catch(() => undefined);
  expect(await tell()).toEqual({ status: 400, body: { error: 'fetch failed' } });
});

test('of changes that come while a bot is being changed, the last one counts, and nobody reads another outcome', async () => {
  await using service = await openChatService({ connectors: {} });
  const { host } = service;
  const settings = { botToken, ownerUserId: '1' };
  const { promise, resolve } = Promise.withResolvers<void>();
  service.chat().ready = promise;
  const first = host.reconcile('telegram', { enabled: true, settings });
  const joined = host.reconcile('telegram', { enabled: true, settings: { ...settings } });
  // The run has not begun yet, so the second call only replaces its configuration and gets the
  // same promise.
  expect(joined).toBe(first);
  // Two turns are needed: in the first the run starts and awaits its absent predecessor, in the
  // second it sets `begun`. With fewer, the next call would still join `first`.
  await Promise.resolve();
  await Promise.resolve();
  const second = host.reconcile('telegram', { enabled: true, settings: { ...settings, ownerUserId: '2' } });
  // `second` still waits for `first`, so this call overwrites its configuration and shares its
  // result. Owner "2" is therefore never installed, and both callers read "disabled".
  const third = host.reconcile('telegram', { enabled: false, settings });
  resolve();
  expect(await first).toMatchObject({ status: 'healthy', owner: '1' });
  expect(await second).toEqual({ id: 'telegram', enabled: false, status: 'disabled' });
  expect(await third).toEqual(await second);
  expect(await service.chat().say('1', '/status')).toEqual([]);
  await expect(host.reconnect('telegram')).rejects.toThrow('Connector is not enabled: telegram');
});

test('a bot that is switched off while it starts never comes up', async () => {
  await using service = await openChatService();
  const { promise, resolve } = Promise.withResolvers<void>();
  service.chat().ready = promise;
  const starting = service.host.start();
  service.stored.adapters = {};
  const off = service.call('POST', '/v1/connectors/telegram/reconcile');
  await setImmediate(); // by now it waits for the start to see that it is called off
  resolve();
  await starting;
  expect((await off).body).toEqual({ ok: true, adapter: { id: 'telegram', enabled: false, status: 'disabled' } });
  expect(await service.chat().say('1', '/status')).toEqual([]);
});

test('a bot that makes trouble as it stops does not come back with its old owner', async () => {
  await using service = await openChatService({ extras: { stop: () => Promise.reject(new Error(`no luck with ${botToken}`)) } });
  await service.host.start();
  const change = service.host.reconcile('telegram', { enabled: true, settings: { botToken, ownerUserId: '2' } });
  // The host stores the new settings before it throws this error, which is why the reconnect below
  // finds owner "2".
  await expect(change).rejects.toThrow('no luck with [REDACTED]');
  expect(await service.host.reconnect('telegram')).toMatchObject({ owner: '2' });
});

test('what a bot learns holds for its next start', async () => {
  await using service = await openChatService({ connectors: { telegram: { ownerUserId: '' } } });
  await service.host.start();
  const code = /\/link (\S+)/.exec(service.host.health().adapters[0]?.detail ?? '')?.[1];
  await service.chat().say('7', `/link ${code}`);
  // `reconnect` takes the host's configuration in memory, so the owner must have been merged into
  // that and not only stored.
  expect(await service.host.reconnect('telegram')).toMatchObject({ status: 'healthy', owner: '7' });
});
