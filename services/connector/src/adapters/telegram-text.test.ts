import { markdownFault } from '@corvask/testing/telegram.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { openTelegramBot, owner } from '../../test/telegram-bot.ts';
import { formatTelegramInboxMarkdownV2, toTelegramMarkdownV2 } from './telegram-markdown-v2.ts';
import { splitTelegramPlainText } from './telegram-rich-text.ts';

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
  ['snake_case_name', 'snake_case_name'],
  ['_a_*b*', '_a_**_b_'],
  ['[doc](a(1))', '[doc](a(1)\\)'],
  ['[x] (y) [a', '\\[x\\] \\(y\\) \\[a'],
  ['`a\\b.c`', '`a\\\\b.c`'],
  ['x\n```ts\na`b.c\n```\n.', 'x\n```ts\na\\`b.c\n```\n\\.'],
  ['```\na\n```', '```\na\n```'],
  ['```a b```', '```\na b\n```'],
  ['```open.', '``\\`open\\.'],
  ['******', '**\\*\\*'],
])('%j becomes %j', ([markdown = '', converted]) => {
  expect(toTelegramMarkdownV2(markdown)).toBe(converted);
});

test('Telegram can read whatever an agent writes', async () => {
  const signs = fc.constantFrom(...Array.from('*_~`[]()#+->.!|{}=\\ \nab'), '**', '__', '```', '](', '> ', '1. ');
  await fc.assert(
    fc.property(fc.array(signs, { maxLength: 30 }), (parts) => {
      expect(markdownFault(toTelegramMarkdownV2(parts.join('')))).toBeUndefined();
    }),
    { numRuns: 3000 },
  );
});

test.for(['[', '*a', '_ ', '`', '```', '#', ' ', '> ', '[](', '__a', '***', '1'])(
  'a long row of %j takes no longer than its length',
  (sign) => {
    const started = performance.now();
    toTelegramMarkdownV2(sign.repeat(100_000));
    expect(performance.now() - started).toBeLessThan(20_000);
  },
);

test('a report has its title in bold and nothing unreadable', () => {
  const text = formatTelegramInboxMarkdownV2({
    id: 'e',
    createdAt: '2030-01-01T00:00:00Z',
    workspaceId: 'w.1',
    title: 'Up 2%!',
    body: `**x** ${'y'.repeat(2000)}`,
    href: 'http://a.b/inbox',
    provenance: { actorLabel: 'codex', resumeId: 'r-1' },
  });
  expect(text).toBe(`*Up 2%\\!*\nWorkspace: w\\.1\nFrom: codex · @r\\-1\n\n*x* ${'y'.repeat(1593)}…\n\nhttp://a\\.b/inbox`);
  expect(markdownFault(text)).toBeUndefined();
});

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

test('a text arrives once, in the best form that Telegram takes', async () => {
  await using bot = await openTelegramBot();
  const { telegram, adapter } = bot;
  const formats = () => telegram.messages.splice(0).map(({ format, text }) => [format, text.length]);
  await adapter.sendOwnerText('**a**');
  telegram.richText = false;
  await adapter.sendOwnerText('**a**');
  await adapter.sendOwnerText('x'.repeat(5000));
  expect(formats()).toEqual([
    ['rich', 5],
    ['MarkdownV2', 3],
    ['plain', 4096],
    ['plain', 904],
  ]);
  telegram.refusal = 'bot was blocked by the user';
  await expect(adapter.sendOwnerText('a')).rejects.toThrow('blocked');
  expect(telegram.calls.filter(({ url }) => /send\w*Message/.test(url.pathname))).toHaveLength(8);
  telegram.refusal = undefined;
  telegram.lostAnswers = 1;
  await expect(adapter.sendOwnerText('lost')).rejects.toThrow();
  expect(telegram.chatWith(owner)).toHaveLength(0);
});
