/*
 * Runs `HeadlessTaskRegistry` against real files in a temporary home. Most tests create runs,
 * change them by their id and then query the same registry; some load a second one from the same
 * path to see what reached the disk, or start from a file prepared beforehand. The logger is
 * shared by the whole file, so what one test logs has to be taken before another compares the
 * entries.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../../test/recorded-logger.ts';
import { buildDispatchCommunication, type InquirySubject } from '../dispatch-communication.ts';
import { projectTurnProgress } from './run-progress.ts';
import { parseHeadlessOutputText } from './structured-output.ts';
import { HeadlessTaskRegistry, type HeadlessTaskInput } from './task-registry.ts';

const { logger, taken } = recordedLogger();
const target = { workspaceId: 'w', resumeId: 'r', agent: 'claude' };
const input: HeadlessTaskInput = { resumeId: 'r', wsId: 'w', agent: 'claude', prompt: 'go', startedAt: 5 };
const trigger = { kind: 'issue', workspaceId: 'w', issueId: 'i' } as const;
/**
 * A task as it lies in the file; `more` comes last, so it can replace the status 'done'.
 */
const storedTask = (taskId: string, more: object) => ({ taskId, ...input, status: 'done', ...more });
const subject = (more: object = {}): InquirySubject => ({ kind: 'issue', workspaceId: 'w', issueId: 'i', relation: 'owner', ...more });
const inquiry = (about: InquirySubject) => ({ subject: about, question: '?', resolution: { mode: 'exact' } as const });
/**
 * Parsing an empty text gives a complete output without blocks, in which only the reply has to be
 * filled in.
 */
const progressOf = (text: string, at = 1) => projectTurnProgress({ ...parseHeadlessOutputText({ text: '' }), assistantText: text }, at);

test('a run that goes on is the latest of its Session, also after the clock was put back', async () => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('state/headless-tasks.json'), logger);
  const { taskId } = await registry.create({ ...input, startedAt: 9 });
  await registry.complete(taskId, { status: 'done' });
  // The new run starts at 5, before the finished one at 9, so going by the highest `startedAt`
  // would give the wrong run.
  const next = await registry.create({ ...input, startedAt: 5 });
  expect(registry.latestForResumeId('r')).toEqual(next);
});

test('a run whose log was replaced meanwhile by an older copy is recorded with its end', async () => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  const { taskId } = await registry.create(input);
  // Changes are logged in the `.jsonl` beside the registry. Emptying it removes the record of the
  // creation, so an end written as a mere change would have no run to belong to after a reload.
  await writeFile(home.path('t.jsonl'), '');
  await registry.create({ ...input, resumeId: 'r2' });
  await registry.complete(taskId, { status: 'done' });
  // Closed first, so that the second registry reads a file this one is done with.
  await registry.close();
  expect((await HeadlessTaskRegistry.load(home.path('t.json'), logger)).get(taskId)?.status).toBe('done');
  // Takes out what this test has logged, since a later one compares the entries with an exact
  // list.
  taken();
});

test('a run is recorded from its creation to its end', async () => {
  await using home = await tempHome();
  const path = home.path('state/headless-tasks.json');
  const registry = await HeadlessTaskRegistry.load(path, logger);
  const communication = buildDispatchCommunication({ target, trigger });
  const task = await registry.create({ ...input, communication, model: '', trigger });
  expect(task.taskId).toMatch(/^run-[\w-]{8}$/);
  // The arrays are compared in order, so this fixes the sequence of the keys too. `model` is
  // missing because an empty one is not recorded.
  expect(Object.keys(task)).toEqual([
    'taskId',
    'communication',
    'resumeId',
    'wsId',
    'agent',
    'prompt',
    'status',
    'startedAt',
    'trigger',
    'timeoutMs',
  ]);
  expect([task.status, task.timeoutMs, registry.runningCount()]).toEqual(['running', null, 1]);

  await registry.setAgentSessionId(task.taskId, 'native');
  await registry.complete(task.taskId, { durationMs: 3 });
  // The status changes only here, as the call before brought just a duration. The error text must
  // lose its key before it is kept.
  await registry.complete(task.taskId, { status: 'failed', durationMs: undefined, error: 'bad key: sk-abcdefghijklmnop' });
  await registry.setTerminalDelivery(task.taskId, { message: { text: 'done' }, state: 'pending' });
  // An unknown id neither throws nor adds a run, as the count at the end shows.
  await registry.complete('run-unknown', { status: 'done' });
  const ended = registry.get(task.taskId);
  expect(ended).toMatchObject({ status: 'failed', error: 'bad key: [REDACTED]', agentSessionId: 'native' });

  // The run has ended, so loading leaves it as it is; one still running would come back as
  // interrupted.
  expect((await HeadlessTaskRegistry.load(path, logger)).get(task.taskId)).toEqual(ended);
  // The cast gets an unsupported version past the type check. The refused run must leave nothing
  // behind, so the count stays at 1.
  await expect(registry.create({ ...input, communication: { ...communication, version: 2 as 1 } })).rejects.toThrow('version');
  expect(registry.count()).toBe(1);
});

