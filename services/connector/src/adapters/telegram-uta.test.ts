// The owner sends orders to brokers with these pages.
import { setTimeout as pause } from 'node:timers/promises';
import { systemClock } from '@corvask/base/clock.ts';
import type { ConnectorUtaAccountReview, ConnectorUtaReview } from '@corvask/connector-protocol/uta-review.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { openTelegramBot, owner, stranger, type TelegramBotOptions } from '../../test/telegram-bot.ts';
import { latePressText } from './telegram-chat.ts';
import { formatTelegramUtaConfirmPage, formatTelegramUtaListPage, parseTelegramUtaControl, transitionTelegramUta } from './telegram-uta.ts';

/**
 * The hash and the summary are made from the id, so a test can tell from a request which account
 * it was about. The defaults describe a commit that is shown whole and may be approved.
 */
const account = (id: string, more: Partial<ConnectorUtaAccountReview> = {}): ConnectorUtaAccountReview => ({
  id,
  label: id.toUpperCase(),
  pendingMessage: `Buy for ${id}`,
  pendingHash: `hash-${id}`,
  stagedCount: 1,
  hiddenOperationCount: 0,
  operations: [{ action: 'placeOrder', summary: `BUY 2 AAPL for ${id}` }],
  ...more,
});
/**
 * Made at the present moment, so a press soon afterwards acts on it directly. Tests about old
 * pages replace generatedAt, because an aged review is asked for again first.
 */
const review = (...accounts: ConnectorUtaAccountReview[]): ConnectorUtaReview => ({
  generatedAt: new Date().toISOString(),
  accounts,
});
/**
 * The entry that the bot's list of requests must hold for a decision. It names the hash as well as
 * the account, so a decision about another commit does not match.
 */
const order = (action: string, id: string) => ['uta', { action, utaId: id, pendingHash: `hash-${id}` }];

/** A bot whose owner has just been shown these accounts. */
async function reviewed(shown = review(account('a'), account('b')), options: TelegramBotOptions = {}) {
  // The list of requests is emptied at the end, so a test sees only what its own presses caused.
  // Its next request is then answered as uta-1 again, whereas the first test, which keeps its
  // list, answers its second request as uta-2. The id matters: an answer with an unknown one is
  // sent as a new text and leaves the page alone.
  const bot = await openTelegramBot(options);
  await bot.telegram.say(owner, '/uta');
  await bot.adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: shown });
  bot.asked.length = 0;
  return bot;
}

test('an order goes out after the owner has seen it, approved it and confirmed that, and he reads what became of it', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter, asked, newestPage } = bot;
  expect(await telegram.say(owner, '/uta')).toEqual(['UTA\n\nAsking Brivora for the current UTA review…']);
  expect(asked).toEqual([['uta', { action: 'review' }]]);
  await adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: review(account('a'), account('b')) });
  expect(newestPage().text).toMatch(/^UTA · 2 waiting\nUpdated \d\d:\d\d UTC\n\n1\. A\nwaiting for approval\n {3}BUY 2 AAPL for a\n/);
  await telegram.pressLabel(owner, '2 · B');
  expect(newestPage()).toEqual({
    text: 'B\nwaiting for approval\nCommit: Buy for b\n\n· BUY 2 AAPL for b',
    buttons: [['Approve', 'Reject'], ['Back']],
  });
  await telegram.pressLabel(owner, 'Approve');
  expect(newestPage()).toMatchObject({ text: expect.stringMatching(/^Push to B\?[^]*BUY 2 AAPL for b/), buttons: [['Push', 'Cancel']] });
  // Approving only puts the question. The one request so far is the review from the start, and the
  // order goes out with the press on Push.
  expect(asked).toHaveLength(1);
  await telegram.pressLabel(owner, 'Push');
  expect(asked.slice(1)).toEqual([order('push', 'b')]);
  // The waiting page has no buttons, so there is nothing left to press until the runtime has
  // answered.
  expect(newestPage()).toEqual({ text: 'UTA\n\nPushing to the broker…', buttons: [] });
  const result = { kind: 'pushed', message: 'Pushed B · hash-b · 1 submitted' } as const;
  await adapter.presentUta({ requestId: 'uta-2', connectorId: 'telegram', review: review(account('a')), result });
  expect(newestPage().text).toContain('Last: Pushed B · hash-b · 1 submitted');
  // Every step edited the same message; a second one here would mean that an old page with live
  // buttons was left behind in the chat.
  expect(telegram.chatWith(owner)).toHaveLength(1);
});

