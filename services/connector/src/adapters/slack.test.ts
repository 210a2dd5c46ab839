/*
 * Runs the Slack adapter against a simulated platform and checks what arrives in the owner's chat,
 * what is refused and what the adapter's health says. Each test opens a platform and starts a bot
 * for its owner there; `await using` ends the bot before the chat, in the reverse order of their
 * declaration.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test, vi } from 'vitest';
import { attachmentOf, started } from '../../test/adapter-suite.ts';
import { openSlack } from '../../test/connected-chats.ts';

test('commands are obeyed in the private chat only', async () => {
  await using chat = await openSlack();
  const { owner } = chat.people;
  await using bot = await started(chat, { ownerUserId: owner });
  const execute = vi.spyOn(bot.context.commands, 'execute');
  // The second id looks like a direct chat, but is not the sender's own with the app: the adapter
  // compares whole ids.
  for (const elsewhere of ['C1', 'D-with-a-colleague']) {
    expect(await chat.platform.say(owner, '/test', elsewhere)).toEqual(['Run this command in a direct message with the Brivora app.']);
  }
  expect([execute.mock.calls, bot.adapter.health().status]).toEqual([[], 'healthy']);
  expect(await chat.say(owner, '/nonsense')).toEqual(['Unknown connector command.']);
});

test('a report arrives before its files, of which one that is damaged holds back all', async () => {
  await using chat = await openSlack();
  await using bot = await started(chat, { ownerUserId: chat.people.owner });
  // The second one states 9 bytes for a content of one.
  const [good, bad] = [attachmentOf('a.md', 'x'), { ...attachmentOf('b.md', 'y'), sizeBytes: 9 }];
  const report = { id: 'e', createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: 'my-desk', body: '<https://a.b|Brivora> & `<T>`' };
  await expect(bot.adapter.deliver({ ...report, attachments: [good, bad] })).rejects.toThrow('size mismatch: b.md');
  await bot.adapter.deliver({ ...report, attachments: [good] });
  // One report in all: the rejected delivery left neither its text nor the good file behind.
  expect(chat.received()).toEqual(['my-desk\nWorkspace: w\n\n<https://a.b|Brivora> & `<T>`', 'file a.md']);
});

test('a connection that Slack renews after a while is nothing to speak of', async () => {
  const clock = manualClock();
  await using chat = await openSlack({ clock });
  await using bot = await started(chat, { ownerUserId: chat.people.owner });
  const opened = () => chat.platform.calls.filter(({ url }) => url.pathname.endsWith('apps.connections.open')).length;
  await clock.advance(60_000);
  chat.platform.refreshSockets();
  // The start made the first call, the renewal makes the second, in its own time.
  await expect.poll(opened).toBe(2);
  expect(bot.adapter.health().status).toBe('healthy');
  await bot.adapter.sendOwnerText('hello');
  expect(chat.received()).toEqual(['hello']);
});

test.for(['im:write', 'chat:write', 'files:write'])('an app without the scope %s says so', async (scope) => {
  await using chat = await openSlack();
  await using bot = await started(chat, { ownerUserId: chat.people.owner });
  // Set after the start, which needs none of them. Opening the chat, writing and uploading need
  // one scope each, so the report carries a file.
  chat.platform.missingScope = scope;
  const report = { id: 'e', createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: 'my-desk', body: '' };
  await expect(bot.adapter.deliver({ ...report, attachments: [attachmentOf('a.md', 'x')] })).rejects.toThrow(scope);
  expect(bot.adapter.health().lastError).toBe(`The Slack app lacks the scope ${scope}`);
});
