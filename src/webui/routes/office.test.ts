import { rm } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import { routeClient } from '#test/route-client.ts';
import { createInboxStore, type InboxInput } from '../../core/inbox-store.ts';
import { openOfficeDayStore } from '../../workspaces/office/day-store.ts';
import { openRoutineFollowUpStore } from '../../workspaces/office/follow-up-store.ts';
import type { SessionRecord } from '#src/workspaces/session-record.ts';
import type { SessionExecutionRecord } from '#src/workspaces/sessions/execution.ts';
import { ResumeClaims } from '../../workspaces/sessions/resume-claims.ts';
import { createSessionPresence } from '../../workspaces/service/session-presence.ts';
import { createOfficeRoutes, type OfficeService } from './office.ts';

/**
 * With an empty `settings` the front matter holds a title and no `when`, and that is what makes an
 * Issue unscheduled for the follow-up routes.
 */
const issueFile = (settings: string) => `---\ntitle: Gold\n${settings}\n---\n\nLook at gold.\n`;
const scheduled = issueFile('when: { kind: every, every: 4h }');

const refreshSessionTitles = async () => undefined;
/**
 * Any resume id resolves to a headless session that bears the id as its name. The cast hides that
 * the other fields of a record are absent.
 */
const findByResumeId = (_wsId: string, name: string) => ({ name, surface: 'headless' }) as SessionRecord;

/** "gold" runs every four hours, "silver" only when asked. */
async function office(files: Record<string, unknown> = {}) {
  // `files` comes last, so a test can replace one of the two Issues as well as add files. They
  // have to be handed over here, because the stores further down open on what is already in the
  // home.
  const at = await manualAgents({
    'desk/.nerith/issues/gold.md': scheduled,
    'desk/.nerith/issues/silver.md': issueFile(''),
    ...files,
  });
  const { log, clock } = at;
  // The stores share one home and one clock, and the fixed zone keeps the day from depending on
  // the machine that runs the tests.
  const given = { home: at.home.root, log, clock, timeZone: 'UTC' };
  const inboxStore = await createInboxStore(given);
  const executions = { current: () => ({ phase: 'running', surface: 'headless' }) as SessionExecutionRecord };
  const sessionRegistry = { findByResumeId, running: () => [] };
  // Later spreads win: the presence functions replace what `at` has under the same names, and the
  // properties named one by one replace both.
  const service: OfficeService = {
    ...at,
    ...createSessionPresence({ ...at, sessionRegistry, claims: new ResumeClaims(executions), refreshSessionTitles }),
    sessionRegistry,
    executions,
    inboxStore,
    officeDayStore: await openOfficeDayStore(given),
    routineFollowUpStore: await openRoutineFollowUpStore(given),
  };
  const call = routeClient(createOfficeRoutes(service));
  // A headless origin with a workspace and an Issue is what the routes accept as the report of a
  // scheduled run. Tests bend single fields of it to get a refusal.
  const origin = { kind: 'headless', issueWorkspaceId: 'desk', issueId: 'gold' } as const;
  return {
    ...at,
    inboxStore,
    call,
    // `more` is spread over the default origin, so an explicit `issueId: undefined` takes the id
    // away instead of leaving "gold" in place.
    report: async (more: Partial<InboxInput['origin']> = {}) =>
      (await inboxStore.append({ workspaceId: 'desk', body: 'Up', origin: { ...origin, ...more } })).id,
    put: (id: string) => call('PUT', `/routine-follow-ups/${id}`),
    decide: (id: string, outcome: string, more = {}) => call('POST', `/routine-follow-ups/${id}/decision`, { outcome, ...more }),
    [Symbol.asyncDispose]: () => at[Symbol.asyncDispose](),
  };
}

/**
 * The code has to match exactly while the message may be any string, so rewording a message does
 * not break these tests.
 */
const refusal = (status: number, error: string) => [status, expect.objectContaining({ error, message: expect.any(String) as string })];

