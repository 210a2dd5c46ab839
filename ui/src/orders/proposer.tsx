import { useOfficeFloor } from '../office/floor-queries.ts';

/** The agent that has prepared a commit, by the name that the ledger has for it. It leads to its conversation, where the owner can stop it. */
export function Proposer({ by }: { by: string }) {
  const { data: floor } = useOfficeFloor();
  const workers = floor?.offices.flatMap(({ employees }) => employees);
  const worker = workers?.find(({ resumeId }) => by.startsWith(`@${resumeId} in `));
  if (!worker?.sessionRecordId) return floor && by;
  return <a href={`/chat/${worker.sessionRecordId}`}>{worker.displayName ?? worker.title ?? worker.name}</a>;
}
