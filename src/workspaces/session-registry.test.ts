import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';
import type { SessionRecord } from './session-record.ts';
import { sessionCoworkerLabel, sessionDisplayTitle, SessionRegistry, type ProjectedExecution } from './session-registry.ts';

const { logger, taken } = recordedLogger();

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

const roster = (version: number, ...records: unknown[]) => JSON.stringify({ version, records });
const withoutIdentity = (id: string, extra: object) => ({ ...record(id), resumeId: undefined, ...extra });

test('older rosters are read in their own meaning and written anew with the next change', async () => {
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
  expect(registry.listAll()).toEqual([
    record('a', { resumeId: 'a', fallbackTitle: 'launch prompt', resumeHint: { kind: 'agent-session-id', value: 'n' } }),
    record('b', { resumeId: 'b', fallbackTitle: 'own' }),
    record('c', { wsId: 'w2', title: 'native', fallbackTitle: 'prompt' }),
  ]);
  await registry.update('w1', 'b', { fallbackTitle: undefined });
  const written = await readFile(home.path('sessions/w1.json'), 'utf8');
  expect(written).toBe(JSON.stringify({ version: 4, records: [registry.get('w1', 'a'), record('b', { resumeId: 'b' })] }, null, 2));
});

test.for([
  ['[]', 'root must be an object'],
  [roster(5), 'unsupported version 5'],
  ['{"version":4}', 'records must be an array'],
  [roster(4, record('a'), null), 'record 1 not an object'],
  [roster(4, record('a', { state: 'gone' })), 'record 0 has wrong shape'],
  [roster(4, record('a'), record('a')), 'duplicate record id a'],
  [roster(1, withoutIdentity('a', {}), record('b', { resumeId: 'a' })), 'duplicate resume identity a'],
])('a roster %s is refused, logged and left alone', async ([text, reason]) => {
  await using home = await tempHome({ 'sessions/w1.json': text });
  await expect(SessionRegistry.load(home.root, logger)).rejects.toThrow(`sessions.json: ${reason}`);
  expect(taken()).toMatchObject([
    {
      msg: 'session_registry.load_failed',
      wsId: 'w1',
      path: home.path('sessions/w1.json'),
    },
  ]);
  expect(await readFile(home.path('sessions/w1.json'), 'utf8')).toBe(text);
});

test('records are added, changed and removed, and the next start finds what was acknowledged', async () => {
  await using home = await tempHome();
  const registry = await SessionRegistry.load(home.root, logger);
  await Promise.all([
    registry.create(record('b')),
    registry.create(record('a', { createdAt: '2025' })),
    registry.create(record('c', { wsId: 'w2' })),
  ]);
  await expect(registry.create(record('a', { resumeId: 'new' }))).rejects.toThrow('session record already exists: a');
  await expect(registry.create(record('d', { resumeId: 'r-a' }))).rejects.toThrow('already exists for resume identity: r-a');
  await expect(registry.update('w1', 'a', { state: 'running' } as object)).rejects.toThrow(
    'Session state belongs to SessionExecutionManager',
  );
  expect(await registry.update('w1', 'z', { title: 'x' })).toBeUndefined();
  await registry.update('w1', 'a', { sourceRunId: 'run-1' });
  expect(registry.findBySourceRunId('w1', 'run-1')?.id).toBe('a');
  expect(registry.listFor('w1').map(({ id }) => id)).toEqual(['a', 'b']);
  await registry.remove('w1', 'b');
  expect((await registry.removeAllFor('w2')).map(({ id }) => id)).toEqual(['c']);
  expect(await registry.removeAllFor('w3')).toEqual([]);

  expect((await readdir(home.path('sessions'))).toSorted()).toEqual(['w1.json', 'w2.json']);
  expect((await SessionRegistry.load(home.root, logger)).listAll()).toEqual([record('a', { createdAt: '2025', sourceRunId: 'run-1' })]);
});

test('a roster that appears later is read once, however many ask for it', async () => {
  await using home = await tempHome();
  const registry = await SessionRegistry.load(home.root, logger);
  await writeFile(home.path('sessions/w1.json'), roster(4, record('a')));
  expect(registry.listFor('w1')).toEqual([]);
  await Promise.all([registry.create(record('b')), registry.ensureLoaded('w1'), registry.create(record('c'))]);
  expect(registry.listFor('w1').map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  await expect(registry.ensureLoaded('../w1')).rejects.toThrow('invalid workspace id');
});

test('a change whose write fails stays in memory and goes out with the next write', async () => {
  await using home = await tempHome();
  const registry = await SessionRegistry.load(home.root, logger);
  await mkdir(home.path('sessions/w1.json'));
  await registry.ensureLoaded('w2');
  await expect(registry.ensureLoaded('w1')).rejects.toThrow('EISDIR');
  await rm(home.path('sessions/w1.json'), { recursive: true });
  await registry.create(record('a'));
  await rm(home.path('sessions/w1.json'));
  await mkdir(home.path('sessions/w1.json'));
  await expect(registry.create(record('b'))).rejects.toThrow('Could not write');
  await rm(home.path('sessions/w1.json'), { recursive: true });
  await registry.flush('w1');
  expect((await SessionRegistry.load(home.root, logger)).listFor('w1')).toHaveLength(2);
});

const named = (id: string, name: string, agent = 'claude') => record(id, { name, agent });

test('the next short name counts the agent’s own names alone', async () => {
  await using home = await tempHome({
    'sessions/w1.json': roster(4, named('1', 'c1'), named('2', 'c03'), named('3', 'c7', 'cursor'), named('4', 'c9a'), named('5', 'C8')),
  });
  const registry = await SessionRegistry.load(home.root, logger);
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
  await registry.projectExecution(execution);
  expect(registry.get('w1', 'a')).toMatchObject({ state: 'running', surface: 'webpi', lastActiveAt: '1970-01-01T00:00:00.002Z' });
  await registry.projectExecution({ ...execution, phase: 'starting', startedAt: undefined });
  expect(registry.get('w1', 'a')).toMatchObject({ state: 'paused', lastActiveAt: '1970-01-01T00:00:00.001Z' });
  await registry.projectExecution({ ...execution, recordId: 'gone' });
  await expect(registry.projectExecution({ ...execution, resumeId: 'other' })).rejects.toThrow('Execution identity mismatch');
});

test('a Session is called by its given name, its title or its short name', () => {
  expect(sessionDisplayTitle({ name: 'c1', title: ' ', fallbackTitle: ' do it ' })).toBe('do it');
  expect(sessionDisplayTitle({ name: 'c1', title: ' ' })).toBe('c1');
  expect([
    sessionCoworkerLabel(record('a'), ' Ann '),
    sessionCoworkerLabel(record('a'), ' '),
    sessionCoworkerLabel(undefined, undefined),
  ]).toEqual(['Ann', 'a', undefined]);
});
