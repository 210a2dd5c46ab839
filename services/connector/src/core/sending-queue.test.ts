import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { SendingQueue, type Haste } from './sending-queue.ts';

/** A chat that takes one message a second. */
function openChat() {
  const clock = manualClock();
  const taken: string[] = [];
  let free = 0;
  const faults: Error[] = [];
  const line = new SendingQueue<string>({
    bot: 'Chat bot',
    clock,
    retryDelayOf: (error) => (error as { waitMs?: number }).waitMs,
    isUnanswered: (error) => (error as Error).message === 'cut',
  });
  line.connected('first');
  const message = (text: string) => async (link: string) => {
    const fault = faults.shift();
    if (fault !== undefined) throw fault;
    const waitMs = free - clock.elapsed();
    if (waitMs > 0) throw Object.assign(new Error('too fast'), { waitMs });
    free = clock.elapsed() + 1000;
    taken.push(link === 'first' ? text : `${text} over ${link}`);
  };
  const send = (haste: Haste, text: string) => line.send(haste, (call) => call(message(text)));
  return { clock, taken, line, faults, message, send, silent: (ms: number) => (free = ms) };
}

test('pages and answers find room in a chat that reports fill', async () => {
  const { clock, taken, line, message, send } = openChat();
  const sent = Array.from({ length: 4 }, (_, n) => send('report', `report ${n}`));
  await clock.advance(1500);
  sent.push(line.callNow(message('page')));
  sent.push(send('answer', 'answer'));
  await clock.advance(5000);
  await Promise.all(sent);
  expect(taken).toEqual(['report 0', 'report 1', 'page', 'answer', 'report 2', 'report 3']);
});

test('nothing waits longer than minutes, nor for a bot that was stopped', async () => {
  const { clock, line, taken, send, silent } = openChat();
  silent(11 * 60_000);
  await expect(send('report', 'too long')).rejects.toThrow('too fast');
  silent(9 * 60_000);
  const sent = Promise.allSettled([send('report', 'first'), send('report', 'second')]);
  await clock.advance(60_000);
  line.end();
  expect((await sent).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect([taken, clock.waiting()]).toEqual([[], []]);
});

test('what is owed waits for a connection, and goes over the one that comes; a page does not', async () => {
  const { clock, line, taken, send } = openChat();
  line.disconnected('first');
  const [report, answer] = [send('report', 'report'), send('answer', 'answer')];
  await expect(send('now', 'page')).rejects.toThrow('Chat bot is not ready');
  await clock.advance(9 * 60_000);
  line.connected('second');
  line.disconnected('first'); // the bot before it ends late
  await clock.advance(2000);
  await Promise.all([report, answer]);
  expect(taken).toEqual(['answer over second', 'report over second']);

  line.disconnected('second');
  const late = Promise.allSettled([send('answer', 'late')]);
  await clock.advance(10 * 60_000);
  expect(await late).toMatchObject([{ status: 'rejected', reason: { message: 'Chat bot is not ready' } }]);
});

test.for([
  ['no name', Object.assign(new Error('getaddrinfo'), { syscall: 'getaddrinfo', code: 'ENOTFOUND' }), 1],
  ['a cause', new TypeError('fetch failed', { cause: Object.assign(new Error(''), { code: 'ECONNREFUSED' }) }), 1],
  ['the login page of a hotel', Object.assign(new Error('altnames'), { code: 'ERR_TLS_CERT_ALTNAME_INVALID' }), 1],
  [
    'a proxy that finds no way',
    new Error('Request was cancelled.', { cause: new Error('Proxy response (503) !== 200 when HTTP Tunneling') }),
    1,
  ],
  ['a connection that broke', Object.assign(new Error('read'), { syscall: 'read', code: 'EHOSTUNREACH' }), 0],
  ['an answer that was lost', new Error('cut'), 0],
] as const)('after %s a message is sent %s', async ([, fault, times]) => {
  const { clock, taken, faults, line, message } = openChat();
  faults.push(fault);
  const sent = Promise.allSettled([line.send('answer', (call) => call(message('answer')))]);
  await clock.advance(5000);
  expect((await sent)[0]?.status).toBe(times === 1 ? 'fulfilled' : 'rejected');
  expect(taken).toHaveLength(times);
  faults.push(new Error('cut'));
  const prepared = line.send('answer', (call) => call(message('prepared'), { isRepeatable: true }));
  await clock.advance(5000);
  await prepared;
  expect(taken.at(-1)).toBe('prepared');
});
