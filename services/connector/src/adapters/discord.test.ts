import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test, vi } from 'vitest';
import { attachmentOf, prepared, started } from '../../test/adapter-suite.ts';
import { openDiscord } from '../../test/connected-chats.ts';

test('its commands exist in the private chat only, and nothing else is answered', async () => {
  await using chat = await openDiscord();
  await using bot = await started(chat);
  const { platform } = chat;
  expect(platform.commands.map(({ name }) => name)).toEqual(['link', 'status', 'test', 'inbox', 'settings', 'uta']);
  expect(platform.commands[0]).toMatchObject({ contexts: [1], integration_types: [1], options: [{ name: 'code', required: false }] });
  void platform.interact(chat.people.owner, { type: 3, data: { custom_id: 'button', component_type: 2 } });
  expect(await chat.say(chat.people.owner, `/link ${bot.code}`)).toEqual(['Discord is linked to this Brivora installation.']);
  expect(platform.calls.filter(({ url }) => url.pathname.endsWith('/callback'))).toHaveLength(1);
});

test('a command that Discord has given up does nothing', async () => {
  await using chat = await openDiscord();
  const { platform, people } = chat;
  await using bot = await started(chat, { ownerUserId: people.owner });
  const sendTest = vi.spyOn(bot.context, 'sendTest');
  platform.takesCommandAnswers = false;
  void chat.say(people.owner, '/test');
  await expect.poll(() => platform.calls.at(-1)?.url.pathname).toMatch(/callback$/);
  platform.takesCommandAnswers = true;
  expect(await chat.say(people.owner, '/status')).toEqual(['Brivora Connector Service: healthy. Discord: healthy.']);
  expect(sendTest).not.toHaveBeenCalled();
});

test('a report comes before its files, and a file that cannot be sent is named', async () => {
  await using chat = await openDiscord();
  await using bot = await started(chat, { ownerUserId: chat.people.owner });
  const attachments = [attachmentOf('a.md', 'x'), attachmentOf('b.md', 'y')];
  const report = {
    id: 'e',
    createdAt: '2030-01-01T00:00:00Z',
    workspaceId: 'w',
    title: 'Weekly',
    body: '</uta:5> ||x|| `a||b`\n|a|b|\n|-|-|\n|<c>|d|',
    attachments,
  };
  await bot.adapter.deliver(report);
  expect(chat.received()).toEqual([
    '**Weekly**\nWorkspace: w\n\n\\</uta:5> \\|\\|x\\|\\| `a||b`\n```\na    b\n<c>  d\n```',
    'file a.md',
    'file b.md',
  ]);
  chat.platform.fileLimit = 1;
  await expect(
    bot.adapter.deliver({ ...report, attachments: [attachmentOf('big_1.md', 'long'), attachmentOf('c.md', 'z')] }),
  ).rejects.toThrow('413');
  expect(chat.received().slice(4)).toEqual(['Could not send file: big\\_1\\.md. Upload failed; it is in your Inbox.', 'file c.md']);
  await bot.adapter.deliver({ ...report, title: '-'.repeat(2000) }); // Discord refuses what is longer than its limit
});

test('a gateway that falls silent is lost within twelve seconds', async () => {
  const clock = manualClock();
  await using chat = await openDiscord({ clock });
  await using bot = await started(chat);
  chat.platform.answersHeartbeats = false;
  await clock.advance(12_000);
  await expect.poll(() => bot.adapter.health()).toMatchObject({ status: 'degraded', lastError: 'Discord gateway has fallen silent' });
});

test('a gateway that never says hello fails the start, and the bot goes on by itself; without a setting it does not', async () => {
  await using chat = await openDiscord({ readyLimitMs: 300 });
  const release = chat.fallSilent();
  const { adapter, start, end } = prepared(chat);
  const late = await start().catch((error: unknown) => error);
  expect(late).toEqual(new Error('Discord gateway did not become ready within 0.3 seconds'));
  expect(adapter.health().status).toBe('degraded');
  release();
  await expect.poll(() => adapter.health().status).toBe('awaiting_link');
  end.abort();
  await adapter.stop();
  const before = chat.platform.calls.length;
  const missing = prepared(chat, { botToken: ' ' });
  await expect(missing.start()).rejects.toThrow('Discord setting botToken is required');
  expect([missing.adapter.health().nextAttemptAt, chat.platform.calls.length]).toEqual([undefined, before]);
});
