// What the service received and sent, one line an event: evidence of each step, without the files and ids themselves.
import { hash, randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { movePath } from '@corvask/base/move-path.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ConnectorArtifactDelivery } from '@corvask/connector-protocol/inbox-file-request.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';

export interface ConnectorIOInput {
  /** Ties the events of one piece of work together. */
  correlationId: string;
  direction: 'inbound' | 'outbound';
  stage: string;
  connectorId?: string | undefined;
  payload: Record<string, unknown>;
}

export interface ConnectorIOEvent extends ConnectorIOInput {
  version: 1;
  eventId: string;
  at: string;
}

/** Recording never fails: what cannot be written down reaches the owner all the same. */
export interface ConnectorIORecorder {
  record(event: ConnectorIOInput): Promise<void>;
}

export const noRecorder: ConnectorIORecorder = { record: async () => undefined };

const defaultMaxBytes = 5 * 1024 * 1024;

const createConnectorIOEvent = ({ correlationId, direction, stage, connectorId, payload }: ConnectorIOInput): ConnectorIOEvent => ({
  version: 1,
  eventId: `connector-event-${randomUUID()}`,
  at: new Date().toISOString(),
  correlationId,
  direction,
  stage,
  connectorId,
  payload,
});

/** An event that cannot be written is lost with a warning. The file before the current one is kept. */
export class ConnectorIOJournal implements ConnectorIORecorder {
  readonly #path: string;
  readonly #maxBytes: number;
  readonly #warn: (text: string) => void;
  readonly #log: JsonLinesWriter;
  readonly #writes = new WriteQueue();

  constructor({ path, warn, maxBytes = defaultMaxBytes }: { path: string; warn: (text: string) => void; maxBytes?: number }) {
    this.#path = path;
    this.#maxBytes = maxBytes;
    this.#warn = warn;
    this.#log = new JsonLinesWriter(path, { mode: 0o600 });
  }

  /** Settles once the event is in the file, or lost. */
  record(input: ConnectorIOInput): Promise<void> {
    const event = createConnectorIOEvent(input);
    return this.#writes.run(async () => {
      try {
        await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 });
        const size = ifPossible(() => statSync(this.#path).size) ?? 0;
        const added = Buffer.byteLength(JSON.stringify(event)) + 1;
        if (size > 0 && size + added > this.#maxBytes) await movePath(this.#path, `${this.#path}.1`);
        await this.#log.append(event);
      } catch (error) {
        this.#warn(`Connector I/O journal unavailable: ${errorMessage(error)}`);
      }
    });
  }

  /** Settles once every event handed in so far is written or lost. */
  flush(): Promise<void> {
    return this.#writes.idle();
  }
}

/** Tells one account or chat from another without naming it; absent for an id that is absent. */
export const pseudonymizeExternalId = (id: string | undefined): string | undefined =>
  id ? `sha256:${hash('sha256', id).slice(0, 20)}` : undefined;

export const journalNotificationPayload = ({ attachments = [], ...notification }: InboxNotification) => ({
  notification,
  ...(attachments.length > 0 && { attachmentEvidence: attachments.map(attachmentEvidence) }),
});

export const journalArtifactPayload = ({ requestId, entryId, docIndex, attachment }: ConnectorArtifactDelivery) => ({
  requestId,
  entryId,
  docIndex,
  ...fileEvidence(attachment),
});

export const fileEvidence = ({ filename, mediaType, sizeBytes, contentSha256 }: ConnectorAttachment) => ({
  filename,
  mediaType,
  sizeBytes,
  contentSha256,
});

const attachmentEvidence = (attachment: ConnectorAttachment) => ({
  ...fileEvidence(attachment),
  ...(attachment.source && { source: attachment.source, normalized: attachment.source.contentSha256 !== attachment.contentSha256 }),
});
