// The work of the demonstration: two workspaces, what their agents have said and reported, and what is still to be done.
import type { InboxEntry } from '#src/core/inbox-store.ts';
import type { IssueBoardSnapshot } from '#src/workspaces/issues/issue-board.ts';
import type { IssueDetail } from '#src/workspaces/issues/issue-detail.ts';
import type { WorkspacePublicView } from '#src/workspaces/service/public-view.ts';
import type { PublicSession } from '#src/workspaces/sessions/public-session.ts';
import type { WebSessionMessage } from '#src/workspaces/web-session/web-message.ts';
import type { WebSessionSnapshot } from '#src/workspaces/web-session/web-transport.ts';
import { CHECKLIST, REPORT } from './report-files.ts';

/**
 * Serves as workspace id, directory name and part of request paths, so it has to be valid as each
 * of them.
 */
export const RESEARCH = 'power-research';
const [MINUTE, HOUR] = [60_000, 3_600_000];
/**
 * Taken once, when the module loads. Every time below is counted back from it, so the distances
 * between events hold whenever the demonstration is started.
 */
const now = Date.now();
const ago = (ms: number) => new Date(now - ms).toISOString();

/**
 * The age is in milliseconds since the last activity, and the session was created an hour before
 * that. Being open decides state, atWork, pid and startedAt together, so they cannot contradict
 * each other. The power conversation, open with an age of 25 minutes, was created 85 minutes ago
 * and started 25 minutes ago.
 */
const session = (wsId: string, id: string, title: string, age: number, isOpen = false): PublicSession => ({
  id,
  wsId,
  agent: 'pi',
  name: id,
  title,
  createdAt: ago(age + HOUR),
  lastActiveAt: ago(age),
  state: isOpen ? 'running' : 'paused',
  atWork: isOpen,
  surface: 'webpi',
  resumeId: `pi-${id}`,
  pid: isOpen ? 1 : null,
  startedAt: isOpen ? now - age : null,
  sourceRunId: null,
});
/**
 * Kept by name because the workspace list, the office floor, the conversation, the inbox and the
 * origin of the issues all take their ids from it.
 */
const power = session(RESEARCH, 'power-conversation', 'Who earns on power for AI?', 25 * MINUTE, true);

/**
 * Ten days old, which has to stay more than the age of its oldest session, 31 hours. The directory
 * is missing here and added by the backend, which knows the launcher root.
 */
const workspace = (id: string, displayName: string, description: string, sessions: PublicSession[]) => ({
  id,
  tag: id,
  displayName,
  description,
  template: 'chat',
  createdAt: ago(240 * HOUR),
  sessions,
  agentOverride: {},
  upgradeAvailable: null,
});
/**
 * Checked with satisfies, so that a missing or wrong field fails to compile while the inferred
 * type stays as narrow as it is.
 */
export const WORKSPACES = [
  workspace(RESEARCH, 'Power research', 'Who delivers the power that data centres need, and what it is worth', [power]),
  workspace('chat', 'Chat', 'Questions of every day', [
    session('chat', 'rates-question', 'What do rising rates do to my bonds?', 30 * HOUR),
  ]),
] satisfies Omit<WorkspacePublicView, 'dir'>[];

/**
 * The sessions, workers and issues name their agent by this id.
 */
export const AGENTS = [{ id: 'pi', displayName: 'Pi', kind: 'agent', capabilities: {}, installed: true }];

/** Who does what, as the Office tells it. */
const worker = { agent: 'pi', awake: true, lastSeq: 0, lastInteractionAt: now, drawers: [] };
/**
 * The first employee is the power conversation and carries its record id. The second has no
 * session in the workspace list, so it has no record id; its title repeats that of the 'regulator'
 * issue.
 */
