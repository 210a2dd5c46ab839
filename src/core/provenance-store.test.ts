/*
 * Runs the store of provenance records against real files in a temporary home. Records go in
 * through `append`, with or without a window for folding updates, and a second store loaded from
 * the same path shows what has reached the disk. Further tests look records up, take over an older
 * file, let a write fail and call two functions of the provenance module directly. The recorded
 * logger is shared by the tests, so an entry that one of them doesn't take out would turn up in a
 * later one.
 */
import { readdir, readFile, rm, stat, symlink } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';
import {
  mergeProvenanceMutation,
  sessionOriginFromInboxOrigin,
  type ArtifactRef,
  type ProvenanceMutation,
  type ProvenanceOrigin,
} from './provenance.ts';
import { ACTIVITY_UPDATE_COALESCE_MS, ArtifactProvenanceStore, type ProvenanceInput } from './provenance-store.ts';

const { logger, taken } = recordedLogger();

const minutes = (n: number) => n * 60_000;
const issue: ArtifactRef = { kind: 'issue', workspaceId: 'w', issueId: 'i' };
/**
 * Without a `taskId` there is no `execution` key at all, which the store treats as other work than
 * a run of the same Session.
 */
const session = (taskId?: string): ProvenanceOrigin => ({
  kind: 'session',
  workspaceId: 'w',
  resumeId: 'r',
  agent: 'claude',
  ...(taskId !== undefined && { execution: { kind: 'headless', taskId } }),
});
/**
 * An empty or missing value leaves its key out, so `change('c', '1')` is a field that had a value
 * and has none now.
 */
const change = (field: string, before?: string, after?: string) => ({ field, ...(before && { before }), ...(after && { after }) });
/**
 * Artifact, action and origin stay the same, so that just the time and the fields differ between
 * calls, unless a test overrides more. Without fields there is no `mutation` key.
 */
const update = (at: number, ...fields: ProvenanceMutation['fields']): ProvenanceInput => ({
  artifact: issue,
  action: 'updated',
  origin: session('run-1'),
  at,
  ...(fields.length > 0 && { mutation: { fields } }),
});
/**
 * Folding happens on request: without this argument, updates at 1 and 2 stay two records, as in
 * the test of the failing write.
 */
const window = { coalesceWithinMs: ACTIVITY_UPDATE_COALESCE_MS };

test('what was acknowledged is in the file, which is private', async () => {
  await using home = await tempHome();
  const path = home.path('state/provenance.json');
  const store = await ArtifactProvenanceStore.load(path, logger);
  // All three start before any is awaited, so the repeated fingerprint has to be recognised while
  // the first append may still be under way. The second call then gets the first record, although
  // its time and fields differ.
  const [first, again] = await Promise.all([
    store.append({ ...update(1, change('title', 'a\n', 'ü')), fingerprint: 'f' }),
    store.append({ ...update(2), fingerprint: 'f' }),
    store.append({ artifact: issue, action: 'commented', origin: { kind: 'human' }, at: 2 }),
  ]);
  expect(again).toEqual(first);
  // The store is given `provenance.json` but writes `provenance.jsonl` beside it. The mask leaves
  // just the permission bits: the owner may read and write, others nothing.
  expect((await stat(`${path}l`)).mode & 0o777).toBe(0o600);
  // A newline and a letter outside ASCII went in above, so this also shows that both survive the
  // way through the file.
  expect((await ArtifactProvenanceStore.load(path, logger)).list({ limit: 100 })).toEqual(store.list({ limit: 100 }));
  await expect(store.append({ ...update(1), at: Number.NaN })).rejects.toThrow('at');
  // The first record and the comment: neither the repeated fingerprint nor the refused time has
  // added one.
  expect(store.list({ limit: 100 })).toHaveLength(2);
});

