/*
 * Checks the pure functions that turn stored Session data into what others may see: one public
 * Session, its title, the directory of a workspace, and the Sessions attached to its Issues. Small
 * builders supply base records, and each case lays its own members over them. Several inputs carry
 * the word 'secret'. Since toEqual fails on an additional defined member, a projection that let
 * one of them through would break its test. Members that are undefined count as absent in these
 * comparisons.
 */
import { expect, test } from 'vitest';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import type { IssueRecord } from '../issues/issue-document.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionRecord } from './execution.ts';
import { projectPublicSession } from './public-session.ts';
import type { SessionCreatedBy } from './session-birth.ts';
import { buildWorkspaceSessionDirectory, issueRosterAttachments } from './session-directory.ts';
import type { ResumeIdentityRecord } from './resume-registry.ts';
import { projectSessionPresentationTitle, type PresentedSession } from './session-title.ts';

/**
 * Stored as 'running' on purpose: the first row of the next table still expects 'paused', so the
 * state shown must come from what runs now and not from the record.
 */
const record: SessionRecord = {
  id: 'r',
  resumeId: 'a',
  wsId: 'w',
  agent: 'pi',
  name: 'p1',
  createdAt: '1',
  lastActiveAt: '2',
  state: 'running',
};
/**
 * The fingerprint has to stay inside: the directory is expected to show only the credential's
 * source and the model.
 */
const binding = { version: 1, credential: { source: 'workspace', fingerprint: 'f' }, model: 'm' } as const;

const execution = (surface: SessionExecutionRecord['surface']) => ({ phase: 'running', surface }) as SessionExecutionRecord;

// Each row gives the live context, then the expected state, surface and pid. The stored surface is
// 'headless' throughout, so the last two rows also prove that a running terminal or Web
// conversation overrides it.
test.for([
  ['a row that nobody runs', {}, 'paused', 'headless', null],
  ['a headless turn', { execution: execution('headless') }, 'running', 'headless', null],
  ['a terminal', { execution: execution('terminal'), terminal: { pid: 4, startedAt: 9 } }, 'running', 'terminal', 4],
  ['a Web conversation', { execution: execution('webpi'), web: { pid: null, startedAt: 9 } }, 'running', 'webpi', null],
] as const)('%s is shown as it is', ([, context, state, surface, pid]) => {
  // A Web conversation has a start time but no pid, so pid alone cannot tell whether 9 is
  // expected.
  const startedAt = pid === 4 || surface === 'webpi' ? 9 : null;
  expect(
    projectPublicSession({ ...record, surface: 'headless', resumeHint: { kind: 'agent-session-id', value: 'secret' } }, context),
  ).toEqual({
    ...record,
    state,
    surface,
    pid,
    startedAt,
    title: null,
    sourceRunId: null,
    atWork: surface === 'headless' && state === 'running',
  });
});

/**
 * The id mixes case and separators. As a title it reads 'Q3 ETF Scan': separators become spaces,
 * words get a capital, and ETF keeps its own.
 */
const issue = { kind: 'issue', workspaceId: 'w', issueId: 'q3-ETF_scan' } as const;
/**
 * The line break and spaces in the default question must shrink to one space, giving 'Why now?'.
 */
const inquiry = (subject: object, question = 'Why\n  now?') =>
  ({ subject, question, resolution: { mode: 'exact' } }) as HeadlessTaskRecord['inquiry'];
const inbox = { kind: 'inbox', entryId: 'e' };
const talk = (subject?: object) =>
  ({ kind: 'conversation', caller: { kind: 'human' }, reason: 'missing-origin', subject }) as SessionCreatedBy;
const byIssue = { ...issue, policy: 'new-each-run', fire: 'manual' } as const;
const assistant = (assistantPreview: string) => ({ output: { assistantPreview } as HeadlessTaskRecord['output'] });

// The rows fix which source wins. An Issue title beats the record's own 'native'. An Issue that
// merely triggered the latest run counts when the record has a sourceRunId; without one, 'typed'
// wins, the blank title before it being skipped. A preview of 300 characters is cut to 119 plus
// the ellipsis, 120 in all, and a blank one gives no title.
test.for<[string, Omit<PresentedSession, 'record'> & { record?: Partial<SessionRecord> }, string | undefined]>([
  ['the Issue that it was born from', { record: { title: 'native' }, createdBy: byIssue, issueTitleFor: () => 'Scan ETFs' }, 'Scan ETFs'],
  ['the id of an Issue that cannot be read', { createdBy: byIssue }, 'Q3 ETF Scan'],
  ['the Issue that a conversation is about', { createdBy: talk(issue) }, 'Q3 ETF Scan'],
  ['the question of a conversation', { createdBy: talk(inbox), latestExecution: { inquiry: inquiry(inbox) } }, 'Why now?'],
  [
    'the Issue that a run answers',
    { record: { surface: 'headless' }, latestExecution: { inquiry: inquiry(issue), trigger: undefined } },
    'Q3 ETF Scan',
  ],
  ['the Issue that started a run', { record: { sourceRunId: 'run' }, latestExecution: { trigger: issue } }, 'Q3 ETF Scan'],
  ['its own title', { record: { title: ' ', fallbackTitle: 'typed' }, latestExecution: { trigger: issue } }, 'typed'],
  ['what it said last', { latestExecution: assistant('x'.repeat(300)) }, `${'x'.repeat(119)}…`],
  ['nothing', { createdBy: talk(), latestExecution: assistant(' ') }, undefined],
])('a Session is called after %s', ([, { record: row, ...context }, title]) => {
  expect(projectSessionPresentationTitle({ record: { ...record, ...row }, ...context })).toBe(title);
});

