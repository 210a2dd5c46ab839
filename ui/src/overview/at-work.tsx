import { factLine, moment } from '../format.ts';
import { issueHref, type IssueWithWorkspace } from '../issues/issue-queries.ts';
import { bubbleWords, moodWords, useOfficeFloor, type Worker } from '../office/floor-queries.ts';
import { sessionTitle, useAgentNames } from '../sessions/session-queries.ts';
import { Line, Lines } from '../line.tsx';

const isBusy = ({ mood }: Worker) => mood === 'working' || mood === 'talking';

/** Who really does something, and what comes next by itself. */
export function AtWork({ next }: { next: IssueWithWorkspace | undefined }) {
  const { data: floor } = useOfficeFloor();
  const nameOf = useAgentNames();
  const busy = floor?.offices.flatMap(({ employees }) => employees.filter(isBusy));
  return (
    <Lines title="At work">
      {busy?.map((worker) => (
        <Line
          key={worker.resumeId}
          mark={<i class="dot busy" />}
          title={sessionTitle(worker)}
          href={worker.sessionRecordId && `/chat/${worker.sessionRecordId}`}
          about={`${nameOf(worker.agent)} · ${(worker.mood === 'working' && bubbleWords(worker.bubble)) || moodWords[worker.mood]}`}
        />
      ))}
      {busy?.length === 0 && <Line mark={<i class="dot rest" />} title={<span class="quiet">Nobody is at work</span>} />}
      {next?.nextDueAtMs != null && (
        <Line
          mark={<i class="dot rest" />}
          title={`Next: ${next.title}`}
          href={issueHref(next.wsId, next.id)}
          about={factLine(next.agentName, moment(next.nextDueAtMs))}
        />
      )}
    </Lines>
  );
}
