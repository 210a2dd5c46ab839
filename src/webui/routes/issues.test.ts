/*
 * Runs the Issue routes against real Issue files in a temporary home, with agents that the test
 * steers. Most tests send a request and compare the response; those about runs also look at the
 * task registry, and those about refused changes at the file itself. `board` builds the files and
 * the service anew for each test and lets a test replace single members. Where a launch should
 * fail, the test puts a throwing `admit` into `at.launches`.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import { routeClient } from '#test/route-client.ts';
import { HeadlessCapacityError } from '../../workspaces/service/headless-places.ts';
import { createIssueRuns } from '../../workspaces/service/issue-hooks.ts';
import { HeadlessResumeError } from '../../workspaces/sessions/resume-claims.ts';
import { createIssuesRoutes, type IssueRouteService } from './issues.ts';

/**
 * `settings` may hold several lines of front matter, parted by a line break, as for `tin`.
 */
const issueFile = (settings: string) => `---\ntitle: Gold\n${settings}\n---\n\nLook at gold.\n`;

/** "gold" runs every four hours, "silver" is for people. */
async function board(replaced: Partial<IssueRouteService> = {}) {
  const at = await manualAgents({
    'desk/.nerith/issues/gold.md': issueFile('when: { kind: every, every: 4h }'),
    'desk/.nerith/issues/silver.md': issueFile('assignee: "@human"'),
    'desk/.nerith/issues/tin.md': issueFile('when: { kind: cron, cron: 0 9 * * *, timezone: UTC }\nstatus: canceled'),
  });
  // The real run logic, on the same stores as the fixture, so that a run started by a route shows
  // in `at.headlessTasks`.
  const issueRuns = createIssueRuns({ ...at, tellOwner: async () => undefined });
  const service = {
    ...at,
    adapters: at.service.adapters,
    issueRuns,
    // This and the next three stand for a board with no plan held up and no earlier history.
    heldUpPlan: async () => undefined,
    earlierIssueRuns: () => ({ items: [] }),
    earlierIssueReports: async () => ({ items: [] }),
    earlierIssueChanges: () => ({ items: [] }),
    ...replaced,
  };
  // Disposal goes to `at` itself, and `call` is bound to this board's service with its
  // replacements.
  return { ...at, call: routeClient(createIssuesRoutes(service, at.log)), [Symbol.asyncDispose]: () => at[Symbol.asyncDispose]() };
}

test('the owner sees the board and each Issue', async () => {
  await using at = await board();
  // The empty objects match any Issue, but the array must have exactly three, so the canceled
  // `tin` is on the board as well.
  expect(await at.call('GET', '/')).toMatchObject([
    200,
    { workspaces: [{ wsId: 'desk', issues: [{ id: 'gold' }, {}, {}] }, { wsId: 'lab' }] },
  ]);
  expect(await at.call('GET', '/desk/gold')).toMatchObject([200, { issue: { what: 'Look at gold.' }, comments: [], runs: [] }]);
  expect(await at.call('GET', '/desk/lead')).toEqual([404, { error: 'not_found' }]);
});

test('files whose names the system would not give are changed like others', async () => {
  await using at = await board();
  // Written straight to disk, as no route would choose a name with spaces and a dot.
  await writeFile(at.home.path('desk/.nerith/issues/Morning check v1.2.md'), issueFile('when: { kind: every, every: 4h }'));
  const path = `/desk/${encodeURIComponent('Morning check v1.2')}`;
  expect(await at.call('POST', `${path}/comments`, { text: 'Why?' })).toMatchObject([200, { comments: [{ markdown: 'Why?' }] }]);
  expect(await at.call('PATCH', path, { status: 'canceled' })).toMatchObject([200, { issue: { status: 'canceled' } }]);
  // The encoded slash keeps this one path segment, which decodes to `../issues/gold`. Joined to
  // the folder it would lead to `gold.md`, so the 404 shows that an id can't be used as a path.
  expect(await at.call('PATCH', `/desk/${encodeURIComponent('../issues/gold')}`, { status: 'done' })).toMatchObject([404, {}]);
});

