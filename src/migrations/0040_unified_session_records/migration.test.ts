/*
 * Runs the migration on temporary homes built from plain objects and checks what it returns and
 * what lies on disk afterwards. One long case takes identities, catalogue, rosters and headless
 * tasks through a full run and a repeat; a table lists stored states that must be refused; the
 * last case has no identity registry. The builders fit together: `row('a')` points at resume
 * identity `r-a`, which `owned` supplies, so a roster built from them passes the ownership check
 * unless a case breaks it on purpose.
 */
import { readFile, stat } from 'node:fs/promises';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { sessionRecordOf } from '#src/workspaces/session-record.ts';
import { migrateUnifiedSessionRecords } from './migration.ts';

/**
 * `updatedAt` is 90, later than each `createdAt` used here, so a migrated Session without a task
 * shows 90 ms as its last activity.
 */
const identity = (resumeId: string, createdAt: number, more: object = {}) => ({
  resumeId,
  wsId: 'w1',
  agent: 'claude',
  createdAt,
  updatedAt: 90,
  ...more,
});
const row = (id: string, name: string, more: object = {}) => ({
  id,
  resumeId: `r-${id}`,
  wsId: 'w1',
  agent: 'claude',
  name,
  createdAt: '2026-01-01T00:00:00.000Z',
  lastActiveAt: '2026-01-01T00:00:00.000Z',
  state: 'running',
  ...more,
});
const owned = [identity('r-a', 1), identity('r-b', 2)];
const roster = (version: number, ...records: unknown[]) => ({ version, records });
const files = (identities: unknown[], more: Record<string, unknown> = {}) => ({
  'state/resume-identities.json': { version: 1, records: identities },
  ...more,
});

/** What the system makes of the rows of a roster file. */
const readable = (file: unknown) => {
  // Reads the rows as the application would, at the version stored in the file, so the test also
  // notices records that the migration writes but the reader refuses.
  const stored = file as { version: number; records: unknown[] };
  return stored.records.map((stale) => sessionRecordOf(stale, stored.version));
};

test('every identity of a live workspace gets a record below those that are there', async () => {
  // The highest name is c7, so new claude records must start at c8. In version 2 `title` is a
  // launch prompt: row a takes it over as `fallbackTitle`, while row b keeps the one it has.
  const old = roster(2, row('a', 'c3', { title: 'prompt', custom: 1 }), row('b', 'c7', { title: 'x', fallbackTitle: 'own' }));
  // `z` and `y` share `createdAt` 5, so their resumeId decides and `y` comes first. The workspace
  // of `purged` is being purged, so it gets no record. The workspace manager is not in the
  // catalogue, yet `m` does get one.
  await using home = await tempHome(
    files(
      [
        ...owned,
        identity('z', 5),
        identity('y', 5),
        identity('cursor', 6, { agent: 'cursor' }),
        identity('purged', 7, { wsId: 'w2' }),
        identity('m', 8, { wsId: 'workspace-manager', agentSessionId: 'native', lifecycle: 'retired' }),
      ],
      {
        'state/workspace-catalog.json': {
          version: 1,
          workspaces: [
            { id: 'w1', lifecycle: 'active' },
            { id: 'w2', lifecycle: 'purging' },
          ],
        },
        'state/sessions/w1.json': old,
        'state/sessions/w3.json': roster(1),
        'state/headless-tasks.json': {
          tasks: [
            { taskId: 'run-1', resumeId: 'z', prompt: 'early', startedAt: 100, finishedAt: 200 },
            { taskId: 'run-2', resumeId: 'z', prompt: ` ${'p'.repeat(500)}`, startedAt: 100, finishedAt: 150, agentSessionId: 'native' },
            { taskId: 'run-3', resumeId: 'm', prompt: ' ', startedAt: 1, agentSessionId: 'other' },
            { taskId: 'run-4', resumeId: 'y' },
          ],
        },
      },
    ),
  );
  // The four are y, z, cursor and m; the two files are w1 and workspace-manager. The empty roster
  // of w3 gains no record and is not written.
  expect(await migrateUnifiedSessionRecords(home.root, { backupRoot: home.path('backup') })).toEqual({
    migrated: true,
    created: 4,
    files: 2,
  });
  const text = await readFile(home.path('state/sessions/w1.json'), 'utf8');
  const { version, records } = JSON.parse(text) as { version: number; records: Record<string, unknown>[] };
  expect(version).toBe(4);
  expect(records.slice(0, 2)).toEqual([row('a', 'c3', { fallbackTitle: 'prompt', custom: 1 }), row('b', 'c7', { fallbackTitle: 'own' })]);
  // `run-4` has no prompt or start, so y counts as a terminal Session. For z, both runs start at
  // 100 and the later row, run-2, wins: its end at 150 beats `updatedAt` 90, and the 200 of run-1
  // plays no part. The prompt is trimmed before it is cut to 200 characters. `cursor` shares the
  // letter c with claude but is numbered on its own, hence c1.
  expect(records.slice(2)).toMatchObject([
    {
      resumeId: 'y',
      name: 'c8',
      surface: 'terminal',
      state: 'paused',
      createdAt: '1970-01-01T00:00:00.005Z',
      lastActiveAt: '1970-01-01T00:00:00.090Z',
    },
    {
      id: 'c-migrated-594e519ae499312b',
      resumeId: 'z',
      name: 'c9',
      surface: 'headless',
      sourceRunId: 'run-2',
      fallbackTitle: 'p'.repeat(200),
      resumeHint: { kind: 'agent-session-id', value: 'native' },
      lastActiveAt: '1970-01-01T00:00:00.150Z',
    },
    { resumeId: 'cursor', name: 'c1' },
  ]);
  // Two rows from before and three new ones, each accepted by the reader.
  expect(readable(JSON.parse(text)).filter(Boolean)).toHaveLength(5);
  // The identity's own `agentSessionId` wins over `other` from run-3, and a prompt of one space
  // leaves no title.
  const manager = readable(await loadJsonFile(home.path('state/sessions/workspace-manager.json')));
  expect(manager).toMatchObject([{ name: 'c1', resumeHint: { value: 'native' } }]);
  expect(manager[0]?.fallbackTitle).toBeUndefined();
  expect(JSON.parse(await readFile(home.path('backup/state/sessions/w1.json'), 'utf8'))).toEqual(old);

  // A file replaced through a rename gets a new inode, so the same number after the second run
  // shows that the roster was not replaced.
  const before = (await stat(home.path('state/sessions/w1.json'))).ino;
  expect(await migrateUnifiedSessionRecords(home.root)).toEqual({ migrated: false, created: 0, files: 0 });
  expect((await stat(home.path('state/sessions/w1.json'))).ino).toBe(before);
});

