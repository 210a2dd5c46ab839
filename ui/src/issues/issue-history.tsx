// What has come of an Issue: its reports, its runs, and what was said and changed. The page has the newest of each.
import { useState } from 'preact/hooks';
import type { IssueActivityEntry, IssueDetail } from '../../../src/workspaces/issues/issue-detail.ts';
import type { NOT_STARTED } from '../../../src/workspaces/issues/issue-discussion.ts';
import type { IssueComment } from '../../../src/workspaces/issues/issue-thread.ts';
import { runFinding } from '../../../src/workspaces/issues/run-finding.ts';
import type { IssueRunRecord } from '../../../src/workspaces/issues/issue-runs.ts';
import { Button } from '../button.tsx';
import { ForeignWords } from '../foreign-words.tsx';
import { dateAndTime, factLine, moment } from '../format.ts';
import { decisionWords, useFollowUps } from '../inbox/follow-ups.ts';
import { getPart, useLongList, type ListPart } from '../long-list.tsx';
import { NoAnswer } from '../no-answer.tsx';
import { OutcomeOfRun } from '../orders/outcome-note.tsx';
import { OpenConversation } from '../sessions/open-conversation.tsx';
import { useAgentNames } from '../sessions/session-queries.ts';
import { Text } from '../text.tsx';
import { plainExcerpt, reportHref, titleOf } from '../report-title.ts';
import { changeWords } from './issue-change-words.ts';
import { runWords } from './issue-queries.ts';

/** How many runs are in sight at first. */
export const RUNS_AT_FIRST = 5;

/** One of the Issue's lists, named as in its address. */
const useIssueList = <T,>(path: string, name: string, first: ListPart<T>, idOf: (item: T) => string, more: string) =>
  useLongList({
    first,
    idOf,
    read: (last, limit) => getPart<T>(name, `${path}/${name}?brief=1&before=${encodeURIComponent(last)}&limit=${limit}`),
    queryKey: ['issues', path, name],
    more,
  });

type IssueReport = IssueDetail['inboxReports'][number];

/** The reports of the Issue, with the owner's decisions on them. */
export function IssueReports({ path, newest }: { path: string; newest: ListPart<IssueReport> }) {
  const { followUps = [], decisions = [] } = useFollowUps().data ?? {};
  const { items: reports, button } = useIssueList(path, 'reports', newest, ({ id }) => id, 'Older reports');
  return (
    <section>
      <h3>Reports</h3>
      <ul class="list">
        {reports.map(({ id, body, ts }) => {
          const decision = decisions.find(({ inboxEntryId }) => inboxEntryId === id);
          return (
            <li key={id}>
              <a href={reportHref(id)}>{titleOf(body)}</a>
              <span class="quiet">{moment(ts)}</span>
              {decision && <span>{decisionWords(decision)}</span>}
              {followUps.some(({ inboxEntryId }) => inboxEntryId === id) && <span class="needs">You want to come back to it</span>}
            </li>
          );
        })}
      </ul>
      {button}
    </section>
  );
}

export function Runs({ path, newest }: { path: string; newest: ListPart<IssueRunRecord> }) {
  const nameOf = useAgentNames();
  const { items: runs, button } = useIssueList(path, 'runs', newest, ({ taskId }) => taskId, 'Earlier runs');
  const [isOpen, setOpen] = useState(false);
  const shownRuns = isOpen ? runs : runs.slice(0, RUNS_AT_FIRST);
  return (
    <section>
      <h3>Runs</h3>
      <ul class="list">
        {shownRuns.map((run) => {
          const { taskId, wsId, resumeId, agent, status, startedAt, durationMs, failure, resumable } = run;
          const finding = status === 'done' ? runFinding(run) : undefined;
          const words = runWords(status, durationMs);
          return (
            <li key={taskId} class="row">
              <div>
                {finding === undefined ? words : plainExcerpt(finding)}
                {status === 'done' && <OutcomeOfRun id={taskId} />}
                <span class="block small quiet">{factLine(finding && words, nameOf(agent), moment(startedAt))}</span>
                {failure && (
                  <div class="needs">
                    <ForeignWords text={failure.message} of="the agent">
                      The agent stopped before the work was done.
                    </ForeignWords>
                  </div>
                )}
              </div>
              {resumable && status !== 'running' && (
                <OpenConversation wsId={wsId} resumeId={resumeId}>
                  Go on with it
                </OpenConversation>
              )}
            </li>
          );
        })}
      </ul>
      {shownRuns.length < runs.length ? <Button onClick={() => setOpen(true)}>Earlier runs</Button> : button}
    </section>
  );
}

const entryOf = (comment: IssueComment): IssueActivityEntry => ({ kind: 'comment', id: comment.id, at: Date.parse(comment.at), comment });

interface ActivityProps {
  wsId: string;
  path: string;
  activity: IssueActivityEntry[];
  earlier: IssueDetail['earlier'];
}

/** The oldest first. */
export function Activity({ wsId, path, activity, earlier }: ActivityProps) {
  const newestFirst = activity.toReversed();
  const newestComments = {
    items: newestFirst.flatMap((entry) => (entry.kind === 'comment' ? [entry.comment] : [])),
    before: earlier.comments,
  };
  const newestChanges = { items: newestFirst.filter(({ kind }) => kind === 'change'), before: earlier.changes };
  const comments = useIssueList(path, 'comments', newestComments, ({ id }) => id, 'Earlier comments');
  const changes = useIssueList(path, 'changes', newestChanges, ({ id }) => id, 'Earlier changes');
  const all = [...changes.items, ...comments.items.map(entryOf)].toSorted((a, b) => a.at - b.at);
  return (
    <section>
      <h3>What happened</h3>
      <div class="actions">
        {comments.button}
        {changes.button}
      </div>
      <ol class="list">
        {all.map((entry) => (
          <ActivityLine key={`${entry.kind} ${entry.id}`} entry={entry} wsId={wsId} />
        ))}
      </ol>
    </section>
  );
}

function ActivityLine({ entry, wsId }: { entry: IssueActivityEntry; wsId: string }) {
  const nameOf = useAgentNames();
  if (entry.kind === 'comment') {
    return (
      <li>
        <Comment comment={entry.comment} wsId={wsId} />
      </li>
    );
  }
  const words = changeWords(entry, nameOf);
  return words ? (
    <li>
      <span class="quiet">{factLine(words, moment(entry.at))}</span>
    </li>
  ) : null;
}

/** No agent was asked about it yet, which may take days where the owner has the conversation open. */
const notStarted: typeof NOT_STARTED = 'not-started';

function Comment({ comment: { author, at, markdown, delivery, via }, wsId }: { comment: IssueComment; wsId: string }) {
  return (
    <>
      <span class="quiet">
        {author === 'human' ? 'You' : author.startsWith('@resume-') ? 'An agent' : author}
        {via !== undefined && ` on ${via}`} · {dateAndTime(at)}
      </span>
      <Text body={markdown} workspace={wsId} belowHeading={3} />
      {delivery?.state === 'pending' && (
        <p class="quiet">
          {delivery.taskId === notStarted ? 'It waits for the agent.' : (delivery.progress?.assistantText ?? 'The agent reads it.')}
        </p>
      )}
      {delivery?.state === 'failed' && <NoAnswer error={delivery.error} mayHaveActed={delivery.mayHaveActed === true} />}
    </>
  );
}
