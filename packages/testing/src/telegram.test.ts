import { expect, test } from 'vitest';
import { markdownFault } from './telegram.ts';

test.for([
  ['*bold _both_* \\_ `a.b` [x](http://a.b/c) ```ts\na.b\n```\n>quote', undefined],
  ['1.5', "Character '.' is reserved"],
  ['*open', "Can't find end"],
  ['*a _b* c_', "Can't find end"],
  ['a > b', "Character '>' is reserved"],
  ['a`b', "Character '`' is reserved"],
])('%s is refused as MarkdownV2: %s', ([text = '', fault]) => {
  expect(markdownFault(text)).toEqual(fault && expect.stringContaining(fault));
});