// A run with a trigger and no limit of its own gets an explicit null, one without a trigger stays
// undefined, and a given value wins over both.
test.for<[Partial<HeadlessTaskInput>, number | null | undefined]>([
  [{}, undefined],
  [{ trigger }, null],
  [{ trigger, timeoutMs: 7 }, 7],
  [{ timeoutMs: null }, null],
])('the time limit of %j is %s', async ([more, timeoutMs]) => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  expect((await registry.create({ ...input, ...more })).timeoutMs).toBe(timeoutMs);
});

test('runs that a stopped runtime left behind are interrupted, and foreign communication is dropped', async () => {
  const communication = buildDispatchCommunication({ target });
  // Names another agent than the run it is stored with, which makes it invalid there.
  const foreign = buildDispatchCommunication({ target: { ...target, agent: 'codex' } });
  const tasks = [
    storedTask('a', { status: 'running', progress: progressOf('half'), communication }),
    storedTask('b', { communication: foreign, terminalDelivery: { message: 'm', state: 'pending' }, custom: 1 }),
    'not a task',
  ];
  await using home = await tempHome({ 't.json': { version: 1, tasks } });
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  // Run a ends at 5, its own start, not at the time of loading, and loses its progress. Run b
  // loses its communication and delivery, but the unknown field `custom` is kept.
  const expected = [storedTask('a', { status: 'interrupted', finishedAt: 5, communication }), storedTask('b', { custom: 1 })];
  expect(registry.list({ limit: 100 })).toEqual(expected.toReversed());
  expect(taken()).toMatchObject([{ msg: 'headless.communication_invalid', taskId: 'b' }, { msg: 'list_takeover.set_aside' }]);
  // A second load must give the same list, so taking over the left-behind runs can be repeated
  // without changing them further.
  const next = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  expect(next.list({ limit: 100 })).toEqual(expected.toReversed());
});

test('runs by hand and retries are no runs of the schedule, those of older releases count as such', async () => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  const issue = { workspaceId: 'w', issueId: 'ü'.normalize('NFC') };
  const run = (startedAt: number, more: object) => registry.create({ ...input, startedAt, trigger: { kind: 'issue', ...issue, ...more } });
  // Without `fire`, a run counts as one of the schedule.
  await run(1, {});
  expect(registry.latestScheduled(issue, 50)?.startedAt).toBe(1);
  await run(2, { fire: 'schedule' });
  for (let at = 3; at < 20; at += 1) await run(at, { fire: 'manual' });
  await run(20, { fire: 'retry', retryOfTaskId: 'x' });
  await run(99, { fire: 'schedule' });
  // Up to 50, the run at 99 is too late, 20 is a retry and 19 down to 3 are manual, which leaves
  // 2. Up to 1.5 only the run at 1 remains. Nothing started by 0, and then the newest scheduled
  // run is the answer, 99.
  expect([50, 1.5, 0].map((until) => registry.latestScheduled(issue, until)?.startedAt)).toEqual([2, 1, 99]);
  const copied = { ...issue, issueId: issue.issueId.normalize('NFD') }; // a Mac may write the name of its file so
  expect(registry.latestScheduled(copied, 50)?.startedAt).toBe(2);
});

