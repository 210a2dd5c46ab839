/*
 * Exercises the conversation log on a real file in a temporary home: turns are recorded, ended and
 * queried, and the log is opened again on the same path to show what reached the disk. Damage is
 * made by hand, by appending broken lines or by putting a device that refuses writes in the log's
 * place. The fixtures at the top give each test the same conversation, so the tests differ in task
 * ids and times alone.
 */
import { appendFile, readFile, rm, stat, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { ConversationDispatch } from '../conversation.ts';
import { AgentConversationLog } from './conversation-log.ts';

const asker = { kind: 'session', workspaceId: 'w1', resumeId: 'r1', agent: 'pi' } as const;
/**
 * The source carries an `execution` that the stored form has no place for; entries are expected to
 * show the plain `asker`.
 */
const conversation: ConversationDispatch = {
  source: { ...asker, execution: { kind: 'headless', taskId: 'run-0' } },
  requestedTarget: { kind: 'workspace', workspaceId: 'w2' },
  originalPrompt: 'Why?',
  deliveredPrompt: 'You are asked: why?',
  promptMode: 'reconstruction',
  resolution: { mode: 'reconstructed', workspaceId: 'w2', reason: 'explicit-workspace' },
};
const task = (taskId: string, startedAt: number) => ({ taskId, startedAt, wsId: 'w2', resumeId: 'r2', agent: 'claude' });

async function openLog() {
  const home = await tempHome();
  const path = home.path('state/agent-conversations.jsonl');
  const { logger: log, taken } = recordedLogger();
  return {
    home,
    path,
    taken,
    open: () => AgentConversationLog.open({ path, log }),
    // Lets `await using` remove the home at the end of a test, even when an expectation fails.
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

test('a turn is told from its beginning to its end, by this runtime and the next', async () => {
  await using at = await openLog();
  const log = await at.open();
  // An empty log still has one page, so a pager has no zero to handle.
  expect(log.query()).toEqual({ entries: [], total: 0, page: 1, pageSize: 50, totalPages: 1 });
  // The dispatches are not awaited: the completion that follows must find its turn all the same.
  void log.recordDispatch(task('run-1', 5), conversation);
  void log.recordDispatch({ ...task('run-2', 6), parentTaskId: 'run-1' }, { ...conversation, source: { kind: 'human' } });
  await log.recordCompletion({ taskId: 'run-1', status: 'failed', finishedAt: 7, assistantText: null, error: 'No' });
  const first = {
    taskId: 'run-1',
    dispatchedAt: 5,
    completedAt: 7,
    status: 'failed',
    source: asker,
    target: { workspaceId: 'w2', resumeId: 'r2', agent: 'claude' },
    requestedTarget: conversation.requestedTarget,
    resolution: { mode: 'reconstructed', reason: 'explicit-workspace' },
    prompt: { original: 'Why?', delivered: 'You are asked: why?', mode: 'reconstruction' },
    assistantText: null,
    error: 'No',
  };
  const { entries } = log.query();
  expect(entries).toEqual([
    expect.objectContaining({ taskId: 'run-2', parentTaskId: 'run-1', status: 'running', source: { kind: 'human' } }),
    first,
  ]);
  expect((await at.open()).query()).toEqual(log.query());
  expect((await stat(at.path)).mode & 0o777).toBe(0o600);

  // A second end for the same run, at 8 instead of 7, takes the place of the first as a whole. Its
  // missing `error` therefore clears 'No' rather than keeping it.
  await log.recordCompletion({ taskId: 'run-1', status: 'done', finishedAt: 8, assistantText: 'So', durationMs: 3 });
  const { error: _gone, ...turn } = first;
  expect(log.query().entries[1]).toEqual({ ...turn, completedAt: 8, status: 'done', assistantText: 'So', durationMs: 3 });
});

test('a line cut short costs no other line', async () => {
  await using at = await openLog();
  await (await at.open()).recordDispatch(task('run-1', 1), conversation);
  const [line = ''] = (await readFile(at.path, 'utf8')).split('\n');
  // Three lines that cannot be read: another schema version, an unknown type, and a piece of 99
  // characters with no line break after it. The record written next must not be joined to that
  // piece.
  await appendFile(
    at.path,
    `${line.replace('"schemaVersion":1', '"schemaVersion":2')}\n${line.replace('dispatched', 'dreamt')}\n${line.slice(0, 99)}`,
  );
  await (await at.open()).recordDispatch(task('run-2', 2), conversation);
  expect((await at.open()).query().entries.map(({ taskId }) => taskId)).toEqual(['run-2', 'run-1']);
});

test('turns come in pages', async () => {
  await using at = await openLog();
  const log = await at.open();
  await Promise.all(Array.from({ length: 120 }, (_, index) => log.recordDispatch(task(`run-${index}`, index), conversation)));
  // Of 120 turns page 3 holds 120 - 100 = 20, starting at run-19. A size of 500 is cut to 100,
  // which makes 2 pages; size 0 becomes 1 and page -1 becomes 1.
  const pages = [{}, { page: 3 }, { pageSize: 500 }, { page: -1, pageSize: 0 }].map((request) => log.query(request));
  expect(pages.map(({ entries, page, pageSize, totalPages }) => [entries.length, entries[0]?.taskId, page, pageSize, totalPages])).toEqual([
    [50, 'run-119', 1, 50, 3],
    [20, 'run-19', 3, 50, 3],
    [100, 'run-119', 1, 100, 2],
    [1, 'run-119', 1, 1, 120],
  ]);
});

test('a run goes on when its turn cannot be recorded', async () => {
  await using at = await openLog();
  const log = await at.open();
  // On Linux each write to /dev/full fails for lack of space, which makes the append fail without
  // filling a disk.
  await symlink('/dev/full', at.path);
  await log.recordDispatch(task('run-1', 1), conversation);
  expect(at.taken()).toMatchObject([{ msg: 'agent_conversation_log.append_failed', taskId: 'run-1' }]);
  await rm(at.path);
  await log.recordDispatch(task('run-2', 1), conversation);
  // Both turns are there: the one whose write failed was kept and went out with the next.
  expect((await at.open()).query().total).toBe(2);
});
