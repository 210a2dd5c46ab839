/*
 * Checks how an agent's Markdown reaches a Telegram chat in three forms: MarkdownV2, rich blocks
 * and plain pieces. Tables of fixed cases pin the exact output, while random input is converted
 * and then read back by the testing package's readers, so that a missing escape shows up as text
 * that cannot be read. The last test sends through an opened bot and looks at which form arrives
 * once a better one is refused. Apart from that bot, the tests share no state and may run in any
 * order.
 */
import { readMarkdownV2, readRichMessage } from '@corvask/testing/telegram-text.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { openTelegramBot, owner } from '../../test/telegram-bot.ts';
import { formatInboxNotification } from '../core/inbox-message.ts';
import { toRichMessage } from './telegram-blocks.ts';
import { toTelegramMarkdownV2 } from './telegram-markdown-v2.ts';
import { splitTelegramPlainText } from './telegram-rich-text.ts';

// Signs that form no pair must come out escaped, since Telegram refuses a MarkdownV2 message with
// a stray one. Inside code only the backtick and the backslash are escaped, so the dot of "a\b.c"
// stays bare there. The bare "**" in "_a_**_b_" keeps two italics apart, because "__" would be
// read as underline. Table columns are padded by what is seen: "**NVDA**" counts as 4 characters,
// one less than "Share".
test.for([
  ['Price 1.5 (est.)', 'Price 1\\.5 \\(est\\.\\)'],
  ['# Done!', '*Done\\!*'],
  ['####### x', '\\#\\#\\#\\#\\#\\#\\# x'],
  ['- item **bold**', '• item *bold*'],
  ['  * nested', '  • nested'],
  ['3. third', '3\\. third'],
  ['> note _x_', '>note _x_'],
  ['a ***b*** c', 'a *_b_* c'],
  ['**open', '\\*\\*open'],
  ['~~gone~~ __bold__ *a_b*', '~gone~ *bold* _a\\_b_'],
  [
    'snake_case_name, 5 * 3 * 2 = 30, 2*3*4, 10**6 or 10**9',
    'snake\\_case\\_name, 5 \\* 3 \\* 2 \\= 30, 2\\*3\\*4, 10\\*\\*6 or 10\\*\\*9',
  ],
  ['_a_*b*', '_a_**_b_'],
  ['[doc](https://a.b/(1))', '[doc](https://a.b/(1)\\)'],
  [
    '**[doc](http://a.b/x_y_z)** ![chart](https://a.b "x") [file](a/b.md)',
    '*[doc](http://a.b/x_y_z)* [chart](https://a.b) file \\(a/b\\.md\\)',
  ],
  ['See <https://a.b/c?d=1>.', 'See https://a\\.b/c?d\\=1\\.'],
  [
    'Held:\n| Share | Price |\n|---|--:|\n| **NVDA** | 1,187.20 |\n| `A` | 5 |\nEnd',
    'Held:\n```\nShare     Price\nNVDA   1,187.20\nA             5\n```\nEnd',
  ],
  ['```\n|a|\n|-|\n```', '```\n|a|\n|-|\n```'],
  ['see http://a.b/_c_.', 'see http://a\\.b/\\_c\\_\\.'],
  ['**a `b` __c__**, \\$5', '*a b c*, $5'],
  ['[x] (y) [a', '\\[x\\] \\(y\\) \\[a'],
  ['`a\\b.c`', '`a\\\\b.c`'],
  ['x\n```ts\na`b.c\n```\n.', 'x\n```ts\na\\`b.c\n```\n\\.'],
  ['```\na\n```', '```\na\n```'],
  ['```a b```', '```\na b\n```'],
  ['```a b.c``` and ``x`y``', '```\na b.c\n``` and `x\\`y`'],
  ['```open.', '\\`\\`\\`open\\.'],
  ['******', '\\*\\*\\*\\*\\*\\*'],
])('%j becomes %j', ([markdown = '', converted]) => {
  expect(toTelegramMarkdownV2(markdown)).toBe(converted);
});

test('Telegram can read whatever an agent writes', async () => {
  const signs = fc.constantFrom(...Array.from('*_~`[]()#+->.!|{}=\\ \nab'), '**', '__', '```', '](', '\n> ', '\n1. ', '\n|-|\n', '\n  - ');
  await fc.assert(
    fc.property(fc.array(signs, { maxLength: 30 }), (parts) => {
      // The leading x keeps the text from being empty or blank, even when the list of parts is
      // empty.
      const markdown = `x${parts.join('')}`;
      expect(readMarkdownV2(toTelegramMarkdownV2(markdown))).toHaveProperty('text');
      expect(readRichMessage(toRichMessage(markdown))).toHaveProperty('text');
    }),
    { numRuns: 3000 },
  );
});

// Each row repeats an opening or a marker that finds no proper end, which makes a parser that
// searches ahead from every sign take quadratic time. The limit covers both converters together
// and is wide, so that a slow machine does not fail it.
test.for(['[', '*a', '_ ', '`', '```', '#', ' ', '> ', '[](', '__a', '***', '1', '~~~a', '\n|-|', '- > ', '\n- '])(
  'a long row of %j takes no longer than its length',
  (sign) => {
    const started = performance.now();
    toTelegramMarkdownV2(sign.repeat(100_000));
    toRichMessage(sign.repeat(100_000));
    expect(performance.now() - started).toBeLessThan(20_000);
  },
);

