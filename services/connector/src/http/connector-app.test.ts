/*
 * Calls the connector's HTTP routes on a service opened for each test and checks the HTTP answer,
 * what the chats received and the stages in the journal. Reports and owner-chat messages are
 * answered before they are delivered, so their effects are polled for, while an answer to a
 * request is sent before the response and can be checked at once. A test makes a chat fail by
 * setting its `refusal` and moves timers with a manual clock.
 */
import { randomBytes } from 'node:crypto';
import { projectHeaders } from '@corvask/base/project-header.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { attachmentOf } from '../../test/adapter-suite.ts';
import { botToken, openChatService } from '../../test/chat-service.ts';

/**
 * Tests that need several deliveries give each report its own id, because a repeated `e1` is
 * accepted again but not delivered again.
 */
const notification = { id: 'e1', createdAt: '2030-01-01T00:00:00.000Z', workspaceId: 'w', title: 'Weekly', body: 'All is well' };

async function running(...options: Parameters<typeof openChatService>) {
  const service = await openChatService(...options);
  await service.host.start();
  return service;
}

test('a report reaches every bot that wants reports, whatever the others do', async () => {
  await using service = await running({ connectors: { discord: {}, telegram: {}, slack: { inboxPush: false } } });
  // With the bot token inside the reason, both the journal and the error answer below show whether
  // it is redacted.
  service.chat('discord').refusal = new Error(`no luck with ${botToken}`);
  // Random bytes as hex make 1,000,000 characters a file. Five of them come to about 6.7 million
  // characters in base64, which still fits the 8,388,608 bytes that the route reads.
  const attachments = Array.from({ length: 5 }, (_, n) => attachmentOf(`${n}.md`, randomBytes(500_000).toString('hex')));
  const { status, body } = await service.call('POST', '/v1/notifications/inbox', { ...notification, attachments });
  expect([status, body]).toEqual([202, { accepted: true, deliveryId: expect.stringMatching(/^delivery-/) }]);
  expect((await service.call('POST', '/v1/notifications/inbox', notification)).status).toBe(202); // the runtime has heard no answer
  await expect
    .poll(() => service.chat().received)
    .toEqual([expect.stringContaining('All is well'), ...attachments.map(({ filename }) => `file ${filename}`)]);
  await expect.poll(() => service.stages()).toContain('delivery.failed no luck with [REDACTED]');
  expect(service.stages()).toContain('delivery.skipped inbox-push-disabled');
  expect(service.chat('slack').received).toEqual([]);

  // A test message goes out on request even where `inboxPush` is off, so Slack gets this one
  // though it skipped the report.
  expect((await service.call('POST', '/v1/connectors/slack/test')).body).toEqual({
    ok: true,
    probeId: expect.stringMatching(/^connector-probe-\w{8}$/),
  });
  expect(service.chat('slack').received).toEqual([expect.stringContaining('Your Brivora Connector Service is working.')]);
  expect(await service.call('POST', '/v1/connectors/discord/test')).toEqual({ status: 400, body: { error: 'no luck with [REDACTED]' } });
  // One text and five files: the second post of `e1` added nothing here.
  expect(service.chat().received).toHaveLength(6);
});

test('a chat that takes messages again hears how many have not arrived there', async () => {
  const clock = manualClock();
  await using service = await running({ clock });
  service.chat().refusal = new Error('away');
  const answer = { id: 'a1', adapterId: 'telegram', conversationId: 'c', phase: 'final', source: 'conversation', text: 'Sold' };
  await service.call('POST', '/v1/notifications/inbox', notification);
  await service.call('POST', '/v1/notifications/owner-chat', answer);
  await expect.poll(() => service.stages().filter((stage) => stage === 'delivery.failed away')).toHaveLength(2);
  // The chat still refuses during this first minute. The minute after the refusal is lifted brings
  // the notice, which counts both failures: one report and one answer make 2.
  await clock.advance(60_000);
  service.chat().refusal = undefined;
  await clock.advance(60_000);
  await expect.poll(() => service.chat().received).toEqual([expect.stringMatching(/^2 messages of Brivora did not arrive here/)]);
  await clock.advance(3_600_000);
  expect(service.chat().received).toHaveLength(1);
});

