import { truncate } from '@corvask/base/truncate.ts';
import { useState } from 'preact/hooks';
import type { IssueActivityEntry, IssueDetail } from '../../../src/workspaces/issues/issue-detail.ts';
import type { IssueComment } from '../../../src/workspaces/issues/issue-thread.ts';
import { runFinding } from '../../../src/workspaces/issues/run-finding.ts';
import type { IssueRunRecord } from '../../../src/workspaces/issues/issue-runs.ts';
import { Submit, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { get, patch, post } from '../api.ts';
import { ForeignWords } from '../foreign-words.tsx';
import { moment, dateAndTime } from '../format.ts';
import { decisionWords, useFollowUps } from '../inbox/follow-ups.ts';
import { useLongList, type ListPart } from '../long-list.tsx';
import { TakeoverCard } from '../sessions/takeover-card.tsx';
import { isQuestion, useTakeovers } from '../sessions/takeover-queries.ts';
import { OpenConversation } from '../sessions/open-conversation.tsx';
import { useAgentNames } from '../sessions/session-queries.ts';
import { plain } from '../plain-words.ts';
import { Questions } from '../questions.tsx';
import { enteredText } from '../schema-fields.tsx';
import { Text } from '../text.tsx';
import { plainText, reportHref, titleOf } from '../report-title.ts';
import { Warning } from '../warning.tsx';
import {
  assigneeName,
  isOver,
  issuePath,
  needsLeave,
  nextRun,
  priorityNames,
  repairWish,
  runWords,
  statusNames,
  troubleOf,
  useIssue,
} from './issue-queries.ts';
import { scheduleInWords } from './schedule-words.ts';
import { StartRun } from './start-run.tsx';

export function IssueView({ wsId, id }: { wsId: string; id: string }) {
  const detail = useIssue(wsId, id);
  return (
    <article>
      <a class="back" href="/issue">
        All Issues
      </a>
      <Answer of={detail}>{(issueDetail) => <Details wsId={wsId} detail={issueDetail} />}</Answer>
    </article>
  );
}

type Issue = IssueDetail['issue'];
const usePatch = (wsId: string, { id }: Issue, done?: () => void) =>
  useAction((change: object) => patch(`${issuePath(wsId, id)}?brief=1`, change), ['issues'], done);

const MAX_RUNS = 5;
const MAX_TITLE = 200;

function Details({
  wsId,
  detail: { issue, runs, inboxReports, earlier, activity, assigneeSession },
}: {
  wsId: string;
  detail: IssueDetail;
}) {
  const path = issuePath(wsId, issue.id);
  const change = usePatch(wsId, issue);
  const { automationHealth: health } = issue;
  /** Work that waits since the owner has its conversation open. */
  const { data: takeovers = [] } = useTakeovers();
  return (
    <div class="issue">
      <header>
        <h2>{truncate(issue.title, MAX_TITLE)}</h2>
        {((issue.when && !isOver(issue) && !needsLeave(issue)) || repairWish(issue) !== undefined) && (
          <span class="actions">
            <StartRun issue={{ ...issue, wsId }} />
          </span>
        )}
      </header>
      <aside aria-label="How it stands">
        <Choice label="State" names={statusNames} value={issue.status} choose={(status) => change.mutate({ status })} />
        <Choice label="Priority" names={priorityNames} value={issue.priority} choose={(priority) => change.mutate({ priority })} />
        <Problem error={change.error} />
        <dl>
          <dt>Who</dt>
          <dd>{assigneeSession?.displayName ?? assigneeName(issue.assignee)}</dd>
          {issue.when && (
            <>
              <dt>When</dt>
              <dd>{scheduleInWords(issue.when)}</dd>
            </>
          )}
          {issue.when && !isOver(issue) && (
            <>
              <dt>Next</dt>
              <dd>
                <b>{nextRun(issue)}</b>
              </dd>
            </>
          )}
          {runs.length > 0 && (
            <>
              <dt>Last runs</dt>
              <dd>
                <span
                  class="marks"
                  role="img"
                  aria-label={runs
                    .slice(0, MAX_RUNS)
                    .map(({ status }) => runWords(status))
                    .join(', ')}
                >
                  {runs
                    .slice(0, MAX_RUNS)
                    .toReversed()
                    .map(({ taskId, status }) => (
                      <i key={taskId} class={status} />
                    ))}
                </span>
              </dd>
            </>
          )}
        </dl>
      </aside>
      <div>
        {takeovers
          .filter((request) => request.origin.issueId === issue.id && request.origin.workspaceId === wsId && !isQuestion(request))
          .map((request) => (
            <TakeoverCard key={request.id} request={request} />
          ))}
        {health && health.state !== 'healthy' && health.state !== 'inactive' && (
          <div role="status">
            {troubleOf(issue) === undefined ? (
              <p>{plain(health.message)}</p>
            ) : (
              <Warning>
                <ForeignWords text={health.message} of="the agent">
                  It {troubleOf(issue)}.
                </ForeignWords>
                {health.state === 'blocked' && assigneeSession?.state === 'ready' && (
                  <OpenConversation wsId={wsId} resumeId={assigneeSession.resumeId}>
                    Open its conversation
                  </OpenConversation>
                )}
              </Warning>
            )}
          </div>
        )}
        {issue.title.length > MAX_TITLE && (
          <details>
            <summary>The whole title</summary>
            <p>{issue.title}</p>
          </details>
        )}
        <Task wsId={wsId} issue={issue} />
        {inboxReports.length > 0 && <IssueReports path={path} newest={{ items: inboxReports, before: earlier.inboxReports }} />}
        {runs.length > 0 && <Runs path={path} newest={{ items: runs, before: earlier.runs }} />}
        {activity.length > 0 && <Activity wsId={wsId} path={path} activity={activity} earlier={earlier} />}
        <Questions
          path={`/inquiries${path}`}
          comment={(text) => post(`${path}/comments?brief=1`, { text })}
          extra={issue.assignee.startsWith('@') && assigneeSession === undefined ? { relation: 'creator' } : { relation: 'owner' }}
          isUnanswerable={assigneeSession !== undefined && assigneeSession.state !== 'ready'}
          hint={
            assigneeSession === undefined
              ? 'A question goes to the conversation that made this Issue.'
              : 'A question goes to the conversation that works on it.'
          }
        />
      </div>
    </div>
  );
}

type IssueReport = IssueDetail['inboxReports'][number];

/** The reports of the Issue, with the owner's decisions on them. */
function IssueReports({ path, newest }: { path: string; newest: ListPart<IssueReport> }) {
  const { followUps = [], decisions = [] } = useFollowUps().data ?? {};
  const { items: reports, button } = useLongList({
    first: newest,
    idOf: ({ id }) => id,
    read: async (last, limit) => {
      const older = await get<{ reports: IssueReport[]; before?: string }>(`${path}/reports?before=${last}&limit=${limit}`);
      return { items: older.reports, before: older.before };
    },
    queryKey: ['issues', path, 'reports'],
    more: 'Older reports',
  });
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

function Choice<Value extends string>({
  label,
  names,
  value,
  choose,
}: {
  label: string;
  names: Record<Value, string>;
  value: Value;
  choose: (value: Value) => void;
}) {
  return (
    <label>
      {label}
      <select value={value} onChange={(event) => choose(event.currentTarget.value as Value)}>
        {Object.entries<string>(names).map(([id, name]) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}

/** What is to be done, as the agent reads it. */
function Task({ wsId, issue }: { wsId: string; issue: Issue }) {
  /** The text when the owner began to edit it. */
  const [before, setBefore] = useState<string>();
  const save = usePatch(wsId, issue, () => setBefore(undefined));
  if (before === undefined) {
    return (
      <>
        <Text body={issue.what} workspace={wsId} under={2} />
        <button type="button" onClick={() => setBefore(issue.what)}>
          Edit
        </button>
      </>
    );
  }
  return (
    <form
      class="wide"
      onSubmit={(event) => {
        event.preventDefault();
        save.mutate({ what: enteredText(event.currentTarget, 'what'), whatBefore: issue.what });
      }}
    >
      <label>
        What is to be done
        <textarea name="what" rows={12} required defaultValue={before} />
      </label>
      {issue.what !== before && (
        <section role="alert">
          <p>Somebody has changed this since you began. Your text takes the place of:</p>
          <Text body={issue.what} workspace={wsId} under={2} />
        </section>
      )}
      <Submit of={save} cancel={() => setBefore(undefined)} />
    </form>
  );
}

function Runs({ path, newest }: { path: string; newest: ListPart<IssueRunRecord> }) {
  const nameOf = useAgentNames();
  const { items: runs, button } = useLongList({
    first: newest,
    idOf: ({ taskId }) => taskId,
    read: async (last, limit) => {
      const { runs: items, before } = await get<{ runs: IssueRunRecord[]; before?: string }>(
        `${path}/runs?brief=1&before=${last}&limit=${limit}`,
      );
      return { items, before };
    },
    queryKey: ['issues', path, 'runs'],
    more: 'Earlier runs',
  });
  const [isOpen, setOpen] = useState(false);
  const shownRuns = isOpen ? runs : runs.slice(0, MAX_RUNS);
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
                {finding === undefined ? words : plainText(finding)}
                <span class="block small quiet">{[finding && words, nameOf(agent), moment(startedAt)].filter(Boolean).join(' · ')}</span>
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
      {shownRuns.length < runs.length ? (
        <button type="button" onClick={() => setOpen(true)}>
          Earlier runs
        </button>
      ) : (
        button
      )}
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
function Activity({ wsId, path, activity, earlier }: ActivityProps) {
  const newestFirst = activity.toReversed();
  const comments = useLongList({
    first: { items: newestFirst.filter(({ kind }) => kind === 'comment'), before: earlier.comments },
    idOf: ({ id }) => id,
    read: async (last, limit) => {
      const older = await get<{ comments: IssueComment[]; before?: string }>(
        `${path}/comments?before=${encodeURIComponent(last)}&limit=${limit}`,
      );
      return { items: older.comments.map(entryOf), before: older.before };
    },
    queryKey: ['issues', path, 'comments'],
    more: 'Earlier comments',
  });
  const changes = useLongList({
    first: { items: newestFirst.filter(({ kind }) => kind === 'change'), before: earlier.changes },
    idOf: ({ id }) => id,
    read: async (last, limit) => {
      const older = await get<{ changes: IssueActivityEntry[]; before?: string }>(`${path}/changes?before=${last}&limit=${limit}`);
      return { items: older.changes, before: older.before };
    },
    queryKey: ['issues', path, 'changes'],
    more: 'Earlier changes',
  });
  const all = [...changes.items, ...comments.items].toSorted((a, b) => a.at - b.at);
  return (
    <section>
      <h3>What happened</h3>
      <div class="actions">
        {comments.button}
        {changes.button}
      </div>
      <ol class="list">
        {all.map((entry) => (
          <li key={`${entry.kind} ${entry.id}`}>
            <ActivityLine entry={entry} wsId={wsId} />
          </li>
        ))}
      </ol>
    </section>
  );
}

const actions: Record<string, string> = {
  created: 'made it',
  updated: 'changed it',
  deleted: 'deleted it',
  reconstructed: 'looked into it',
};

function ActivityLine({ entry, wsId }: { entry: IssueActivityEntry; wsId: string }) {
  const nameOf = useAgentNames();
  if (entry.kind === 'comment') return <Comment comment={entry.comment} wsId={wsId} />;
  const { origin, action, at } = entry;
  const author =
    origin.kind === 'human' ? 'You' : 'agent' in origin && typeof origin.agent === 'string' ? nameOf(origin.agent) : 'An agent';
  return (
    <span class="quiet">
      {author} {actions[action] ?? action} · {moment(at)}
    </span>
  );
}

function Comment({ comment: { author, at, markdown, delivery, via }, wsId }: { comment: IssueComment; wsId: string }) {
  return (
    <>
      <span class="quiet">
        {author === 'human' ? 'You' : author.startsWith('@resume-') ? 'An agent' : author}
        {via !== undefined && ` on ${via}`} · {dateAndTime(at)}
      </span>
      <Text body={markdown} workspace={wsId} under={3} />
      {delivery?.state === 'pending' && <p class="quiet">{delivery.progress?.assistantText ?? 'The agent reads it.'}</p>}
      {delivery?.state === 'failed' && (
        <div role="alert">
          No answer.{' '}
          <ForeignWords text={delivery.error} of="the agent">
            The agent stopped before it had one.
          </ForeignWords>
        </div>
      )}
    </>
  );
}