test('a report has its title in bold and nothing unreadable', () => {
  const report = formatInboxNotification({
    id: 'e',
    createdAt: '2030-01-01T00:00:00Z',
    workspaceId: 'w.1',
    title: 'Up 2%!',
    body: `**x** ${'y'.repeat(2000)}`,
    href: 'http://a.b/inbox',
    provenance: { actorLabel: 'codex', resumeId: 'r-1' },
  });
  const text = toTelegramMarkdownV2(report);
  // The body is cut before it is converted: "**x** " takes 6 characters with its asterisks, 1593 y
  // follow, and the ellipsis makes 1600. The bold pair lies before the cut and so stays whole.
  expect(text).toBe(`*Up 2%\\!*\nWorkspace: w\\.1\nFrom: codex · @r\\-1\n\n*x* ${'y'.repeat(1593)}…\n\nhttp://a\\.b/inbox`);
  expect(readMarkdownV2(text)).toHaveProperty('text');
});

// Lengths are in UTF-16 units, at most 4096 a piece. In the third row the blank line at 3002 wins
// over the later line break at 3503; in the fourth the blank line at 1002 comes too early, so the
// space at 3503 is taken. A family emoji has 11 units and moves whole to the next piece, but a
// single character of 5002 units has to be cut.
test.for([
  ['short', [5]],
  ['x'.repeat(9000), [4096, 4096, 808]],
  [`${'x'.repeat(3000)}\n\n${'y'.repeat(500)}\n${'z'.repeat(3000)}`, [3002, 3501]],
  [`${'x'.repeat(1000)}\n\n${'y'.repeat(2500)} ${'z'.repeat(3000)}`, [3503, 3000]],
  [`${'x'.repeat(4090)}${'👩‍👩‍👧‍👦'.repeat(2)}`, [4090, 22]],
  ['e\u0301'.repeat(3000), [4096, 1904]],
  [`😀${'\u0301'.repeat(5000)}`, [4096, 906]],
] as const)('a plain text is cut where a reader would: %#', ([text, lengths]) => {
  const chunks = splitTelegramPlainText(text);
  expect(chunks.map(({ length }) => length)).toEqual(lengths);
  expect(chunks.join('')).toBe(text);
});

test.for([
  'Bought at $395, stop $380 (use <TICKER>).\nTarget $420 || $430, a == b == c, 5 * 3 * 2.',
  'Workspace: w\nFrom: codex\n\n<b>Buy</b> &lt;now&gt; [^1] \\o/',
])('%j arrives as it was written', (text) => {
  // The rich reader puts one line break between blocks, so a blank line comes back as a single
  // break; MarkdownV2 keeps both.
  expect(readRichMessage(toRichMessage(text))).toEqual({ text: text.replace('\n\n', '\n'), buttons: [] });
  expect(readMarkdownV2(toTelegramMarkdownV2(text))).toEqual({ text });
});

test('a report has its headings, lists, tables, quotations and code', () => {
  const markdown = [
    '# Week **12**',
    '- [x] AAPL\n  - sold *all*\n    at $5\n- [ ] MSFT',
    '3) third',
    '| Ticker | P/L |\n|:--|--:|\n| `A\\|B` | **$5** |\n| C |',
    '> wait\n> - and see',
    '```ts\na < b && $c$\n```',
    '***',
    'end',
  ].join('\n');
  expect(readRichMessage(toRichMessage(markdown))).toMatchObject({
    text: 'Week 12\n☑ AAPL\n  • sold all\n    at $5\n☐ MSFT\n3. third\nTicker │ P/L\nA|B │ $5\nC │ \n▎wait\n▎• and see\na < b && $c$\n———\nend',
  });
});

test('a text arrives once, in the best form that Telegram takes', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter } = bot;
  // Taking the messages out also empties the chat, which the last expectation of this test relies
  // on.
  const formats = () => telegram.messages.splice(0).map(({ format, text }) => [format, text.length]);
  await adapter.sendOwnerText('**a**');
  telegram.knowsRichText = false;
  await adapter.sendOwnerText('**a**');
  await adapter.sendOwnerText('x'.repeat(5000));
  expect(formats()).toEqual([
    ['rich', 1],
    ['MarkdownV2', 1],
    ['plain', 4096],
    ['plain', 904],
  ]);
  telegram.refusal = 'bot was blocked by the user';
  await expect(adapter.sendOwnerText('a')).rejects.toThrow('blocked');
  // Refused tries count too: four of these calls brought the messages listed above, the other four
  // brought none. One more try in another form after the block would raise the number.
  expect(telegram.calls.filter(({ url }) => /send\w*Message/.test(url.pathname))).toHaveLength(8);
  telegram.refusal = undefined;
  telegram.lostAnswers = 1;
  await expect(adapter.sendOwnerText('lost')).rejects.toThrow();
  // When the answer is lost, nobody knows whether the text arrived, so the call fails instead of
  // sending again. A second try that got through would stand in this chat.
  expect(telegram.chatWith(owner)).toHaveLength(0);
});
