// Schedules end at the same hour, and platforms slow down a bot that writes too much. The service with its real adapters and clients,
// towards stand-ins that keep to the platforms' limits; time passes by itself.
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import { ConnectorRegistry } from '../src/core/connector-registry.ts';
import { createDeliveryManager } from '../src/core/delivery-manager.ts';
import { noRecorder } from '../src/core/io-journal.ts';
import { createConnectorWorkQueue } from '../src/core/work-queue.ts';
import { openDiscord, openFeishu, openSlack } from './connected-chats.ts';
import { openTelegram } from './telegram-bot.ts';

const platforms = { telegram: openTelegram, discord: openDiscord, slack: openSlack, feishu: openFeishu };

async function openBusyChat(adapterId: keyof typeof platforms) {
  await using opening = new AsyncDisposableStack();
  const clock = eagerClock();
  const chat = opening.use(await platforms[adapterId]({ clock }));
  chat.platform.clock = clock;
  const home = opening.use(await tempHome());
  const registry = new ConnectorRegistry();
  registry.register(chat.registration);
  const { owner } = chat.people;
  const settings = { ...chat.settings, ownerUserId: owner, ...(adapterId === 'telegram' && { chatId: owner }) };
  const manager = createDeliveryManager({
    home: home.root,
    registry,
    configuration: { version: 1, adapters: { [adapterId]: { enabled: true, settings } } },
    startedAt: '2030-01-01T00:00:00.000Z',
    recorder: noRecorder,
    queue: createConnectorWorkQueue({ home: home.root }),
    patchAdapter: async () => undefined,
    clock,
  });
  opening.defer(() => manager.stop());
  await manager.host.start();
  await expect.poll(() => manager.host.health().status).toBe('healthy');
  await expect.poll(() => manager.host.health().adapters[0]?.status).toBe('healthy');
  const opened = opening.move();
  return {
    ...manager,
    chat,
    clock,
    report: (title: string) => manager.inbox.enqueue({ id: title, createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title, body: '' }),
    answer: (text: string, phase: 'progress' | 'final' = 'final', conversationId = 'c') =>
      manager.ownerChat.send({ id: text, adapterId, conversationId, phase, text }),
    [Symbol.asyncDispose]: () => opened.disposeAsync(),
  };
}

describe.each(Object.keys(platforms) as (keyof typeof platforms)[])('%s', (id) => {
  test('25 reports at once all arrive, in order, and an answer to the owner before those that wait', async () => {
    await using service = await openBusyChat(id);
    const titles = Array.from({ length: 25 }, (_, n) => `Report ${n}`);
    for (const title of titles) service.report(title);
    await service.answer('The answer');
    const received = () => service.chat.received().map((text) => /Report \d+|The answer/.exec(text)?.[0]);
    expect(received().length).toBeLessThan(5);
    await expect.poll(received).toHaveLength(26);
    expect(received().filter((text) => text !== 'The answer')).toEqual(titles);
    expect(service.host.health().status).toBe('healthy');
  });

  test('an answer waits for minutes when the platform says so, and what somebody waits for fails at once', async () => {
    await using service = await openBusyChat(id);
    const { platform } = service.chat;
    platform.rateLimitedSends = 3;
    platform.retryAfterSeconds = 90;
    const since = service.clock.elapsed();
    await service.answer('The answer');
    expect(service.clock.elapsed() - since).toBeGreaterThanOrEqual(270_000);
    platform.rateLimitedSends = 1;
    await expect(service.host.callAdapter(id, (adapter) => adapter.sendOwnerText('too late'))).rejects.toThrow(/./);
    expect(service.chat.received()).toEqual(['The answer']);
  });
});

test.for(Object.keys(platforms) as (keyof typeof platforms)[])(
  '%s: what is ready while the bot has no network arrives once it is back, also when he pressed "Reconnect" meanwhile',
  async (id) => {
    await using service = await openBusyChat(id);
    const { chat, host } = service;
    const status = () => host.health().adapters[0]?.status;
    const back = chat.platform.loseNetwork();
    await expect.poll(status).toBe('degraded');
    service.report('Report');
    const answered = service.answer('The answer');
    await expect(host.callAdapter(id, (adapter) => adapter.sendOwnerText('page'))).rejects.toThrow('is not ready');
    await host.reconnect(id).catch(() => undefined);
    expect(chat.received()).toEqual([]);
    back();
    await answered;
    await expect.poll(() => chat.received()).toEqual(['The answer', expect.stringContaining('Report')]);
    await service.answer('Another answer', 'final', 'd');
    expect(chat.received()).toHaveLength(3);
    expect(status()).toBe('healthy');
  },
);

test.for([
  ['telegram', { draftPauseSeconds: 2 }],
  ['feishu', { rateLimitedSends: 1, retryAfterSeconds: 60 }],
] as const)('on %s an answer waits for nothing that was said on the way', async ([id, limits]) => {
  await using service = await openBusyChat(id);
  Object.assign(service.chat.platform, limits);
  const since = service.clock.elapsed();
  const said = Array.from({ length: 8 }, (_, n) => service.answer(`Step ${n}`, 'progress'));
  await said[0]?.catch(() => undefined); // it is on its way
  await service.answer('Done');
  await Promise.allSettled(said);
  expect(service.clock.elapsed() - since).toBeLessThan(2000);
  expect(service.chat.received().at(-1)).toBe('Done');
});