export const FLOOR = {
  offices: [
    {
      workspace: { id: RESEARCH, tag: RESEARCH },
      sleeping: false,
      employees: [
        {
          ...worker,
          resumeId: power.resumeId,
          name: power.name,
          title: power.title,
          sessionRecordId: power.id,
          mood: 'talking',
          bubble: null,
        },
        {
          ...worker,
          resumeId: 'pi-regulator',
          name: 'regulator',
          title: 'Follow the rule on who pays for new lines',
          mood: 'working',
          bubble: { kind: 'tool', name: 'WebSearch' },
        },
      ],
    },
  ],
};

const userMessage = (text: string): WebSessionMessage => ({ role: 'user', content: text });
const agentMessage = (text: string): WebSessionMessage => ({ role: 'assistant', content: [{ type: 'text', text }] });
/**
 * A call and its result are two messages tied by the same id, so the id must differ for each call
 * in a conversation. Callers spread the pair into the list, which keeps the result right behind
 * its call.
 */
const toolCallMessages = (id: string, name: string, input: object, result: string): WebSessionMessage[] => [
  { role: 'assistant', content: [{ type: 'toolCall', id, name, arguments: input }] },
  { role: 'toolResult', toolCallId: id, toolName: name, content: result, isError: false },
];
/**
 * The oldest first. The two write calls name files that the backend has really put on disk, so the
 * links in the last message lead to something.
 */
const messages = [
  userMessage('Everybody buys chips. Who earns on the power that they need?'),
  agentMessage(
    'Four kinds of companies stand between a power plant and a chip. I look at what each of them sells, and how long one waits for it.',
  ),
  ...toolCallMessages(
    'call-1',
    'bash',
    { command: 'nerith news search --query "transformer lead time"' },
    '14 articles, the newest of yesterday',
  ),
  agentMessage(
    'The wait is longest for **lines** and **turbines**, and growing fastest for **transformers**: 30 months, from 12 three years ago. Who makes those sets the price.',
  ),
  userMessage('And if the demand is a bubble?'),
  agentMessage(
    'Then the queue shrinks first. Developers apply at several places at once, so I count only a third of it. Even that third keeps the makers of transformers busy until 2028.',
  ),
  userMessage('Write it down, with what would prove us wrong. And prepare a first small purchase.'),
  ...toolCallMessages('call-2', 'write', { path: REPORT }, 'Written'),
  ...toolCallMessages('call-3', 'write', { path: CHECKLIST }, 'Written'),
  agentMessage(
    `The report is in your Inbox: [[${REPORT}]]. A first purchase of Amberfield is prepared. Nothing is sent before you say so.`,
  ),
];
const { id: recordId, wsId, resumeId } = power;
/**
 * Answered under the path built from its own record id. Idle beside a pid means that the agent is
 * running but no turn is under way. The fallback for startedAt only satisfies the type, since an
 * open session has one.
 */
export const CONVERSATION: WebSessionSnapshot = {
  recordId,
  wsId,
  resumeId,
  agent: 'pi',
  wire: 'pi-rpc',
  nativeSessionId: null,
  phase: 'idle',
  messages,
  streamingMessage: null,
  requests: [],
  error: null,
  revision: 1,
  pid: power.pid,
  startedAt: power.startedAt ?? now,
  stderrTail: '',
};

/**
 * The first entry was read an hour after it came; the second has no readAt and so is still unread.
 * Its issueId ties it to the 'power-report' issue, where issueDetail finds it.
 */
export const INBOX: InboxEntry[] = [
  {
    id: 'demo-inbox-rates',
    ts: now - 29 * HOUR,
    readAt: now - 28 * HOUR,
    workspaceId: 'chat',
    workspaceLabel: 'Chat',
    body: '# Rates and your bonds\n\nYour bonds run for 2.1 years on average. A rise of one point costs about 2 % of their price, which a year of interest makes up for.',
    origin: { kind: 'interactive', sessionId: 'rates-question', agent: 'pi' },
  },
  {
    id: 'demo-inbox-power-research',
    ts: now - 20 * MINUTE,
    workspaceId: RESEARCH,
    workspaceLabel: 'Power research',
    body: [
      '# Power is what AI runs short of',
      'A data centre is built in 18 months; its connection to the grid takes four years. Whoever shortens that wait sets the price.',
      '- **Transformers** are the narrowest place: 30 months of waiting, and Amberfield is sold out until 2028.\n- **Cooling** grows fastest and keeps least of it.\n- We are wrong if its book-to-bill falls below 1.2 twice in a row.',
      `Read the whole [[${REPORT}]], and what to look at next in the [[${CHECKLIST}]].`,
    ].join('\n\n'),
    origin: { kind: 'interactive', sessionId: power.id, agent: 'pi', issueId: 'power-report' },
  },
];

