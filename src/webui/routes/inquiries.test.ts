/*
 * Runs the routes of `createInquiryRoutes` against one workspace, `desk`, with a single Issue,
 * `gold`, and a Session, `resume-ada`. A test puts its own function in `at.launches.admit` to
 * hold, let through or fail a launch, reads in `at.requests` what was asked, and finishes a turn
 * with `at.end`. Answers are then read back through the same paths with GET. What the owner would
 * be told in words collects in `told`. Each test builds its own fixture, so no question or reply
 * carries over to the next one.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { createInboxStore } from '../../core/inbox-store.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import { routeClient } from '#test/route-client.ts';
import { updateIssueFields } from '../../workspaces/issues/issue-changes.ts';
import { createWorkspaceConversationControl } from '../../workspaces/conversation-control.ts';
import { askAgain } from '../../workspaces/service/open-questions.ts';
import { TakeoverError } from '../../workspaces/sessions/session-takeovers.ts';
import { createInquiryRoutes } from './inquiries.ts';

/**
 * Knows just one Session, `resume-ada`. A report from another one, such as `resume-gone` below,
 * therefore has nobody to go back to.
 */
async function inquiries() {
  const at = await manualAgents({ 'desk/.nerith/issues/gold.md': '---\ntitle: Gold\n---\n\nLook.\n' });
  await at.session('resume-ada');
  const inboxStore = await createInboxStore({ home: at.home.root, log: at.log });
  const sessionRegistry = { get: () => undefined };
  const told: string[] = [];
  // `push` returns the new length; `void` drops it, so that the promise resolves to nothing.
  const tellOwner = async (_wsId: string, text: string) => void told.push(text);
  // `at` is spread first, so the registry, the log folder and the recorder given here win over
  // members of the same name.
  const call = routeClient(createInquiryRoutes({ ...at, sessionRegistry, headlessLogsDir: at.home.path('logs'), tellOwner }, inboxStore));
  // Without a `resumeId` the spread adds nothing and the entry has no origin at all. An `issueId`
  // counts only together with a `resumeId`.
  const report = (resumeId?: string, issueId?: string) =>
    inboxStore.append({
      workspaceId: 'desk',
      body: 'Gold fell.',
      ...(resumeId && { origin: { kind: 'headless', resumeId, issueId, issueWorkspaceId: 'desk' } }),
    });
  // Disposal is called on `at` itself, since a method taken over by the spread would run with the
  // new object as its `this`.
  return { ...at, call, report, told, tellOwner, [Symbol.asyncDispose]: () => at[Symbol.asyncDispose]() };
}

test('the owner asks about a report, and finds the answer with it', async () => {
  await using at = await inquiries();
  const path = `/inbox/${(await at.report('resume-ada', 'gold')).id}`;
  const [status, asked] = await at.call('POST', path, { prompt: ' Why? ' });
  expect([status, asked]).toMatchObject([202, { status: 'dispatched', resumeId: 'resume-ada', resolution: { mode: 'exact' } }]);
  expect(at.requests[0]?.conversation?.subject?.issueId).toBe('gold'); // of several plans of one agent
  // The turn has not ended, so there is a row but no text yet. The question comes back trimmed: `
  // Why? ` was sent, `Why?` is kept.
  expect(await at.call('GET', path)).toMatchObject([
    200,
    { inquiries: [{ status: 'running', assistantText: null, inquiry: { question: 'Why?' } }] },
  ]);
  await at.end((asked as { taskId: string }).taskId, { text: 'Because.' });
  expect(await at.call('GET', path)).toMatchObject([
    200,
    { inquiries: [{ status: 'done', assistantText: 'Because.', progress: { blocks: [{ type: 'text', text: 'Because.' }] } }] },
  ]);
  // The list does not look the entry up, so an unknown id gives an empty page and no 404.
  expect(await at.call('GET', '/inbox/other')).toEqual([200, { inquiries: [] }]);
});

