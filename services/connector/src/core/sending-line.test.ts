import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { SendingLine } from './sending-line.ts';

/** A chat that takes one message a second. */
function openChat() {
  const clock = manualClock();
  const end = new AbortController();
  const taken: string[] = [];
  let free = 0;
  const line = new SendingLine({ clock, signal: end.signal, waitOf: (error) => (error as { waitMs?: number }).waitMs });
  const message = (text: string) => async () => {
    const waitMs = free - clock.elapsed();
    if (waitMs > 0) throw Object.assign(new Error('too fast'), { waitMs });
    free = clock.elapsed() + 1000;
    taken.push(text);
  };
  const report = (text: string) => line.send('report', (take) => take(message(text)));
  return { clock, end, taken, line, message, report, silent: (ms: number) => (free = ms) };
}

test('pages and answers find room in a chat that reports fill', async () => {
  const { clock, taken, line, message, report } = openChat();
  const sent = Array.from({ length: 4 }, (_, n) => report(`report ${n}`));
  await clock.advance(1500);
  sent.push(line.callNow(message('page')));
  sent.push(line.send('answer', (take) => take(message('answer'))));
  await clock.advance(5000);
  await Promise.all(sent);
  expect(taken).toEqual(['report 0', 'report 1', 'page', 'answer', 'report 2', 'report 3']);
});

test('nothing waits longer than minutes, nor for a bot that was stopped', async () => {
  const { clock, end, taken, report, silent } = openChat();
  silent(11 * 60_000);
  await expect(report('too long')).rejects.toThrow('too fast');
  silent(9 * 60_000);
  const sent = Promise.allSettled([report('first'), report('second')]);
  await clock.advance(60_000);
  end.abort();
  expect((await sent).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect([taken, clock.waiting()]).toEqual([[], []]);
});
