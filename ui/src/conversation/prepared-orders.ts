import type { TradeDecision } from '../../../src/core/provenance.ts';
import { wordsIn, type WebSessionMessage } from '../../../src/workspaces/web-session/web-message.ts';

/** The commits that an agent has prepared, by the last message of the turn in which it did: there it says that they wait. */
export function preparedOrders(messages: readonly WebSessionMessage[], decisions: readonly TradeDecision[]) {
  const byMessage = new Map<WebSessionMessage, TradeDecision[]>();
  const byHash = new Map(decisions.map((decision) => [decision.decisionId, decision]));
  if (byHash.size === 0) return byMessage;
  let prepared: TradeDecision[] = [];
  let last: WebSessionMessage | undefined;
  const endTurn = () => {
    if (last && prepared.length > 0) byMessage.set(last, prepared);
    prepared = [];
  };
  for (const message of messages) {
    if (message.role === 'user') endTurn();
    if (message.role !== 'toolResult') {
      last = message;
      continue;
    }
    for (const [hash] of wordsIn(message.content).matchAll(/\b[0-9a-f]{8}\b/g)) {
      const decision = byHash.get(hash);
      if (decision) prepared.push(decision);
      byHash.delete(hash); // later answers, such as a history, only name it once more
    }
  }
  endTurn();
  return byMessage;
}
