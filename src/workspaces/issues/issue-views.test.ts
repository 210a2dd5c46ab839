import { expect, test } from 'vitest';
import { localTime } from '#src/core/local-time.ts';
import type { ProvenanceOrigin, ProvenanceRecord } from '../../core/provenance.ts';
import {
  issueAutomationHealth,
  issueAutomationOwnerState,
  issueAutomationRuntime,
  type IssueAutomationFacts,
} from './automation-health.ts';
import { annotateNameCollisions, flattenBoardRows, snapshotBoardIssue } from './issue-board.ts';
import { detailIssue, issueActivityRecords, issueProvenanceRecords } from './issue-detail.ts';
import { parseIssueContent } from './issue-document.ts';

function issueOf(title: string, settings = '') {
  const parsed = parseIssueContent('gold', `---\ntitle: "${title}"\n${settings}\n---\n\nLook.\n`);
  if (!parsed.ok) throw new Error(parsed.error);
  return parsed.issue;
}

const health = { state: 'healthy', message: 'Fine.' } as const;
const standing = { lastFiredAtMs: null, nextDueAtMs: 5, automationHealth: health };

test('a board shows what each Issue has, and titles that several workspaces use', () => {
  const scheduled = issueOf(' Deploy ', 'when: { kind: every, every: 4h }\nmodel: big');
  const workspace = (wsId: string, ...titles: string[]) => ({
    wsId,
    tag: wsId,
    status: 'ok' as const,
    issues: titles.map((title) => snapshotBoardIssue(issueOf(title))),
  });
  const workspaces = [
    { ...workspace('a', 'Twice', 'twice'), issues: [snapshotBoardIssue(scheduled, standing), ...workspace('a', 'Twice', 'twice').issues] },
    workspace('b', 'deploy', 'Other'),
    { wsId: 'c', tag: 'c', status: 'invalid' as const, error: 'no directory', issues: [] },
  ];
  expect(annotateNameCollisions(workspaces)).toEqual(['Deploy']);
  const { rows, invalid } = flattenBoardRows({ workspaces });
  expect(rows[0]).toEqual({
    id: 'gold',
    title: ' Deploy ',
    status: 'todo',
    priority: 'none',
    assignee: '@new-then-resume',
    model: 'big',
    scheduled: true,
    nextDueAt: localTime(5),
    automationHealth: health,
    workspace: { wsId: 'a', tag: 'a' },
    nameCollision: true,
  });
  expect(rows.map(({ title, nameCollision }) => [title, nameCollision])).toEqual([
    [' Deploy ', true],
    ['Twice', undefined],
    ['twice', undefined],
    ['deploy', true],
    ['Other', undefined],
  ]);
  expect(invalid).toEqual([{ wsId: 'c', tag: 'c', error: 'no directory' }]);
});

test('an Issue in full has its task, and says which chat it is', () => {
  expect(detailIssue(issueOf('Chat', 'connectorDesk: telegram\ncommentPrompt: "{comment}"'))).toMatchObject({
    what: 'Look.',
    commentPrompt: '{comment}',
    connectorDesk: 'telegram',
    telegramConnector: true,
  });
  expect(detailIssue(issueOf('Chat', 'connectorDesk: feishu'))).not.toHaveProperty('telegramConnector');
});

const at = (minute: number) => Date.UTC(2030, 0, 1, 0, minute);
const comment = (id: string, time: string) => ({ id, author: 'human', at: time, markdown: 'x' });

