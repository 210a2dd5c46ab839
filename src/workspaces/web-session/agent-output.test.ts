/*
 * Checks how the raw output of an agent becomes text: whole lines, read from pieces that are cut
 * anywhere, and the end of its standard error without colours and keys. Both callbacks of the line
 * reader write into one list, so a skipped line shows in its place among the others.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { ErrorOutput } from './error-output.ts';
import { lineReader } from './line-reader.ts';

function readIn(pieces: readonly Buffer[], maxBytes?: number) {
  const lines: string[] = [];
  const read = lineReader({ onLine: (line) => lines.push(line), onTooLong: () => lines.push('(too long)'), ...(maxBytes && { maxBytes }) });
  pieces.forEach(read);
  return lines;
}

test('lines are the same wherever the output is cut', () => {
  const text = Buffer.from('{"a":"ä€𝄞"}\n\n{"b":"\u2028\u0085\r"}\r\nunfinished');
  void fc.assert(
    fc.property(fc.array(fc.nat(text.length)), (cuts) => {
      // The full length comes last, so that the pieces add up to the text. Cuts 5 and 2 give 0–2,
      // 2–5 and 5 to the end; equal cuts give an empty piece.
      const ends = [...cuts.toSorted((a, b) => a - b), text.length];
      const pieces = ends.map((end, index) => text.subarray(ends[index - 1] ?? 0, end));
      expect(readIn(pieces)).toEqual(['{"a":"ä€𝄞"}', '', '{"b":"\u2028\u0085\r"}\r']);
    }),
  );
});

test('a line of 32 MB in small pieces is read, and one above the limit skipped', () => {
  const pieces = Array.from({ length: 8192 }, () => Buffer.alloc(4096, 'x'));
  expect(readIn([...pieces, Buffer.from('\n')])[0]).toHaveLength(8192 * 4096);
  // Exactly 5 bytes still pass. The first line exceeds the limit only with its second piece and is
  // reported once.
  expect(
    readIn(
      ['12345', '6', '789\n', '12345\n1234567\n'].map((text) => Buffer.from(text)),
      5,
    ),
  ).toEqual(['(too long)', '12345', '(too long)']);
});

test('what an agent writes to its standard error shows without colours and keys, and only its end', () => {
  const output = new ErrorOutput();
  const key = 'sk-0123456789abcdef';
  const text = Buffer.from(`\u001B[31mrefused\u001B[0m ä ${key}\nOPENAI_API_KEY=${key}`);
  // Single bytes split the colour codes, the ä and the key between writes.
  for (const byte of text) output.write(Buffer.from([byte]));
  expect(output.tail()).toBe('refused ä [REDACTED]\nOPENAI_API_KEY=[REDACTED]');
  output.write(Buffer.from(`\n${'x'.repeat(65_000)}`));
  output.write(Buffer.from(`${'y'.repeat(1000)}\nend`));
  expect(output.tail()).toMatch(/^x+y{1000}\nend$/);
  // The last 1004 characters are y, line break and end, which leaves room for 64,532 of the 65,000
  // x.
  expect(output.tail()).toHaveLength(65_536);
});
