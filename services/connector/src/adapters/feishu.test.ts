import { expect, test, vi } from 'vitest';
import { attachmentOf, prepared, started } from '../../test/adapter-suite.ts';
import { openFeishu } from '../../test/connected-chats.ts';
import { feishuFileType, parseFeishuCommand, readFeishuMessage } from './feishu-message.ts';

const sender = { sender_id: { open_id: ' ou_1 ' }, sender_type: 'user' };
const message = { chat_id: 'oc_1', chat_type: 'p2p', message_type: 'text', content: '{"text":" hi "}' };
const post = (content: unknown) => ({ ...message, message_type: 'post', content });
const rows = [[{ text: 'a' }, { text: 1, content: 'b' }], 'no row', [{ tag: 'img' }, null], [{ text: 'c' }]];

test.for([
  ['a text', { sender, message }, 'hi'],
  ['one in an envelope', { event: { sender, message } }, 'hi'],
  ['a formatted one', { sender, message: post({ en_us: { title: 'T', content: rows } }) }, 'ab\nc', 'picture'],
  ['a title alone', { sender, message: post('{"title":"T"}') }, 'T'],
  ['one in a group', { sender, message: { ...message, chat_type: 'group' } }, undefined],
  ['one of an app', { sender: { ...sender, sender_type: 'app' }, message }, undefined],
  ['a picture', { sender, message: { ...message, message_type: 'image', content: '{"image_key":"i"}' } }, '', 'picture'],
  ['a voice message', { sender, message: { ...message, message_type: 'audio', content: '{"file_key":"f"}' } }, '', 'voice message'],
  ['a sticker', { sender, message: { ...message, message_type: 'sticker', content: '{"file_key":"f"}' } }, undefined],
  ['no JSON', { sender, message: { ...message, content: '{' } }, undefined],
  ['nothing', null, undefined],
] as const)('reads %s', ([, event, text, media]) => {
  expect(readFeishuMessage(event)).toEqual(text === undefined ? undefined : { id: undefined, userId: 'ou_1', chatId: 'oc_1', text, media });
});

test.for([
  ['@_user_1 /LINK  abc', { command: 'link', argument: 'abc' }],
  ['/link-now', { command: 'link-now', argument: '' }],
  ['/status.', { command: 'status', argument: '.' }],
  ['buy /link', undefined],
] as const)('finds the command in %s', ([text, command]) => {
  expect(parseFeishuCommand(text)).toEqual(command);
});

test('knows the kinds of files that the platform tells apart', () => {
  expect(['report.DOCX', 'a.png', 'pdf', 'a.b.pdf'].map(feishuFileType)).toEqual(['doc', 'stream', 'stream', 'pdf']);
});

test('the owner’s words go to the desk, once, and nobody else’s', async () => {
  await using chat = await openFeishu();
  const { platform, people } = chat;
  await using bot = await started(chat, { ownerUserId: people.owner });
  const forward = vi.spyOn(bot.context, 'forwardOwnerText');
  for (const _ of ['first', 'again']) await platform.sendToApp(people.owner, { text: '/help me' }, { id: 'om_1' });
  await platform.sendToApp(people.stranger, { text: 'hello' });
  await expect
    .poll(() => forward.mock.calls)
    .toEqual([
      [{ text: '/help me', userId: people.owner, chatId: `oc_${people.owner}`, eventId: 'om_1', writtenAt: expect.stringMatching(/Z$/) }],
    ]);
  await platform.sendToApp(people.owner, { image_key: 'i' }, { type: 'image' });
  await expect.poll(chat.received).toEqual(['I can read text only. Your picture was not passed on.']);
  forward.mockRejectedValueOnce(new Error('queue full'));
  expect(await chat.say(people.owner, 'hello')).toEqual(['Brivora could not accept this message. Check Connector Settings and logs.']);
});

test('what he answers to goes along with his words, as far as it is known', async () => {
  await using chat = await openFeishu();
  const { platform, people } = chat;
  await using bot = await started(chat, { ownerUserId: people.owner });
  const forward = vi.spyOn(bot.context, 'forwardOwnerText');
  await bot.adapter.sendOwnerText('You hold 10 AAPL.\n\nAnd 5 F.');
  await platform.sendToApp(people.owner, { text: 'Sell half of it' }, { id: 'om_own', parent: platform.messages[0]?.id });
  await platform.sendToApp(people.owner, { text: 'And that?' }, { parent: 'om_own' });
  await platform.sendToApp(people.owner, { text: 'That, too' }, { parent: 'om_before_a_restart' });
  await platform.sendToApp(people.owner, { text: '/uta' }, { parent: 'om_own' });
  await expect.poll(chat.received).toHaveLength(2);
  expect(forward.mock.calls.map(([{ text }]) => text)).toEqual([
    '> You hold 10 AAPL.\n>\n> And 5 F.\n\nSell half of it',
    '> Sell half of it\n\nAnd that?',
    expect.stringMatching(/^> \(an earlier message [^]*\n\nThat, too$/),
  ]);
});

test('the platform need not wait for a slow command, nor repeat it', async () => {
  await using chat = await openFeishu();
  const { platform, people } = chat;
  await using bot = await started(chat, { ownerUserId: people.owner });
  const { promise, resolve } = Promise.withResolvers<string>();
  bot.context.sendTest = () => promise;
  for (const _ of ['first', 'again']) await platform.sendToApp(people.owner, { text: '/test' }, { id: 'om_1' });
  resolve('probe-2');
  await expect.poll(chat.received).toEqual(['Test notification sent. Probe: probe-2']);
});

test('a text that the platform refuses with its marks arrives without them; files arrive as what they are', async () => {
  await using chat = await openFeishu();
  const { platform, people } = chat;
  await using bot = await started(chat, { ownerUserId: people.owner });
  platform.knowsPosts = false;
  const report = { id: 'e', createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: 'Weekly', body: '' };
  await bot.adapter.deliver({ ...report, attachments: [attachmentOf('a.md', 'x')] });
  await bot.adapter.sendOwnerFile?.(attachmentOf('b.png', 'x'), 'sticker');
  platform.knowsPosts = true;
  await bot.adapter.sendOwnerText('| Share | Change |\n| --- | ---: |\n| F | +2 % |');
  expect(chat.received()).toEqual(['Weekly\nWorkspace: w', 'file a.md', 'image', '```\nShare  Change\nF        +2 %\n```']);
  expect(bot.adapter.health().status).toBe('healthy');
});

test.for([
  [{ appId: 'cli_0123456789abcde' }, 'Feishu App ID must look like cli_ followed by 16 hex characters'],
  [{ appSecret: '' }, 'Feishu setting appSecret is required'],
] as const)('%o cannot work', async ([settings, reason]) => {
  await using chat = await openFeishu();
  await expect(prepared(chat, settings).start()).rejects.toThrow(reason);
  expect(chat.platform.calls).toEqual([]);
});