test('the trades of a run are known by it, and by its Session', async () => {
  await using home = await tempHome();
  const store = await ArtifactProvenanceStore.load(home.path('p.json'), logger);
  const decide = (decisionId: string, at: number, origin: ProvenanceOrigin) =>
    store.append({ artifact: { kind: 'trade-decision', accountId: 'paper', decisionId }, action: 'decided', origin, at });
  await decide('first', 1, session('run-1'));
  await decide('second', 2, session('run-2'));
  await decide('by hand', 3, session());
  // Belongs to 'run-1' too, but is no trade decision, so it must not show up below.
  await store.append(update(4));
  const ids = (of: string) => store.tradeDecisionsOf(of).map(({ decisionId }) => decisionId);
  // 'r' is the Session that all three decisions share, so it finds the one made outside a run as
  // well, newest first. A run finds its own alone, and an unknown one gives an empty list.
  expect([ids('run-1'), ids('r'), ids('run-3')]).toEqual([['first'], ['by hand', 'second', 'first'], []]);
});

test('updates of one piece of work fold into one record', async () => {
  await using home = await tempHome();
  const store = await ArtifactProvenanceStore.load(home.path('p.json'), logger);
  const first = await store.append(update(0, change('title', 'a', 'b'), change('who', 'x', 'y')), window);
  expect(await store.append(update(minutes(10), change('title', 'b', 'c'), change('who', 'y', 'x')), window)).toMatchObject({
    id: first.id,
  });
  // The title went from a to b to c and is kept as a to c. `who` went from x to y and back, so it
  // drops out.
  expect(store.latest()).toMatchObject({ at: minutes(10), mutation: { fields: [change('title', 'a', 'c')] } });
  // This is 25 minutes after the first update but 15 after the last, and it still folds: the
  // window counts from the latest update and includes its end.
  await store.append(update(minutes(25), change('title', 'c', 'a')), window);
  // The title is back at 'a', so no change is left to tell. The record itself stays, with the new
  // time.
  expect(store.latest()?.mutation).toBeUndefined();
  expect((await ArtifactProvenanceStore.load(home.path('p.json'), logger)).list({ limit: 100 })).toMatchObject([
    { id: first.id, at: minutes(25) },
  ]);
});

// Each row breaks one condition for folding. One millisecond past 15 minutes is too late, and a
// comment in between parts two updates that would otherwise fold. In the last row each update has
// 13 fields under names of its own, which is fine for one record, while the 26 together are not.
test.for<[string, ProvenanceInput[]]>([
  ['after the window', [update(0), update(minutes(15) + 1)]],
  ['by another run', [update(0), { ...update(1), origin: session('run-2') }]],
  ['with and without a run', [update(0), { ...update(1), origin: session() }]],
  ['from before', [update(5), update(4)]],
  ['with a comment between', [update(0), { ...update(1), action: 'commented' }, update(2)]],
  [
    'of too many fields for one record',
    [1, 2].map((at) => update(at, ...Array.from({ length: 13 }, (_, n) => change(`f${at}-${n}`, 'a', 'b')))),
  ],
])('an update %s gets a record of its own', async ([, inputs]) => {
  await using home = await tempHome();
  const store = await ArtifactProvenanceStore.load(home.path('p.json'), logger);
  for (const input of inputs) await store.append(input, window);
  // Counted in a freshly loaded store, so the records must be apart in the file, not just in
  // memory.
  expect((await ArtifactProvenanceStore.load(home.path('p.json'), logger)).list({ limit: 100 })).toHaveLength(inputs.length);
});

const report = (revision?: string): ArtifactRef => ({ kind: 'report', workspaceId: 'w', path: 'a.md', ...(revision && { revision }) });

test('records are found by artifact, action and Session, newest first', async () => {
  await using home = await tempHome();
  const store = await ArtifactProvenanceStore.load(home.path('p.json'), logger);
  const add = (id: string, at: number, artifact: ArtifactRef, origin: ProvenanceOrigin) =>
    store.append({ id, artifact, action: 'sent', origin, at });
  await add('1', 5, report('r1'), session());
  await add('2', 5, report('r2'), { kind: 'unknown', reason: 'missing-session-origin' });
  await add('3', 9, issue, session('run-1'));
  const ids = (query: Parameters<typeof store.list>[0]) => store.list(query).map(({ id }) => id);
  // The two reports have the same time and come as '1', '2'. A report asked for without a revision
  // matches both. '2' is missing under 'r', because its origin names no Session.
  expect([
    ids({ limit: 100 }),
    ids({ limit: 100, artifact: report() }),
    ids({ limit: 100, artifact: report('r2') }),
    ids({ limit: 100, resumeId: 'r' }),
    ids({ limit: 1 }),
    ids({ limit: 100, action: 'created' }),
  ]).toEqual([['3', '1', '2'], ['1', '2'], ['2'], ['3', '1'], ['3'], []]);
  // Of the two reports with equal times, `latest` gives the one appended last, although `list`
  // puts '1' first.
  expect([store.latest({ artifact: report() })?.id, store.latest({ action: 'created' })]).toEqual(['2', null]);
});

