import { expect, test } from 'vitest';
import { wholeAnswer } from './whole-answer.ts';

test('an answer that would fill the memory is read no further, and counts as lost', async () => {
  const blanks = new Uint8Array(1_000_000).fill(32);
  let sent = 0;
  const body = new ReadableStream({
    pull(stream) {
      sent += 1;
      if (sent <= 300) stream.enqueue(blanks);
      else stream.close();
    },
  });
  await expect(wholeAnswer(new Response(body))).rejects.toMatchObject({ cause: new Error('the broker answered more than 100 MB') });
  expect(sent).toBeLessThan(110);
});
