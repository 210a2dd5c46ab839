/*
 * Runs the follow-up store against a temporary home, so that what is checked has passed through
 * the real file. The first test takes one entry from observation to decision with callers that are
 * too late on the way; the others start from a prepared file to check sorting and the refusal of
 * contradictory content.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { openRoutineFollowUpStore } from './follow-up-store.ts';

const path = 'data/inbox/routine-follow-ups.json';
const report = (inboxEntryId: string) => ({ inboxEntryId, reportTs: 1, issueWorkspaceId: 'w', issueId: 'i' });
const followUp = (id: string) => ({ ...report(id), createdAt: 1 });
const decision = (id: string) => ({ ...followUp(id), decidedAt: 2, outcome: 'maintain-plan' });

test('who was overtaken while he looked into the matter is refused', async () => {
  await using home = await tempHome();
  const open = () => openRoutineFollowUpStore({ home: home.root, log: recordedLogger().logger });
  const store = await open();
  const { revision: observedRevision } = store.observe('a');
  // Both calls carry revision 0. The first creates the entry and raises it to 1; the second finds
  // the same report before its revision is looked at, so it is answered, not refused.
  const [first, same] = await Promise.all([1, 2].map(() => store.put(report('a'), { allowCreate: true, observedRevision })));
  expect([first?.created, same?.created]).toEqual([true, false]);
  const other = store.put({ ...report('a'), reportTs: 2 }, { allowCreate: true, observedRevision });
  await expect(other).rejects.toMatchObject({ code: 'routine_follow_up_conflict' });
  // Still revision 0 against 1. The next call observes anew, passes 1, and its decision raises the
  // entry to 2.
  const early = store.decide('a', { outcome: 'maintain-plan' }, { observedRevision });
  await expect(early).rejects.toMatchObject({ code: 'routine_follow_up_stale_observation' });
  await store.decide('a', { outcome: 'maintain-plan' }, { observedRevision: store.observe('a').revision });
  // The entry is no longer active now, so the revision check is reached: 0 against 2.
  const late = store.put(report('a'), { allowCreate: true, observedRevision });
  await expect(late).rejects.toMatchObject({ code: 'routine_follow_up_no_longer_active' });
  expect((await open()).list()).toEqual(store.list());
});

test('decisions are in order, whichever language they were sorted in', async () => {
  // Both decisions have `decidedAt` 2, so the id alone settles the order.
  await using home = await tempHome({ [path]: { version: 2, active: [], decisions: ['b', 'aa'].map(decision) } });
  const store = await openRoutineFollowUpStore({ home: home.root, log: recordedLogger().logger });
  expect(store.list().decisions.map(({ inboxEntryId }) => inboxEntryId)).toEqual(['aa', 'b']);
});

test.for([
  ['duplicate inboxEntryId: a', { active: [followUp('a'), followUp('a')], decisions: [] }],
  ['duplicate decision inboxEntryId: b', { active: [followUp('a')], decisions: [decision('b'), decision('b')] }],
  ['decision remains active: a', { active: [followUp('a')], decisions: [decision('a')] }],
] as const)('a file with an entry that is there twice is set aside: %s', async ([problem, content]) => {
  // The shape is valid in each case, so it is the check across both lists that fails.
  await using home = await tempHome({ [path]: { version: 2, ...content } });
  const { logger, taken } = recordedLogger();
  const store = await openRoutineFollowUpStore({ home: home.root, log: logger });
  expect(store.list().followUps).toEqual([]);
  expect(JSON.stringify(taken())).toContain(problem);
});
