import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { titleFromId } from '../../../src/workspaces/issues/issue-title.ts';
import { ApiError, isSettled } from '../api.ts';
import { useFollowUps } from '../inbox/follow-ups.ts';
import { moment, quotedText } from '../format.ts';
import { allIssues, useIssues } from '../issues/issue-queries.ts';
import { reportHref } from '../report-title.ts';
import { takeoverWords } from '../sessions/takeover-queries.ts';
import { assignedLine, issueSubject, reportLine, type WaitingLine } from '../waiting-lines.ts';
import { useWaiting } from '../waiting-queries.ts';

/** Identifies a state that lasts after the owner has looked at it: its subject, and a fingerprint that changes with the state. */
interface Evidence {
  subjectKey: string;
  fingerprint: string;
}

interface Duty extends WaitingLine {
  /** Must stay the same: the stored working day refers to duties by it. */
  id: string;
  isTrouble?: boolean;
  /** With it, the duty is done for today once the owner has looked at it. */
  evidence?: Evidence;
}

/** The id under which the server stores that the owner has looked at this state today. */
const evidenceId = ({ subjectKey, fingerprint }: Evidence): string =>
  JSON.stringify(['office-duty-v1', 'cadence', 'daily', subjectKey, fingerprint]);

const dailyDuty = (duty: Omit<Duty, 'id'> & { evidence: Evidence }): Duty => ({ ...duty, id: evidenceId(duty.evidence) });

/** What waits for the owner, the most urgent first, as far as it is known. */
export function useDuties() {
  const waiting = useWaiting();
  const { data: board } = useIssues();
  const followUps = useFollowUps();
  const { commits = [], questions = [], takeovers = [], troubles, assigned = [], reports = [] } = waiting;
  const issues = board ? allIssues(board) : [];
  const duties: Duty[] = [
    ...commits.map(({ account, wallet }) => ({
      id: `commit ${account.id} ${wallet.pendingHash}`,
      icon: 'orders' as const,
      title: `Decide on ${quotedText(wallet.pendingMessage ?? '')}`,
      about: `An order for ${account.label}`,
      href: '/orders',
    })),
    ...questions.map(({ session, title, request }) => ({
      id: `question ${session.id} ${request.id}`,
      icon: 'unknown' as const,
      title: request.title,
      about: `Asked in ${quoted(title)}`,
      href: `/chat/${session.id}`,
    })),
    ...takeovers.map((request) => ({
      id: `takeover ${request.id}`,
      icon: 'chat' as const,
      title: takeoverWords(request),
      about: 'It waits for you',
      href: '/',
    })),
    ...troubles.map(({ subject, state, icon, title, about, href }) =>
      dailyDuty({ icon, isTrouble: true, title, about, href, evidence: { subjectKey: subject, fingerprint: state } }),
    ),
    ...(followUps.data?.followUps ?? []).map(({ inboxEntryId, issueWorkspaceId, issueId, reportTs }) =>
      dailyDuty({
        icon: 'inbox',
        title: `Does the plan of ${quoted(issues.find(({ wsId, id }) => wsId === issueWorkspaceId && id === issueId)?.title ?? titleFromId(issueId))} stand?`,
        about: `You wanted to come back to its report of ${moment(reportTs)}`,
        href: reportHref(inboxEntryId),
        evidence: { subjectKey: `report ${inboxEntryId}`, fingerprint: 'undecided' },
      }),
    ),
    ...assigned.map((issue) => ({ ...assignedLine(issue), id: `issue ${issue.wsId} ${issue.id}` })),
    ...reports.map((report) => ({ ...reportLine(report), id: `report ${report.id}` })),
  ];
  return {
    duties: duties.map((duty) => ({ ...duty, id: duty.id.trim() })), // the server refuses ids with blanks at their ends
    // A store that refuses does so until the next start, so its duties aren't waited for.
    isComplete: waiting.isComplete && (followUps.data !== undefined || followUps.error instanceof ApiError),
    /** The subjects of Issues that run now: whether one that has failed still needs the owner shows afterwards. */
    runningSubjects: issues.filter(({ automationHealth }) => automationHealth?.state === 'running').map(issueSubject),
    /** Each part has been read or can't be read. */
    isSettled: waiting.isSettled && isSettled(followUps),
  };
}
