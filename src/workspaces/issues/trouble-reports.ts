// An Issue that has failed or can't run says so where the owner is: as a report in the Inbox, which his chats get too.
import { plainWords, remediesInChat } from '@corvask/base/plain-words.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { longTime } from '#src/core/local-time.ts';
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import type { TakeoverRequest } from '../sessions/session-takeovers.ts';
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

/** After so long, the owner is not at the terminal in which he has an Issue's conversation open. */
const AWAY_MS = 3_600_000;

const heldByTerminal: IssueAutomationHealth = {
  state: 'blocked',
  message: 'Its conversation is open in a terminal. Say on the Overview whether the agent may go on with it.',
};

/**
 * To be called now and then. Each Issue is told of once until it has run well again, and once more when it is blocked after that: from then
 * on it waits for the owner.
 */
export async function reportIssueTroubles(options: TroubleReportOptions): Promise<void> {
  const { schedules, markers, headlessTasks, takeovers, tellOwner } = options;
  const news: (ScheduledWork & { words: string })[] = [];
  const unanswered = takeovers().filter(
    ({ state, blocker, requestedAt }) => state === 'waiting-idle' && blocker === 'terminal' && Date.now() - requestedAt > AWAY_MS,
  );
  for (const scheduled of await schedules()) {
    const isUnanswered = unanswered.some(({ origin }) => origin.workspaceId === scheduled.wsId && origin.issueId === scheduled.issue.id);
    const work = isUnanswered ? { ...scheduled, automationHealth: heldByTerminal } : scheduled;
    const { wsId, issue, automationHealth: health } = work;
    const { told } = markers.marks(wsId, issue.id);
    const words = troubleWords[health.state];
    const isBlocked = health.state === 'blocked';
    const isNew = words !== undefined && (told === undefined || (isBlocked && told === 'failed'));
    const isStoppedByOwner = headlessTasks.get(health.latestTaskId ?? '')?.interruptionReason?.startsWith('user-');
    // What the run of a desk has met, its chat was told at once.
    const isKnown = !isBlocked && (isConnectorDeskIssue(issue) || (health.state === 'interrupted' && isStoppedByOwner));
    if (isNew && !isKnown) news.push({ ...work, words });
    else if (['healthy', 'not_started', 'inactive'].includes(health.state)) await markers.setTold(wsId, issue.id, undefined);
    else if (told === 'blocked' && !isBlocked) await markers.setTold(wsId, issue.id, 'failed'); // he has allowed it again
  }
  for (const [wsId, works] of Map.groupBy(news, (work) => work.wsId)) {
    await tellOwner(wsId, works.map(troubleText).join('\n\n'));
    for (const { issue, automationHealth: health } of works)
      await markers.setTold(wsId, issue.id, health.state === 'blocked' ? 'blocked' : 'failed');
  }
}

function troubleText({ issue, words, automationHealth: health, nextDueAtMs }: ScheduledWork & { words: string }): string {
  const next = health.state === 'blocked' || nextDueAtMs === null ? '' : ` It runs next on ${longTime(nextDueAtMs)}.`;
  const again = next ? 'it tries again by itself' : 'ask an agent to run it again';
  const reason = plainWords(health.message, { ...remediesInChat, again });
  const otherwise = health === heldByTerminal ? health.message : 'Its page in Brivora shows what the agent said last.';
  return `${quoted(truncate(issue.title, 100))} ${words}. ${reason ?? otherwise}${next}`;
}
