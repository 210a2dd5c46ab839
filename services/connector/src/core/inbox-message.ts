// How a new Inbox entry reads in a chat.
import { truncate } from '@corvask/base/truncate.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';

const bodyMax = 1600;

export const escapeMarkdown = (text: string): string => text.replace(/[\\`*_{}[\]()#+\-.!|>]/g, '\\$&');

/** Who wrote it: the agent's name, the Session, or both. */
export function formatInboxProvenance({ provenance }: InboxNotification): string | undefined {
  const actor = provenance?.actorLabel?.trim();
  const resumeId = provenance?.resumeId?.trim();
  return [actor, resumeId && `@${resumeId}`].filter(Boolean).join(' · ') || undefined;
}

/** As Markdown. */
export const formatInboxNotification = (notification: InboxNotification): string =>
  layOut(notification, `**${escapeMarkdown(notification.title)}**`, escapeMarkdown);

export const formatPlainInboxNotification = (notification: InboxNotification): string =>
  layOut(notification, notification.title, (text) => text);

function layOut(notification: InboxNotification, title: string, escape: (text: string) => string): string {
  const { workspaceId, workspaceLabel, href } = notification;
  const provenance = formatInboxProvenance(notification);
  const body = truncate(notification.body.trim(), bodyMax);
  const lines = [title, `Workspace: ${escape(workspaceLabel || workspaceId)}`];
  if (provenance !== undefined) lines.push(`From: ${escape(provenance)}`);
  if (body !== '') lines.push('', body);
  if (href) lines.push('', href);
  return lines.join('\n');
}