test('what somebody changes again and again is shown once in a quarter of an hour, in one time line with the comments', () => {
  const ada: ProvenanceOrigin = { kind: 'session', workspaceId: 'a', resumeId: 'resume-ada', agent: 'claude' };
  const record = (id: string, minute: number, more: Partial<ProvenanceRecord> = {}): ProvenanceRecord => ({
    id,
    artifact: { kind: 'issue', workspaceId: 'a', issueId: 'gold' },
    action: 'updated',
    origin: ada,
    at: at(minute),
    fingerprint: id,
    ...more,
  });
  const human = { kind: 'human' } as const;
  const provenance = issueProvenanceRecords([
    record('made', 0, { action: 'created' }),
    record('first', 1),
    record('second', 11),
    record('third', 21),
    record('owner', 22, { origin: human }),
    record('said', 23, { action: 'commented' }),
  ]);
  expect(provenance.map(({ id }) => id)).toEqual(['said', 'owner', 'third', 'first', 'made']);
  expect(provenance[0]).not.toHaveProperty('fingerprint');
  const activity = issueActivityRecords(provenance, [comment('c1', new Date(at(21)).toISOString()), comment('c2', 'yesterday')]);
  expect(activity.map(({ id, kind }) => `${kind} ${id}`)).toEqual([
    'change made',
    'change first',
    'change third',
    'comment c1',
    'change owner',
  ]);
});

const run = (status: 'running' | 'done' | 'failed' | 'interrupted', kind?: string) => ({
  latestRun: {
    taskId: 'run-1',
    status,
    ...(kind && { failure: { kind, message: `It was ${kind}.` } }),
  } as IssueAutomationFacts['latestRun'],
});
const missingAgent = { runtime: { agent: 'pi', displayName: 'Pi', installed: false } };

test.for<[facts: Partial<IssueAutomationFacts>, state: string, message: RegExp | string]>([
  [{ status: 'done', ...run('failed') }, 'inactive', /because the Issue is done/],
  [{ status: 'canceled', ...run('running') }, 'running', /still at work on it/],
  [{ ownerState: 'unbound', ...run('running') }, 'running', /in progress/],
  [{ ownerState: 'retired', ...run('failed') }, 'blocked', /is retired/],
  [{ sessionBlock: 'What was said is gone.', ...run('done') }, 'blocked', 'What was said is gone. Open its Session to decide.'],
  [missingAgent, 'blocked', /^Pi is not installed/],
  [{ refused: 'Unknown credential: "x"', ...run('done') }, 'blocked', /did not start: Unknown credential: "x"$/],
  [run('interrupted', 'launcher_restarted'), 'interrupted', 'It was launcher_restarted.'],
  [run('failed', 'system_paused'), 'interrupted', 'It was system_paused.'],
  [{ nextDueAtMs: null, ...run('failed', 'timeout') }, 'failed', 'It was timeout.'],
  [{ nextDueAtMs: null }, 'blocked', /no future fire/],
  [{ nextDueAtMs: null, onlyTime: 5 }, 'missed', /^It was to run once, on .*1970 .*, and did not\. /],
  [{ nextDueAtMs: 100 }, 'due', /waiting to dispatch/],
  [run('done'), 'healthy', 'Latest scheduled run completed.'],
  [{ latestRun: { ...run('done').latestRun!, isScheduled: false } }, 'healthy', 'Latest run completed.'],
  [{}, 'not_started', /not run yet/],
])('a schedule with %o is %s', ([facts, state, message]) => {
  const found = issueAutomationHealth({ status: 'todo', now: 100, nextDueAtMs: 200, ownerState: 'workspace', ...facts });
  expect(found).toMatchObject({ state, message: expect.stringMatching(message) });
  expect(found.latestTaskId).toBe(facts.latestRun?.taskId);
  expect(found.blocker?.agent).toBe(facts.runtime?.agent);
  expect(found.needsPermission).toBe(facts.sessionBlock && true);
});

test('a schedule runs with the agent of its Session, else with the one it names, else with that of the workspace', () => {
  const known = { availability: { pi: { installed: true } }, displayNameFor: (agent: string) => (agent === 'pi' ? 'Pi' : undefined) };
  const chosen = { issueAgent: 'codex', defaultAgent: 'claude' };
  expect(issueAutomationRuntime({ ...known, ...chosen, sessionAgent: 'pi' })).toEqual({ agent: 'pi', displayName: 'Pi', installed: true });
  expect(issueAutomationRuntime({ ...known, ...chosen })).toEqual({ agent: 'codex', displayName: 'codex', installed: false });
  expect(issueAutomationRuntime(known)).toBeUndefined();
  expect(issueAutomationOwnerState('@resume-x', undefined)).toBe('missing');
  expect(issueAutomationOwnerState('@new-each-run', undefined)).toBe('workspace');
});
