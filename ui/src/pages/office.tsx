import { Fragment } from 'preact';
import { useState } from 'preact/hooks';
import { Answer, LoadingOutline } from '../answer.tsx';
import { isSettled } from '../api.ts';
import { Button } from '../button.tsx';
import { useReady } from '../late.ts';
import { Line, Lines } from '../line.tsx';
import { AgentConversations } from '../office/conversations.tsx';
import { bubbleWords, moodWords, useOfficeFloor, type Office as Room, type Worker } from '../office/floor-queries.ts';
import { useDuties } from '../office/duties.ts';
import { Today, useDay } from '../office/today.tsx';
import { plainExcerpt } from '../report-title.ts';
import { useAgentNames } from '../sessions/session-queries.ts';
import { useWorkspaceNames, workspaceHref } from '../workspaces/workspace-queries.ts';

/** What the owner takes on today, who does what now, and what they ask one another. */
export function Office() {
  const floor = useOfficeFloor();
  const day = useDay();
  const duties = useDuties();
  const isReady = useReady(duties.isSettled && isSettled(day) && isSettled(floor));
  return (
    <>
      <header class="title">
        <h1>Office</h1>
      </header>
      {isReady ? (
        <div class="desk">
          <section aria-label="Today and who works">
            <Today />
            <Answer of={floor}>{({ offices }) => <Rooms rooms={offices} />}</Answer>
          </section>
          <AgentConversations />
        </div>
      ) : (
        <LoadingOutline />
      )}
    </>
  );
}

function Rooms({ rooms }: { rooms: Room[] }) {
  const placeOf = useWorkspaceNames();
  const empty = rooms.filter(({ employees }) => employees.length === 0);
  return (
    <>
      <div class="tiles rooms">
        {rooms
          .filter(({ employees }) => employees.length > 0)
          .map((room) => (
            <Workers key={room.workspace.id} room={room} name={placeOf(room.workspace.id)} />
          ))}
      </div>
      {empty.length > 0 && (
        <p class="small quiet">
          Nobody has worked yet in{' '}
          {empty.map(({ workspace: { id } }, index) => (
            <Fragment key={id}>
              {index > 0 && ', '}
              <a href={workspaceHref(id)}>{placeOf(id)}</a>
            </Fragment>
          ))}
        </p>
      )}
    </>
  );
}

/** So many of each workspace are shown before the owner asks for the rest. */
const WORKERS_AT_FIRST = 5;

function Workers({ room: { workspace, sleeping, employees }, name }: { room: Room; name: string }) {
  const [isWhole, setWhole] = useState(false);
  const awakeFirst = employees.toSorted((a, b) => Number(isAtRest(a)) - Number(isAtRest(b)));
  const listedWorkers = isWhole ? awakeFirst : awakeFirst.slice(0, WORKERS_AT_FIRST);
  return (
    <Lines
      title={<a href={workspaceHref(workspace.id)}>{name}</a>}
      note={sleeping && 'quiet for days'}
      foot={
        listedWorkers.length < employees.length && (
          <Button onClick={() => setWhole(true)}>{employees.length - listedWorkers.length} more</Button>
        )
      }
    >
      {listedWorkers.map((employee) => (
        <Employee key={employee.resumeId} employee={employee} />
      ))}
    </Lines>
  );
}

const isAtRest = ({ mood }: Worker) => mood === 'idle';
const moodMarks: Partial<Record<Worker['mood'], string>> = {
  working: 'busy',
  talking: 'busy',
  failed: 'wrong',
  waiting: 'wrong',
  review: '',
};

function Employee({ employee }: { employee: Worker }) {
  const { displayName, title, name, agent, mood, bubble, latestResult, sessionRecordId } = employee;
  const nameOf = useAgentNames();
  const lastWords = bubbleWords(bubble) ?? latestResult?.text;
  return (
    <Line
      mark={<i class={`dot ${moodMarks[mood] ?? 'rest'}`} />}
      title={<span class="clipped">{plainExcerpt(displayName ?? title ?? '').trim() || name}</span>}
      href={sessionRecordId && `/chat/${sessionRecordId}`}
      about={
        <>
          {nameOf(agent)} · {moodWords[mood]}
          {lastWords !== undefined && <span class="clipped">{plainExcerpt(lastWords)}</span>}
        </>
      }
    />
  );
}
