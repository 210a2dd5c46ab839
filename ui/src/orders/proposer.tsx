import { quotedText } from '../format.ts';
import { useOfficeFloor } from '../office/floor-queries.ts';
import { titlesAmong, useAgentNames } from '../sessions/session-queries.ts';

/** Ends a sentence with where a commit comes from: the conversation of the agent that the ledger names, where the owner can stop it. */
export function Proposer({ by }: { by: string }) {
  const { data: floor } = useOfficeFloor();
  const nameOf = useAgentNames();
  if (floor === undefined) return null;
  const workers = floor.offices.flatMap(({ employees }) => employees);
  const worker = workers.find(({ resumeId }) => by.startsWith(`@${resumeId} in `));
  if (!worker?.sessionRecordId) return <>, proposed by {by}</>;
  return (
    <>
      , proposed in <a href={`/chat/${worker.sessionRecordId}`}>{quotedText(titlesAmong(workers, nameOf)(worker))}</a>
    </>
  );
}