test('a chat hears after a restart what has not arrived there before', async () => {
  await using home = await tempHome();
  const clock = manualClock();
  let isConnected = false;
  const extras = { isConnected: () => isConnected };
  const send = (service: Awaited<ReturnType<typeof running>>, id: string, kept = { 'x-brivora-kept': '1' }) =>
    service.call('POST', '/v1/notifications/inbox', { ...notification, id }, kept);
  {
    // The inner block disposes of the first service before the second opens on the same home, so
    // the count at the end must come from what was stored there.
    await using service = await running({ home, clock, extras });
    // With the kept header and no connection, the report stays with the runtime, and `cutOff`
    // names the chat that has yet to get it.
    for (const id of ['kept by the runtime', 'sent later']) expect((await send(service, id)).body.cutOff).toEqual(['telegram']);
    await clock.advance(50_000);
    expect(service.chat().received).toEqual([]);
    isConnected = true;
    // Sending it again under the same id now delivers it, which takes it off the count. Of the
    // three ids, `kept by the runtime` and `refused` remain, hence the 2 at the end.
    await send(service, 'sent later');
    await expect.poll(() => service.chat().received).toHaveLength(1);
    service.chat().refusal = new Error('away');
    await send(service, 'refused');
    await expect.poll(service.stages).toContain('delivery.failed away');
  }
  await using service = await running({ home, clock, extras });
  // The clock may advance only after the restarted service has set its one-minute timer; moved
  // earlier, it would pass before there is anything to fire.
  await expect.poll(() => clock.waiting()).toContain(60_000);
  await clock.advance(60_000);
  await expect.poll(() => service.chat().received).toEqual([expect.stringMatching(/^2 messages of Brivora did not arrive here/)]);
});

test('a chat misses nothing before it is linked', async () => {
  const clock = manualClock();
  await using service = await running({ clock, connectors: { telegram: { ownerUserId: '', chatId: '' } } });
  const { host, chat, stages } = service;
  const failures = () => stages().filter((stage) => stage.startsWith('delivery.failed'));
  await service.call('POST', '/v1/notifications/inbox', notification);
  await expect.poll(failures).toEqual(['delivery.failed Memory owner is not linked']);
  await chat().say('7', /\/link \S+/.exec(host.health().adapters[0]?.detail ?? '')![0]);
  chat().refusal = new Error('away');
  await service.call('POST', '/v1/notifications/inbox', { ...notification, id: 'e2' });
  await expect.poll(failures).toHaveLength(2);
  chat().refusal = undefined;
  await clock.advance(60_000);
  // Two deliveries failed but the notice speaks of one message: `e1` failed before the link and
  // does not count, `e2` failed after it and does.
  await expect.poll(() => chat().received).toEqual([expect.stringMatching(/^A message of Brivora did not arrive here/)]);
});

test('the journal has each report that was accepted, also while there is no chat for it', async () => {
  await using service = await running({ connectors: {} });
  expect((await service.call('POST', '/v1/notifications/inbox', notification)).status).toBe(202);
  await expect.poll(service.stages).toEqual(['notification.received']);
});

test('an answer that can wait at the runtime is taken only while there is a way to the chat', async () => {
  let isConnected = false;
  await using service = await running({ extras: { isConnected: () => isConnected } });
  const kept = { 'x-brivora-kept': '1' };
  const answer = { id: 'a1', adapterId: 'telegram', conversationId: 'c', phase: 'final', source: 'conversation', text: 'Done' };
  const send = async () => (await service.call('POST', '/v1/notifications/owner-chat', answer, kept)).status;
  expect(await send()).toBe(503);
  expect(service.chat().received).toEqual([]);
  isConnected = true;
  expect([await send(), await send()]).toEqual([202, 202]);
  await expect.poll(() => service.chat().received).toEqual(['Done']);

  const report = async (headers: Record<string, string>) =>
    (await service.call('POST', '/v1/notifications/inbox', notification, headers)).body;
  isConnected = false;
  // Unlike an answer, a report is accepted while a chat is cut off, since it can have other chats
  // to go to. `cutOff` lists those for which the runtime has to send it again.
  expect(await report(kept)).toMatchObject({ accepted: true, cutOff: ['telegram'] });
  isConnected = true;
  // The first post queued nothing for `e1`, so this one is no repeat and gets delivered. The
  // remaining header limits it to the chat that still lacks the report.
  expect(await report({ ...kept, 'x-brivora-remaining': 'telegram' })).not.toHaveProperty('cutOff');
  await expect.poll(() => service.chat().received).toEqual(['Done', expect.stringContaining('All is well')]);
});