test('a registry that cannot be used is kept aside, not replaced', async () => {
  await using home = await tempHome({ 't.json': '{"version":3,"tasks":[{"taskId":"a"' });
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  await registry.create(input);
  expect(registry.count()).toBe(1);
  // The dot at the end of the prefix keeps `t.json` itself and `t.jsonl` out of the search.
  const kept = (await readdir(home.root)).find((name) => name.startsWith('t.json.')) ?? '';
  expect(await readFile(home.path(kept), 'utf8')).toBe('{"version":3,"tasks":[{"taskId":"a"');
});

test('runs are listed newest first by what they belong to', async () => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  const ids: string[] = [];
  // All of these start at 5, so their order can only come from their creation. The expectations
  // below name them by their position in this list, 0 to 5.
  for (const more of [
    { trigger },
    { inquiry: inquiry(subject({ commentId: 'c' })) },
    { inquiry: inquiry({ kind: 'inbox', entryId: 'e' }), wsId: 'w2' },
    { trigger, resumeId: 'r2' },
    { inquiry: inquiry(subject()) },
    { trigger: { ...trigger, metadata: { kind: 'connector-cron-issue', connectorId: 'telegram' } as const } },
  ]) {
    ids.push((await registry.create({ ...input, ...more })).taskId);
  }
  await registry.complete(ids[3] ?? '', { status: 'done' });
  const indexesOf = (filter: Parameters<typeof registry.list>[0]) => registry.list(filter).map(({ taskId }) => ids.indexOf(taskId));
  expect(indexesOf({ limit: 100 })).toEqual([5, 4, 3, 2, 1, 0]);
  expect(indexesOf({ limit: 100, issue: trigger })).toEqual([5, 3, 0]);
  expect(indexesOf({ limit: 100, issue: trigger, status: 'running' })).toEqual([5, 0]);
  // Run 5 has the same issue as its trigger, but its connector metadata keeps it out of the issue
  // work.
  expect(indexesOf({ limit: 100, isIssueWork: true })).toEqual([3, 0]);
  expect(indexesOf({ limit: 100, isIssueWork: true, status: 'done' })).toEqual([3]);
  // The relation doesn't matter for the match, and a subject without a comment also finds the
  // inquiry about comment c.
  expect(indexesOf({ limit: 100, inquiry: subject({ relation: 'run' }) })).toEqual([4, 1]);
  // With `isQuestion`, the inquiry that belongs to a comment is left out.
  expect(indexesOf({ limit: 100, inquiry: subject(), isQuestion: true })).toEqual([4]);
  expect(['r', 'r2', 'r3'].map((resumeId) => registry.hasWorkedOn(trigger, resumeId))).toEqual([true, true, false]);
  expect(indexesOf({ limit: 100, inquiry: { kind: 'inbox', entryId: 'e' } })).toEqual([2]);
  // Before run 3 come 2, 1 and 0; run 2 is in another workspace, and the limit counts only what
  // passes the filter, so 1 is left.
  expect(indexesOf({ wsId: 'w', before: ids[3], limit: 1 })).toEqual([1]);
  // Run 2 is not in workspace w, and a `before` that the filter excludes gives an empty page
  // instead of starting again at the newest.
  expect(indexesOf({ limit: 100, wsId: 'w', before: ids[2] })).toEqual([]);
  expect(indexesOf({ limit: 100, before: ids[0] })).toEqual([]);
  expect([registry.count({ wsId: 'w' }), registry.latestForResumeId('r')?.taskId, registry.latestForResumeId('none')]).toEqual([
    5,
    ids[5],
    null,
  ]);
});

test('what is no news is not written', async () => {
  await using home = await tempHome();
  const registry = await HeadlessTaskRegistry.load(home.path('t.json'), logger);
  const { taskId } = await registry.create(input);
  await registry.setAgentSessionId(taskId, 'n');
  const before = await readFile(home.path('t.jsonl'), 'utf8');
  await registry.setAgentSessionId(taskId, 'n');
  // Setting the same id again must not add a line to the log.
  expect(await readFile(home.path('t.jsonl'), 'utf8')).toBe(before);
});
