import { pause } from '@corvask/base/clock.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { setImmediate as settled } from 'node:timers/promises';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { createExecutor } from './executor.ts';
import { supply, type Provider } from './provider.ts';
import { optionalCount } from './query-fields.ts';

const quotes: Provider = {
  name: 'quotes',
  website: 'https://quotes.example',
  keys: { quotes_key: 'the key "quotes"' },
  models: {
    Open: supply(z.object({ limit: optionalCount }), async (_query, call) => [
      await call.json('https://quotes.example/', z.object({ ok: z.boolean() })),
    ]),
    Locked: async (_params, call) => [{ key: call.key('quotes_key') }],
    Named: async ({ symbol }) => [{ symbol, name: undefined }],
    Stuck: () => new Promise(() => undefined),
  },
};
const refusal = (status: number, body: unknown) => () => Response.json(body, { status });

test.for<[name: string, model: string, answer: () => unknown, message: string]>([
  ['quotes', 'Shut', () => ({}), 'quotes does not supply Shut'],
  ['quotes', 'constructor', () => ({}), 'quotes does not supply constructor'],
  ['other', 'Open', () => ({}), 'other does not supply Open'],
  ['quotes', 'Locked', () => ({}), 'quotes needs a key: enter the key "quotes" in the market-data settings'],
  ['quotes', 'Open', refusal(429, {}), 'RATE_LIMITED: quotes takes no more requests for now'],
  ['quotes', 'Open', refusal(404, { a: { error: { code: 'x', description: 'No such symbol' } } }), 'quotes answered 404: No such symbol'],
  ['quotes', 'Open', () => new Response('<p>', { status: 503, statusText: 'Busy' }), 'quotes answered 503: Busy'],
  ['quotes', 'Open', () => new Response('\n<p>'), 'quotes answered with a web page in place of data'],
  ['quotes', 'Named', () => ({}), 'quotes gave none of the figures that were asked for'],
  ['quotes', 'Open', () => ({ ok: 1 }), 'quotes answered in an unknown form (ok: '],
  [
    'quotes',
    'Open',
    () => Promise.reject(new TypeError('fetch failed', { cause: Object.assign(new Error('getaddrinfo'), { code: 'ENOTFOUND' }) })),
    'NETWORK_UNREACHABLE: cannot reach quotes (ENOTFOUND)',
  ],
])('%s, %s fails with its reason', async ([name, model, answer, message]) => {
  const { execute } = createExecutor({ fetch: peerFetch(answer).fetch, providers: [quotes] });
  await expect(execute(name, model, {}, {})).rejects.toThrow(message);
});

test('numbers may come as texts, and a key reaches the provider that names it', async () => {
  const { execute, suppliersOf } = createExecutor({ fetch: peerFetch(() => ({ ok: true })).fetch, providers: [quotes] });
  expect(await execute('quotes', 'Open', { limit: '3', more: undefined }, {})).toEqual([{ ok: true }]);
  await expect(execute('quotes', 'Open', { limit: 'many' }, {})).rejects.toThrow(/^limit: /);
  expect(await execute('quotes', 'Locked', {}, { quotes_key: 'secret' })).toEqual([{ key: 'secret' }]);
  expect([suppliersOf('Open'), suppliersOf('constructor')]).toEqual([['quotes'], []]);
});

test('an answer that never ends is refused before it fills the memory', async () => {
  let sent = 0;
  const endless = new ReadableStream({ pull: (out) => ((sent += 1), out.enqueue(new Uint8Array(1 << 20))) });
  const { execute } = createExecutor({ fetch: peerFetch(() => new Response(endless)).fetch, providers: [quotes] });
  await expect(execute('quotes', 'Open', {}, {})).rejects.toThrow('quotes answered more than 20 MB');
  expect(sent).toBeLessThan(30);
});

test.for([
  [() => Response.json({ message: 'Invalid key abcdefgh12345678.' }, { status: 403 }), 'quotes answered 403: Invalid key [REDACTED].'],
  [() => Promise.reject(new TypeError('No way to https://me:hidden@hub/')), /cannot reach quotes \(No way to https:\/\/\[REDACTED\]@hub/],
] as const)('a failure tells no key', async ([answer, message]) => {
  const { execute } = createExecutor({ fetch: peerFetch(answer).fetch, providers: [quotes] });
  await expect(execute('quotes', 'Open', {}, { quotes_key: 'abcdefgh12345678' })).rejects.toThrow(message);
});

test('a provider gets four requests at once, and a silent one gives its places back after ten seconds', async () => {
  const clock = manualClock();
  let silent = true;
  const { fetch, requests } = peerFetch(({ signal }) =>
    silent ? new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error))) : { ok: true },
  );
  const { execute } = createExecutor({ fetch, clock, providers: [quotes] });
  const open = () => execute('quotes', 'Open', {}, {}).catch((error: Error) => error.message);

  const early = Array.from({ length: 4 }, open);
  await clock.advance(9_000);
  const late = [open(), execute('quotes', 'Stuck', {}, {}).catch((error: Error) => error.message)];
  await settled();
  expect(requests).toHaveLength(4);

  silent = false;
  await clock.advance(1_000);
  expect(new Set(await Promise.all(early))).toEqual(new Set(['NETWORK_UNREACHABLE: quotes did not answer within 10 s']));
  expect(await late[0]).toEqual([{ ok: true }]);
  expect(requests).toHaveLength(5);
  await clock.advance(9_000);
  expect(await late[1]).toMatch(/^NETWORK_UNREACHABLE: /);
  expect(clock.waiting()).toEqual([]);
});

test('the time of an answer begins with its request, and a line that is too long says so', async () => {
  const clock = manualClock();
  const answered = async () => (await pause(6000, clock), { ok: true });
  const { execute } = createExecutor({ fetch: peerFetch(answered).fetch, clock, providers: [quotes] });
  const calls = Array.from({ length: 24 }, () => execute('quotes', 'Open', {}, {}).catch((error: Error) => error.message));
  for (let second = 0; second < 36; second += 1) {
    await clock.advance(1000);
    await settled();
  }
  const answers = await Promise.all(calls);
  expect(answers.slice(0, 20)).toEqual(Array.from({ length: 20 }, () => [{ ok: true }]));
  expect(answers.at(-1)).toBe('NETWORK_UNREACHABLE: too many requests to quotes: this one got no turn within 30 s');
});