test('many reports at once all arrive, and no more are taken on than fit into memory', async () => {
  // Holds each delivery open until the test calls `resolve`, so accepted reports pile up in
  // memory.
  const { promise, resolve } = Promise.withResolvers<void>();
  let sent = 0;
  const deliver = async () => {
    await promise;
    sent += 1;
  };
  await using service = await running({ extras: { deliver } });
  let id = 0;
  const send = async (body: string) =>
    (await service.call('POST', '/v1/notifications/inbox', { ...notification, id: String((id += 1)), body })).status;
  for (let n = 0; n < 30; n += 1) expect(await send('short')).toBe(202);
  // A body of 7.5 million characters fits one request. Seven of them hold 52.5 million; an eighth
  // would make 60 million and is answered 503, while a short report still fits.
  const long = 'x'.repeat(7_500_000);
  for (let n = 0; n < 7; n += 1) expect(await send(long)).toBe(202);
  expect([await send(long), await send('short')]).toEqual([503, 202]);
  resolve();
  // 30 short, 7 long and 1 more short report were accepted, which makes 38; the refused one is not
  // sent.
  await expect.poll(() => sent).toBe(38);
  expect(await send(long)).toBe(202);
});

test('what the owner types waits for the runtime, each message once', async () => {
  await using service = await running();
  await service.chat().say('2', 'let me in');
  await service.chat().say('1', 'How is the market?');
  const { body } = await service.call('POST', '/v1/inbound/claim');
  expect(body).toEqual({
    claimId: expect.any(String),
    messages: [
      { connectorId: 'telegram', userId: '1', chatId: 'chat-1', text: 'How is the market?', queueId: expect.stringMatching(/^in-/) },
    ],
  });
  const itemIds = [body.messages[0].queueId, 7, ''];
  const settle = (how: string, given: unknown) => service.call('POST', `/v1/inbound/${body.claimId}/${how}`, given);
  // Counting is itself a claim: what it returns is lent out for the length of a lease and does not
  // show in the next count.
  const waiting = async () => (await service.call('POST', '/v1/inbound/claim')).body.messages.length;
  // A body without a usable list settles nothing yet is answered 200, so the message stays lent
  // and the next count is 0.
  for (const nothing of ['no JSON', [], { itemIds: 'x' }])
    expect(await settle('release', nothing)).toEqual({ status: 200, body: { ok: true } });
  expect(await waiting()).toBe(0);
  await settle('release', { itemIds });
  expect(await waiting()).toBe(1);

  // He links the bot to another account, whose messages must not count as his.
  await service.chat().say('1', 'Sell all');
  await service.requests.enqueueUtaRequest('telegram', { action: 'push', utaId: 'paper', pendingHash: 'h' });
  service.stored.adapters = { telegram: { enabled: true, settings: { botToken, ownerUserId: '2', chatId: 'chat-2' } } };
  await service.call('POST', '/v1/connectors/telegram/reconcile');
  await service.chat().say('2', 'Buy');
  // `Sell all` and the UTA push were queued under the former owner and not lent to anyone, so
  // their absence shows that the change of account withdrew them.
  expect((await service.call('POST', '/v1/inbound/claim')).body.messages).toMatchObject([{ text: 'Buy' }]);
  expect((await service.call('POST', '/v1/actions/uta/claim')).body.requests).toEqual([]);
});

test('requests wait under their own ids, and a full queue refuses more', async () => {
  await using service = await openChatService({
    extras: {
      // Everything is queued from the adapter's own start, which runs when `reconnect` is called
      // below, as this test does not start the host itself.
      async start(_, { commands, enqueueArtifactRequest, enqueueUtaRequest, forwardOwnerText }) {
        commands.register('file', async ({ reply }) => reply(await enqueueArtifactRequest({ entryId: 'e1', docIndex: 2 })));
        commands.register('uta', async ({ reply }) => reply(await enqueueUtaRequest({ action: 'review' })));
        await forwardOwnerText({ userId: '1', text: 'twice', eventId: '5' });
        // The event id becomes part of the queue id `in-telegram-5`, so the repeat finds it
        // waiting already and is dropped.
        await forwardOwnerText({ userId: '1', text: 'twice', eventId: '5' });
        await forwardOwnerText({ userId: '1', text: 'x'.repeat(32_769) });
        // Indexes 0 to 19 fill the 20 places for artifacts. The UTA request still gets in, because
        // each kind is counted separately.
        for (let n = 0; n < 20; n += 1) await enqueueArtifactRequest({ entryId: 'e1', docIndex: n });
        await enqueueUtaRequest({ action: 'review' });
        await expect(enqueueArtifactRequest({ entryId: 'e1', docIndex: 20 })).rejects.toThrow(
          'Connector artifact queue is full. Try again.',
        );
        await expect(enqueueUtaRequest({ action: 'push', utaId: 'paper' })).rejects.toThrow('pendingHash is required');
      },
    },
  });
  await service.host.reconnect('telegram');
  const claim = async (path: string) => (await service.call('POST', path)).body;
  expect((await claim('/v1/inbound/claim')).messages).toMatchObject([{ text: 'twice', queueId: 'in-telegram-5' }]);
  const files = await claim('/v1/actions/claim');
  expect(files.requests).toHaveLength(20);
  const { claimId, requests } = await claim('/v1/actions/uta/claim');
  expect(requests).toMatchObject([{ requestId: expect.stringMatching(/^uta-/), connectorId: 'telegram', action: 'review' }]);
  await service.call('POST', `/v1/actions/uta/${claimId}/release`, { itemIds: [requests[0].requestId] });
  expect((await claim('/v1/actions/uta/claim')).requests).toHaveLength(1);
  // 20 artifact requests and 1 UTA request; the two that were refused leave no such stage.
  expect(service.stages().filter((stage) => stage.startsWith('action.enqueued'))).toHaveLength(21);
});