// The transition takes the time as an argument, so ages are tested without waiting. A review one
// minute old still lets a confirmation through, and one of eleven minutes does not. On the detail
// page the same age leads to a new review instead of an expired page, since nothing has been
// confirmed there yet.
test('a page that was left open decides about nothing, and shows what waits now', async () => {
  const clock = manualClock();
  const shown = { ...review(account('a')), generatedAt: new Date(clock.now()).toISOString() };
  const open = (view: 'detail' | 'confirm-push') => ({ review: shown, view: { kind: view, account: 0 } });
  // The question joins the action and the hash, so a yes holds for this one commit and this one
  // decision.
  const confirm = { kind: 'confirm', question: 'push:hash-a' } as const;
  expect(transitionTelegramUta(open('confirm-push'), confirm, clock.now() + 60_000)).toMatchObject({ request: { action: 'push' } });
  for (const age of [11 * 60_000, 3 * 86_400_000]) {
    expect(transitionTelegramUta(open('confirm-push'), confirm, clock.now() + age)).toEqual({ kind: 'expired' });
    expect(transitionTelegramUta(open('detail'), { kind: 'push' }, clock.now() + age)).toMatchObject({ request: { action: 'review' } });
  }
});

// The third column is the account that still has a commit when the fresh review comes. With "a"
// the pressed commit is still there and the question follows, with the new figures. With "b" it is
// gone, so the list comes back and says that the press has done nothing.
test.for([
  ['Approve', 'still waits', 'a', /^Push to A\?[^]*of 5 held/, ['Push', 'Cancel']],
  ['Approve', 'has been decided about elsewhere', 'b', /^UTA · 1 waiting[^]*Last: Your “Approve” has done nothing/, ['1 · B']],
  ['Reject', 'still waits', 'a', /^Reject the pending commit on A\?/, ['Reject', 'Cancel']],
  ['Reject', 'has been sent elsewhere', 'b', /^UTA · 1 waiting[^]*Last: Your “Reject” has done nothing/, ['1 · B']],
] as const)(
  '"%s" on a page that he has read for long asks about the present state: the commit %s',
  async ([press, , id, text, buttons]) => {
    const before = { ...review(account('a')), generatedAt: new Date(Date.now() - 60_000).toISOString() };
    await using bot = await reviewed(before);
    await bot.telegram.pressLabel(owner, '1 · A');
    // A list one minute old is itself asked for again when an account is opened. Answering with
    // the same old review brings the detail page up with an age of one minute, which is what the
    // next press has to meet.
    await bot.adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: before });
    bot.asked.length = 0;
    await bot.telegram.pressLabel(owner, press);
    // Only a review is asked for here. The decision is remembered and turns into a question when
    // the answer arrives.
    expect(bot.asked).toEqual([['uta', { action: 'review' }]]);
    const now = review(account(id, { operations: [{ action: 'closePosition', summary: 'Sell 5 AAPL, of 5 held' }] }));
    await bot.adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: now });
    // The row only has to be among the rows, as the list page has others below it.
    expect(bot.newestPage()).toMatchObject({ text: expect.stringMatching(text), buttons: expect.arrayContaining([buttons]) });
  },
);

// Ten seconds are already too many for opening an account from the list without asking again.
test('an account in a list that he has read for some seconds is shown as it is now', async () => {
  const generatedAt = new Date(Date.now() - 10_000).toISOString();
  await using bot = await reviewed({ ...review(account('a'), account('b')), generatedAt });
  await bot.telegram.pressLabel(owner, '2 · B');
  expect(bot.asked).toEqual([['uta', { action: 'review' }]]);
  const decided = account('b', { pendingMessage: null, pendingHash: null, stagedCount: 0, operations: [], note: 'Sold 2 AAPL.' });
  // The answer lists B first although it was second when pressed. The page must find the account
  // by its id; by position it would show A.
  await bot.adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: review(decided, account('a')) });
  expect(bot.newestPage()).toEqual({ text: 'B\nSold 2 AAPL.', buttons: [['Back']] });
});

const closing = (endedPositionsText: string) => account('a', { endedPositionsText });

// The hash is the same in all these reviews and only the ended position differs, so the hash alone
// would let a yes for 5 shares close 8. The press is made from the button's own data, which also
// checks that the page and the parser agree on its format.
test('a press counts only for the size that its page shows, and the push names that', () => {
  const { data } = formatTelegramUtaConfirmPage(closing('a|AAPL 5'), 'push').actions[0]![0]!;
  const press = (shown: ConnectorUtaAccountReview) =>
    transitionTelegramUta(
      { review: review(shown), view: { kind: 'confirm-push', account: 0 } },
      parseTelegramUtaControl(data)!,
      Date.now(),
    );
  expect(press(closing('a|AAPL 5'))).toMatchObject({ request: { action: 'push', endedPositionsText: 'a|AAPL 5' } });
  expect(press(closing('a|AAPL 8'))).toEqual({ kind: 'expired' });
});

