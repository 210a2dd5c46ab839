import { expect, test } from 'vitest';
import type { ProvenanceRecord } from '#src/core/provenance.ts';
import { projectOfficeDrawers } from './drawer.ts';
import { projectOfficeFloor, type OfficeRosterEntry } from './floor.ts';

const NOW = 1_000_000_000_000;
const DAY = 86_400_000;
const entry: OfficeRosterEntry = { resumeId: 'r', agent: 'pi', name: 'p1', lifecycle: 'active', active: true, lastInteractionAt: 5 };
const happened = (type: string, payload: object, age = 0) => ({
  seq: 7,
  ts: NOW - age * 1000,
  type,
  payload: { workspaceId: 'w', resumeId: 'r', ...payload },
});

const headless = { surface: 'headless' };
const tool = { toolName: 'grep', toolStatus: 'running' };

test.for<[type: string, payload: object, age: number, mood: string, bubble: unknown]>([
  ['runtime.started', headless, 0, 'working', null],
  ['runtime.started', { surface: 'terminal' }, 0, 'idle', null],
  ['runtime.turn.tool', { ...headless, ...tool }, 900, 'working', { kind: 'tool', name: 'grep' }],
  ['runtime.turn.tool', { surface: 'terminal', ...tool }, 29, 'working', { kind: 'tool', name: 'grep' }],
  ['runtime.turn.tool', { surface: 'terminal', ...tool }, 30, 'idle', null],
  ['runtime.turn.tool', { toolStatus: 'failed' }, 0, 'failed', null],
  ['runtime.turn.text', { text: 'Hm' }, 0, 'talking', { kind: 'text', text: 'Hm' }],
  ['runtime.turn.waiting', { text: 'Waits: why' }, 0, 'working', { kind: 'text', text: 'Waits: why' }],
  ['runtime.spawn_failed', { error: 'No CLI' }, 900, 'failed', { kind: 'error', text: 'No CLI' }],
  ['runtime.turn.error', { message: 'Full', error: 'x' }, 0, 'failed', { kind: 'error', text: 'Full' }],
  ['runtime.rejected', {}, 900, 'waiting', { kind: 'rejected' }],
  ['runtime.stopped', { status: 'done', assistantText: 'Done' }, 10, 'review', { kind: 'text', text: 'Done' }],
  ['runtime.stopped', { status: 'done', assistantText: 'Done' }, 40, 'idle', null],
  ['runtime.stopped', { status: 'failed', error: 'Quota' }, 900, 'failed', { kind: 'error', text: 'Quota' }],
  ['runtime.stopped', { status: 'paused' }, 0, 'idle', null],
  ['session.born', {}, 0, 'idle', null],
])('after %s with %j, %i seconds ago, an agent is %s', ([type, payload, age, mood, bubble]) => {
  const floor = projectOfficeFloor('w', [entry], [happened(type, payload, age)], NOW);
  expect(floor.employees).toMatchObject([{ resumeId: 'r', awake: true, mood, bubble, lastSeq: 7, lastInteractionAt: NOW - age * 1000 }]);
});

test('what an agent really does now counts more than what the journal knows of it', () => {
  const begun = happened('runtime.started', headless);
  const chat = happened('runtime.started', { surface: 'webpi' });
  const moodOf = (event: typeof begun, atWork: boolean) => projectOfficeFloor('w', [{ ...entry, atWork }], [event], NOW).employees[0]?.mood;
  expect([moodOf(begun, true), moodOf(begun, false), moodOf(chat, true), moodOf(chat, false)]).toEqual([
    'working',
    'idle',
    'working',
    'idle',
  ]);
});

test('events that say nothing of the work leave it as it was', () => {
  const events = [
    happened('runtime.turn.tool', { ...headless, ...tool }),
    happened('inbox.received', {}),
    happened('runtime.stopped', { workspaceId: 'x' }),
  ];
  expect(projectOfficeFloor('w', [entry], events, NOW).employees).toMatchObject([{ mood: 'working', surface: 'headless' }]);
});

const roster = (age: number, more = {}) => [{ ...entry, lastInteractionAt: NOW - age, ...more }];

test('a room sleeps after three days without its Sessions, and does not show those that are gone', () => {
  expect([3 * DAY - 1, 3 * DAY].map((age) => projectOfficeFloor('w', roster(age), [], NOW).sleeping)).toEqual([false, true]);
  for (const gone of [{ lifecycle: 'retired' }, { presence: 'archived' }, { presence: 'deleted' }] as const) {
    const floor = projectOfficeFloor('w', roster(0, gone), [happened('runtime.started', {})], NOW);
    expect(floor).toEqual({ workspaceId: 'w', lastInteractionAt: 0, sleeping: true, employees: [] });
  }
});

const report = (path: string, workspaceId = 'w') => ({ kind: 'report', workspaceId, path }) as const;

test('a drawer holds what the Session has lately made for the room, each thing once', () => {
  const origin = { kind: 'session', workspaceId: 'w', resumeId: 'r', agent: 'pi' } as const;
  const records: Omit<ProvenanceRecord, 'id' | 'at'>[] = [
    { artifact: report('old.md'), action: 'created', origin },
    { artifact: report('notes/a.md/'), action: 'created', origin },
    { artifact: { ...report('notes/a.md/'), revision: '2' }, action: 'updated', origin },
    { artifact: report('elsewhere.md', 'x'), action: 'created', origin },
    { artifact: { kind: 'inbox', inboxEntryId: 'i' }, action: 'sent', origin },
    { artifact: { kind: 'inbox', inboxEntryId: 'j' }, action: 'sent', origin: { ...origin, workspaceId: 'x' } },
    { artifact: { kind: 'issue', workspaceId: 'w', issueId: 'gold' }, action: 'updated', origin: { kind: 'human' } },
    { artifact: { kind: 'issue', workspaceId: 'w', issueId: 'gold' }, action: 'commented', origin },
    { artifact: { kind: 'trade-decision', accountId: 'a', decisionId: 'd' }, action: 'decided', origin },
    { artifact: { kind: 'trade-decision', accountId: 'b', decisionId: 'd' }, action: 'decided', origin },
    { artifact: report('b.md'), action: 'created', origin },
  ];
  const drawer = projectOfficeDrawers(
    'w',
    'r',
    records.map((record, at) => ({ ...record, id: `${at}`, at })),
  );
  expect(drawer).toEqual([
    { id: '10', kind: 'report', action: 'created', at: 10, label: 'b.md', path: 'b.md' },
    { id: '9', kind: 'trade-decision', action: 'decided', at: 9, label: 'd' },
    { id: '8', kind: 'trade-decision', action: 'decided', at: 8, label: 'd' },
    { id: '7', kind: 'issue', action: 'commented', at: 7, label: 'gold', issueId: 'gold' },
    { id: '4', kind: 'inbox', action: 'sent', at: 4, label: 'i', inboxEntryId: 'i' },
    { id: '2', kind: 'report', action: 'updated', at: 2, label: 'a.md', path: 'notes/a.md/' },
  ]);
});
