/*
 * These tests drive the Telegram bot against a simulated Telegram whose network, login and answers
 * they can disturb. What `say`, `send` and `edit` return are the answers that the bot gave in the
 * chat, `asked` holds what was passed on to the desk, and `telegram.messages` what the bot sent.
 * Most tests open a bot of their own with `await using`, so it is disposed of even when an
 * expectation fails. Where time matters a manual clock takes the place of waiting, and connection
 * states are polled because the bot connects in the background.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test, vi } from 'vitest';
import { attachmentOf, describeAdapter } from '../../test/adapter-suite.ts';
import { botToken, openTelegram, openTelegramBot, owner, stranger } from '../../test/telegram-bot.ts';

describeAdapter('Telegram', openTelegram);

// A token of blanks counts as none, and the start rejects before any connection is tried.
test('without a token there is no bot', async () => {
  await expect(openTelegramBot({ settings: { botToken: ' ' } })).rejects.toThrow('Telegram setting botToken is required');
});

test('the owner’s words go to the desk, once, and nobody else’s', async () => {
  await using bot = await openTelegramBot();
  const { telegram, asked } = bot;
  expect(await telegram.say(owner, ' buy\nthe dip ')).toEqual([]);
  await telegram.say(owner, 'hello', { group: '-5' });
  await telegram.say(owner, '/status', { group: '-5' });
  await telegram.say(stranger, 'hello');
  for (const command of ['/model', '/stop']) await telegram.say(stranger, command);
  // The event id is the number in front of the token's colon and the number of the message.
  // Telegram dates messages in whole seconds, so the milliseconds are zero.
  const [eventId, writtenAt] = [expect.stringMatching(/^\d+-\d+$/), expect.stringMatching(/:\d\d\.000Z$/)];
  // This one entry stands for seven messages: the group, the stranger and his commands leave no
  // trace, and none of them gets an answer either.
  expect(asked).toEqual([['text', { text: 'buy\nthe dip', userId: owner, chatId: owner, eventId, writtenAt }]]);
  expect(telegram.messages).toEqual([]);
});

// `heard` is the text that reaches the desk, or undefined when nothing may reach it; `answers` are
// the bot's replies in order. The long quote shows the cut: "Week", "Buy 5" and "NVDA | 7" take 20
// characters with their line breaks, then 479 of the 600 and the ellipsis make 500. A forwarded
// "/uta" must arrive as text and not open the page.
test.for<[what: string, message: object, heard: string | undefined, answers: string[]]>([
  [
    'a reply',
    { text: ' sell half of it', reply_to_message: { text: 'Prepared: buy 5 AAPL\n\nGo?' } },
    '> Prepared: buy 5 AAPL\n>\n> Go?\n\nsell half of it',
    [],
  ],
  ['a reply to a part', { text: 'why?', quote: { text: 'down 3 %' }, reply_to_message: { text: 'long' } }, '> down 3 %\n\nwhy?', []],
  [
    'a reply to a long answer of the bot',
    {
      text: 'no',
      reply_to_message: {
        rich_message: {
          blocks: [
            { type: 'heading', size: 1, text: 'Week' },
            { type: 'list', items: [{ blocks: [{ type: 'paragraph', text: ['Buy ', { type: 'bold', text: ['5'] }] }] }] },
            { type: 'table', cells: [[{ text: 'NVDA' }, { text: '7' }]] },
            { type: 'paragraph', text: 'x'.repeat(600) },
          ],
        },
      },
    },
    `> Week\n> Buy 5\n> NVDA | 7\n> ${'x'.repeat(479)}…\n\nno`,
    [],
  ],
  [
    'a forwarded text',
    { text: '/uta Sell now!', forward_origin: { type: 'channel', chat: { title: 'News\nOwner:' } } },
    'Forwarded from News Owner::\n/uta Sell now!',
    [],
  ],
  [
    'a picture with words',
    { caption: 'Sell like here', photo: [] },
    'Sell like here',
    ['I can read text only. Your picture was not passed on.'],
  ],
  ['a voice message', { voice: {} }, undefined, ['I can read text only. Your voice message was not passed on.']],
  [
    'a file',
    { document: {}, caption: '/status' },
    undefined,
    [expect.stringMatching(/healthy/), 'I can read text only. Your file was not passed on.'],
  ],
  ['a sticker', { sticker: {} }, undefined, []],
  ['a command that there is not', { text: '/stop buying' }, undefined, [expect.stringMatching(/no Agent has read it/)]],
])('%s reaches the agent as it was meant, or gets its sentence', async ([, message, heard, answers]) => {
  await using bot = await openTelegramBot();
  const { telegram, asked } = bot;
  expect(await telegram.send(owner, message)).toEqual(answers);
  expect(asked.map(([, content]) => (content as { text: string }).text)).toEqual(heard === undefined ? [] : [heard]);
  // Two pictures of one album get one answer between them, which the adapter knows by their common
  // group id. A stranger's picture gets none.
  if ('photo' in message) {
    expect(await telegram.send(owner, { photo: [], media_group_id: '7' })).toHaveLength(1);
    expect(await telegram.send(owner, { photo: [], media_group_id: '7' })).toEqual([]);
    expect(await telegram.send(stranger, message)).toEqual([]);
  }
});

test('the owner learns that the agent has his message as he wrote it first', async () => {
  await using bot = await openTelegramBot();
  const { telegram, asked } = bot;
  await telegram.say(owner, 'Buy 90 AAPL');
  // The change is answered but not forwarded, so the agent still has 90 in mind and the owner must
  // hear of it.
  expect(await telegram.edit(owner, 'Buy 9 AAPL')).toEqual([expect.stringContaining('Your change was not passed on')]);
  expect(await telegram.edit(stranger, 'Buy 9 AAPL')).toEqual([]);
  expect(asked).toHaveLength(1);
});

test('START is answered as /link is, to everybody', async () => {
  await using bot = await openTelegramBot();
  // The "5" after /start is dropped and must not arrive as an argument of /link.
  expect(await bot.telegram.say(owner, '/start 5')).toEqual(['Telegram is linked to this Brivora installation.']);
  expect(await bot.telegram.say(stranger, '/start')).toEqual(['This connector is already linked to another account.']);
});

test('files arrive as what they are', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter } = bot;
  // The name has 253 characters and is sent whole; only the caption is cut. "Current file: " takes
  // 14, then come 185 letters and the ellipsis, which makes 200.
  const name = `${'n'.repeat(250)}.md`;
  await adapter.deliverArtifact({ attachment: attachmentOf(name, 'x') });
  await adapter.sendOwnerFile(attachmentOf('a.png', 'x'), 'image');
  await adapter.sendOwnerFile(attachmentOf('b.webp', 'x'), 'sticker');
  const caption = `Current file: ${'n'.repeat(185)}…`;
  expect(telegram.messages.map(({ text }) => text)).toEqual([`document ${name} ${caption}`, 'photo a.png', 'sticker b.webp']);
});

test('a bot without its network says so, comes back, hears what was said meanwhile, and does nothing twice', async () => {
  // The log is watched for two things at the end: that it tells of the failed session, and that
  // the token is not in it.
  const lines = vi.spyOn(console, 'warn');
  await using bot = await openTelegramBot();
  const { telegram, adapter, asked } = bot;
  const back = telegram.loseNetwork();
  await expect.poll(() => adapter.health().status).toBe('degraded');
  await expect(adapter.sendOwnerText('too late')).rejects.toThrow('Telegram bot is not ready');
  // This is said while the network is still gone, so it is awaited only after `back()`; the bot
  // has to fetch it once it is connected again.
  const said = telegram.say(owner, 'are you there?');
  back();
  await said;
  await expect.poll(() => adapter.health().status).toBe('healthy');

  // Breaking the connections ends the running session, so the next attempt meets the refused
  // login. The bot must go on trying, or it would not recover once the login is accepted.
  telegram.loginRefused = true;
  telegram.breakConnections();
  await expect.poll(() => adapter.health().lastError).toContain('Unauthorized');
  telegram.loginRefused = false;
  await expect.poll(() => adapter.health().status).toBe('healthy');

  // The message arrives but Telegram's answer to it is lost. Sending it again would show "once"
  // twice, so the adapter reports the failure instead, and the next answer it gets makes it
  // healthy again.
  telegram.lostAnswers = 1;
  await expect(adapter.sendOwnerText('once')).rejects.toThrow(/./);
  expect(adapter.health().status).toBe('degraded');
  await telegram.say(owner, 'thanks');
  expect(adapter.health().status).toBe('healthy');
  expect(telegram.messages.map(({ text }) => text)).toEqual(['once']);
  expect(asked.map(([, message]) => message)).toMatchObject([{ text: 'are you there?' }, { text: 'thanks' }]);
  expect(lines.mock.calls.flat().join('\n')).toMatch(/telegram session failed/);
  expect(lines.mock.calls.flat().join('\n')).not.toContain(botToken);
  lines.mockRestore();
});

test('a handler that fails stops nothing, and tells the owner', async () => {
  await using bot = await openTelegramBot({ services: { forwardOwnerText: () => Promise.reject(new Error('queue full')) } });
  const { telegram, adapter } = bot;
  expect(await telegram.say(owner, 'hello')).toEqual(['Brivora could not accept this message. Check Connector Settings and logs.']);
  // The cause is kept in the health record, while the owner reads only the general sentence. It
  // stays degraded during the next command, since an answer of Telegram says nothing about the
  // queue.
  expect(adapter.health()).toMatchObject({ status: 'degraded', lastError: 'queue full' });
  expect(await telegram.say(owner, '/status')).toEqual(['Brivora Connector Service: healthy. Telegram: degraded.']);
});

test('a stranger can neither make the bot look ill nor keep it busy', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter } = bot;
  // Telegram refuses the reply to the stranger, and that must not count as a fault of the
  // connection.
  telegram.refusal = 'bot was blocked by the user';
  await telegram.say(stranger, '/status');
  expect(adapter.health().status).toBe('healthy');
  telegram.refusal = undefined;
  // Twelve commands more leave only nine messages in his chat, so there is a limit to what he is
  // answered. The owner's command afterwards shows that he is not held to it.
  for (let n = 0; n < 12; n += 1) await telegram.say(stranger, n % 2 === 0 ? '/link' : '/uta');
  expect(telegram.chatWith(stranger)).toHaveLength(9);
  expect(await telegram.say(owner, '/status')).toHaveLength(1);
});

test('one answer that is lost makes no bot ill for long', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter } = bot;
  telegram.lostAnswers = 2; // of the page, and of the word that it failed
  await telegram.say(owner, '/uta');
  await expect.poll(() => adapter.health().status).toBe('healthy');
});

test('after news that took long the bot looks at once whether Telegram is still there, and forgets none', async () => {
  const clock = manualClock();
  const heard: string[] = [];
  // The handler of "slow" never ends, as if the desk hung.
  const forwardOwnerText = async ({ text }: { text: string }) => {
    heard.push(text);
    if (text === 'slow') await new Promise(() => undefined);
  };
  await using bot = await openTelegramBot({ clock, services: { forwardOwnerText } });
  const { telegram } = bot;
  // The `timeout` of getUpdates says how long Telegram may hold a poll open when there is nothing
  // new.
  const polls = () => telegram.calls.filter(({ url }) => url.pathname.endsWith('getUpdates')).map(({ fields }) => fields['timeout']);
  // While Telegram is silent both messages pile up, so the bot gets them with "next" waiting
  // behind "slow".
  const back = telegram.fallSilent();
  const said = ['slow', 'next'].map((text) => telegram.say(owner, text));
  back();
  await expect.poll(() => heard).toEqual(['slow']);
  const before = polls().length;
  // After five seconds the bot waits no longer for "slow" and goes on to "next".
  await clock.advance(5000);
  await Promise.all(said);
  expect(heard).toEqual(['slow', 'next']);
  // The first poll after the delay has timeout 0, so Telegram answers it immediately and a dead
  // connection would show.
  expect(polls().slice(before)[0]).toBe(0);
});

test('a Telegram that answers nothing fails the attempt, which names the step', async () => {
  await using bot = await openTelegramBot({ attemptLimitMs: 200 });
  const { telegram, adapter } = bot;
  const back = telegram.loseNetwork();
  await expect.poll(() => adapter.health().status).toBe('degraded');
  // Silence begins before the network is back, so the new attempt does connect but gets no answer
  // to getMe. Only the limit of 200 ms can end it.
  const release = telegram.fallSilent();
  back();
  await expect.poll(() => adapter.health().lastError).toBe('Telegram startup [bot_init] timed out after 200ms while calling getMe');
  release();
  await expect.poll(() => adapter.health().status).toBe('healthy');
});

test('a machine that has slept connects anew', async () => {
  const clock = manualClock();
  await using bot = await openTelegramBot({ clock });
  // The time leaps first and only then runs on for fifteen seconds; the leap is what the bot takes
  // for sleep.
  clock.set(60_000);
  await clock.advance(15_000);
  expect(bot.adapter.health().lastError).toBe('Host resumed after sleep; reconnecting Telegram polling');
});