test('an Issue is run now, and its failed run once more, whatever its schedule says', async () => {
  await using at = await board();
  const [status, started] = await at.call('POST', '/desk/gold/run');
  expect([status, started]).toMatchObject([202, { issue: { id: 'gold' }, runs: [{ status: 'running' }] }]);
  // The first run has not ended, and an Issue has one run at a time.
  expect(await at.call('POST', '/desk/gold/run')).toMatchObject([409, { error: 'already_running' }]);
  const [first] = at.headlessTasks.list({ limit: 100 });
  // A retry needs a failed run; with no run at all it is refused as `not_retryable`, as the table
  // below has it.
  await at.end(first!.taskId, { status: 'failed' });
  // The new run stands first and names the one it repeats; the empty object is the failed run,
  // which stays on the list.
  expect(await at.call('POST', '/desk/gold/retry')).toMatchObject([202, { runs: [{ retryOfTaskId: first!.taskId }, {}] }]);
});

// Rows without an error are refused because of the Issue itself: `silver` has no schedule, `tin`
// is canceled, and `gold` has no failed run to repeat. The others get as far as the launch, and
// the error thrown there decides the status. An error of no known kind becomes a 500.
test.for<[path: string, error: Error | undefined, status: number, code: string]>([
  ['/desk/gold/retry', undefined, 409, 'not_retryable'],
  ['/desk/silver/run', undefined, 422, 'not_scheduled'],
  ['/desk/tin/run', undefined, 409, 'not_fireable'],
  ['/desk/lead/run', undefined, 404, 'not_found'],
  ['/desk/go.ld/run', undefined, 404, 'not_found'],
  ['/desk/gold/run', new HeadlessCapacityError(8), 429, 'capacity_reached'],
  ['/desk/gold/run', new HeadlessResumeError('takeover_declined', 'no'), 409, 'takeover_declined'],
  ['/desk/gold/run', new HeadlessResumeError('deleted', 'no'), 409, 'resume_deleted'],
  ['/desk/gold/run', new Error('disk full'), 500, 'run_failed'],
])('POST %s with %s answers %i %s', async ([path, error, status, code]) => {
  await using at = await board();
  at.launches.admit = async () => {
    if (error !== undefined) throw error;
  };
  expect(await at.call('POST', path)).toEqual([status, expect.objectContaining({ error: code })]);
  // A run that was not admitted must not stay behind as a task, or it would look like one that is
  // running.
  expect(at.headlessTasks.list({ limit: 100 })).toEqual([]);
});

test('the owner changes an Issue, which is on record as his doing', async () => {
  await using at = await board();
  // The Session lives in `lab` while the Issue is in `desk`: an assignee may come from another
  // workspace.
  await at.session('resume-ada', 'lab');
  const change = (body: unknown, id = 'gold') => at.call('PATCH', `/desk/${id}`, body);
  // `title` is not among the members that can be changed, so it is ignored while the rest is
  // saved. Texts lose their outer spaces.
  expect(await change({ what: ' Look again. ', agent: ' pi ', model: 'big', effort: 'low', title: 'Not this' })).toMatchObject([
    200,
    { issue: { title: 'Gold', what: 'Look again.', agent: 'pi', model: 'big', effort: 'low' } },
  ]);
  // `whatBefore` is the text that the owner began from. The file says `Look again.` since the
  // change above, so saving would overwrite words he has not seen.
  expect(await change({ what: 'Mine.', whatBefore: 'Look at gold.' })).toMatchObject([409, { error: 'issue_changed' }]);
  // The empty text and null both take a setting out.
  expect(await change({ agent: '', model: null, commentPrompt: 'Now: {comment}', timeout: '15m' })).toMatchObject([
    200,
    { issue: { timeout: '15m' } },
  ]);
  // Two spaces are not the empty text, so they pass the reader as they are; the Issue still ends
  // up without the setting.
  const [, answer] = await change({ assignee: ' @resume-ada ', commentPrompt: '  ' });
  expect(answer).toMatchObject({ issue: { assignee: '@resume-ada' } });
  expect((answer as { issue: object }).issue).not.toHaveProperty('commentPrompt');
  // `tin` has a cron schedule, which `catchUp` requires. The same change to `gold` is refused in
  // the table below.
  expect(await change({ catchUp: false }, 'tin')).toMatchObject([200, { issue: { when: { catchUp: false } } }]);
  expect(at.provenanceStore.list({ limit: 100, action: 'updated' }).map(({ origin }) => origin)).toEqual([
    { kind: 'human' },
    { kind: 'human' },
  ]);
});

