// An Issue that has failed or can't run says so where the owner is: as a report in the Inbox, which his chats get too.
import { plainWords, remediesInChat, whoseTrouble } from '@corvask/base/plain-words.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { longTime } from '#src/core/local-time.ts';
import { isFrequent } from '#src/core/schedule.ts';
import { isScheduledRun, type HeadlessTaskRecord, type HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { OwnerKnowledge, ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import { heldIssueWords, type TakeoverRequest } from '../sessions/session-takeovers.ts';
import { isConnectorDeskIssue, type IssueRecord } from './issue-document.ts';
import { isCutOff, isStoppedByOwner, issueRunFailure, missingRuns } from './issue-runs.ts';
import { troubleWords } from './owner-state.ts';

export interface ScheduledWork {
  wsId: string;
  issue: IssueRecord;
  automationHealth: IssueAutomationHealth;
  /** Null when it has no time to come. */
  nextDueAtMs: number | null;
  /** What people call the agent program that does it. */
  agentName?: string;
}

export interface TroubleReportOptions {
  schedules: () => Promise<ScheduledWork[]>;
  markers: Pick<ScheduleMarkerStore, 'marks' | 'setTold'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'list'>;
  takeovers: () => readonly TakeoverRequest[];
  /** Leaves a report for the owner in the name of a workspace. */
  tellOwner: (wsId: string, text: string) => Promise<unknown>;
}

/** After so long, the owner is not where he has an Issue's conversation open. */
const AWAY_MS = 3_600_000;

/** What fails each hour is told of twice a day. A purchase is missing each time. */
const HALF_DAY_MS = 12 * 3_600_000;

/** More than an Issue has between two looks. */
const MAX_NEW_RUNS = 10;

/**
 * To be called now and then. The owner is told once that an Issue can't run, until it can, and of a run that has failed since the last look,
 * also when the Issue has run again meanwhile.
 */
export async function reportIssueTroubles(options: TroubleReportOptions): Promise<void> {
  const { schedules, markers, headlessTasks, takeovers, tellOwner } = options;
  const news: { wsId: string; issueId: string; text: string; knowledge: OwnerKnowledge }[] = [];
  const requests = takeovers().filter(({ blocker }) => blocker !== 'queued'); // of an agent that is long at work, the scanner tells
  for (const work of await schedules()) {
    const { wsId, automationHealth: health } = work;
    const { id: issueId, title } = work.issue;
    const { told, toldUntil, schedule } = markers.marks(wsId, issueId);
    if (schedule === undefined) continue; // until a scan has seen it, it may be an old one whose file has got another name
    const held = heldIssueWords(requests, { workspaceId: wsId, issueId }, AWAY_MS);
    const state = held === undefined ? health.state : 'blocked';
    let trouble: string | undefined;
    let knowledge: OwnerKnowledge;
    if (state === 'blocked' || state === 'missed') {
      knowledge = { told: state, toldUntil };
      if (told !== state) trouble = ` ${troubleWords[state]}. ${held ?? reasonOf(health, work)}`;
    } else {
      const limit = toldUntil === undefined ? 2 : MAX_NEW_RUNS; // of older ones, an older release has told
      const runs = headlessTasks.list({ issue: { workspaceId: wsId, issueId }, limit });
      trouble = failureText(work, runs, toldUntil ?? 0);
      knowledge = { toldUntil: runs.find(({ status }) => status !== 'running')?.startedAt ?? 0 };
    }
    if (trouble !== undefined) news.push({ wsId, issueId, text: `${quoted(truncate(title, 100))}${trouble}`, knowledge });
    else if (told !== knowledge.told || toldUntil !== knowledge.toldUntil) await markers.setTold(wsId, issueId, knowledge);
  }
  for (const [wsId, reports] of Map.groupBy(news, (report) => report.wsId)) {
    await tellOwner(wsId, reports.map(({ text }) => text).join('\n\n'));
    for (const { issueId, knowledge } of reports) await markers.setTold(wsId, issueId, knowledge);
  }
}

const isSameHalfDay = (a: number, b: number): boolean => Math.floor(a / HALF_DAY_MS) === Math.floor(b / HALF_DAY_MS);

/** Of the runs that have failed unknown to the owner. `runs` are the newest ones of the Issue. */
function failureText(work: ScheduledWork, runs: readonly HeadlessTaskRecord[], toldUntil: number): string | undefined {
  const { issue, automationHealth: health, nextDueAtMs } = work;
  const missing = missingRuns(runs.filter((run) => !isStoppedByOwner(run)));
  const [run, ...others] = missing.filter(({ startedAt }) => startedAt > toldUntil);
  const known = missing.find(({ startedAt }) => startedAt <= toldUntil);
  const failure = run && issueRunFailure(run);
  // What the run of a desk has met, its chat was told at once.
  if (!run || !failure || health.state === 'inactive' || isConnectorDeskIssue(issue)) return undefined;
  const isOften = isScheduledRun(run) && issue.when !== undefined && isFrequent(issue.when, run.startedAt);
  if (isOften && known && isSameHalfDay(known.startedAt, run.startedAt)) return undefined;
  const which = run === runs[0] ? '' : `, begun on ${longTime(run.startedAt)},`;
  const times = others.map(({ startedAt }) => longTime(startedAt)).join(', and on ');
  const also = times && ` Nor did it end well on ${times}.`;
  const next = nextDueAtMs === null ? '' : ` By itself, it runs next on ${longTime(nextDueAtMs)}.`;
  return `${which} ${troubleWords[isCutOff(failure) ? 'interrupted' : 'failed']}. ${reasonOf(failure, work)}${also}${next}`;
}

const reasonOf = ({ message }: { message: string }, { agentName }: ScheduledWork): string => {
  const again = 'ask an agent to run it again'; // its next run doesn't make up for this month's purchase
  const words = plainWords(message, { ...remediesInChat, again }) ?? 'Its page in Brivora shows what the agent said last.';
  return whoseTrouble(message, agentName) + words;
};
