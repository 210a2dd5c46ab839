import type { IssueActivityEntry } from '../../../src/workspaces/issues/issue-detail.ts';
import type { NEW_THEN_RESUME_ASSIGNEE } from '../../../src/workspaces/issues/issue-assignee.ts';

type Change = Pick<Extract<IssueActivityEntry, { kind: 'change' }>, 'origin' | 'action' | 'mutation'>;

const ownConversation: typeof NEW_THEN_RESUME_ASSIGNEE = '@new-then-resume';

const deeds: Record<string, string> = { created: 'made it', updated: 'changed it', reconstructed: 'looked into it' };
const fileWords: Record<string, string> = { created: 'Its file was added', updated: 'Its file was changed' };

/**
 * Who did what to an Issue. The system writes in the name of the agent that has run it: it gives an Issue to the conversation of its first run,
 * which is nothing that the agent has done, and closes one that runs once.
 */
export function changeWords({ origin, action, mutation }: Change, nameOf: (agent: string) => string): string | undefined {
  const deed = deeds[action] ?? action;
  if (origin.kind === 'human') return `You ${deed}`;
  if (origin.kind === 'unknown' && origin.reason === 'direct-file-edit') return fileWords[action] ?? deed;
  if (origin.kind !== 'session') return `An agent ${deed}`;
  const fields = mutation?.fields.filter(({ before, after }) => !(before === ownConversation && after === `@${origin.resumeId}`));
  if (fields?.length === 0) return undefined;
  const isFinished = fields?.every(({ field, after }) => field === 'status' && after === 'done');
  return `${nameOf(origin.agent)} ${isFinished ? 'finished it' : deed}`;
}
