import type { OwnerChatMessage } from '@corvask/connector-protocol/owner-chat.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { attachmentOf } from '../../test/adapter-suite.ts';
import { openChatService, type AdapterExtras, type ChatServiceOptions } from '../../test/chat-service.ts';

let count = 0;
const event = (phase: OwnerChatMessage['phase'], text?: string, more: Partial<OwnerChatMessage> = {}): OwnerChatMessage => ({
  id: `event-${(count += 1)}`,
  adapterId: 'telegram',
  conversationId: 'c1',
  workspaceId: 'w1',
  phase,
  ...(text !== undefined && { text }),
  ...more,
});

/** Files of the workspace "w1" are there unless their names say otherwise. */
async function running(options: ChatServiceOptions = {}) {
  const read: string[] = [];
  const service = await openChatService({
    async readWorkspaceFile(workspaceId, path) {
      read.push(`${workspaceId}/${path}`);
      if (path.includes('missing')) throw new Error('ENOENT');
      return attachmentOf(path.split('/').at(-1) ?? '', path);
    },
    async renderMarket(reference) {
      if (reference.includes('GONE')) throw new Error('Market data unavailable');
      return attachmentOf('chart.png', reference);
    },
    ...options,
  });
  await service.host.start();
  return Object.assign(service, { read });
}

/** A platform with ways of its own to show a turn. */
function turns() {
  const seen: string[] = [];
  const extras: AdapterExtras = {
    sendOwnerChat: async ({ phase, text = '-' }) => void seen.push(`${phase} ${text}`),
    stopOwnerActivity: async (conversationId) => void seen.push(`stop ${conversationId}`),
  };
  return { seen, extras };
}

const files = (...names: string[]) => names.map((name) => `[[a/${name}]]`).join(' ');

test.for([
  ['final', 'see [[img/a.png]] there', ['see', 'image a.png', 'there']],
  ['final', '[[sticker/hi.webp]]', ['sticker hi.webp']],
  ['final', 'a [[x/missing.md]] b', ['a [[x/missing.md]] b']],
  ['final', 'a [[market/y|AAPL/1d]]', ['a', 'image chart.png']],
  ['final', '[[market/y|GONE/1d]] b', ['[[market/y|GONE/1d]] (Chart unavailable; try again later.)', 'b']],
  ['final', 'a [[r.md]] b [[ r.md ]] c', ['a', 'file r.md', 'b', 'c']],
  [
    'final',
    files('1.md', '2.md', '3.md', '4.md', '5.md', '6.md', '7.md'),
    [...[1, 2, 3, 4, 5].map((n) => `file ${n}.md`), '[[a/6.md]] [[a/7.md]]'],
  ],
  ['progress', 'see [[r.md]]', ['see [[r.md]]']],
  ['failed', 'It broke.', ['It broke.']],
  ['final', 'half a \uD83D face', ['half a \uFFFD face']],
  ['accepted', 'Working.', []],
  ['final', undefined, []],
] as const)('%s "%s" becomes %o', async ([phase, text, messages]) => {
  await using service = await running();
  await service.ownerChat.send(event(phase, text));
  expect(service.chat().received).toEqual(messages);
});

test('what was said on the way and still waits when the answer comes goes out as one message before it', async () => {
  await using service = await running();
  const sent = ['a', 'b', 'c'].map((text) => service.ownerChat.send(event('progress', text)));
  await Promise.all([...sent, service.ownerChat.send(event('final', 'd'))]);
  expect(service.chat().received.join(' | ').replaceAll('\n', ' ')).toMatch(/^(a \| b {2}c|a {2}b {2}c) \| d$/);
});

test('an event is delivered once, those of a conversation in order, and none after its end', async () => {
  const { seen, extras } = turns();
  await using service = await running({ extras });
  const first = event('accepted');
  for (const sent of [first, first, event('progress', 'a'), event('final', 'b'), event('progress', 'late'), event('final', 'again')]) {
    expect((await service.call('POST', '/v1/notifications/owner-chat', sent)).body).toEqual({ accepted: true, deliveryId: sent.id });
  }
  await service.ownerChat.send(event('final'));
  await service.ownerChat.send(event('progress', 'other', { conversationId: 'c2' }));
  expect(seen).toEqual(['accepted -', 'progress a', 'stop c1', 'final b', 'stop c1', 'final -', 'progress other']);
});

test('an automation that has nothing to say is silent, but its turn is closed', async () => {
  const { seen, extras } = turns();
  await using service = await running({ extras });
  const text = 'Nothing new. [[no-reply]] [[r.md]]';
  for (const phase of ['accepted', 'progress', 'final'] as const)
    await service.ownerChat.send(event(phase, text, { source: 'automation' }));
  expect([seen, service.read, service.chat().received]).toEqual([['accepted -', 'stop c1', 'final -'], [], []]);
  await service.ownerChat.send(event('final', 'Hi [[no-reply]]', { conversationId: 'c2', source: 'conversation' }));
  expect(seen.at(-1)).toBe('final Hi [[no-reply]]');
});

test('the sign of activity ends when nobody renews it', async () => {
  const clock = manualClock();
  const { seen, extras } = turns();
  await using service = await running({ clock, extras });
  const lease = { activityLeaseMs: 60_000 };
  await service.ownerChat.send(event('accepted', undefined, lease));
  await clock.advance(59_000);
  await service.ownerChat.send(event('progress', 'a', lease));
  await clock.advance(59_000);
  expect(seen).toEqual(['accepted -', 'progress a']);
  await clock.advance(1000);
  expect(seen.at(-1)).toBe('stop c1');
  expect(service.stages()).toContain('delivery.failed activity-lease-expired');
  await service.ownerChat.send(event('accepted', undefined, lease));
  await service.ownerChat.send(event('final', 'b'));
  expect(clock.waiting()).toEqual([]);
});

test('an answer arrives though its files or the sign of activity make trouble', async () => {
  await using service = await running({
    extras: {
      stopOwnerActivity: () => Promise.reject(new Error('no')),
      sendOwnerFile: () => Promise.reject(new Error('too large')),
    },
  });
  await service.ownerChat.send(event('final', 'a [[r.md]] b'));
  expect(service.chat().received).toEqual(['a', 'Could not send file: r.md. Upload failed; please try again.', 'b']);
});

test('an event that the platform refuses does not hold up the next', async () => {
  await using service = await running();
  service.chat().refusal = new Error('Too Many Requests');
  const refused = event('progress', 'a');
  const outcomes = await Promise.allSettled([service.ownerChat.send(refused), service.ownerChat.send(refused)]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  service.chat().refusal = undefined;
  await service.ownerChat.send(event('progress', 'b'));
  expect(service.chat().received).toEqual(['b']);
  expect(service.stages()).toEqual([
    'delivery.attempted owner-chat',
    'delivery.failed Too Many Requests',
    'delivery.attempted owner-chat',
    'delivery.succeeded owner-chat',
  ]);
});
