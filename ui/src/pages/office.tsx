import { useQuery, useQueryClient } from '@tanstack/preact-query';
import { useEffect } from 'preact/hooks';
import type { OfficeDayStore } from '../../../src/workspaces/office/day-store.ts';
import { Action } from '../action.tsx';
import { Answer } from '../answer.tsx';
import { get, post } from '../api.ts';
import { Line } from '../line.tsx';
import { bubbleWords, moods, useFloor, type Worker } from '../office-queries.ts';
import { plainText } from '../report-title.ts';
import { useAgentNames } from '../sessions/session-queries.ts';
import { dutiesOf, useWaiting } from '../waiting-queries.ts';

/** Who does what now, and what the owner takes on today. */
export function Office() {
  const floor = useFloor();
  return (
    <>
      <h1>Office</h1>
      <Duties />
      <Answer of={floor}>
        {({ offices }) => (
          <>
            <div class="tiles rooms">
              {offices.map(({ workspace, sleeping, employees }) => (
                <section key={workspace.id} class="card" aria-labelledby={`room-${workspace.id}`}>
                  <header>
                    <h2 id={`room-${workspace.id}`}>{workspace.tag}</h2>
                    {sleeping && employees.length > 0 && <span class="right small quiet">quiet for days</span>}
                  </header>
                  <ul class="lines">
                    {employees.length === 0 && <li class="quiet">Nobody works here yet.</li>}
                    {employees.map((employee) => (
                      <Employee key={employee.resumeId} employee={employee} />
                    ))}
                  </ul>
                </section>
              ))}
            </div>
          </>
        )}
      </Answer>
    </>
  );
}

const marks: Partial<Record<Worker['mood'], string>> = { working: 'busy', talking: 'busy', failed: 'wrong', waiting: 'wrong', review: '' };

function Employee({ employee }: { employee: Worker }) {
  const { displayName, title, name, agent, mood, bubble, latestResult, sessionRecordId } = employee;
  const nameOf = useAgentNames();
  const says = bubbleWords(bubble) ?? latestResult?.text;
  return (
    <Line
      mark={<i class={`dot ${marks[mood] ?? 'rest'}`} />}
      title={displayName ?? title ?? name}
      href={sessionRecordId && `/chat/${sessionRecordId}`}
      about={
        <>
          {nameOf(agent)} · {moods[mood]}
          {says !== undefined && <span class="clipped">{plainText(says)}</span>}
        </>
      }
    />
  );
}

const MOST = 4;

/** Up to four of the things that wait, chosen once and worked through in their order. */
function Duties() {
  const client = useQueryClient();
  const waiting = useWaiting();
  const duties = dutiesOf(waiting);
  const ids = duties.map(({ id }) => id);
  const day = useQuery({ queryKey: ['office-day'], queryFn: () => get<ReturnType<OfficeDayStore['observe']>>('/office/day') });
  const { dayKey, day: record } = day.data ?? {};
  const shift = record?.shift;
  const isKnown = waiting.isComplete && day.data !== undefined;
  // The store keeps the day; what is done or new, only the page knows.
  useEffect(() => {
    if (!isKnown) return;
    const command = shift
      ? post('/office/day/commands', {
          type: 'reconcile-shift',
          dayKey,
          shiftId: shift.id,
          presentSlotIds: shift.slots.filter((id) => ids.includes(id)),
          proposedSlots: ids.slice(0, MOST),
          unresolvedCount: ids.length,
        })
      : post('/office/day/open', { dayKey, slots: ids.slice(0, MOST) });
    command.then((observed) => client.setQueryData(['office-day'], observed)).catch(() => undefined); // the next look tries again
  }, [isKnown, dayKey, shift?.id, ids.join('\n')]);
  const seen = record?.seenDutyIds ?? [];
  const unseen = ids.filter((id) => !seen.includes(id));
  const pending = shift?.order.flatMap((id) => duties.find((duty) => duty.id === id) ?? []) ?? [];
  const command = (more: object) => post('/office/day/commands', { dayKey, shiftId: shift?.id, ...more });
  return (
    <section aria-label="Today">
      <h2>Today</h2>
      {isKnown && pending.length === 0 && <p class="quiet">{unseen.length === 0 ? 'Everything is done.' : 'Done. There is more.'}</p>}
      <ol class="list">
        {pending.map(({ id, text, href }, index) => (
          <li key={id} class="row">
            <a href={href}>{text}</a>
            {index === 0 && pending.length > 1 && (
              <Action run={() => command({ type: 'defer-duty', dutyId: id })} refresh={['office-day']}>
                Later
              </Action>
            )}
          </li>
        ))}
      </ol>
      {shift && pending.length === 0 && unseen.length > 0 && (
        <Action run={() => command({ type: 'start-next-shift', slots: unseen.slice(0, MOST) })} refresh={['office-day']}>
          Take on the next {Math.min(MOST, unseen.length)}
        </Action>
      )}
    </section>
  );
}