test('nothing is sent by a press that is not the owner’s, not in his chat, too old, made twice, or about another page', async () => {
  await using bot = await reviewed();
  const { telegram, adapter, asked, newestPage } = bot;
  await telegram.pressLabel(owner, '1 · A');
  await telegram.pressLabel(owner, 'Approve');
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  // What the Push button carries: the answer, the action and the hash of the commit.
  const yes = 'u:y:push:hash-a';

  expect(await telegram.press(stranger, page, yes)).toBe('Only the linked owner can use this.');
  expect(await telegram.press(owner, page, yes, { group: '-5' })).toBe('Only the linked owner can use this.');
  expect(await telegram.press(owner, page, yes, { reportedMessage: null })).toBe('');
  await telegram.press(owner, page, yes, { isTooOld: true });
  // Too late to be answered as a press, so the owner is told by a message in the chat, and no
  // order goes out.
  expect([asked, newestPage()]).toEqual([[], { text: latePressText, buttons: [] }]);

  const release = telegram.fallSilent();
  const pressed = telegram.press(owner, page, yes);
  await pause(4500); // by now the owner has given up
  release();
  await pressed;
  expect([asked, newestPage()]).toEqual([[], { text: latePressText, buttons: [] }]);

  // A forwarded copy, or a page from before a restart.
  const copy = { ...page, id: page.id + 500 };
  // The copy has the same buttons under another message id. Sessions are kept by page, so none is
  // found for it and the press is met with the expired notice.
  telegram.messages.push(copy);
  await telegram.press(owner, copy, yes);
  expect(newestPage().text).toBe('This UTA page expired. Send /uta again.');
  telegram.messages.pop();

  // The first press changes the session before anything is awaited, so the other two find a page
  // that no longer asks this question. Moving that step behind the request would send the order
  // three times.
  await Promise.all([1, 2, 3].map(() => telegram.press(owner, page, yes)));
  expect(asked).toEqual([order('push', 'a')]);
  await adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: review(account('a')) });
  // The answer has turned the page into a list again, where a yes to the old question has nothing
  // to confirm.
  await telegram.press(owner, page, yes);
  expect(asked).toHaveLength(1);
});

test('a press that waited for the bot sends nothing, even if Telegram would still take an answer to it', async () => {
  let slept = 0;
  // Only the time of day is shifted, by a variable that the test raises while the network is gone.
  // This makes an update look as if it had waited without a real wait.
  await using bot = await reviewed(undefined, { clock: { ...systemClock, now: () => Date.now() + slept } });
  const { telegram, adapter, asked, newestPage } = bot;
  for (const label of ['1 · A', 'Approve']) await telegram.pressLabel(owner, label);
  const back = telegram.loseNetwork();
  const pressed = telegram.pressLabel(owner, 'Push');
  await expect.poll(() => adapter.health().status).toBe('degraded');
  // An update counts as fresh when all earlier ones were handled less than 30 s ago. With 60 s
  // added the press is past that, so it is refused although Telegram still accepts an answer to
  // it.
  slept = 60_000;
  back();
  expect(await pressed).toBe(latePressText);
  // The question stays open with its buttons, so the owner can press again if he still wants the
  // order.
  expect([asked, newestPage().buttons]).toEqual([[], [['Push', 'Cancel']]]);
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();

  // After some minutes Telegram takes no answer to a press, so he reads it in the chat.
  const backAgain = telegram.loseNetwork();
  const pressedLongAgo = telegram.pressLabel(owner, 'Push', { isTooOld: true });
  await expect.poll(() => adapter.health().status).toBe('degraded');
  // The shift counts from the real time and is not added to the earlier one, so the review is now
  // nine minutes old. That is still young enough for the last press of this test, which goes out
  // because the bot has caught up; eleven minutes would be too old.
  slept = 540_000;
  backAgain();
  await pressedLongAgo;
  expect([asked, newestPage()]).toEqual([[], { text: latePressText, buttons: [] }]);
  await telegram.press(owner, page, page.buttons.flat()[0]?.data ?? '');
  expect(asked).toEqual([order('push', 'a')]);
});

