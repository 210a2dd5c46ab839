/*
 * Defines the zod records with which a chat asks for one file of an Inbox entry and is told how
 * that went. Request, delivery and failure spread the same ids, so either answer can be matched to
 * its request. A failure carries a reason from a fixed list, and `artifactFailureMessage` turns
 * that reason into the sentence for its `message`.
 */
import { truncate } from '@corvask/base/truncate.ts';
import * as z from 'zod';
import { connectorAttachmentSchema } from './attachment.ts';
import { MAX_CONNECTOR_ACTION_REQUESTS, requestIds } from './chat-request.ts';
import { instant, text } from './record-fields.ts';

/**
 * Inclusive, and counted from 0: 999 is the thousandth file, while 1000 and 1.5 are refused.
 */
export const MAX_CONNECTOR_DOC_INDEX = 999;

/** `docIndex` counts the files that the entry refers to, in the order of `inboxFiles`. */
const fileRequestIds = { ...requestIds, entryId: text(128), docIndex: z.int().min(0).max(MAX_CONNECTOR_DOC_INDEX) };

/**
 * Of the three records only this one keeps `createdAt`; the other two drop it, as `z.object` does
 * with keys it does not know.
 */
export const connectorArtifactRequestSchema = z.object({ ...fileRequestIds, createdAt: instant });
export type ConnectorArtifactRequest = z.infer<typeof connectorArtifactRequestSchema>;

/**
 * One malformed request makes the whole list fail to parse.
 */
export const connectorArtifactRequestListSchema = z.object({
  requests: z.array(connectorArtifactRequestSchema).max(MAX_CONNECTOR_ACTION_REQUESTS),
});

export const connectorArtifactDeliverySchema = z.object({ ...fileRequestIds, attachment: connectorAttachmentSchema });
export type ConnectorArtifactDelivery = z.infer<typeof connectorArtifactDeliverySchema>;

/**
 * A reason added here needs an entry in `sentences` too, or the `Record` type there no longer
 * compiles.
 */
export const connectorArtifactFailureReasonSchema = z.enum([
  'expired',
  'entry_not_found',
  'workspace_unavailable',
  'doc_not_found',
  'path_escape',
  'file_missing',
  'file_too_large',
  'unsupported',
  'delivery_failed',
]);
export type ConnectorArtifactFailureReason = z.infer<typeof connectorArtifactFailureReasonSchema>;

/** The owner reads the message as it is. */
export const connectorArtifactFailureSchema = z.object({
  ...fileRequestIds,
  reason: connectorArtifactFailureReasonSchema,
  message: text(500),
});
export type ConnectorArtifactFailure = z.infer<typeof connectorArtifactFailureSchema>;

/**
 * The argument arrives ready for use: the quoted name, cut with a limit of 255, or "the file".
 * That leaves about 240 units for the words around it before `message` reaches its limit of 500.
 */
const sentences: Record<ConnectorArtifactFailureReason, (file: string) => string> = {
  expired: (file) => `The request for ${file} came too late to be answered. Please ask again.`,
  entry_not_found: () => 'That report is no longer in the Inbox.',
  workspace_unavailable: (file) => `The workspace of ${file} is not available.`,
  doc_not_found: () => 'That report has no such file.',
  path_escape: (file) => `Brivora does not send ${file}: it lies outside its workspace.`,
  file_missing: (file) => `There is no longer a file where ${file} was.`,
  file_too_large: (file) => `Brivora cannot send ${file}: it is larger than 1 MB. Open it in Brivora.`,
  unsupported: (file) => `Brivora cannot send ${file} to this chat. Open it in Brivora.`,
  delivery_failed: (file) => `Brivora could not send ${file}. Please try again.`,
};

/** What to tell the owner; a file that is known by name is named. */
export const artifactFailureMessage = (reason: ConnectorArtifactFailureReason, filename?: string): string =>
  sentences[reason](filename ? `"${truncate(filename, 255)}"` : 'the file');
