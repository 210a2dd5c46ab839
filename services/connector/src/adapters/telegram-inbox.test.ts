/*
 * Goes through the Inbox and settings pages as the owner does, by sending commands and pressing
 * labels, and then checks the page texts and the button data directly. `withReports` writes
 * reports through a store in a temporary home, while the bot reads them through a reader of its
 * own on the same home. What a test marks or deletes through `inbox` therefore reaches the bot
 * only through what is stored. `tap` presses a label and gives the page as it is afterwards, so
 * the order of the taps is the path through the pages.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createInboxReader, createInboxStore, type InboxEntry } from '#src/core/inbox-store.ts';
import { openTelegramBot, owner, stranger } from '../../test/telegram-bot.ts';
import { formatTelegramInboxDetailPage, formatTelegramInboxPage, parseTelegramControl } from './telegram-controls.ts';

/** A bot and an Inbox with these reports, the first of them the oldest. */
async function withReports(...bodies: string[]) {
  const home = await tempHome();
  const inbox = await createInboxStore({ home: home.root, log: { warn: () => undefined, tellOwner: () => undefined } });
  const entries: InboxEntry[] = [];
  // Appended one after the other, so that `entries[0]` is surely the oldest. The pages list the
  // newest first: of seven reports, `entries[6]` is in the first row.
  for (const body of bodies) entries.push(await inbox.append({ workspaceId: 'w', workspaceLabel: 'Desk', body }));
  const bot = await openTelegramBot({ inbox: createInboxReader({ home: home.root }) });
  return {
    ...bot,
    inbox,
    entries,
    /** What the page shows after a press. */
    tap: async (label: string) => {
      await bot.telegram.pressLabel(owner, label);
      return bot.newestPage();
    },
    // Takes the place of the disposer that came with `...bot`, so it has to call that one itself.
    // The bot goes first, as its reader works on the home that is removed next.
    async [Symbol.asyncDispose]() {
      await bot[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

/**
 * Matches a single digit at the start of a line, which is enough for the five rows of a page.
 */
const titles = ({ text }: { text: string }) => [...text.matchAll(/^\d\. (.*)$/gm)].map(([, title]) => title);
/** The rows of a list page that are no entries. */
const frame = ({ buttons }: { buttons: string[][] }) => buttons.filter(([label = '']) => !/^\d/.test(label));

test('the owner goes through his unread reports five at a time, and through all of them', async () => {
  await using bot = await withReports('1', '2', '3', '4', '5', '6', '7');
  const { telegram, newestPage, tap, inbox, entries } = bot;
  await telegram.say(owner, '/inbox');
  expect([titles(newestPage()), frame(newestPage())]).toEqual([
    ['7', '6', '5', '4', '3'],
    [['✓ Unread', 'All'], ['Older']],
  ]);
  const older = await tap('Older');
  expect([titles(older), frame(older)]).toEqual([
    ['2', '1'],
    [['✓ Unread', 'All'], ['Newer']],
  ]);
  expect(titles(await tap('Newer'))).toEqual(['7', '6', '5', '4', '3']);
  await tap('Older');
  // Report 3 is the last on the first page, so the second page was opened from its id. Once it is
  // read, that boundary is no longer in the unread list, and the page must still come up.
  await inbox.markRead(entries[2]?.id ?? '');
  expect(await tap('✓ Unread')).toMatchObject({ text: expect.stringContaining('Inbox · unread') });
  for (const { id } of entries) await inbox.markRead(id);
  expect((await tap('✓ Unread')).text).toBe('No unread Inbox items. Switch to All for the full history.');
  expect(await tap('✓ Unread')).toMatchObject({ text: expect.stringContaining('No unread') }); // nothing to change is no failure
  expect(titles(await tap('All'))).toEqual(['7', '6', '5', '4', '3']);
  expect(bot.adapter.health().status).toBe('healthy');
});

test('he asks for a file of a report, which is read only then', async () => {
  const files = Array.from({ length: 12 }, (_, index) => `[[out/${index + 1}.md]]`).join(' ');
  // The last link names market data and not a file, so the count stays at 12.
  await using bot = await withReports(`Weekly\n${files} [[market/yfinance|AAPL/1d]]`);
  const { telegram, tap, asked, entries } = bot;
  await telegram.say(owner, '/inbox');
  expect(await tap('1 · Weekly')).toMatchObject({
    text: expect.stringContaining('Files: 12'),
    buttons: [['View 12 files'], ['Back to Inbox']],
  });
  expect(await tap('View 12 files')).toEqual({
    text: 'Files · Weekly\n\n1. 1.md\n2. 2.md\n3. 3.md\n4. 4.md\n5. 5.md',
    buttons: [['1.md', '2.md'], ['3.md', '4.md'], ['5.md'], ['Back', 'Next']],
  });
  // Twelve files at five a page make pages of 5, 5 and 2, so the second "Next" reaches the last
  // one, which has no "Next" itself.
  await tap('Next');
  expect((await tap('Next')).buttons).toEqual([
    ['11.md', '12.md'],
    ['Prev', 'Back'],
  ]);
  expect((await tap('12.md')).text).toMatch(/^Send the current version of 12\.md\?/);
  // "Cancel" leads back to the third page and not to the first: the session remembers where the
  // file was chosen.
  expect((await tap('Cancel')).text).toContain('12. 12.md');
  await tap('11.md');
  expect(asked).toEqual([]);
  expect(await tap('Send')).toEqual({ text: 'Requesting the current version of 11.md…', buttons: [] });
  // `docIndex` counts from zero through all files of the report, not through the page: 11.md is
  // the first on its page, but has index 10.
  expect(asked).toEqual([['file', { entryId: entries[0]?.id, docIndex: 10 }]]);
});

test('a page whose report is gone says so, and so does one that nobody remembers', async () => {
  await using bot = await withReports('a', 'b');
  const { telegram, tap, inbox, entries, newestPage } = bot;
  expect(await telegram.say(stranger, '/inbox')).toEqual(['This command is only available to the linked owner.']);
  await telegram.say(owner, '/inbox');
  // Deleted after the list was shown, so the row "2 · a" is still there to be pressed.
  await inbox.delete(entries[0]?.id ?? '');
  expect(await tap('2 · a')).toEqual({ text: 'That Inbox item is no longer available. Send /inbox again.', buttons: [] });
  await telegram.say(owner, '/inbox');
  const page = telegram.chatWith(owner).at(-1) ?? expect.unreachable();
  // The copy has the same buttons under a message id for which no session was stored. Report b
  // still exists, so only the lost session can be the reason for the answer.
  telegram.messages.push({ ...page, id: page.id + 500 }); // one from before a restart
  await tap('1 · b');
  expect(newestPage().text).toBe('This Inbox page expired. Send /inbox again.');
});

test('the push of new reports is switched in the chat, and shown as it was saved', async () => {
  await using bot = await openTelegramBot({ settings: { inboxPush: false } });
  const { telegram, asked, newestPage } = bot;
  await telegram.say(owner, '/settings');
  expect(newestPage()).toMatchObject({ text: expect.stringContaining('Inbox push: Off'), buttons: [['Turn on push']] });
  await telegram.pressLabel(owner, 'Turn on push');
  expect(newestPage()).toMatchObject({ text: expect.stringContaining('Inbox push: On'), buttons: [['Turn off push']] });
  expect(asked).toEqual([['settings', { inboxPush: true }]]);
});

/**
 * Built from local date parts, with months counted from zero, so the pages show 2026-03-01 09:30
 * in any time zone.
 */
const entry = (body: string): InboxEntry => ({ id: 'e', workspaceId: 'w', body, ts: new Date(2026, 2, 1, 9, 30).getTime() });
const list = (body: string) => formatTelegramInboxPage({ entries: [entry(body)], scope: 'all', hasOlder: false, hasNewer: false });

// A body that is only a link takes the file's name as its title and gets no excerpt. Otherwise the
// title is the first line without its links, double space included, while the excerpt joins all
// lines and collapses the spaces. Titles end at 48 characters and excerpts at 72, the ellipsis
// included.
test.for([
  ['[[a/b.md]]', 'b.md\nw · 2026-03-01 09:30\nFiles: 1'],
  ['See [[a/b.md]] and\n more', 'See  and\nw · 2026-03-01 09:30\nSee and more\nFiles: 1'],
  ['x'.repeat(100), `${'x'.repeat(47)}…\nw · 2026-03-01 09:30\n${'x'.repeat(71)}…`],
])('%j is listed as %j', ([body = '', text]) => {
  expect(list(body).text).toBe(`Inbox · all\n\n1. ${text}`);
});

test('a long report is cut where the page ends, and its page can be sent', () => {
  const { text } = formatTelegramInboxDetailPage(entry(`Title\n${'y'.repeat(5000)}`));
  // The body is cut to 1800 characters: 6 for "Title" and its line break, 1793 times y, and the
  // ellipsis. The heading above it is not counted.
  expect(text).toBe(`Title\nw · 2026-03-01 09:30\n\nTitle\n${'y'.repeat(1793)}…`);
});

// A list page has five rows, so index 4 is the last one valid for an entry. File indexes may have
// up to three digits, and at least one is needed. The name `constructor` is inherited by every
// plain object, so it must not be taken for a known control.
test.for([
  ['i:e:4', { kind: 'entry', index: 4 }],
  ['i:f:0', { kind: 'entry-files', index: 0 }],
  ['i:fp:123', { kind: 'file-page', index: 123 }],
  ['i:d:12', { kind: 'file', index: 12 }],
  ['s:p:1', { kind: 'push', on: true }],
  ['i:e:5', undefined],
  ['i:d:1234', undefined],
  ['i:fp:', undefined],
  ['constructor', undefined],
] as const)('%s means %o', ([data, control]) => {
  expect(parseTelegramControl(data)).toEqual(control);
});