// The fourth member is the message to expect. Where a row has none, `/^/` takes its place and
// matches any text. The row with `鐘` has 22,000 characters, well under 60,000, but three bytes
// each in UTF-8, 66,000 in all, so it passes the first check and fails on saving.
test.for<[body: unknown, status: number, error: string, message?: string | RegExp]>([
  [{}, 400, 'no_fields'],
  ['no JSON', 400, 'no_fields'],
  [{ when: null, title: 'x' }, 400, 'no_fields'],
  [{ status: 'done', priority: 'highest' }, 400, 'invalid_priority'],
  [{ status: null }, 400, 'invalid_status', 'status must be one of: backlog, todo, in_progress, done, canceled'],
  [{ assignee: ' @Workspace ' }, 400, 'deprecated_assignee', '@Workspace is deprecated; use @new-each-run'],
  [{ assignee: 5 }, 400, 'invalid_assignee'],
  [{ assignee: '@resume-nobody' }, 400, 'invalid_assignee_session'],
  [{ assignee: '@resume-young' }, 409, 'unavailable_assignee_session'],
  [{ assignee: '@resume-gone' }, 409, 'retired_assignee_session'],
  [{ agent: 5 }, 400, 'invalid_agent', 'agent must be a runtime id or null'],
  [{ agent: ' shell ' }, 400, 'invalid_agent', 'unknown agent runtime: shell'],
  [{ credential: ' ' }, 400, 'invalid_credential'],
  [{ credentialSource: 'vault' }, 400, 'invalid_credential_source'],
  [{ what: ' ' }, 400, 'invalid_what'],
  [{ what: `${'x'.repeat(60_000)} ` }, 400, 'what_too_long', 'max 60000 chars'],
  [{ what: '鐘'.repeat(22_000) }, 422, 'invalid_issue', /bytes/],
  [{ catchUp: 'yes' }, 400, 'invalid_catch_up'],
  [{ catchUp: false }, 422, 'invalid_issue', 'catchUp is only valid on a cron schedule'],
])('a change to %o is refused: %i %s', async ([body, status, error, message = /^/]) => {
  await using at = await board();
  // Registered but never started, which makes it a Session that is not ready.
  await at.resumeRegistry.ensure({ resumeId: 'resume-young', wsId: 'desk', agent: 'claude' });
  await at.session('resume-gone', 'sold');
  // Retiring its workspace retires `resume-gone`, which stays known and so gets a 409, unlike
  // `resume-nobody`.
  await at.resumeRegistry.retireWorkspace('sold', { reason: 'sold' });
  const file = at.home.path('desk/.nerith/issues/gold.md');
  const before = await readFile(file, 'utf8');
  const [answered, answer] = await at.call('PATCH', '/desk/gold', body);
  expect([answered, answer]).toMatchObject([status, { error }]);
  expect((answer as { message?: string }).message ?? '').toMatch(message);
  // Compares the whole text: a refused change must not even save its valid members, such as the
  // `status` next to a wrong `priority`.
  expect(await readFile(file, 'utf8')).toBe(before);
});

test('a comment is answered once it is saved, whatever fails after that', async () => {
  // Reading the Issue's detail fails from the start, so the response has to be put together
  // without it. That is why `runs` is empty below.
  await using at = await board({ issueDetail: () => Promise.reject(new Error('no Inbox')) });
  const comment = (text: unknown, id = 'silver') => at.call('POST', `/desk/${id}/comments`, { text });
  // The service holds the same store object, so replacing the method here reaches the routes too.
  at.provenanceStore.append = () => Promise.reject(new Error('disk full'));
  // The comment is in the file by then. An error would make the owner send it again and leave it
  // there twice.
  expect(await comment(' And tin? ')).toMatchObject([
    200,
    { issue: { id: 'silver' }, comments: [{ author: 'human', markdown: 'And tin?' }], runs: [] },
  ]);
  // The failed record does not keep the comment from being passed to an agent either.
  expect(at.requests).toMatchObject([{ prompt: expect.stringContaining('And tin?'), origin: { kind: 'user' } }]);
  // The limit itself is allowed, one more character is not.
  expect(await comment('x'.repeat(16_000))).toMatchObject([200, {}]);
  expect(await comment('x'.repeat(16_001))).toEqual([400, { error: 'text_too_long', message: 'max 16000 chars' }]);
  expect(await comment(' ')).toEqual([400, { error: 'text_required' }]);
  expect(await comment('x', 'lead')).toEqual([404, { error: 'not_found' }]);
});
