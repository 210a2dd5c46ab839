// An Issue that has failed or can't run says so where the owner is: as a report in the Inbox, which his chats get too.
import { plainWords, remediesInChat } from '@corvask/base/plain-words.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { longTime } from '#src/core/local-time.ts';
import { isScheduledRun, type HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { OwnerKnowledge, ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import { heldIssueWords, type TakeoverRequest } from '../sessions/session-takeovers.ts';
import { isConnectorDeskIssue, type IssueRecord } from './issue-document.ts';
import { troubleWords } from './owner-state.ts';

export interface ScheduledWork {
  wsId: string;
  issue: IssueRecord;
  automationHealth: IssueAutomationHealth;
  /** Null when it has no time to come. */
  nextDueAtMs: number | null;
}

export interface TroubleReportOptions {
  schedules: () => Promise<ScheduledWork[]>;
  markers: Pick<ScheduleMarkerStore, 'marks' | 'setTold'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get'>;
  takeovers: () => readonly TakeoverRequest[];
  /** Leaves a report for the owner in the name of a workspace. */
  tellOwner: (wsId: string, text: string) => Promise<unknown>;
}

/** After so long, the owner is not where he has an Issue's conversation open. */
const AWAY_MS = 3_600_000;

/** What fails each hour is told of twice a day. A daily purchase is missing each time, also when the one before it began late in the evening. */
const TELL_AGAIN_MS = 12 * 3_600_000;

/**
 * To be called now and then. The owner is told once that an Issue can't run, until it can, and of a run that failed, unless he knows of one
 * shortly before. What has run well or was blocked since is news again.
 */
export async function reportIssueTroubles(options: TroubleReportOptions): Promise<void> {
  const { schedules, markers, headlessTasks, takeovers, tellOwner } = options;
  const news: Trouble[] = [];
  const requests = takeovers().filter(({ blocker }) => blocker !== 'queued'); // of an agent that is long at work, the scanner tells
  for (const scheduled of await schedules()) {
    const { wsId, issue } = scheduled;
    const held = heldIssueWords(requests, { workspaceId: wsId, issueId: issue.id }, AWAY_MS);
    const health: IssueAutomationHealth = held === undefined ? scheduled.automationHealth : { state: 'blocked', message: held };
    const { told, toldUntil = 0 } = markers.marks(wsId, issue.id);
    const latestRun = headlessTasks.get(health.latestTaskId ?? '');
    const words = troubleWords[health.state];
    const isBlocked = health.state === 'blocked';
    const startedAt = latestRun?.startedAt ?? 0;
    const isAskedFor = latestRun?.trigger !== undefined && !isScheduledRun(latestRun); // he waits for what he has let run again
    const isNew = words !== undefined && (isBlocked ? told === undefined : startedAt > toldUntil - (isAskedFor ? TELL_AGAIN_MS : 0));
    const isStoppedByOwner = latestRun?.interruptionReason?.startsWith('user-');
    // What the run of a desk has met, its chat was told at once.
    const isKnown = !isBlocked && (isConnectorDeskIssue(issue) || (health.state === 'interrupted' && isStoppedByOwner));
    const isWell = ['healthy', 'not_started', 'inactive'].includes(health.state);
    const knownUntil = isWell || isBlocked ? Math.min(toldUntil, Date.now()) : toldUntil;
    const toldNow = isBlocked ? ({ told: 'blocked', toldUntil: knownUntil } as const) : { toldUntil: startedAt + TELL_AGAIN_MS };
    if (isNew && !isKnown) news.push({ ...scheduled, automationHealth: health, words, held, toldNow });
    else if ((told && !isBlocked) || knownUntil < toldUntil) await markers.setTold(wsId, issue.id, { toldUntil: knownUntil });
  }
  for (const [wsId, works] of Map.groupBy(news, (work) => work.wsId)) {
    await tellOwner(wsId, works.map(troubleText).join('\n\n'));
    for (const { issue, toldNow } of works) await markers.setTold(wsId, issue.id, toldNow);
  }
}

type Trouble = ScheduledWork & { words: string; held: string | undefined; toldNow: OwnerKnowledge };

function troubleText({ issue, words, held, automationHealth: health, nextDueAtMs }: Trouble): string {
  const next = health.state === 'blocked' || nextDueAtMs === null ? '' : ` By itself, it runs next on ${longTime(nextDueAtMs)}.`;
  const again = 'ask an agent to run it again'; // its next run doesn't make up for this month's purchase
  const reason = held ?? plainWords(health.message, { ...remediesInChat, again }) ?? 'Its page in Brivora shows what the agent said last.';
  return `${quoted(truncate(issue.title, 100))} ${words}. ${reason}${next}`;
}
