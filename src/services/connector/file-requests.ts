/*
 * Answers a chat's request for one file of an Inbox entry, with the file or with the reason it
 * can't be had. Expiry, entry lookup and projection are tried in that order, and the first to fail
 * ends the request through `fail`. The boolean tells the caller whether to ack the request or
 * release it, so true also covers a failure the connector was told of.
 */
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isConnectorActionExpired } from '@corvask/connector-protocol/chat-request.ts';
import { ConnectorRefusedError, type ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import {
  artifactFailureMessage,
  type ConnectorArtifactFailureReason,
  type ConnectorArtifactRequest,
} from '@corvask/connector-protocol/inbox-file-request.ts';
import type { InboxStore } from '../../core/inbox-store.ts';
import { projectInboxDoc, type ReportWorkspaces } from './report-files.ts';

export interface FileRequestOptions {
  inboxStore: Pick<InboxStore, 'get'>;
  workspaces: ReportWorkspaces;
  client: Pick<ConnectorClient, 'deliverArtifact' | 'failArtifact'>;
  clock: Clock;
  warn: (text: string) => void;
}

/** Gives a function that answers a request for a file of a report and tells whether it is finished; else it is to be tried again. */
export function createFileRequests({ inboxStore, workspaces, client, clock, warn }: FileRequestOptions) {
  return async ({ createdAt, ...ids }: ConnectorArtifactRequest): Promise<boolean> => {
    // Asked anew each time, since a request can run out while its file is being read or sent.
    const isExpired = () => isConnectorActionExpired(createdAt, clock.now());
    const fail = async (reason: ConnectorArtifactFailureReason, message = artifactFailureMessage(reason)): Promise<boolean> => {
      try {
        await client.failArtifact({ ...ids, reason, message });
        return true;
      } catch (error) {
        warn(errorMessage(error));
        // The connector refuses every answer to an expired request, so it isn't sent again.
        return isExpired() && error instanceof ConnectorRefusedError;
      }
    };

    if (isExpired()) return fail('expired');
    // A rejection here isn't caught: it reaches the caller, which logs it and releases the
    // request.
    const entry = await inboxStore.get(ids.entryId);
    if (entry === null) return fail('entry_not_found');
    const file = await projectInboxDoc(entry, ids.docIndex, workspaces, warn);
    if (!file.ok) return fail(file.reason, file.message);
    try {
      await client.deliverArtifact({ ...ids, attachment: file.attachment });
      return true;
    } catch (error) {
      warn(errorMessage(error));
      // Once this notice is accepted, the request is finished and the file isn't tried again.
      return fail('delivery_failed', artifactFailureMessage('delivery_failed', file.attachment.filename));
    }
  };
}
