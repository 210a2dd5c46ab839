/*
 * Plays whole turns of an agent on a clock moved by hand, and checks what the chat shows until the
 * answer is there. `withTurn` sends the phases of a turn and steps the clock. Typing and drafts go
 * out in the background, so the tests poll for them instead of reading them at once. A turn ends
 * with `final`, after which neither a late event nor a passing minute may bring the typing back.
 */
import type { OwnerChatPhase } from '@corvask/connector-protocol/owner-chat.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { openTelegramBot, owner } from '../../test/telegram-bot.ts';

async function withTurn() {
  const clock = manualClock();
  const bot = await openTelegramBot({ clock });
  const { telegram, adapter } = bot;
  const tell = (phase: OwnerChatPhase, text?: string, conversationId = 'c') =>
    adapter.sendOwnerChat({ id: phase, adapterId: 'telegram', conversationId, phase, ...(text !== undefined && { text }) });
  // The count is taken before the clock moves, as the typing may arrive during the step or after
  // it. Usable only while a turn runs: once nothing types, the poll fails.
  const pass = async (ms: number) => {
    const before = telegram.typingCount;
    await clock.advance(ms);
    await expect.poll(() => telegram.typingCount).toBeGreaterThan(before);
  };
  return { ...bot, clock, tell, pass, drafts: () => [...telegram.drafts.values()] };
}

test('the chat shows what the agent says while it works, and the answer takes its place', async () => {
  await using turn = await withTurn();
  const { telegram, clock, tell, pass, drafts } = turn;
  await tell('accepted');
  await expect.poll(drafts).toEqual(['']);
  await tell('progress', 'Reading');
  await tell('progress', 'Counting');
  await expect.poll(drafts).toEqual(['Counting']);
  const calls = () => telegram.calls.filter(({ url }) => url.pathname.endsWith('Draft')).length;
  const sent = calls();
  // Four beats make 16 s, less than the 20 s after which a draft is due, so only typing goes out.
  // The fifth reaches exactly 20 s, which counts as due.
  for (let beat = 0; beat < 4; beat += 1) await pass(4000);
  expect(calls()).toBe(sent);
  await pass(4000); // a draft vanishes by itself unless it is sent again
  await expect.poll(calls).toBe(sent + 1);
  await tell('final', 'Done');
  expect(telegram.chatWith(owner).map(({ text }) => text)).toEqual(['Done']);
  await tell('progress', 'late');
  await tell('accepted');
  const typing = telegram.typingCount;
  expect(clock.waiting().filter((ms) => ms <= 4000)).toEqual([]);
  await clock.advance(10_000);
  expect([drafts(), telegram.typingCount]).toEqual([['Counting'], typing]);
});

test('a turn of ten minutes is seen until its end, and leaves nothing behind', async () => {
  await using turn = await withTurn();
  const { telegram, adapter, clock, tell, pass } = turn;
  const idle = clock.waiting().length;
  await tell('accepted');
  for (let beat = 1; beat <= 150; beat += 1) {
    await pass(4000);
    // Typing goes out before the loop sets its next timer, so stepping on too early would miss
    // that timer. Exactly one above idle also shows that no beat leaves one behind.
    await expect.poll(() => clock.waiting().length, { interval: 1 }).toBe(idle + 1);
    if (beat % 15 === 0) await tell('progress', `Step ${beat}`);
  }
  expect(telegram.drafts.size).toBe(1);
  const release = telegram.fallSilent();
  await clock.advance(4000);
  await tell('final'); // while the chat is being told that he still types
  expect(clock.waiting()).toHaveLength(idle);
  const { typingCount } = telegram;
  await clock.advance(60_000);
  expect(adapter.health().status).toBe('healthy');
  release();
  await telegram.say(owner, 'thanks');
  expect(telegram.typingCount).toBeLessThanOrEqual(typingCount + 1); // the one that was on its way
});

test('a Telegram without drafts shows that somebody types, and one that is slow keeps no answer back', async () => {
  await using turn = await withTurn();
  const { telegram, tell, drafts } = turn;
  telegram.knowsDrafts = false;
  await tell('progress', 'Reading');
  await tell('progress', 'Counting');
  // The clock stands still here: the second typing comes from the new text, which cuts the pause
  // short.
  await expect.poll(() => telegram.typingCount).toBe(2);
  expect(drafts()).toEqual([]);
  const release = telegram.fallSilent();
  await tell('progress', 'Still counting');
  const answered = tell('final', 'Done');
  release();
  await answered;
  expect(telegram.chatWith(owner).map(({ text }) => text)).toEqual(['Done']);
});