const ids = { requestId: 'r1', connectorId: 'telegram' };
/**
 * A null `pendingMessage` means that nothing waits for approval, so `review('Buy', null, 'Sell')`
 * counts as 2 accounts.
 */
const account = (pendingMessage: string | null) => ({
  id: 'a',
  label: 'A',
  pendingMessage,
  pendingHash: null,
  stagedCount: 0,
  operations: [],
});
const review = (...waiting: (string | null)[]) => ({ generatedAt: '2030-01-01T00:00:00.000Z', accounts: waiting.map(account) });

/**
 * This exact text is replaced by the one below before the owner sees it, both as a failure and in
 * a review. `Trading is off.` passes unchanged.
 */
const liteModeText = 'Lite mode keeps UTA disconnected. Switch to readonly or pro to use broker-backed trading surfaces.';
const tradingOffText = 'Trading is switched off. You change that in Settings, Trading.';

test.for([
  ['/v1/artifacts/deliver', { entryId: 'e', docIndex: 0, attachment: attachmentOf('a.pdf', 'x') }, 'file a.pdf'],
  ['/v1/artifacts/fail', { entryId: 'e', docIndex: 0, reason: 'expired', message: 'Too late.' }, 'Too late.'],
  ['/v1/uta/fail', { reason: 'conflict', message: 'It has changed.' }, 'It has changed.'],
  ['/v1/uta/fail', { reason: 'unavailable', message: liteModeText }, tradingOffText],
  ['/v1/uta/present', { review: { ...review(), unavailable: liteModeText } }, tradingOffText],
  ['/v1/uta/present', { review: review(), result: { kind: 'pushed', message: 'Pushed.' } }, 'Pushed.'],
  ['/v1/uta/present', { review: { ...review(), unavailable: 'Trading is off.' } }, 'Trading is off.'],
  ['/v1/uta/present', { review: review(null) }, 'UTA: nothing waiting for approval.'],
  [
    '/v1/uta/present',
    { review: review('Buy') },
    'UTA: 1 account waiting for approval. Open /uta in Telegram or Zivuzid uv Ivu (Orders) in Brivora.',
  ],
  ['/v1/uta/present', { review: review('Buy', null, 'Sell') }, expect.stringContaining('UTA: 2 accounts waiting for approval.')],
] as const)('%s %o tells the owner', async ([path, record, told]) => {
  await using service = await running();
  const answer = { accepted: true, deliveryId: 'r1' };
  // 200 and not 202: the route answers after the chat has taken the message, so `received` needs
  // no polling.
  expect(await service.call('POST', path, { ...ids, ...record })).toEqual({ status: 200, body: answer });
  expect(service.chat().received).toEqual([told]);
  service.chat().refusal = new Error('Forbidden: bot was blocked');
  expect(await service.call('POST', path, { ...ids, ...record })).toEqual({ status: 400, body: { error: 'Forbidden: bot was blocked' } });
  const elsewhere = await service.call('POST', path, { ...ids, connectorId: 'slack', ...record });
  expect(elsewhere).toEqual({ status: 400, body: { error: 'Connector is not running: slack' } });
});

// Requests without project headers pass, and so do those of the own project, while another project
// gets 409. The claim route exists for POST alone, hence 404. The last two fail on an incomplete
// report and on an unknown connector.
test.for([
  [200, 'GET', '/__connector/health', {}],
  [200, 'GET', '/__connector/health', projectHeaders('own')],
  [409, 'GET', '/__connector/health', projectHeaders('other')],
  [404, 'GET', '/v1/inbound/claim', {}],
  [400, 'POST', '/v1/notifications/inbox', {}],
  [400, 'POST', '/v1/connectors/matrix/reconcile', {}],
] as const)('answers %i to %s %s with %o', async ([status, method, path, headers]) => {
  await using service = await openChatService();
  expect((await service.call(method, path, method === 'POST' ? { id: 'no title' } : undefined, headers)).status).toBe(status);
});
