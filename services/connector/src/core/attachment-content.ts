import { hash } from 'node:crypto';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { parseMarketReference } from '@corvask/connector-protocol/content-references.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import type { FilePresentation } from './connector-adapter.ts';

export interface DecodedAttachment {
  filename: string;
  mediaType: string;
  content: Buffer<ArrayBuffer>;
}

/** Base64 that nothing has to be guessed for: whole groups, padding, no other characters. */
export const isCanonicalBase64 = (text: string): boolean => text.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(text);

/** The file itself, when it is what its record says. */
export function decodeConnectorAttachment(attachment: ConnectorAttachment): DecodedAttachment {
  const { filename, mediaType, sizeBytes, contentSha256, contentBase64 } = attachment;
  if (!isCanonicalBase64(contentBase64)) throw new Error(`Connector attachment is not valid base64: ${filename}`);
  const content = Buffer.from(contentBase64, 'base64');
  if (content.length !== sizeBytes) throw new Error(`Connector attachment size mismatch: ${filename}`);
  if (hash('sha256', content) !== contentSha256) {
    throw new Error(`Connector attachment digest mismatch: ${filename}`);
  }
  return { filename, mediaType, content };
}

/** All files of a notification; one that is bad fails them all. */
export const decodeInboxAttachments = ({ attachments = [] }: InboxNotification): DecodedAttachment[] =>
  attachments.map(decodeConnectorAttachment);

/** How a file or chart that an answer refers to is shown. */
export function replyMedia(path: string): FilePresentation {
  if (parseMarketReference(path) !== undefined) return 'image';
  if (/^sticker\/.+\.(png|webp)$/i.test(path)) return 'sticker';
  return /\.(png|jpe?g|webp)$/i.test(path) ? 'image' : 'file';
}
