/*
 * Checks what a new runtime makes of work that the previous one left behind when it was killed.
 * The first test lets a child process die at a chosen step, opens a service on the same home and
 * compares tasks, comments, conversations, processes and claims. The second copies the home of a
 * service that is still running, which leaves the same state on disk, and looks at the output
 * restored from the log.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, readFile, writeFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { headlessService } from '#test/headless-service.ts';
import { readIssueComments } from '../issues/issue-comments.ts';
import { settleOpenQuestions } from './open-questions.ts';

/**
 * Run as a program of its own, because SIGKILL would otherwise end the test process too.
 */
const owner = fileURLToPath(import.meta.resolve('#test/dispatch-owner.ts'));

/** Kills a runtime that has an agent answer a comment, and opens the next one. */
async function killed(step: string) {
  const comment = { id: 'asked', author: 'human', at: '2030-01-01T00:00:00.000Z', markdown: 'Done?' };
  const home = await tempHome({
    'desk/.nerith/issues/a.md': '---\ntitle: T\n---\n',
    'desk/.nerith/issues/a.comments.json': { version: 1, issueId: 'a', comments: [comment] },
    'lab/README.md': '',
  });
  const runtime = spawnChild(process.execPath, [owner, home.root, step], { stdio: 'inherit' });
  // An exit code of null with SIGKILL shows that the runtime died in the middle. Had it never
  // reached the step, it would have ended in another way and the rest would prove nothing.
  expect(await once(runtime, 'exit')).toEqual([null, 'SIGKILL']);
  const service = await headlessService(home.root);
  // No file means that no agent was started yet. Empty lines are dropped before the conversion, as
  // Number('') would add a process 0.
  const agents = (await readFile(home.path('agents'), 'utf8').catch(() => '')).split('\n').filter(Boolean).map(Number);
  const headlessLogsDir = home.path('state/headless-logs');
  // Opening the service alone doesn't answer the comment; this step settles the questions left
  // open, so the thread is read after it.
  await settleOpenQuestions({ ...service, headlessLogsDir });
  const thread = await readIssueComments(service.desk.dir, 'a');
  const { entries } = service.conversationLog.query();
  // A comment with a delivery is shown by its state, others by their text. So ['replied', 'Yes']
  // is the question followed by the answer.
  return {
    comments: thread.ok && thread.comments.map(({ markdown, delivery }) => delivery?.state ?? markdown),
    conversations: entries.map((entry) => entry.status),
    tasks: service.headlessTasks.list({ limit: 100 }).map(({ status }) => status),
    running: agents.filter((pid) => processStartedAt(pid) !== undefined),
    held: await service.claimsOnceSettled(),
    reports: service.reports,
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

/**
 * Nothing may still be held for a run whose runtime is gone, or later work would wait for it in
 * vain.
 */
const nothing = { places: 0, sessions: [], takeovers: [], workspaces: [], active: [] };

// The later the kill, the more is there to be found: at the first step no conversation, at the
// second an interrupted one, and at the last a finished run whose reply still reaches the thread.
test.skipIf(process.platform === 'win32').for<[step: string, task: string, comments: string[], conversations: string[]]>([
  ['headlessTasks.create', 'interrupted', ['failed'], []],
  ['resumeRegistry.bindAgentSessionId', 'interrupted', ['failed'], ['interrupted']],
  ['headlessTasks.complete', 'done', ['replied', 'Yes'], ['done']],
])('after a runtime was killed at %s its run is over: %s %o', async ([step, task, comments, conversations]) => {
  await using next = await killed(step);
  const reports = task === 'done' ? [] : [expect.stringMatching(/^You wrote: “Done\?”\. .* Brivora was restarted/)];
  expect(next).toMatchObject({ tasks: [task], running: [], held: nothing, comments, conversations, reports });
});

// 17,000,000 bytes are more than 16 MB (16,777,216), so the second case must come out as truncated
// and yet keep the last words.
test.for([
  ['', false],
  ['yes "session: $(printf %9999s x)" | head -c 17000000; echo; ', true],
] as const)(
  'what an agent had said when the runtime was killed is read from its log, also after 16 MB of other output: %s',
  async ([before, truncated]) => {
    await using home = await tempHome({ 'desk/README.md': '', 'lab/README.md': '' });
    const service = await headlessService(home.root);
    // The agent waits for a file named go beside its desk, so it is still running while the home
    // is copied.
    const talk = `${before}echo First; echo More; echo Last words; until [ -e ../go ]; do sleep 0.05; done`;
    const { taskId } = await service.dispatch(talk);
    const replySoFar = () => service.headlessTasks.liveOutput(taskId)?.assistantText;
    await expect.poll(replySoFar).toBe('Last words');
    const file = `state/headless-logs/${taskId}.structured.json`;
    // No structured output exists yet, so what the second service finds later can't have been
    // copied and must come from the log.
    expect(existsSync(home.path(file))).toBe(false);

    await using left = await tempHome();
    // As a kill would leave it. What is just being written may be gone before it is copied.
    await cp(home.root, left.root, { recursive: true, filter: (path) => !path.endsWith('.tmp') });
    const next = await headlessService(left.root);
    expect(next.headlessTasks.get(taskId)?.status).toBe('interrupted');
    const restored = JSON.parse(await readFile(left.path(file), 'utf8'));
    expect(restored).toMatchObject({ assistantText: 'Last words', truncated });
    expect(restored.blocks.slice(-3)).toMatchObject([{ text: 'First' }, { text: 'More' }, { text: 'Last words' }]);
    // Lets the first agent end in the usual way. Its live output is then gone, and the file holds
    // the words instead.
    await writeFile(home.path('go'), '');
    await service.dispatches.waitUntilSettled();
    expect(replySoFar()).toBeUndefined();
    expect(await readFile(home.path(file), 'utf8')).toContain('Last words');
  },
);
