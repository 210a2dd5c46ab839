/*
 * Checks the journal against real files in a temporary home, most of them written line by line
 * before the journal opens them. The helpers number the lines from 1 and use the number as the
 * time too, so an expected result can be worked out from the numbers alone. The tests go from
 * registering and recording to paging, polling and finding the surface of a Session. They share
 * one recording logger, and `taken()` is expected to give just the warnings since its last call.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { ProductActivityJournal, type ActivityQuery } from './activity-journal.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';

const { logger, taken } = recordedLogger();

const seqs = (events: readonly { seq: number }[]) => events.map(({ seq }) => seq);
const line = (seq: number, type: string, payload: unknown = {}) => `${JSON.stringify({ seq, ts: seq, type, payload })}\n`;
const fileOf = (count: number, type: (seq: number) => string) => Array.from({ length: count }, (_, n) => line(n + 1, type(n + 1))).join('');

test('a type belongs to one family, and only what a family takes is recorded', async () => {
  await using home = await tempHome();
  const journal = await ProductActivityJournal.open(home.path('state/log.jsonl'), logger);
  const inbox = journal.registerFamily({ family: 'inbox', types: ['inbox.received'], accepts: (_type, { id }) => id !== undefined });
  // The same family may register its type again; only another family is refused, as the next call
  // shows.
  journal.registerFamily({ family: 'inbox', types: ['inbox.received'] });
  expect(() => journal.registerTypes('news', ['news.ingested', 'inbox.received'])).toThrow(
    'Product activity type inbox.received is already registered by inbox',
  );
  expect(await inbox.record('inbox.received', {})).toBeNull();
  expect(taken()).toMatchObject([
    {
      level: 'warn',
      msg: 'product_activity_log.payload_rejected',
      family: 'inbox',
      type: 'inbox.received',
    },
  ]);
  expect(await journal.record('strange.thing', {})).toBeNull();
  expect(taken()).toMatchObject([{ level: 'warn', msg: 'product_activity_log.type_not_registered', type: 'strange.thing' }]);
  // JSON has no form for a bigint, so the append fails with a TypeError, which `record` turns into
  // a warning and null.
  expect(await journal.record('runtime.started', { big: 1n })).toBeNull();
  expect(taken()).toMatchObject([{ level: 'warn', msg: 'agent_runtime_log.append_failed', err: { name: 'TypeError' } }]);
  expect(await inbox.record('inbox.received', { id: 1 }, { causedBy: 1 })).toMatchObject({ type: 'inbox.received', causedBy: 1 });
  // One event and the newline after it split into two parts, so none of the refused events has
  // reached the file.
  expect((await readFile(home.path('state/log.jsonl'), 'utf8')).split('\n')).toHaveLength(2);
});

test('pages hold what is known to this release, the newest first', async () => {
  const types = ['runtime.started', 'runtime.stopped', 'news.ingested', 'left.over'];
  // The remainder by 4 picks the type: 2400 is `runtime.started`, 2399 `left.over`, 2398
  // `news.ingested`, 2397 `runtime.stopped`. Each has 600 lines, and the 600 of `left.over` are
  // dropped as unknown, which leaves 1800.
  await using home = await tempHome({ 'log.jsonl': fileOf(2400, (seq) => types[seq % 4] ?? '') });
  const journal = await ProductActivityJournal.open(home.path('log.jsonl'), logger);
  const page = (query: ActivityQuery) => {
    const { entries, total, totalPages } = journal.query({ pageSize: 100, ...query });
    return [entries.length, entries[0]?.seq, entries.at(-1)?.seq, total, totalPages];
  };
  expect(page({ type: 'runtime.started', page: 5 })).toEqual([100, 800, 404, 600, 6]);
  expect(page({ type: 'runtime.started', page: 6 })).toEqual([100, 400, 4, 600, 6]);
  // `types` wins over `type`, and the repeated type counts once: 600 and 600 make 1200. The page
  // takes 50 of each, down to 2204 and 2201.
  expect(page({ type: 'ignored', types: ['runtime.started', 'runtime.stopped', 'runtime.stopped'] })).toEqual([100, 2400, 2201, 1200, 12]);
  expect(page({ family: 'agent', page: 12 })).toEqual([100, 200, 1, 1200, 12]);
  expect(page({ family: 'news' })).toEqual([100, 2398, 2002, 600, 6]);
  expect(page({ family: 'none' })).toEqual([0, undefined, undefined, 0, 1]);
  // Three of four numbers are known, so 99 entries reach down to 2269 and the hundredth is 2268.
  expect(page({})).toEqual([100, 2400, 2268, 1800, 18]);
  expect(page({ page: 18 })).toEqual([100, 133, 1, 1800, 18]);
});

test('a poller gets what came after the last event that it has seen', async () => {
  await using home = await tempHome({ 'log.jsonl': fileOf(2100, (seq) => (seq % 2 ? 'runtime.started' : 'left.over')) });
  const journal = await ProductActivityJournal.open(home.path('log.jsonl'), logger);
  expect([journal.firstSeq(), journal.lastSeq()]).toEqual([1, 2100]);
  expect(seqs(journal.read({ afterSeq: 97, limit: 2 }))).toEqual([99, 101]);
  expect(journal.read({ afterSeq: 2100 })).toEqual([]);
  // Event 100 was dropped, so the time is that of 99.
  expect(journal.timeOf(100)).toBe(99);
  expect((await journal.record('runtime.started', {}))?.seq).toBe(2101);
});

const of = (resumeId: string, more: object = {}) => ({ workspaceId: 'w', resumeId, ...more });

test('the latest event of each Session keeps the surface that was last known', async () => {
  await using home = await tempHome({
    'log.jsonl': [
      line(1, 'runtime.started', of('a', { surface: 'webpi' })),
      line(2, 'runtime.started', of('b', { surface: 'terminal' })),
      line(3, 'runtime.stopped', of('a', { status: 'done' })),
      line(4, 'dev.sonner_test', of('b')),
      line(5, 'runtime.stopped', of('')),
      line(6, 'runtime.stopped', null),
    ].join(''),
  });
  const journal = await ProductActivityJournal.open(home.path('log.jsonl'), logger);
  await journal.record('runtime.turn.text', of('b', { text: 'hi' }));
  const latest = (resumeId: string, until?: number) => journal.latestOf({ workspaceId: 'w', resumeId, until });
  expect(latest('a').map(({ seq }) => seq)).toEqual([1, 3]); // the last one does not tell the surface
  // Event 4 carries the same ids but is no agent event, so it is missing here.
  expect(latest('b')).toMatchObject([{ seq: 2, payload: of('b', { surface: 'terminal' }) }, { seq: 7 }]);
  expect(latest('b', 6)).toMatchObject([{ seq: 2 }]);
  expect(latest('c')).toEqual([]);
  expect(journal.query({ family: 'dev' }).total).toBe(1);
});