test('a question that is sent again while its Session is waited for is asked once, and stands there meanwhile', async () => {
  await using at = await inquiries();
  const path = `/inbox/${(await at.report('resume-ada')).id}`;
  // `waiting` resolves when a launch has come as far as `admit`; `free` holds every launch there
  // until the test lets go.
  const [waiting, free] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  at.launches.admit = () => {
    waiting.resolve();
    return free.promise;
  };
  // Not awaited: without `soon` the answer comes after admission, which this test releases further
  // down. Awaiting it here would hang.
  const first = at.call('POST', path, { prompt: 'Sell half?' });
  // Fixes the order: the first question is under way before its repeat and the other one are sent.
  await waiting.promise;
  const again = at.call('POST', path, { prompt: 'Sell half?' });
  const other = at.call('POST', path, { prompt: 'Sell all?' });
  // Three POSTs make two requests, because the repeat joins the question that is already waiting.
  await eventually(() => expect(at.requests).toHaveLength(2));
  const shown = async (about = path) => {
    const [, answer] = await at.call('GET', `${about}?questions=1`);
    return (answer as { inquiries: { status: string; inquiry: object }[] }).inquiries.map(({ status, inquiry }) => ({
      status,
      ...inquiry,
    }));
  };
  // Newest first, and these rows have nothing but a status and a question, since no run exists
  // yet.
  expect(await shown()).toEqual(['Sell all?', 'Sell half?'].map((question) => ({ status: 'waiting', question })));
  expect(await shown('/inbox/other')).toEqual([]);
  free.resolve();
  expect(await again).toEqual(await first);
  await other;
  // Still two rows after admission: each question has turned from a waiting one into a run, and is
  // not shown twice.
  expect((await shown()).map(({ status }) => status)).toEqual(['running', 'running']);
  expect(at.requests.map(({ prompt }) => prompt)).toEqual(['Sell half?', 'Sell all?']);
});

test('what he asks again after he has said otherwise is his last word', async () => {
  await using at = await inquiries();
  const path = `/inbox/${(await at.report('resume-ada')).id}`;
  // Never admits. The launch ends when its caller withdraws, as happens when a later message takes
  // the place of the same one sent before.
  at.launches.admit = ({ callerGone }) =>
    new Promise((_resolve, reject) => {
      callerGone?.addEventListener('abort', () => reject(new TakeoverError('takeover_withdrawn')));
    });
  for (const [index, prompt] of ['Sell half', 'No, keep it', 'Sell half'].entries()) {
    void at.call('POST', path, { prompt });
    // Each message has to be requested before the next is sent, and the clock moves on a second,
    // so the three have a clear order in time.
    await eventually(() => expect(at.requests).toHaveLength(index + 1));
    await at.clock.advance(1000);
  }
  const waiting = () => at.ownerWords.waiting().map(({ text }) => text);
  // Three messages, two left: the second `Sell half` replaces the first and stands after `No, keep
  // it`. Were it joined to the first, the agent would read the refusal as the last word.
  await eventually(() => expect(waiting()).toEqual(['No, keep it', 'Sell half']));
  at.ownerWords.noteTalk('resume-eve', at.clock.now()); // "Sell half", typed in another chat
  await at.clock.advance(1000);
  void at.call('POST', path, { prompt: 'No, keep it' });
  // The same once more with the other text, which moves to the end. `Sell half` is still there, so
  // the talk with `resume-eve` has not removed it.
  await eventually(() => expect(waiting()).toEqual(['Sell half', 'No, keep it']));
});

test.for<[end: ConstructorParameters<typeof TakeoverError>[0], afterMs: number, told: unknown[]]>([
  ['shutting_down', 0, []], // the next runtime asks it
  [
    'takeover_interrupted',
    3200,
    [expect.stringMatching(/^No agent has read what you wrote: “Sell half”\. You have stopped this conversation/)],
  ],
])('a question that waits for its agent holds up no page, and he reads what became of it: %s after %i ms', async ([end, afterMs, told]) => {
  await using at = await inquiries();
  // The two delays lie on either side of the route's patience of 3000 ms. At 0 ms the failure
  // itself comes first and must still be answered as waiting; at 3200 ms the patience runs out
  // first and the failure follows about 200 ms after the response.
  at.launches.admit = () => delay(afterMs).then(() => Promise.reject(new TakeoverError(end)));
  const path = `/inbox/${(await at.report('resume-ada')).id}?soon=1`;
  expect(await at.call('POST', path, { prompt: 'Sell half' })).toEqual([202, { status: 'waiting' }]);
  await eventually(() => expect(at.told).toEqual(told));
});

test('a question about an Issue goes to whom it is for', async () => {
  await using at = await inquiries();
  const ask = (body: object) => at.call('POST', '/issues/desk/gold', { prompt: 'Why?', ...body });
  // The fixture wrote `gold` straight to disk, so no creator is on record. With `reconstruct` the
  // question is dispatched all the same, and the resolution says why it did not go to an exact
  // Session.
  expect(await ask({ relation: 'creator', reconstruct: true })).toMatchObject([202, { resolution: { reason: 'missing-origin' } }]);
  // The agent gets the question inside a longer prompt, hence the match on a part of it.
  expect(at.requests[0]).toMatchObject({
    prompt: expect.stringContaining('Question: Why?'),
    inquiry: { subject: { relation: 'creator' } },
  });
  expect(await at.call('GET', '/issues/desk/gold')).toMatchObject([200, { inquiries: [{ status: 'running' }] }]);
});

