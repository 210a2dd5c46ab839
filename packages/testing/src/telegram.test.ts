/*
 * Feeds `readMarkdownV2` a table of texts, each with part of the refusal it must meet, or
 * undefined where it must pass.
 */
import { expect, test } from 'vitest';
import { readMarkdownV2 } from './telegram-text.ts';

test.for([
  ['*bold _both_* \\_ `a.b` [x](http://a.b/c) ```ts\na.b\n```\n>quote', undefined],
  ['1.5', "Character '.' is reserved"],
  ['*open', "Can't find end"],
  ['*a _b* c_', "Can't find end"],
  ['a > b', "Character '>' is reserved"],
  ['a`b', "Character '`' is reserved"],
])('%s is refused as MarkdownV2: %s', ([text = '', fault]) => {
  // Each fault begins with "can't parse entities: ", so only a part is compared.
  expect(readMarkdownV2(text)).toEqual(fault === undefined ? { text: expect.any(String) } : { fault: expect.stringContaining(fault) });
});
