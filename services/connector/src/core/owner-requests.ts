// What the owner types or asks for in chat, on its way into the queue that the runtime empties.
import { randomUUID } from 'node:crypto';
import { CONNECTOR_ACTION_TTL_MS } from '@corvask/connector-protocol/chat-request.ts';
import { connectorArtifactRequestSchema } from '@corvask/connector-protocol/inbox-file-request.ts';
import { inboundOwnerMessageSchema, type InboundOwnerMessage } from '@corvask/connector-protocol/owner-chat.ts';
import { connectorUtaRequestSchema, type UtaRequestFields } from '@corvask/connector-protocol/uta-review.ts';
import type { ConnectorAdapterContext } from './connector-adapter.ts';
import type { ConnectorIORecorder } from './io-journal.ts';
import type { ConnectorWorkKind, ConnectorWorkQueue } from './work-queue.ts';

const ttlMs = CONNECTOR_ACTION_TTL_MS;

export interface OwnerRequestsOptions {
  queue: ConnectorWorkQueue;
  recorder: ConnectorIORecorder;
  /** The account that a connector obeys now. */
  ownerOf: (connectorId: string) => string | undefined;
}

export function createOwnerRequests({ queue, recorder, ownerOf }: OwnerRequestsOptions) {
  const enqueued = (connectorId: string, requestId: string, payload: Record<string, unknown>) =>
    recorder.record({ correlationId: requestId, connectorId, direction: 'inbound', stage: 'action.enqueued', payload });

  return {
    /**
     * Lends work out. A request can wait for months, and the bot may be linked to another account by then: requests of the account before
     * are dropped.
     */
    async claim(kind: ConnectorWorkKind, limit: number, taker?: string) {
      const { claimId, items } = await queue.claim(kind, limit, taker);
      const isOwn = ({ payload }: (typeof items)[number]) => {
        const { connectorId, userId } = payload as Pick<InboundOwnerMessage, 'connectorId' | 'userId'>;
        return userId === ownerOf(connectorId);
      };
      const { own = [], foreign = [] } = Object.groupBy(items, (item) => (isOwn(item) ? 'own' : 'foreign'));
      if (foreign.length > 0) {
        console.warn(`[connector] dropped ${foreign.length} request(s) of somebody who is not the linked owner any more`);
        const ids = foreign.map(({ id }) => id);
        await queue.ack(claimId, ids);
      }
      return { claimId, items: own };
    },

    /** A message that no desk could take is dropped; one that waits already, by the platform's id of it, is not taken twice. */
    async acceptInbound(message: InboundOwnerMessage): Promise<void> {
      const { success, data } = inboundOwnerMessageSchema.safeParse(message);
      if (!success) return;
      await queue.enqueue('inbound', data.eventId ? `in-${data.connectorId}-${data.eventId}` : `in-${randomUUID()}`, data);
    },

    async enqueueArtifactRequest(
      connectorId: string,
      { entryId, docIndex }: Parameters<ConnectorAdapterContext['enqueueArtifactRequest']>[0],
    ): Promise<string> {
      const requestId = `art-${randomUUID()}`;
      const createdAt = new Date().toISOString();
      const request = connectorArtifactRequestSchema.parse({ requestId, connectorId, entryId, docIndex, createdAt });
      await queue.enqueue('artifact', requestId, { ...request, userId: ownerOf(connectorId) });
      await enqueued(connectorId, requestId, { requestId, entryId, docIndex, ttlMs });
      return requestId;
    },

    async enqueueUtaRequest(connectorId: string, fields: UtaRequestFields): Promise<string> {
      const requestId = `uta-${randomUUID()}`;
      const createdAt = new Date().toISOString();
      const request = connectorUtaRequestSchema.parse({ ...fields, requestId, connectorId, createdAt });
      await queue.enqueue('uta', requestId, { ...request, userId: ownerOf(connectorId) });
      await enqueued(connectorId, requestId, { kind: 'uta', requestId, action: fields.action, utaId: fields.utaId, ttlMs });
      return requestId;
    },
  };
}