test('what he tells the agent of an Issue reaches it no more once another one does the Issue', async () => {
  await using at = await inquiries();
  await updateIssueFields(at.home.path('desk'), 'gold', { assignee: '@resume-ada' });
  // Changes the assignee between the moment the target was chosen and the moment the launch is
  // confirmed, which is the gap this test is about.
  at.launches.admit = async ({ confirm }) => {
    await updateIssueFields(at.home.path('desk'), 'gold', { assignee: '@resume-eve' }); // its Session was open for days
    await confirm?.();
  };
  const asked = await at.call('POST', '/issues/desk/gold', { prompt: 'Sell half', relation: 'owner' });
  expect(asked).toEqual([409, expect.objectContaining({ message: expect.stringContaining('given to another one meanwhile') })]);
  // No task was registered, so the refused message leaves no run behind.
  expect(at.headlessTasks.count()).toBe(0);
});

// `ENTRY` stands for the id of the report that the test makes. 16,001 characters are one too many.
// The `runId` with a `toString` that is no function would throw if it were turned into a string,
// so that row also shows that the route does not try.
test.for<[path: string, body: unknown, status: number, error: string]>([
  ['/inbox/ENTRY', 'no JSON', 400, 'invalid_prompt'],
  ['/inbox/ENTRY', { prompt: ' ' }, 400, 'invalid_prompt'],
  ['/inbox/ENTRY', { prompt: 'x'.repeat(16_001) }, 400, 'invalid_prompt'],
  ['/inbox/other', { prompt: 'Why?' }, 404, 'not_found'],
  ['/inbox/ENTRY', { prompt: 'Why?' }, 409, 'unavailable'],
  ['/issues/desk/gold', 'no JSON', 400, 'invalid_json'],
  ['/issues/desk/gold', { prompt: 'Why?', relation: 'friend' }, 400, 'invalid_relation'],
  ['/issues/desk/gold', { prompt: 'Why?', relation: 'run', runId: { toString: 1 } }, 404, 'run_not_found'],
  ['/issues/desk/gold', { prompt: 'Why?', relation: 'owner' }, 409, 'no_stable_owner'],
  ['/issues/desk/lead', { prompt: 'Why?', relation: 'creator' }, 404, 'not_found'],
  ['/issues/desk/go.ld', { prompt: 'Why?', relation: 'creator' }, 404, 'not_found'],
])('POST %s %o is refused: %i %s', async ([path, body, status, error]) => {
  await using at = await inquiries();
  const { id } = await at.report('resume-gone');
  expect(await at.call('POST', path.replace('ENTRY', id), body)).toEqual([status, expect.objectContaining({ error })]);
  // Every refusal comes before an agent is asked, the 409 ones included.
  expect(at.requests).toEqual([]);
});

test('a question that waited for its agent when the runtime ended is asked by the next one, and says when it was written', async () => {
  await using at = await inquiries();
  const path = `/inbox/${(await at.report('resume-ada')).id}`;
  // A promise that never settles keeps the question unasked for as long as this runtime lasts.
  at.launches.admit = () => new Promise(() => undefined); // until the end
  void at.call('POST', path, { prompt: 'Sell half' });
  await eventually(() => expect(at.requests).toHaveLength(1));

  at.launches.admit = async () => undefined;
  // Loads the stores anew, as the next runtime would, and so finds the question that was left
  // waiting.
  const { ownerWords } = await at.load();
  const conversation = createWorkspaceConversationControl({ ...at, home: at.home.root });
  for (const words of ownerWords.takeUnasked()) {
    await askAgain(words, { ...at, conversation });
    await at.resumeRegistry.retireWorkspace('desk', { reason: 'over' });
    // Asked a second time, now that the workspace is retired: this must make no further request,
    // but tell the owner that nobody has read his words.
    await askAgain(words, { ...at, conversation });
  }
  // `slice(1)` leaves out the request that was never admitted. The test does not advance the
  // manual clock, so the time of writing equals the present one.
  expect(at.requests.slice(1)).toMatchObject([{ prompt: 'Sell half', resumeId: 'resume-ada', writtenAt: at.clock.now() }]);
  expect(at.told).toEqual([expect.stringMatching(/^No agent has read what you wrote: “Sell half”\. /)]);
});
