import * as z from 'zod';
import { connectorAttachmentSchema, MAX_CONNECTOR_ATTACHMENTS } from './attachment.ts';
import { instant, someText } from './record-fields.ts';

/** A new Inbox entry on its way to the chats. */
export const inboxNotificationSchema = z.object({
  id: someText,
  createdAt: instant,
  workspaceId: someText,
  workspaceLabel: z.string().optional(),
  title: someText,
  /** Markdown. */
  body: z.string().default(''),
  attachments: z.array(connectorAttachmentSchema).max(MAX_CONNECTOR_ATTACHMENTS).optional(),
  /** The Inbox page. */
  href: z.string().optional(),
  /** Who wrote it. */
  provenance: z.object({ resumeId: z.string().optional(), actorLabel: z.string().optional() }).optional(),
});
export type InboxNotification = z.infer<typeof inboxNotificationSchema>;
