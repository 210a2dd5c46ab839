/*
 * Checks which references are found in Markdown, where they stand, and that finding them stays
 * fast on hostile text. Tables of cases fix the rules one by one. A second, slow scanner then
 * serves as the measure for random texts, and very long repetitive texts show whether the cost
 * still grows in step with the length.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { inboxFiles, isFileReference, parseContentReferences, parseMarketReference } from './content-references.ts';

const pathsOf = (text: string) => parseContentReferences(text).references.map(({ path }) => path);

// Some cases turn on one detail. An extension may have 16 characters, not 17. A fence on the line
// straight after the opening one doesn't close the block, so '```\n```\n[[a.md]]' is code to its
// end. Tildes without a line break after them open no block.
test.for([
  ['[[ reports/a.md ]] and [[reports/a.md]]', ['reports/a.md', 'reports/a.md']],
  ['[[notes.md]][[dir/]][[a b.md]]', ['notes.md', 'dir/', 'a b.md']],
  ['[[report.abcdefghijklmnop]] [[report.abcdefghijklmnopq]]', ['report.abcdefghijklmnop']],
  ['[[notes]] [[/etc/passwd]] [[../x.md]] [[a/../b.md]] [[C:/x.md]] [[https://x.org/a.md]]', []],
  ['[[market/ccxt|BTC/USDT/1h]] [[market/a|b|c/1d]]', ['market/ccxt|BTC/USDT/1h', 'market/a|b|c/1d']],
  ['[[market/AAPL/1d]] [[market/yfinance|AAPL/2d]] [[market/yfinance|AAPL]] [[market/notes.md]]', []],
  ['`[[a.md]]` [[b.md]] ``c ` [[c.md]]`` \\[[d.md]]', ['b.md']],
  ['a ` alone [[a.md]]', ['a.md']],
  ['~~~\n[[a.md]]\n~~~~ rest\n[[b.md]]', ['b.md']],
  ['````\n```\n[[a.md]]\n`````\n[[b.md]]', ['b.md']],
  ['```\n```\n[[a.md]]', []],
  ['~~~ [[a.md]]', ['a.md']],
  ['[[[a.md]] [[b.md]]] [[c\n.md]] [[]] [[  ]]', ['b.md']],
] as const)('%j refers to %j', ([text, paths]) => {
  expect(pathsOf(text)).toEqual(paths);
});

test('a reference says where it stands, and only the exact word asks for silence', () => {
  // The brackets open at 2 and take 10 characters with their blanks, so `end` is 12, just past the
  // last bracket, while `path` is trimmed.
  expect(parseContentReferences('x [[ a.md ]]')).toEqual({ references: [{ path: 'a.md', start: 2, end: 12 }], silent: false });
  expect(parseContentReferences('[[ no-reply ]]')).toEqual({ references: [], silent: true });
  expect(parseContentReferences('[[No-Reply]] `[[no-reply]]`')).toEqual({ references: [], silent: false });
});

test('a bar id may hold up to 512 characters', () => {
  const barId = 'a|'.padEnd(512, 'b');
  expect(parseMarketReference(`market/${barId}/1d`)).toEqual({ barId, interval: '1d' });
  expect(parseMarketReference(`market/${barId}b/1d`)).toBeUndefined();
});

test('an entry lists each file once, with its recorded revision', () => {
  // `b.md` keeps its first place, the chart is no file, and `c.md` has a revision but is not
  // referred to, so it is left out.
  const body = '[[b.md]] [[constructor/x]] [[market/a|b/1d]] [[a.md]] [[b.md]]';
  const files = inboxFiles({ body, fileRevisions: { 'b.md': 'sha256:1', 'c.md': 'sha256:2' } });
  expect(files).toEqual([{ path: 'b.md', revision: 'sha256:1' }, { path: 'constructor/x' }, { path: 'a.md' }]);
});

/** The rules written down plainly, at a cost that grows with the square of the text. */
function scanPlainly(text: string) {
  // Fences come first, because a run of three backticks would also match as a span. In a span the
  // group may shrink until it finds its partner: an unclosed run of four becomes two that open and
  // two that close. The sticky flag ties each pattern to the place asked about.
  const code = [/(`{3,}|~{3,})[^\n]*\n(?:[^]*?\n\1[^\n]*(?:\n|$)|[^]*)/y, /(`+)[^]*?\1/y, /\\\[\[/y];
  const reference = /\[\[([^\]\r\n]+)\]\]/y;
  const matchAt = (pattern: RegExp, at: number) => {
    pattern.lastIndex = at;
    return pattern.exec(text);
  };
  const references = [];
  for (let at = 0; at < text.length;) {
    const skipped = code.map((pattern) => matchAt(pattern, at)).find((match) => match !== null);
    const match = skipped ?? matchAt(reference, at);
    const path = match === skipped ? undefined : match?.[1]?.trim();
    // Where nothing matches, the scan moves on by one character.
    const end = at + (match?.[0].length ?? 1);
    if (path !== undefined && (isFileReference(path) || parseMarketReference(path))) references.push({ path, start: at, end });
    at = end;
  }
  return references;
}

test('finds what the plain rules find in any text', async () => {
  // The pieces are mostly marks, so that fences, spans and escapes often meet within a short text.
  const piece = fc.constantFrom('`', '``', '```', '````', '~', '~~~', '~~~~', '[', '[[', ']', ']]', '\\', '\n', 'a', '[[a.md]]');
  const text = fc.array(piece, { maxLength: 40 }).map((pieces) => pieces.join(''));
  await fc.assert(
    fc.property(text, (given) => {
      expect(parseContentReferences(given).references).toEqual(scanPlainly(given));
    }),
    { numRuns: 20_000 },
  );
});

// At a cost that grows with the square of the text, each of these would take many minutes.
test.for(['[', '[[a', '[[a]', '`', '~~~ ', '\n```', '\\[[', '` `` ', '[[ '])('a text of nothing but %j is passed over once', (piece) => {
  // Nothing is expected of the result; what counts is that about a million characters are done in
  // time.
  parseContentReferences(piece.repeat(1_000_000 / piece.length));
});

test('neither do runs of backticks of ever new lengths hold it up', () => {
  const runs = Array.from({ length: 2000 }, (_, index) => '`'.repeat(index + 1));
  parseContentReferences(runs.join(' '));
  parseContentReferences(runs.toReversed().join(' '));
  // No later line has the million backticks that would close this block, though a thousand lines
  // begin with 999.
  parseContentReferences(`${'`'.repeat(1_000_000)}\n${`\n${'`'.repeat(999)}`.repeat(1000)}`);
});
