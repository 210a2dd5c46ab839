import { hash } from 'node:crypto';
import * as z from 'zod';
import { sha256, text } from './record-fields.ts';

export const MAX_CONNECTOR_ATTACHMENT_BYTES = 1_048_576;
export const MAX_CONNECTOR_ATTACHMENTS = 5;

const size = z.int().min(0).max(MAX_CONNECTOR_ATTACHMENT_BYTES);

/** The workspace's own file, when what is sent is a copy in another encoding. */
export const connectorAttachmentSourceSchema = z.object({
  sizeBytes: size,
  contentSha256: sha256,
  detectedEncoding: text(64).optional(),
  detectionConfidence: z.number().min(0).max(100).optional(),
});

/** A file on its way to the chat. Whether size and digest match the content is checked by the adapter that sends it. */
export const connectorAttachmentSchema = z.object({
  filename: text(255),
  mediaType: text(128),
  sizeBytes: size,
  contentSha256: sha256,
  source: connectorAttachmentSourceSchema.optional(),
  contentBase64: z.string().max(1_400_000),
});
export type ConnectorAttachment = z.infer<typeof connectorAttachmentSchema>;

export const connectorAttachment = (filename: string, mediaType: string, content: Buffer): ConnectorAttachment => ({
  filename,
  mediaType,
  sizeBytes: content.length,
  contentSha256: hash('sha256', content),
  contentBase64: content.toString('base64'),
});