// Each entry pairs a part of the expected message with the files that provoke it. The w2 case
// fails because `row` says w1, and a row must name the workspace of its file.
test.for<[string, Record<string, unknown>]>([
  ['duplicate identity r-a', files([identity('r-a', 1), identity('r-a', 1)])],
  ['resume-identities.json has an unsupported shape', { 'state/resume-identities.json': { version: 2, records: [] } }],
  ['workspace-catalog.json has an unsupported shape', files([], { 'state/workspace-catalog.json': { version: 2, workspaces: [] } })],
  ['headless-tasks.json has an unsupported shape', files([], { 'state/headless-tasks.json': [] })],
  ['sessions/w1.json has an unsupported shape', files([], { 'state/sessions/w1.json': roster(5) })],
  ['sessions/w2.json record 0 is invalid', files([], { 'state/sessions/w2.json': roster(4, row('a', 'c1')) })],
  ['duplicate Session record id a', files(owned, { 'state/sessions/w1.json': roster(4, row('a', 'c1'), row('a', 'c2')) })],
  [
    'duplicate Session resume identity r-a',
    files(owned, { 'state/sessions/w1.json': roster(4, row('a', 'c1'), row('b', 'c2', { resumeId: 'r-a' })) }),
  ],
  ['SessionRecord c has no ResumeIdentityRecord: r-c', files(owned, { 'state/sessions/w1.json': roster(4, row('c', 'c1')) })],
  [
    'SessionRecord a ownership conflicts with resume identity r-a',
    files(owned, { 'state/sessions/w1.json': roster(4, row('a', 'c1', { agent: 'codex' })) }),
  ],
])('%s', async ([reason, stored]) => {
  await using home = await tempHome(stored);
  await expect(migrateUnifiedSessionRecords(home.root)).rejects.toThrow(reason);
});

test('rosters without an identity registry are left alone', async () => {
  // Row r-a has no identity and would fail the ownership check, so this passes only because the
  // migration returns before it reads the rosters.
  await using home = await tempHome({ 'state/sessions/w1.json': roster(4, row('a', 'c1')) });
  expect(await migrateUnifiedSessionRecords(home.root)).toEqual({ migrated: false, created: 0, files: 0 });
});