test('the file of an older release is taken over, as far as it can be read', async () => {
  const known = { id: '1', artifact: issue, action: 'created', origin: { kind: 'human' }, at: 1 };
  // The first row has an action that the store doesn't know and the last is no object, so just the
  // middle one can be taken over.
  const rows = [{ id: '0', action: 'teleported' }, known, 'text'];
  await using home = await tempHome({ 'p.json': { version: 1, records: rows }, 'bad.json': '{"version":1,"rec' });
  const store = await ArtifactProvenanceStore.load(home.path('p.json'), logger);
  expect(taken()).toMatchObject([{ msg: 'list_takeover.set_aside' }]);
  expect(store.list({ limit: 100 })).toEqual([known]);

  // A file that breaks off in mid-text stops neither the loading nor the next append.
  await (await ArtifactProvenanceStore.load(home.path('bad.json'), logger)).append(update(1));
  expect(taken()).toMatchObject([{ level: 'warn', msg: 'list_takeover.set_aside' }]);
  const kept = (await readdir(home.root)).find((name) => name.startsWith('bad.json.')) ?? '';
  // The damaged text is kept unchanged under a name that begins with the old one.
  expect(await readFile(home.path(kept), 'utf8')).toBe('{"version":1,"rec');
});

test('a write that fails is logged, and the next one carries everything', async () => {
  await using home = await tempHome();
  const path = home.path('p.json');
  const store = await ArtifactProvenanceStore.load(path, logger);
  // On Linux, `/dev/full` can be opened but answers each write with "no space left", so the store
  // fails at writing, not at finding its file.
  await symlink('/dev/full', `${path}l`);
  // Resolves all the same: a failed write shows in the log, not to the caller.
  await store.append(update(1));
  expect(taken()).toMatchObject([{ level: 'warn', msg: 'provenance_store.flush_failed', err: { name: 'FileWriteError' } }]);
  // Removes the link and not the device, so the next write makes a real file.
  await rm(`${path}l`);
  await store.append(update(2));
  expect((await ArtifactProvenanceStore.load(path, logger)).list({ limit: 100 })).toHaveLength(2);
});

test('merged changes keep the first value before and the last one after', () => {
  const merged = mergeProvenanceMutation(
    { fields: [change('a', '1', '2'), change('b', undefined, '2'), change('c', '1')] },
    { fields: [change('b', '2', '3'), change('d', 'x', 'x'), change('a', '2'), change('e', '1', '2')] },
  );
  // `a` keeps its first value before and, like its second change, has none after. `b` began
  // without a value and ends at '3'. `d` changed nothing and is left out. Fields of the first
  // mutation keep their places, and new ones follow.
  expect(merged.fields).toEqual([change('a', '1'), change('b', undefined, '3'), change('c', '1'), change('e', '1', '2')]);
});

// Without a `resumeId` there is no Session to name, so the result is null even when a run is
// known. A headless caller without a `runId` gives an origin without `execution`: its `sessionId`
// is kept for interactive callers alone.
test.for([
  [{ kind: 'headless', runId: 'run-1', resumeId: 'r', agent: 'claude' }, session('run-1')],
  [{ kind: 'headless', sessionId: 's', resumeId: 'r', agent: 'claude' }, session()],
  [
    { kind: 'interactive', sessionId: 's', resumeId: 'r', agent: 'claude' },
    { ...session(), execution: { kind: 'interactive', sessionRecordId: 's' } },
  ],
  [{ kind: 'headless', runId: 'run-1', agent: 'claude' }, null],
  [undefined, null],
] as const)('the tool caller %j', ([caller, origin]) => expect(sessionOriginFromInboxOrigin('w', caller)).toEqual(origin));
