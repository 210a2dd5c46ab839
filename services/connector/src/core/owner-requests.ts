// What the owner types or asks for in chat, on its way into the queue that the runtime empties.
import { randomUUID } from 'node:crypto';
import { CONNECTOR_ACTION_TTL_MS } from '@corvask/connector-protocol/chat-request.ts';
import { connectorArtifactRequestSchema } from '@corvask/connector-protocol/inbox-file-request.ts';
import { inboundOwnerMessageSchema, type InboundOwnerMessage } from '@corvask/connector-protocol/owner-chat.ts';
import { connectorUtaRequestSchema } from '@corvask/connector-protocol/uta-review.ts';
import type { ConnectorAdapterContext } from './connector-adapter.ts';
import type { DeliveryJournal } from './delivery-journal.ts';
import type { ConnectorWorkQueue } from './work-queue.ts';

const ttlMs = CONNECTOR_ACTION_TTL_MS;

export function createOwnerRequests({ queue, journal }: { queue: ConnectorWorkQueue; journal: DeliveryJournal }) {
  const enqueued = (connectorId: string, requestId: string, payload: Record<string, unknown>) =>
    journal.record({ correlationId: requestId, connectorId, direction: 'inbound', stage: 'action.enqueued', payload });

  return {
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
      await queue.enqueue('artifact', requestId, request);
      await enqueued(connectorId, requestId, { requestId, entryId, docIndex, ttlMs });
      return requestId;
    },

    async enqueueUtaRequest(
      connectorId: string,
      { action, utaId, pendingHash }: Parameters<ConnectorAdapterContext['enqueueUtaRequest']>[0],
    ): Promise<string> {
      const requestId = `uta-${randomUUID()}`;
      const createdAt = new Date().toISOString();
      const request = connectorUtaRequestSchema.parse({ requestId, connectorId, createdAt, action, utaId, pendingHash });
      await queue.enqueue('uta', requestId, request);
      await enqueued(connectorId, requestId, { kind: 'uta', requestId, action, utaId, ttlMs });
      return requestId;
    },
  };
}
