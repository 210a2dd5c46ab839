// Agents give up, die and come back. What they have staged before must not go out twice, nor with another decision.
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { operationSentence } from '@corvask/uta-protocol/order-words.ts';
import { projectOperation } from './git/commit-record.ts';

const jsonOf = (operation: Operation): string => JSON.stringify(projectOperation(operation));

/** Why an agent may not stage this after its `earlier` drafts, if so. One that comes with a message is a decision of its own. */
export function agentDraftProblem(operation: Operation, earlier: readonly Operation[], hasMessage: boolean): string | undefined {
  const wayOn = 'tradingCommit commits all your drafts on this account, tradingReject drops them.';
  if (earlier.some((draft) => jsonOf(draft) === jsonOf(operation))) {
    return `You have staged this already, and it was not staged again: ${operationSentence(operation)}. ${wayOn} To trade more, stage one order for all of it.`;
  }
  if (!hasMessage || earlier.length === 0) return undefined;
  const drafts = earlier.map((draft) => operationSentence(draft)).join('; ');
  return `Nothing was staged: your commit would also hold what you have staged before: ${drafts}. ${wayOn} If they belong together, stage this one without a message first.`;
}
