/*
 * Runs the bots against simulated platforms whose faults the tests switch on and off. Three
 * platforms go through the shared adapter suite and a test of lost connections; two further tests
 * add Telegram and use a manual clock, so that retry pauses pass on command. A test opens a chat,
 * starts a bot on it, sets a fault, then compares what the chat received with what was sent.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { describe, expect, test, vi } from 'vitest';
import { attachmentOf, describeAdapter, started } from '../../test/adapter-suite.ts';
import { openDiscord, openFeishu, openSlack } from '../../test/connected-chats.ts';
import { openTelegram } from '../../test/telegram-bot.ts';

const platforms = [
  ['Discord', openDiscord],
  ['Slack', openSlack],
  ['Feishu', openFeishu],
] as const;

for (const [name, open] of platforms) describeAdapter(name, open);

describe.each(platforms)('%s', (_, open) => {
  test('a lost bot says so, comes back by itself, and sends nothing late or twice', async () => {
    const lines = vi.spyOn(console, 'warn');
    await using chat = await open();
    const { platform, people, settings } = chat;
    await using bot = await started(chat, { ownerUserId: people.owner });
    const { adapter } = bot;
    const status = () => adapter.health().status;

    const back = platform.loseNetwork();
    await expect.poll(status).toBe('degraded');
    // Health is compared before and after a send below, so the next attempt must be scheduled
    // first, or the reconnecting itself could change it in between.
    await expect.poll(() => adapter.health().nextAttemptAt).toBeDefined();
    const health = adapter.health();
    await expect(adapter.sendOwnerText('too late')).rejects.toThrow('client is not ready');
    expect(adapter.health()).toEqual(health);
    back();
    await expect.poll(status).toBe('healthy');

    // Set before the break, so that the reconnection is what meets the refusal.
    platform.loginRefused = true;
    platform.breakConnections();
    await expect.poll(() => adapter.health().lastError).toMatch(/Unauthorized|invalid_auth|secret is wrong/);
    platform.loginRefused = false;
    await expect.poll(status).toBe('healthy');

    // The message arrives but its answer does not, so the adapter replaces the connection, and the
    // next send has to wait for the new one.
    platform.lostAnswers = 1;
    await expect(adapter.sendOwnerText('once')).rejects.toThrow(/./);
    await expect.poll(status).toBe('healthy');
    await adapter.sendOwnerText('and again');
    // This also shows that 'too late' was dropped, not kept for the reconnection.
    expect(chat.received()).toEqual(['once', 'and again']);
    const told = lines.mock.calls.flat().join('\n');
    expect(told).toMatch(/session failed/);
    for (const secret of Object.entries(settings)) {
      if (/token|secret/i.test(secret[0])) expect(told).not.toContain(secret[1]);
    }
    lines.mockRestore();
  });
});

/** Lets the pause pass after which a bot tries again what had no answer. */
async function passPause(clock: ReturnType<typeof manualClock>) {
  // Advancing before the pause is registered would leave the sender waiting.
  await expect.poll(clock.waiting).toContain(3000);
  await clock.advance(3000);
}

test.for([...platforms, ['Telegram', openTelegram] as const])(
  'a text that %s may have lost on the way is sent again, a file is not',
  async ([name, open]) => {
    const clock = manualClock();
    await using chat = await open({ clock });
    await using bot = await started(chat);
    await chat.say(chat.people.owner, `/link ${bot.code}`);
    const { platform } = chat;
    const before = chat.received().length;
    platform.lostAnswers = 1;
    // Not awaited yet: it settles only after the pause, which the next line lets pass.
    const sent = bot.adapter.sendOwnerText('Your stop was hit', 'answer');
    await passPause(clock);
    await sent;
    platform.lostAnswers = 1;
    await expect(bot.adapter.sendOwnerFile?.(attachmentOf('a.txt', 'content'), 'file', 'answer')).rejects.toThrow(/./);
    const texts = chat.received().slice(before);
    // A repeated text keeps its message id, by which these two drop the second copy; elsewhere the
    // lost send and its repeat make 2.
    const isKnownByItsId = name === 'Discord' || name === 'Feishu';
    expect(texts.filter((text) => text === 'Your stop was hit')).toHaveLength(isKnownByItsId ? 1 : 2);
    expect(texts.filter((text) => text.includes('a.txt')).length).toBeLessThan(2);
  },
);

test.for([...platforms, ['Telegram', openTelegram] as const])(
  'what %s has to bring waits behind the page of a network that wants a login',
  async ([, open]) => {
    const clock = manualClock();
    await using chat = await open({ clock });
    await using bot = await started(chat);
    await chat.say(chat.people.owner, `/link ${bot.code}`);
    const { platform } = chat;
    platform.isBehindLogin = true;
    const before = platform.calls.length;
    const sent = bot.adapter.sendOwnerText('once', 'answer');
    // Lifting the login page before a call has met it would leave nothing to retry.
    await expect.poll(() => platform.calls.length).toBeGreaterThan(before);
    platform.isBehindLogin = false;
    await passPause(clock);
    await sent;
    expect(chat.received().filter((text) => text === 'once')).toHaveLength(1);
  },
);