/**
 * The overrides come last, so a case can also take a member away, as with agentSessionId:
 * undefined.
 */
const identity = (resumeId: string, more: Partial<ResumeIdentityRecord>): ResumeIdentityRecord => ({
  resumeId,
  wsId: 'w',
  agent: 'pi',
  createdAt: 1,
  updatedAt: 2,
  lifecycle: 'active',
  agentSessionId: 'secret',
  ...more,
});

test('the directory tells who can go on and who is at work', () => {
  // Only taskId, status, startedAt and the Issue's id may reach the entry; the prompt may not.
  const latest = {
    taskId: 't',
    resumeId: 'headless',
    status: 'done',
    startedAt: 3,
    trigger: issue,
    prompt: 'secret',
  } as HeadlessTaskRecord;
  const { sessions } = buildWorkspaceSessionDirectory({
    workspace: { id: 'w', tag: 'desk' },
    identities: [
      identity('live', { displayName: 'Ada', runtimeBinding: binding }),
      identity('retired', { lifecycle: 'retired', successorResumeId: 'live' }),
      identity('deleted', { presence: 'deleted' }),
      identity('headless', { agentSessionId: undefined }),
    ],
    latestExecutionFor: (resumeId) => (resumeId === 'headless' ? latest : null),
    // The headless Session has a record too. It lends the entry its title but must not appear as
    // interactive.
    interactiveFor: (resumeId) =>
      resumeId === 'deleted' ? undefined : { ...record, surface: resumeId === 'headless' ? resumeId : 'terminal' },
    // 'retired' is reported as active here, yet its entry expects active: false, because
    // retirement outweighs the lookup.
    isActive: (resumeId) => ['live', 'retired'].includes(resumeId),
    rosterVisibilityFor: (resumeId) => (resumeId === 'headless' ? 'hidden' : undefined),
    issueAttachedFor: (resumeId) => resumeId === 'headless',
  });
  const common = { agent: 'pi', createdAt: 1, updatedAt: 2, lifecycle: 'active' };
  const interactive = { name: 'p1', state: 'running', lastActiveAt: '2' };
  // Entries keep the order of the identities. Three of them are not resumable, each for another
  // reason: retired, deleted, or without an agentSessionId.
  expect(sessions).toEqual([
    {
      ...common,
      resumeId: 'live',
      displayName: 'Ada',
      resumable: true,
      active: true,
      interactive,
      runtime: { credentialSource: 'workspace', model: 'm' },
    },
    { ...common, resumeId: 'retired', lifecycle: 'retired', successorResumeId: 'live', resumable: false, active: false, interactive },
    { ...common, resumeId: 'deleted', presence: 'deleted', resumable: false, active: false },
    {
      ...common,
      resumeId: 'headless',
      resumable: false,
      active: false,
      rosterVisibility: 'hidden',
      issueAttached: true,
      presentationTitle: 'Q3 ETF Scan',
      latestExecution: { taskId: 't', status: 'done', startedAt: 3, issueId: 'q3-ETF_scan' },
    },
  ]);
});

const run = (resumeId: string, issueId: string) => ({ resumeId, trigger: { kind: 'issue' as const, workspaceId: 'w', issueId } });

// 'desk' and 'scan' name a Session as assignee and attach it even though nothing runs. 'free'
// names none, so only its running Session 'now' counts. 'elsewhere' works on an Issue that is not
// in the list and is left out.
test('Sessions are attached to the Issues that are theirs or that they work on', () => {
  const issues = [
    { id: 'desk', assignee: '@resume-desk', connectorDesk: 'telegram' },
    { id: 'scan', assignee: '@resume-scan' },
    { id: 'free', assignee: '@new-each-run' },
  ] as IssueRecord[];
  const attached = issueRosterAttachments({ issues, runningExecutions: [run('now', 'free'), run('elsewhere', 'other')] });
  expect([...attached]).toEqual(['resume-desk', 'resume-scan', 'now']);
});