test('the day is opened and worked on', async () => {
  await using at = await office();
  // The key is taken from the answer, so the test need not know which day the clock is on.
  const [, { dayKey }] = (await at.call('GET', '/day')) as [number, { dayKey: string }];
  expect(await at.call('POST', '/day/open', { dayKey, slots: ['a'] })).toMatchObject([200, { applied: true, revision: 1 }]);
  // Shift 9 is not the one just opened. Such a command is answered with 200 and `applied: false`,
  // and the revision stays at the 1 that opening the day gave it.
  const defer = { type: 'defer-duty', dayKey, shiftId: 9, dutyId: 'a' };
  expect(await at.call('POST', '/day/commands', defer)).toMatchObject([200, { applied: false, reason: 'stale-shift', revision: 1 }]);
  // Broken JSON, missing fields and a single unknown field end in the same 400. The last body
  // differs from the valid command only by `more`, so it shows that the schema is strict.
  for (const body of ['{', {}, { ...defer, more: 1 }]) {
    expect(await at.call('POST', '/day/commands', body)).toEqual(refusal(400, 'invalid_office_day_request'));
  }
});

test('files that cannot be used are kept aside, and the Office goes on', async () => {
  // The first file is not JSON at all, the second parses but holds nothing except a version, so
  // both a failed parse and a failed check of the content are covered.
  await using at = await office({ 'data/office/day.json': '{', 'data/inbox/routine-follow-ups.json': { version: 1 } });
  expect(await at.call('GET', '/day')).toMatchObject([200, { day: null, revision: 0 }]);
  expect(await at.call('GET', '/routine-follow-ups')).toMatchObject([200, { followUps: [] }]);
  // `toMatchObject` compares the length of arrays, so two empty objects demand exactly two offices
  // and say nothing about them.
  expect(await at.call('GET', '/floor')).toMatchObject([200, { offices: [{}, {}] }]);
});

test('a report is carried until the owner has decided', async () => {
  await using at = await office();
  const id = await at.report();
  const followUp = { inboxEntryId: id, issueWorkspaceId: 'desk', issueId: 'gold' };
  // Nothing has been carried yet, so the route skips its evidence check and the refusal comes from
  // the follow-up store.
  expect(await at.decide(id, 'maintain-plan')).toEqual(refusal(409, 'routine_follow_up_decision_missing'));
  expect(await at.put(id)).toMatchObject([200, { followUp, created: true }]);
  // Reading the report forbids a new follow-up but does not end one that exists: the second PUT
  // gets the same follow-up back with `created: false`.
  await at.inboxStore.markRead(id);
  expect(await at.put(id)).toMatchObject([200, { followUp, created: false }]);
  // Both the report and the schedule of "gold" are still there, so the owner may not claim that
  // they are gone.
  expect(await at.decide(id, 'evidence-unavailable')).toEqual(refusal(409, 'routine_follow_up_evidence_available'));
  expect(await at.decide(id, 'revise-plan', { note: ' ' })).toEqual(refusal(400, 'invalid_routine_follow_up_decision'));
  expect(await at.decide(id, 'revise-plan', { note: ' Less ' })).toMatchObject([
    200,
    { decision: { ...followUp, note: 'Less' }, created: true },
  ]);
  // Whatever has become of the report since.
  await at.inboxStore.delete(id);
  // The decision has closed the follow-up, so the evidence is not checked again and the deleted
  // report does no harm. The same outcome and note return the earlier receipt; "Less" matches
  // because " Less " was trimmed before it was stored.
  expect(await at.decide(id, 'revise-plan', { note: 'Less' })).toMatchObject([200, { created: false }]);
  expect(await at.decide(id, 'revise-plan', { note: 'More' })).toEqual(refusal(409, 'routine_follow_up_decision_conflict'));
  expect(await at.put(id)).toEqual(refusal(409, 'routine_follow_up_no_longer_active'));
  expect(await at.call('GET', '/routine-follow-ups')).toMatchObject([200, { followUps: [], decisions: [{ outcome: 'revise-plan' }] }]);
});

test('without the report or its schedule there is nothing to judge', async () => {
  await using at = await office();
  // One report will lose its Inbox entry and its Issue, the other only its Issue, so either loss
  // is seen to be enough.
  const ids = [await at.report(), await at.report()] as const;
  for (const id of ids) await at.put(id);
  await at.inboxStore.delete(ids[0]);
  // The follow-up still exists, but PUT looks up the Inbox entry first and stops there.
  expect(await at.put(ids[0])).toEqual(refusal(404, 'inbox_entry_not_found'));
  await rm(at.home.path('desk/.nerith/issues/gold.md'));
  for (const id of ids) {
    // The judgment has to be tried first, because the decision on the next line closes the
    // follow-up.
    expect(await at.decide(id, 'maintain-plan')).toEqual(refusal(409, 'routine_follow_up_evidence_unavailable'));
    expect(await at.decide(id, 'evidence-unavailable')).toMatchObject([200, { created: true }]);
  }
});

