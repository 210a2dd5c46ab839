/*
 * Drives IssueChangeTracker with made-up Issues and reads back what reaches a provenance store in
 * a temporary home. Observations stand for scans of the files, and `change` for edits whose author
 * is known; both pass through the tracker's one queue and compare with its snapshots. A manual
 * clock decides which reads are stale and which updates merge. Since a workspace's first
 * observation records nothing, the tests make one before they expect any record.
 */
import { readFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { ProvenanceOrigin } from '../../core/provenance.ts';
import { IssueChangeTracker, taskChanges } from './issue-change-tracker.ts';
import type { IssueRecord } from './issue-document.ts';

const byHand: ProvenanceOrigin = { kind: 'unknown', reason: 'direct-file-edit' };
const owner: ProvenanceOrigin = { kind: 'human' };
const issue = (id: string, changes: Partial<IssueRecord> = {}): IssueRecord => ({
  id,
  title: 'T',
  status: 'todo',
  priority: 'none',
  assignee: '@unassigned',
  what: 'Look.',
  ...changes,
});

async function tracked(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  const clock = manualClock();
  const { logger, taken } = recordedLogger();
  const provenance = await ArtifactProvenanceStore.load(home.path('provenance.json'), logger);
  // Each call loads a new tracker from the same seen.json and the same provenance store, so a
  // second call acts as a restart.
  const open = () => IssueChangeTracker.load({ path: home.path('seen.json'), provenance, log: logger, clock });
  const tracker = await open();
  const see = (issues: IssueRecord[], origin = byHand) => tracker.observeWorkspace({ workspaceId: 'w', issues, origin });
  /** What was recorded, oldest first. */
  const records = () =>
    provenance
      .list({ limit: 100 })
      .toSorted((a, b) => a.at - b.at)
      .map(({ action, origin, mutation, artifact }) => [
        action,
        'issueId' in artifact && artifact.issueId,
        origin.kind,
        ...(mutation?.fields ?? []).map(({ field, before, after }) =>
          [field, before, after].filter((value) => value !== undefined).join(' '),
        ),
      ]);
  return Object.assign(home, { clock, taken, provenance, open, tracker, see, records });
}

test('the first sight is where it begins; what differs later is told once', async () => {
  await using home = await tracked();
  await home.see([issue('a'), issue('b'), issue('c')]);
  expect(home.records()).toEqual([]);
  const changed = issue('a', { status: 'done', when: { kind: 'every', every: '4h' }, what: 'Look again.' });
  // The queue runs these one after the other. The first stores the new snapshots, so the second
  // finds no difference and adds no record. Both leave out b and c, whose snapshots are dropped.
  await Promise.all([home.see([changed, issue('d')]), home.see([changed, issue('d')])]);
  expect(home.records()).toEqual([
    ['updated', 'a', 'unknown', 'status todo done', 'schedule {"kind":"every","every":"4h"}', 'what'],
    ['created', 'd', 'unknown'],
  ]);
  const stored = JSON.parse(await readFile(home.path('seen.json'), 'utf8')) as { workspaces: { w: object } };
  expect(Object.keys(stored.workspaces.w)).toEqual(['a', 'd']);

  // While its file is unreadable, a keeps its old snapshot. Without that, the next scan would
  // record it as created, since its first sight left no such record to prevent it.
  const invalid = [{ id: 'a', error: 'half saved' }];
  await home.tracker.observeWorkspace({ workspaceId: 'w', issues: [issue('d')], invalid, origin: owner });
  await home.see([changed, issue('d')]);
  expect(home.records()).toHaveLength(2);

  const later = await home.open(); // and a restart changes nothing
  // The title is cut to 999 characters and an ellipsis, 1000 in all. Nothing is told of a, because
  // its snapshot was read back from the file.
  await later.observeWorkspace({ workspaceId: 'w', issues: [changed, issue('d', { title: 'x'.repeat(1500) })], origin: byHand });
  expect(home.records().slice(2)).toEqual([['updated', 'd', 'unknown', `title T ${'x'.repeat(999)}…`]]);
});

test('a change is its author’s, also for those who read the Issue before it and tell of it after', async () => {
  await using home = await tracked();
  const [old, first, second] = [issue('a'), issue('a', { status: 'in_progress' }), issue('a', { status: 'done' })];
  await home.see([old]);
  const change = (previous: IssueRecord, next: IssueRecord) => {
    // The change is queued before the scan and sets the new snapshot itself, so the scan finds
    // nothing left to record as an edit by hand.
    const changed = home.tracker.change({ workspaceId: 'w', origin: owner }, async () => ({ ok: true, issue: next, previous }) as const);
    return Promise.all([changed, home.see([next])]); // a scan reads the new file before the change is recorded
  };
  await change(old, first);
  await change(first, second);
  // The last change replaced exactly this version, and no time has passed. The read counts as
  // stale, and the snapshot stays at done.
  await home.see([first]);
  expect(home.records()).toEqual([['updated', 'a', 'human', 'status todo done']]);
  // A minute outlasts the 10 seconds in which a stale read is forgiven, so the older state is now
  // taken for a real edit by hand.
  await home.clock.advance(60_000);
  await home.see([old]);
  expect(home.records().slice(1)).toEqual([['updated', 'a', 'unknown', 'status done todo']]);
});

test('a task that its owner puts back to what it once was is written anew', async () => {
  await using home = await tracked();
  const write = (what: string, minutes: number) => home.clock.advance(minutes * 60_000).then(() => home.see([issue('a', { what })], owner));
  await home.see([issue('a')]);
  // The third write returns to a state whose fingerprint already has a record. The tracker then
  // appends once more without a fingerprint, or the return would leave no new record.
  for (const what of ['for 50', 'for 100', 'for 50']) await write(what, 60);
  await write('for 70', 5); // corrected at once
  await write('for 50', 60);
  // The writes give 50, 100, 50 and 50 again. The 70 came five minutes after the third and merges
  // into its record.
  expect(home.records()).toHaveLength(4);
  expect(taskChanges(home.provenance, { workspaceId: 'w', issueId: 'a' }, 'what')[0]?.at).toBe(home.clock.now());
});

test('a new Issue is created once, and once more when it is made again after it was deleted; a refused change is none', async () => {
  await using home = await tracked();
  // An empty first observation sets the starting point, so that an Issue seen later counts as new.
  await home.see([]);
  const change = <T extends { ok: false } | { ok: true; issue: IssueRecord }>(result: T) =>
    home.tracker.change({ workspaceId: 'w', origin: owner }, async () => result);
  expect(await change({ ok: false, reason: 'conflict' })).toEqual({ ok: false, reason: 'conflict' });
  await change({ ok: true, issue: issue('a') });
  await home.see([issue('a')]);
  await home.see([]); // as on another branch
  // Its snapshot is gone, but a created record exists, so a mere return of the file adds none.
  await home.see([issue('a')]);
  expect(home.records()).toEqual([['created', 'a', 'human']]);
  await home.see([]);
  // The fingerprint of a creation by `change` ends in its time, so the second needs another
  // millisecond to differ from the first.
  await home.clock.advance(1);
  await change({ ok: true, issue: issue('a') });
  expect(home.records()).toHaveLength(2);
});

test('a change that cannot be recorded has happened all the same, and one that fails does not stop the next', async () => {
  await using home = await tracked();
  await home.see([issue('a')]);
  const broken = { ...issue('a', { status: 'done' }), id: '' };
  await expect(home.see([broken])).rejects.toThrow();
  const changed = await home.tracker.change({ workspaceId: 'w', origin: owner }, async () => ({ ok: true, issue: broken }) as const);
  expect(changed.issue).toBe(broken);
  expect(home.taken()).toMatchObject([{ msg: 'issue_change_tracker.record_failed', wsId: 'w' }]);
  await home.see([issue('a', { status: 'done' })]);
  expect(home.records()).toHaveLength(1);
});

// The texts are broken JSON, another version, and a file without workspaces. Each leaves the
// tracker without snapshots, so the next scan is a first sight again and records nothing.
test.for(['{', '{"version":2,"workspaces":{}}', '{"version":1}'])('an unreadable memory %s begins anew', async (text) => {
  await using home = await tracked({ 'seen.json': text });
  expect(home.taken()).toMatchObject([{ level: 'warn', msg: 'store.set_aside' }]);
  await home.see([issue('a')]);
  expect(home.records()).toEqual([]);
});