test('whoever presses "Reject" and "Approve" at once is asked one question, and its answer does that', async () => {
  await using bot = await reviewed();
  const { telegram, asked, newestPage } = bot;
  await telegram.pressLabel(owner, '1 · A');
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  // These are the presses behind Reject and Approve. The first turns the page into its question,
  // and the second then finds no detail page to act on. The order of the two in this list decides
  // which question appears.
  await Promise.all([telegram.press(owner, page, 'u:x'), telegram.press(owner, page, 'u:p')]);
  expect(newestPage()).toMatchObject({ text: expect.stringContaining('Reject the pending commit on A?'), buttons: [['Reject', 'Cancel']] });
  await telegram.pressLabel(owner, 'Reject');
  expect(asked).toEqual([order('reject', 'a')]);
});

// The three answers are collected from the same message as it changes, as phones with an outdated
// view would still hold them. Only the one that matches the present question, about B, may act;
// the others leave the page and the requests as they were.
test('a press answers the question that its phone shows, not the one that was asked since on another', async () => {
  await using bot = await reviewed();
  const { telegram, asked, newestPage } = bot;
  const pressed = async (...labels: string[]) => {
    for (const label of labels) await telegram.pressLabel(owner, label);
    return telegram.chatWith(owner).at(-1)?.buttons[0]?.[0]?.data ?? '';
  };
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  const reject = await pressed('1 · A', 'Reject');
  const pushA = await pressed('Cancel', 'Approve');
  const pushB = await pressed('Cancel', 'Back', '2 · B', 'Approve');
  for (const answer of [reject, pushA]) {
    await telegram.press(owner, page, answer);
    expect([asked, newestPage().text]).toEqual([[], expect.stringMatching(/^Push to B\?/)]);
  }
  await telegram.press(owner, page, pushB);
  expect(asked).toEqual([order('push', 'b')]);
});

test('the owner learns what became of his order also when its page is gone, or the bot was started anew', async () => {
  await using bot = await reviewed();
  const { telegram, adapter, newestPage } = bot;
  const result = { kind: 'pushed', message: 'Pushed A' } as const;
  // No page waits for this id, as after a restart, so the result comes as a text of its own.
  await adapter.presentUta({ requestId: 'uta-of-old', connectorId: 'telegram', review: review(), result });
  expect(newestPage().text).toContain('Last: Pushed A');
  telegram.messages.length = 0;
  await telegram.say(owner, '/uta');
  // The page is removed while its request is still under way. Editing it is then refused, and the
  // answer has to come on a new page.
  telegram.messages.length = 0;
  await adapter.presentUta({ requestId: 'uta-1', connectorId: 'telegram', review: review(account('a')), result });
  expect(newestPage()).toMatchObject({ text: expect.stringContaining('Last: Pushed A'), buttons: [['1 · A'], ['Refresh']] });
  // The new page must have been given the session too, or this press would find it expired.
  await telegram.pressLabel(owner, '1 · A');
  expect(newestPage().text).toContain('Commit: Buy for a');
});

// The page is noted as waiting for its answer before the waiting text is shown, so the answer can
// come while that edit is still being tried again. The text that comes last must be the answer,
// otherwise the page would seem to wait for ever.
test('an answer holds, also when Telegram was slow to show that the page waits for it', async () => {
  await using bot = await reviewed();
  const { telegram, adapter, newestPage } = bot;
  telegram.rateLimitedSends = 2; // for the answer of the press, and for the page
  await telegram.pressLabel(owner, 'Refresh');
  await adapter.failUta({ requestId: 'uta-1', connectorId: 'telegram', reason: 'unavailable', message: 'Not now.' });
  expect(newestPage()).toEqual({ text: 'Not now.', buttons: [] });
});

const detail = (shown: ConnectorUtaReview) => ({ review: shown, view: { kind: 'detail', account: 0 } }) as const;
const whole = account('a');

// A push needs a commit that the owner could read in full: hidden operations, a line left out, or
// operations that are only staged keep him on the detail page. Rejecting sends nothing to a
// broker, so it stays possible with hidden operations and in readonly mode.
test.for([
  ['a commit that is shown whole', review(whole), 'u:p', 'confirm-push'],
  ['one with hidden operations', review({ ...whole, hiddenOperationCount: 4 }), 'u:p', 'detail'],
  ['one with hidden operations', review({ ...whole, hiddenOperationCount: 4 }), 'u:x', 'confirm-reject'],
  ['one with a line that is left out', review({ ...whole, isCut: true }), 'u:p', 'detail'],
  ['staged operations', review({ ...whole, pendingMessage: null, pendingHash: null }), 'u:p', 'detail'],
  ['a commit in readonly mode', { ...review(whole), readonly: true }, 'u:p', 'detail'],
  ['a commit in readonly mode', { ...review(whole), readonly: true }, 'u:x', 'confirm-reject'],
] as const)('%s, %o: "%s" leads to %s', ([, shown, data, view]) => {
  const control = parseTelegramUtaControl(data) ?? expect.unreachable();
  // The review's own time is used as the present, which makes its age zero; otherwise a press
  // could lead to a new review instead of the view expected here.
  expect(transitionTelegramUta(detail(shown), control, Date.parse(shown.generatedAt))).toMatchObject({
    kind: 'show',
    session: { view: { kind: view } },
  });
});

