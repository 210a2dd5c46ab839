import { Action } from '../action.tsx';
import { Answer } from '../answer.tsx';
import { post } from '../api.ts';
import { Empty } from '../empty.tsx';
import { moment } from '../format.ts';
import { allIssues, issueHref, issuePath, nextRun, troubleOf, useIssues, type ShownIssue } from '../issues/issue-queries.ts';
import { Line } from '../line.tsx';
import { scheduleInWords } from '../issues/schedule-words.ts';

/** What runs by itself, the next first. */
export function Automation() {
  const board = useIssues();
  return (
    <>
      <h1>Automation</h1>
      <Answer of={board}>
        {(snapshot) => {
          const scheduled = allIssues(snapshot)
            .filter((issue) => issue.when !== undefined && issue.status !== 'done' && issue.status !== 'canceled')
            .toSorted((a, b) => (a.nextDueAtMs ?? Infinity) - (b.nextDueAtMs ?? Infinity));
          if (scheduled.length === 0) return <Empty>Issues with a schedule appear here, such as what is to be done every morning.</Empty>;
          return (
            <ul class="card lines wide">
              {scheduled.map((issue) => (
                <Row key={`${issue.wsId}/${issue.id}`} issue={issue} />
              ))}
            </ul>
          );
        }}
      </Answer>
    </>
  );
}

function Row({ issue }: { issue: ShownIssue }) {
  const { wsId, id, tag, title, when: schedule, lastFiredAtMs, automationHealth: health } = issue;
  const path = issuePath(wsId, id);
  const hasFailed = health?.state === 'failed' || health?.state === 'interrupted';
  const isTrouble = troubleOf(issue) !== undefined;
  return (
    <Line
      icon="waits"
      isTrouble={isTrouble}
      title={title}
      href={issueHref(wsId, id)}
      about={
        <>
          {[
            schedule && scheduleInWords(schedule),
            `next: ${nextRun(issue)}`,
            lastFiredAtMs != null && `last: ${moment(lastFiredAtMs)}`,
            tag,
          ]
            .filter(Boolean)
            .join(' · ')}
          {health && !['healthy', 'not_started', 'due'].includes(health.state) && (
            <span class={isTrouble ? 'block needs' : 'block'}>{health.message}</span>
          )}
        </>
      }
    >
      {hasFailed && (
        <Action run={() => post(`${path}/retry`)} refresh={['issues']}>
          Retry
        </Action>
      )}
      <Action run={() => post(`${path}/run`)} refresh={['issues']} disabled={health?.state === 'running'}>
        Run now
      </Action>
    </Line>
  );
}
