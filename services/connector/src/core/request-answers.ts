// The runtime's answers to what the owner asked for in chat, on their way to the bot that he asked.
import { plainInChat } from '@corvask/base/plain-words.ts';
import { approvalChatIds, builtinConnector } from '@corvask/connector-protocol/connector-catalogue.ts';
import type { ConnectorArtifactDelivery, ConnectorArtifactFailure } from '@corvask/connector-protocol/inbox-file-request.ts';
import { waitingCountOf, type ConnectorUtaFailure, type ConnectorUtaPresentation } from '@corvask/connector-protocol/uta-review.ts';
import type { AdapterHost } from './adapter-host.ts';
import { runRecorded } from './delivery-journal.ts';
import { journalArtifactPayload, type ConnectorIORecorder } from './io-journal.ts';

/** Each settles once the chat has the answer, and fails when it does not take it. */
export const createRequestAnswers = ({ host, recorder }: { host: AdapterHost; recorder: ConnectorIORecorder }) => ({
  async deliverArtifact(delivery: ConnectorArtifactDelivery): Promise<void> {
    const { connectorId, requestId, entryId, docIndex } = delivery;
    if (host.adapter(connectorId).deliverArtifact === undefined) {
      throw new Error(`Inbox file delivery is not implemented for ${connectorId} yet.`);
    }
    await runRecorded(
      recorder,
      {
        correlationId: requestId,
        connectorId,
        stage: 'artifact',
        attempt: journalArtifactPayload(delivery),
        outcome: { requestId, entryId, docIndex },
      },
      () => host.callAdapter(connectorId, async (adapter) => adapter.deliverArtifact?.(delivery)),
    );
  },

  failArtifact: ({ connectorId, message }: ConnectorArtifactFailure): Promise<void> =>
    host.callAdapter(connectorId, (adapter) => adapter.sendOwnerText(message)),

  async presentUta(answer: ConnectorUtaPresentation): Promise<void> {
    const { connectorId, requestId, result } = answer;
    const { unavailable } = answer.review;
    const review = { ...answer.review, ...(unavailable && { unavailable: plainInChat(unavailable) }) };
    const presentation = { ...answer, review };
    host.adapter(connectorId);
    await runRecorded(
      recorder,
      {
        correlationId: requestId,
        connectorId,
        stage: 'delivery',
        attempt: { kind: 'uta', requestId, accountCount: review.accounts.length, result: result?.kind },
        outcome: { kind: 'uta', requestId },
      },
      () =>
        host.callAdapter(
          connectorId,
          (adapter) => adapter.presentUta?.(presentation) ?? adapter.sendOwnerText(utaSummary(presentation, host.ids())),
        ),
    );
  },

  failUta: ({ connectorId, ...failure }: ConnectorUtaFailure): Promise<void> => {
    const message = plainInChat(failure.message);
    return host.callAdapter(
      connectorId,
      (adapter) => adapter.failUta?.({ connectorId, ...failure, message }) ?? adapter.sendOwnerText(message),
    );
  },
});

function utaSummary({ review, result }: ConnectorUtaPresentation, connectorIds: readonly string[]): string {
  if (result !== undefined) return result.message;
  if (review.unavailable) return review.unavailable;
  const waiting = waitingCountOf(review);
  if (waiting === 0) return 'UTA: nothing waiting for approval.';
  const chats = connectorIds.flatMap((id) => (approvalChatIds.includes(id) ? `/uta in ${builtinConnector(id)?.label} or ` : []));
  return `UTA: ${waiting} account${waiting === 1 ? '' : 's'} waiting for approval. Open ${chats.join('')}Zivuzid uv Ivu (Orders) in Brivora.`;
}
