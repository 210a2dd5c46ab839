/*
 * Runs the session registry against real files in a temporary home. Most tests load a registry,
 * some from rosters written beforehand in the older format, then change it and read it back
 * through its own methods. Where durability matters, a second registry is loaded from the same
 * root, so what it shows must have come from disk. The recorded logger is shared by the whole
 * file, so messages are filtered by name before they are compared. The last test needs no
 * registry, as titles are worked out from a record alone.
 */
import { readdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';
import type { SessionRecord } from './session-record.ts';
import { sessionDisplayTitle, SessionRegistry, type ProjectedExecution } from './session-registry.ts';

const { logger, taken } = recordedLogger();

/**
 * The resume identity follows from the id, so records with different ids do not collide by
 * accident. `extra` comes last and can override any field.
 */
const record = (id: string, extra: Record<string, unknown> = {}): SessionRecord => ({
  id,
  resumeId: `r-${id}`,
  wsId: 'w1',
  agent: 'claude',
  name: id,
  createdAt: '2026-01-01T00:00:00.000Z',
  lastActiveAt: '2026-01-01T00:00:00.000Z',
  state: 'paused',
  ...extra,
});

/**
 * Gives -1, 0 or 1 by plain string comparison: for 'a' and 'b' it is 0 - 1 = -1. It makes
 * comparisons independent of the registry's order by activity.
 */
const byId = (a: SessionRecord, b: SessionRecord) => Number(a.id > b.id) - Number(a.id < b.id);
const roster = (version: number, ...records: unknown[]) => JSON.stringify({ version, records });
/**
 * JSON.stringify leaves out a key that is undefined, so the stored row has no `resumeId` at all
 * and the takeover must fall back to the id.
 */
const withoutIdentity = (id: string, extra: object) => ({ ...record(id), resumeId: undefined, ...extra });

// Up to version 2 `title` held the launch prompt. Row a therefore gets it as `fallbackTitle`; row
// b has a `fallbackTitle` of its own, so its title is dropped; row c, of version 3, keeps both.
// The unknown surface is read as undefined, and unknown keys are stripped.
test('the rosters of older releases are taken over in their own meaning', async () => {
  await using home = await tempHome({
    'sessions/w1.json': roster(
      2,
      withoutIdentity('a', { title: 'launch prompt', surface: 'hologram', resumeHint: { kind: 'agent-session-id', value: 'n', more: 1 } }),
      withoutIdentity('b', { title: 'dropped', fallbackTitle: 'own', unknown: 1 }),
    ),
    'sessions/w2.json': roster(3, record('c', { wsId: 'w2', title: 'native', fallbackTitle: 'prompt' })),
    'sessions/.w1.json.1-1.tmp': 'half',
    'sessions/w1.json.tmp': 'half',
  });
  const registry = await SessionRegistry.load(home.root, logger);
  // `toEqual` treats a key set to undefined like an absent one, so the cleared `title` and
  // `surface` need no mention.
  expect([...registry.listFor('w1', 100), ...registry.listFor('w2', 100)].toSorted(byId)).toEqual([
    record('a', { resumeId: 'a', fallbackTitle: 'launch prompt', resumeHint: { kind: 'agent-session-id', value: 'n' } }),
    record('b', { resumeId: 'b', fallbackTitle: 'own' }),
    record('c', { wsId: 'w2', title: 'native', fallbackTitle: 'prompt' }),
  ]);
  // A roster that was taken over must not stay under its name. The two temporary files do not
  // match the pattern for roster names and are not counted here.
  expect((await readdir(home.path('sessions'))).filter((name) => name.endsWith('.json'))).toEqual([]);
});

test('of a damaged roster what can be read is taken over, and the owner is told', async () => {
  // Record b has a state outside the enum, which has no fallback, and null is no record. The cut
  // of 90 characters below falls inside `createdAt` of c, so a alone is left.
  const text = JSON.stringify({ version: 4, records: [record('a'), record('b', { state: 'gone' }), null, record('c')] }, null, 2);
  await using home = await tempHome({ 'sessions/w1.json': text.slice(0, -90), 'sessions/w2.json': '[]' });
  const registry = await SessionRegistry.load(home.root, logger);
  expect(registry.listFor('w1', 100).map(({ id }) => id)).toEqual(['a']);
  expect(taken().filter(({ msg }) => msg === 'list_takeover.set_aside')).toMatchObject([
    { message: expect.stringContaining('w1.json could only be read') },
    { message: expect.stringContaining('w2.json could only be read') },
  ]);
});

test('records are added, changed and removed, and the next start finds what was acknowledged', async () => {
  await using home = await tempHome();
  const registry = await SessionRegistry.load(home.root, logger);
  // Started together without waiting: each record is there as soon as its `create` call returns,
  // before its write is done.
  await Promise.all([
    registry.create(record('b')),
    registry.create(record('a', { createdAt: '2025' })),
    registry.create(record('c', { wsId: 'w2' })),
  ]);
  // The id is checked before the resume identity, so a new `resumeId` does not help here. The next
  // call has a new id and fails on the identity.
  await expect(registry.create(record('a', { resumeId: 'new' }))).rejects.toThrow('session record already exists: a');
  await expect(registry.create(record('d', { resumeId: 'r-a' }))).rejects.toThrow('already exists for resume identity: r-a');
  // The cast is needed because the patch type has no `state`; the check at run time holds for
  // callers that get round the type.
  await expect(registry.update('w1', 'a', { state: 'running' } as object)).rejects.toThrow(
    'Session state belongs to SessionExecutionManager',
  );
  expect(await registry.update('w1', 'z', { title: 'x' })).toBeUndefined();
  await registry.update('w1', 'a', { sourceRunId: 'run-1' });
  expect(registry.findBySourceRunId('w1', 'run-1')?.id).toBe('a');
  expect(registry.listFor('w1', 100).map(({ id }) => id)).toEqual(['a', 'b']);
  await registry.removeAllFor('w2');
  // The first registry is still open and was not asked to flush, so the second sees what the
  // awaited calls had already written.
  const next = await SessionRegistry.load(home.root, logger);
  expect([...next.each()].toSorted(byId)).toEqual([record('a', { createdAt: '2025', sourceRunId: 'run-1' }), record('b')]);
});

const recordNamed = (id: string, name: string, agent = 'claude') => record(id, { name, agent });

test('the next short name counts the agent’s own names alone', async () => {
  await using home = await tempHome({
    'sessions/w1.json': roster(
      4,
      recordNamed('1', 'c1'),
      recordNamed('2', 'c3'),
      recordNamed('3', 'c7', 'cursor'),
      recordNamed('4', 'c9a', 'cursor'),
      recordNamed('5', 'C8', 'cursor'),
    ),
  });
  const registry = await SessionRegistry.load(home.root, logger);
  // Claude has two names, the highest c3, so the next is c4; cursor's c7 does not raise it. An
  // agent or workspace without Sessions gives max(0, 0) + 1 = 1.
  expect([registry.nextName('w1', 'claude', 'c'), registry.nextName('w1', 'shell', 'sh'), registry.nextName('w9', 'claude', 'c')]).toEqual([
    'c4',
    'sh1',
    'c1',
  ]);
});

test('an execution sets state, surface and time of its own record only', async () => {
  await using home = await tempHome({ 'sessions/w1.json': roster(4, record('a')) });
  const registry = await SessionRegistry.load(home.root, logger);
  const execution: ProjectedExecution = {
    workspaceId: 'w1',
    recordId: 'a',
    resumeId: 'r-a',
    phase: 'stopping',
    surface: 'webpi',
    requestedAt: 1,
    startedAt: 2,
  };
  // 'stopping' still counts as running. Without `finishedAt` the time is `startedAt`, 2 ms after
  // the epoch; in the next projection, without `startedAt`, it is `requestedAt`, 1 ms.
  await registry.projectExecution(execution);
  expect(registry.get('w1', 'a')).toMatchObject({ state: 'running', surface: 'webpi', lastActiveAt: '1970-01-01T00:00:00.002Z' });
  await registry.projectExecution({ ...execution, phase: 'starting', startedAt: undefined });
  expect(registry.get('w1', 'a')).toMatchObject({ state: 'paused', lastActiveAt: '1970-01-01T00:00:00.001Z' });
  // A record that is gone is passed over quietly, whereas a wrong identity on an existing record
  // is an error.
  await registry.projectExecution({ ...execution, recordId: 'gone' });
  await expect(registry.projectExecution({ ...execution, resumeId: 'other' })).rejects.toThrow('Execution identity mismatch');
});

test('a Session is called by its title or its short name', () => {
  // A title of blanks counts as none, and the fallback is trimmed.
  expect(sessionDisplayTitle({ name: 'c1', title: ' ', fallbackTitle: ' do it ' })).toBe('do it');
  expect(sessionDisplayTitle({ name: 'c1', title: ' ' })).toBe('c1');
});
