import { Action } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { post } from '../api.ts';
import { OrderCards } from '../orders/order-cards.tsx';
import { AgentRequest } from '../conversation/agent-request.tsx';
import { when } from '../format.ts';
import { issueHref, issuePath, troubleOf, type ShownIssue } from '../issues/issue-queries.ts';
import { titleOf } from '../report-title.ts';
import { sessionTitle, useSessionGroups } from '../sessions/session-queries.ts';
import { TakeoverCard } from '../sessions/takeover-card.tsx';
import { Reconnect } from '../trading/reconnect.tsx';
import { useWaiting } from '../waiting-queries.ts';

export function Waiting() {
  const { questions = [], reports = [], takeovers = [], offline = [], assigned = [], failed = [], total, isKnown, error } = useWaiting();
  return (
    <>
      <h1>Waiting for you</h1>
      <Problem error={error} />
      {isKnown && total === 0 && (
        <>
          {!error && <p class="quiet">Nothing waits for you.</p>}
          <AtWork />
        </>
      )}
      <OrderCards />
      {questions.map(({ session, request }) => (
        <AgentRequest key={`${session.id} ${request.id}`} session={session} request={request} isElsewhere />
      ))}
      {takeovers.map((request) => (
        <TakeoverCard key={request.id} request={request} />
      ))}
      {offline.map(({ id, label, health }) => (
        <article key={id} class="card waits">
          <h2>
            <a href={`/portfolio/${encodeURIComponent(id)}`}>{label}</a> is offline
          </h2>
          <p>{health.lastError ?? 'The broker does not answer.'}</p>
          <footer>
            <Reconnect accountId={id} />
          </footer>
        </article>
      ))}
      {failed.map((issue) => (
        <article key={`${issue.wsId}/${issue.id}`} class="card waits">
          <h2>
            <a href={issueHref(issue.wsId, issue.id)}>{issue.title}</a> {troubleOf(issue)}
          </h2>
          <p>{issue.automationHealth?.message}</p>
          <footer>
            <StartAgain issue={issue} />
          </footer>
        </article>
      ))}
      {assigned.length > 0 && (
        <section>
          <h2>Yours to do</h2>
          <ul class="list">
            {assigned.map(({ wsId, id, title, tag }) => (
              <li key={`${wsId}/${id}`}>
                <a href={issueHref(wsId, id)}>{title}</a>
                <span class="quiet">{tag}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
      {reports.length > 0 && (
        <section>
          <h2>Unread reports</h2>
          <ul class="list">
            {reports.map(({ id, body, workspaceLabel, ts }) => (
              <li key={id}>
                <a href={`/inbox?entry=${encodeURIComponent(id)}`}>{titleOf(body)}</a>
                <span class="quiet">{[workspaceLabel, when(ts)].filter(Boolean).join(' · ')}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}

function StartAgain({ issue: { wsId, id, automationHealth } }: { issue: ShownIssue }) {
  const [verb, label] = automationHealth?.state === 'blocked' ? ['run', 'Run now'] : ['retry', 'Retry'];
  return (
    <Action run={() => post(`${issuePath(wsId, id)}/${verb}`)} refresh={['issues']}>
      {label}
    </Action>
  );
}

/** So that an empty page still says whether anything goes on. */
function AtWork() {
  const groups = useSessionGroups();
  const running = groups.data?.flatMap((group) => group.sessions.filter(({ state }) => state === 'running')) ?? [];
  if (running.length === 0) return null;
  return (
    <section>
      <h2>At work now</h2>
      <ul class="list">
        {running.map((session) => (
          <li key={session.id}>
            <a href={`/chat/${session.id}`}>{sessionTitle(session)}</a>
            <span class="quiet">{session.agent}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