// The date "x" cannot be read and gives "just now", which keeps the expected text independent of
// the clock. An account shows its first operation and counts the rest, so two operations read as
// one line and "and 1 more". In the last row the hash is still set but the message is not, and the
// account counts as staged, not as waiting.
test.for([
  [review(), 'UTA\n\nNo trading accounts. Add one in Brivora → Trading.'],
  [{ ...review(), unavailable: 'Lite mode' }, 'UTA\n\nLite mode'],
  [
    { ...review({ ...whole, stagedCount: 12, hiddenOperationCount: 4 }), generatedAt: 'x', hiddenAccountCount: 3 },
    'UTA · 1 waiting\nUpdated just now\n\n1. A\nwaiting · too large for Telegram\n   12 operations · 4 not shown\n   BUY 2 AAPL for a\n\nAnd 3 more in Brivora → Zivuzid uv Ivu (Orders).',
  ],
  [
    { ...review({ ...whole, operations: [...whole.operations, ...whole.operations] }), generatedAt: 'x' },
    'UTA · 1 waiting\nUpdated just now\n\n1. A\nwaiting for approval\n   BUY 2 AAPL for a\n   and 1 more',
  ],
  [
    { ...review({ ...whole, isIncomplete: true }), generatedAt: 'x' },
    'UTA · 1 waiting\nUpdated just now\n\n1. A\nwaiting · cannot be read whole now\n   BUY 2 AAPL for a',
  ],
  [
    {
      ...review({ ...whole, pendingMessage: null, stagedCount: 3, operations: [], note: 'Sold 1 AAPL at 90.00.' }),
      generatedAt: '2030-01-01T14:05:00Z',
      readonly: true,
    },
    'UTA · nothing waiting\nUpdated 14:05 UTC\nReadonly mode: reject is available, push is not.\n\n1. A\nstaged · 3 not committed',
  ],
] as const)('the list of %o reads %s', ([shown, text]) => {
  expect(formatTelegramUtaListPage(shown as ConnectorUtaReview).text).toBe(text);
});

test('the question before sending says whose money it is, and what it comes to', () => {
  const shown = review(account('a', { isReal: true, remarks: ['About 300.00 USD', 'This costs more than your cash.'] }));
  const next = transitionTelegramUta(detail(shown), { kind: 'push' }, Date.now());
  const text =
    'Push to A with real money?\n\nCommit: Buy for a\n\n· BUY 2 AAPL for a\n\nAbout 300.00 USD\nThis costs more than your cash.\n\n';
  // The remarks stand below the operations, so the cost is read before the owner confirms.
  expect(next).toMatchObject({ form: { text: expect.stringContaining(text) } });
});

// The last row has 67 characters, more than the 64 bytes that Telegram allows for a button's data.
// Near misses such as "u:y " with a trailing blank must give no control at all, instead of the
// nearest one.
test.for(['', 'u:a:8', 'u:a:10', 'u:', 'u:y ', 'i:o', `u:r${' '.repeat(64)}`])('%j is no press on these pages', (data) => {
  expect(parseTelegramUtaControl(data)).toBeUndefined();
});

// Both accounts have no commit and nothing staged; they differ only in the unavailable operation
// of B. That alone must change the heading from "nothing waiting", because the owner would
// otherwise take a silent broker for an empty account.
test('what cannot be read does not count as nothing', () => {
  const nothing = { pendingMessage: null, pendingHash: null, stagedCount: 0 };
  const silent = account('b', { ...nothing, operations: [{ action: 'unavailable', summary: 'The broker gives no answer.' }] });
  const { text } = formatTelegramUtaListPage(review(account('a', { ...nothing, operations: [] }), silent));
  expect(text).toMatch(/^UTA · not all can be read\n[^]*1\. A\nidle\n\n2\. B\ncannot be read now\n {3}The broker gives no answer\./);
});
