// Whether the schedule of an Issue will run, and what to do when it will not.
import { longTime } from '#src/core/local-time.ts';
import type { TradeDecision } from '#src/core/provenance.ts';
import type { HeadlessTaskStatus } from '../headless/task-registry.ts';
import type { AgentAvailability } from '../launch/agent-detection.ts';
import type { IssueAssigneeSession } from './assignee-session.ts';
import { issueAssigneeResumeId } from './issue-assignee.ts';
import { isTerminalStatus } from './issue-document.ts';
import type { IssueStatus } from './issue-frontmatter.ts';
import { isCutOff, type IssueRunFailure } from './issue-runs.ts';
import { ownerProblems, type IssueOwnerState } from './owner-state.ts';

/** The agent that would run. */
export interface IssueAutomationRuntime {
  agent: string;
  displayName: string;
  installed: boolean;
}

export interface IssueAutomationHealth {
  state: 'inactive' | 'running' | 'blocked' | 'interrupted' | 'failed' | 'missed' | 'due' | 'healthy' | 'not_started';
  message: string;
  latestTaskId?: string | undefined;
  /** What the run that did not end well has committed to the accounts' ledgers. To run it once more may do that twice. */
  decisions?: readonly TradeDecision[] | undefined;
  /** Nothing starts in its Session before the owner allows it there again. */
  needsPermission?: true | undefined;
  blocker?: { kind: 'agent_runtime_missing'; agent: string; displayName: string } | undefined;
}

export interface IssueAutomationFacts {
  status: IssueStatus;
  now: number;
  /** Never in the past; null when the schedule has no time to come. */
  nextDueAtMs: number | null;
  /** The schedule names a single moment, which counts as run. After a backup was put back, that may be a guess. */
  hasRunOnce?: boolean | undefined;
  /** The single moment of the schedule. */
  onlyTime?: number | undefined;
  ownerState: IssueOwnerState;
  /** Why nothing may start in the exact Session that has the Issue. */
  sessionBlock?: string | undefined;
  runtime?: IssueAutomationRuntime | undefined;
  /** Why the last scheduled run did not start. */
  refused?: string | undefined;
  latestRun?:
    | {
        taskId: string;
        status: HeadlessTaskStatus;
        /** Started by the schedule, and not by hand. */
        isScheduled: boolean;
        /** Of each run that is over and has not ended well. */
        failure?: Pick<IssueRunFailure, 'kind' | 'message'> | undefined;
        decisions?: readonly TradeDecision[];
      }
    | undefined;
}

const STILL_AT_WORK =
  'This is canceled, and an agent is still at work on it. To stop that as well, open it on the Overview, under “At work”, and choose “Interrupt” under “Options”.';

const HAS_RUN_ONCE = 'It was to run once, and has done so, or may have. If it was done, its status is to be done; if not, run it now.';

export const notInstalledText = (displayName: string): string =>
  `${displayName} is not installed or not on PATH. Install it before the next scheduled run.`;

/** An obstacle to the next run is shown before the result of the last one. */
export function issueAutomationHealth(facts: IssueAutomationFacts): IssueAutomationHealth {
  const { status, now, nextDueAtMs, hasRunOnce, onlyTime, ownerState, sessionBlock, runtime, refused, latestRun } = facts;
  const latest = latestRun && { latestTaskId: latestRun.taskId, ...(latestRun.decisions?.length && { decisions: latestRun.decisions }) };
  const health = (state: IssueAutomationHealth['state'], message: string): IssueAutomationHealth => ({ state, message, ...latest });
  const run = latestRun?.isScheduled === false ? 'run' : 'scheduled run';
  if (latestRun?.status === 'running') return health('running', status === 'canceled' ? STILL_AT_WORK : `A ${run} is in progress.`);
  if (isTerminalStatus(status)) return health('inactive', `Schedule stopped because the Issue is ${status}.`);
  const problem = ownerProblems[ownerState];
  if (problem !== undefined) return health('blocked', problem);
  if (sessionBlock !== undefined) return { ...health('blocked', `${sessionBlock} Open its Session to decide.`), needsPermission: true };
  if (runtime?.installed === false) {
    const { agent, displayName } = runtime;
    return { ...health('blocked', notInstalledText(displayName)), blocker: { kind: 'agent_runtime_missing', agent, displayName } };
  }
  if (refused !== undefined) return health('blocked', `The last scheduled run did not start: ${refused}`);
  const { failure } = latestRun ?? {};
  if (failure !== undefined) return health(isCutOff(failure) ? 'interrupted' : 'failed', failure.message);
  // Its file was away when the run ended, the disk full, or a backup put back. Whoever gave it another time would have a purchase made twice.
  if (nextDueAtMs === null && hasRunOnce) return health('blocked', HAS_RUN_ONCE);
  if (nextDueAtMs === null && onlyTime !== undefined)
    return health('missed', `It was to run once, on ${longTime(onlyTime)}, and did not. If it is still wanted, run it now.`);
  if (nextDueAtMs === null) return health('blocked', 'Schedule has no future fire. Check its expression and timestamp.');
  if (nextDueAtMs <= now) return health('due', 'The schedule is due and waiting to dispatch.');
  if (latestRun !== undefined) return health('healthy', `Latest ${run} completed.`);
  return health('not_started', 'Schedule is valid and has not run yet.');
}

export const issueAutomationOwnerState = (assignee: string, session: Pick<IssueAssigneeSession, 'state'> | undefined): IssueOwnerState =>
  issueAssigneeResumeId(assignee) === undefined ? 'workspace' : (session?.state ?? 'missing');

export function issueAutomationRuntime({
  sessionAgent,
  issueAgent,
  defaultAgent,
  availability,
  displayNameFor,
}: {
  sessionAgent?: string | undefined;
  issueAgent?: string | undefined;
  /** Of the workspace. */
  defaultAgent?: string | undefined;
  availability: Readonly<Record<string, Pick<AgentAvailability, 'installed'>>>;
  displayNameFor: (agent: string) => string | undefined;
}): IssueAutomationRuntime | undefined {
  const agent = sessionAgent ?? issueAgent ?? defaultAgent;
  if (agent === undefined) return undefined;
  return { agent, displayName: displayNameFor(agent) ?? agent, installed: availability[agent]?.installed ?? false };
}