test('only unread reports of scheduled runs can be carried', async () => {
  await using at = await office();
  // This report was read before anyone carried it, so there is neither a follow-up to return nor
  // leave to create one.
  const read = await at.report();
  await at.inboxStore.markRead(read);
  expect(await at.put(read)).toEqual(refusal(409, 'routine_report_already_reviewed'));
  expect(await at.put(await at.report({ kind: 'interactive' }))).toEqual(refusal(422, 'not_a_routine_report'));
  expect(await at.put(await at.report({ issueId: undefined }))).toEqual(refusal(422, 'not_a_routine_report'));
  // "silver" exists but has no `when`, while "lead" has no Issue file at all, hence 422 here and
  // 404 below.
  expect(await at.put(await at.report({ issueId: 'silver' }))).toEqual(refusal(422, 'routine_issue_not_scheduled'));
  expect(await at.put(await at.report({ issueId: 'lead' }))).toEqual(refusal(404, 'routine_issue_not_found'));
});

test('the floor shows every room, now or as it was', async () => {
  await using at = await office();
  // The copy is appended at the end and yet expected first in the answer, so the floor has an
  // order of its own.
  at.workspaces.push({ ...at.workspaces[0]!, id: 'z', tag: 'chat', template: 'chat' });
  await at.session('r');
  const of = { workspaceId: 'desk', resumeId: 'r', surface: 'headless' };
  await at.activityJournal.record('runtime.started', of);
  await at.activityJournal.record('runtime.turn.tool', { ...of, toolName: 'grep' });
  // A report on the way is not the end of the work.
  at.activityJournal.registerTypes('inbox', ['inbox.received']);
  await at.activityJournal.record('inbox.received', of);
  // "x" parses to NaN, and "+" decodes to a blank that is trimmed away. Both filters drop out,
  // which leaves the live floor of all rooms.
  const [status, live] = await at.call('GET', '/floor?asOfSeq=x&workspaceId=+');
  expect([status, live]).toMatchObject([
    200,
    {
      lastSeq: 3,
      firstSeq: 1,
      offices: [{ workspace: { id: 'z', harness: 'chat' } }, { workspace: { id: 'desk', harness: 'other' } }, {}],
    },
  ]);
  expect(live).not.toHaveProperty('asOfSeq');
  // The Inbox report is the newest of the three records, but the bubble still shows the tool of
  // the second one and the mood stays "working".
  expect(live).toMatchObject({ offices: [{}, { employees: [{ name: 'r', mood: 'working', bubble: { name: 'grep' }, drawers: [] }] }, {}] });
  // At sequence 1 only the start of the run counts, so the tool call of sequence 2 must not show
  // as a bubble.
  const past = await at.call('GET', '/floor?asOfSeq=1&workspaceId=desk');
  expect(past).toMatchObject([200, { asOfSeq: 1, offices: [{ employees: [{ mood: 'working', bubble: null, lastSeq: 1 }] }] }]);
  // A sequence beyond the journal is cut back to its last record, here from 99 to 3.
  expect(await at.call('GET', '/floor?asOfSeq=99')).toMatchObject([200, { asOfSeq: 3 }]);
  expect(await at.call('GET', '/floor?workspaceId=none')).toEqual([404, { error: 'workspace_not_found' }]);
});

test('the page calls an agent after its Issue, and programs get what it was told', async () => {
  await using at = await office();
  await at.scanner.runIssueNow('desk', 'gold');
  // The same run has two titles: a brief floor takes the Issue's title, the full one the text
  // under its front matter.
  expect(await at.call('GET', '/floor?workspaceId=desk&brief=1')).toMatchObject([200, { offices: [{ employees: [{ title: 'Gold' }] }] }]);
  expect(await at.call('GET', '/floor?workspaceId=desk')).toMatchObject([200, { offices: [{ employees: [{ title: 'Look at gold.' }] }] }]);
});