/**
 * The age, in milliseconds since the issue was made, is an addition to the declared type.
 * issueDetail turns it into the time of creation and leaves it out of its answer.
 */
const issues: (IssueDetail['issue'] & { age: number })[] = [
  {
    id: 'amberfield-figures',
    title: 'Read Amberfield’s figures on the day they come',
    status: 'todo',
    priority: 'high',
    assignee: '@new-each-run',
    agent: 'pi',
    when: { kind: 'cron', cron: '0 18 * * 1-5', timezone: 'local' },
    nextDueAtMs: new Date(now).setHours(18, 0, 0, 0) + (new Date(now).getHours() >= 18 ? 24 * HOUR : 0),
    lastFiredAtMs: null,
    automationHealth: { state: 'not_started', message: 'It has not run yet.' },
    what: `See whether Amberfield has published its figures. If so, compare the book-to-bill with the limit in [[${CHECKLIST}]], and report in three sentences.`,
    age: 22 * MINUTE,
  },
  {
    id: 'second-third',
    title: 'Decide on the second third of the position',
    status: 'todo',
    priority: 'medium',
    assignee: '@human',
    what: 'After the figures. The reasons for and against stand in the report.',
    age: 21 * MINUTE,
  },
  {
    id: 'regulator',
    title: 'Follow the rule on who pays for new lines',
    status: 'in_progress',
    priority: 'medium',
    assignee: '@new-then-resume',
    agent: 'pi',
    what: 'The draft is expected this month. What it says about cost sharing decides what Highmoor is worth.',
    age: 3 * HOUR,
  },
  {
    id: 'power-report',
    title: 'Write the report on power for AI',
    status: 'done',
    priority: 'high',
    assignee: '@unassigned',
    what: 'From the demand for chips to the delivery of power: who earns where, and what would prove us wrong.',
    age: 4 * HOUR,
  },
];

export const ISSUES: IssueBoardSnapshot = {
  workspaces: [{ wsId: RESEARCH, tag: RESEARCH, status: 'ok', issues }],
  duplicateNames: [],
};

/**
 * Builds the detail from the issue list and the prepared inbox at each call. Without a match it
 * returns undefined, which the backend passes on as a request that is not prepared.
 */
export function issueDetail(id: string): IssueDetail | undefined {
  const datedIssue = issues.find((issue) => issue.id === id);
  if (datedIssue === undefined) return undefined;
  const { age, ...issue } = datedIssue;
  // Every issue is told as made by the power conversation, whose resumeId was taken from the
  // session above. The const assertion keeps 'session' a literal, as the union of origins needs.
  const origin = { kind: 'session', workspaceId: RESEARCH, resumeId, agent: 'pi' } as const;
  const creation = { id: `made-${id}`, action: 'created', origin, at: now - age } as const;
  // For 'power-report' this gives one entry, for the other issues an empty list. It reads the
  // prepared entries and not the store, so changes made in the window do not show here.
  const inboxReports = INBOX.filter((entry) => entry.origin?.issueId === id);
  // The one event stands in both lists under the same id, such as 'made-power-report', four hours
  // back; the activity list only adds its kind.
  return { issue, comments: [], runs: [], inboxReports, earlier: {}, provenance: [creation], activity: [{ ...creation, kind: 'change' }] };
}
