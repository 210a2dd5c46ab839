/*
 * Tests the three logs that can be read over the web: conversations, tool calls and what happened
 * in the product. The first is replaced by a function that returns the request it gets, so only
 * the reading of the query is tested; the other two run on real logs in a temporary home. Both of
 * those can be read in pages or followed from a sequence number.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { createToolCallLog } from '../../core/tool-call-log.ts';
import { ProductActivityJournal } from '../../workspaces/activity-journal.ts';
import { createAgentConversationRoutes } from './agent-conversations.ts';
import { createAgentRuntimeLogRoutes } from './agent-runtime.ts';
import { createAgentStatusRoutes } from './agent-status.ts';

/** What a log is asked for, as its own answer. */
const echo = routeClient(createAgentConversationRoutes({ query: (request) => request as never }));

// A page of 2.9 is cut to 2 and a size of 1000 is held to 100, while `x` and -3 fall back to the
// defaults of 1 and 50.
test.for<[path: string, request: object]>([
  ['/', { page: 1, pageSize: 50 }],
  ['/?page=2.9&pageSize=1000', { page: 2, pageSize: 100 }],
  ['/?page=x&pageSize=-3', { page: 1, pageSize: 50 }],
])('the pages of conversations: %s', async ([path, request]) => {
  expect(await echo('GET', path)).toEqual([200, request]);
});

test('the calls of tools are paged, and followed from where the reader is', async () => {
  await using home = await tempHome();
  const log = await createToolCallLog({ home: home.root, log: recordedLogger().logger });
  const call = routeClient(createAgentStatusRoutes(log));
  // An empty log still counts as one page.
  expect(await call('GET', '/')).toEqual([200, { entries: [], total: 0, page: 1, pageSize: 100, totalPages: 1 }]);
  // Each call is completed before the next one starts, so a, b and c get the sequence numbers 1, 2
  // and 3.
  for (const [id, name] of Object.entries({ a: 'getQuote', b: 'getBars', c: 'getQuote' })) {
    log.start(id, name, {});
    await log.complete(id, '{}');
  }
  // Pages begin with the newest: of the two `getQuote` calls, c comes before a.
  expect(await call('GET', '/?name=getQuote&pageSize=1')).toMatchObject([200, { entries: [{ id: 'c' }], total: 2, totalPages: 2 }]);
  // Following goes from old to new: after 1 comes b. `lastSeq` is the newest of the whole log, not
  // of the entries given.
  expect(await call('GET', '/recent?afterSeq=1&limit=1')).toMatchObject([200, { entries: [{ id: 'b' }], lastSeq: 3 }]);
});

test('what happened in the product is paged and followed', async () => {
  await using home = await tempHome();
  const journal = await ProductActivityJournal.open(home.path('activity.jsonl'), recordedLogger().logger);
  const call = routeClient(createAgentRuntimeLogRoutes(journal));
  for (const type of ['session.born', 'runtime.started', 'runtime.rejected']) await journal.record(type, {});
  expect(await call('POST', '/sonner-test', { state: 'running' })).toMatchObject([201, { entry: { type: 'dev.sonner_test' } }]);
  // The same event twice makes two entries, which brings the journal to 6.
  for (let times = 0; times < 2; times += 1) {
    expect(await call('POST', '/product-test', { family: 'news' })).toMatchObject([201, { entry: { type: 'news.ingested' } }]);
  }
  const types = async (query: string) => {
    const [, answer] = await call('GET', `/${query}`);
    const { entries, lastSeq } = answer as { entries: { type: string }[]; lastSeq: number };
    // The filter and the limit must not change this number.
    expect(lastSeq).toBe(6);
    // Keeps the part after the dot, so `session.born` becomes `born`.
    return entries.map(({ type }) => type.split('.')[1]);
  };
  const all = ['born', 'started', 'rejected', 'sonner_test', 'ingested', 'ingested'];
  // An `afterSeq` that is no number still means following, from the very start and oldest first.
  // Without the parameter the order is reversed.
  expect(await types('?afterSeq=abc')).toEqual(all);
  expect(await types('?afterSeq=2&limit=1')).toEqual(['rejected']);
  expect(await types('?afterSeq=0&type=runtime.started')).toEqual(['started']);
  expect(await types('')).toEqual(all.toReversed());
  // `type` and `types` are taken together, blanks are trimmed, and the unknown name is dropped.
  expect(await types('?type=bogus&types=runtime.started,%20bogus')).toEqual(['started']);
  // A named type wins over the family. Joining the two would add the news entries, and requiring
  // both would leave nothing.
  expect(await types('?type=runtime.rejected&family=news')).toEqual(['rejected']);
  expect(await types('?family=%20agent%20')).toEqual(['rejected', 'started', 'born']);
  // An unknown family gives nothing, not everything.
  expect(await types('?family=nobody')).toEqual([]);
});

test.for<[path: string, body: unknown, error: string]>([
  ['/sonner-test', { state: 'done' }, 'state must be running, success, or error'],
  ['/product-test', 'no JSON', 'family must be inbox or news'],
])('POST %s %o is refused', async ([path, body, error]) => {
  // The journal is an empty object, so any attempt to record would throw. The refusal has to come
  // before that.
  const call = routeClient(createAgentRuntimeLogRoutes({} as ProductActivityJournal));
  expect(await call('POST', path, body)).toEqual([400, { error }]);
});
