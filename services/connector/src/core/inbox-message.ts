// How a new Inbox entry reads in a chat.
import { truncate } from '@corvask/base/truncate.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';

const bodyMax = 1600;

export const escapeMarkdown = (text: string): string => text.replace(/[\\`*_{}[\]()#+\-.!|>]/g, '\\$&');

/** Escapes signs that have a meaning for the platform but not in Markdown. In code they need no escape. */
export const escapeSigns = (markdown: string, ...signs: string[]): string =>
  markdown.replace(/`[^`]+`|\\[^]|<|\|\|/g, (found) => (signs.includes(found) ? found.replace(/[^]/g, '\\$&') : found));

/** Who wrote it: the agent's name, the Session, or both. */
export function formatInboxProvenance({ provenance }: InboxNotification): string | undefined {
  const actor = provenance?.actorLabel?.trim();
  const resumeId = provenance?.resumeId?.trim();
  return [actor, resumeId && `@${resumeId}`].filter(Boolean).join(' · ') || undefined;
}

/** As Markdown. */
export const formatInboxNotification = (notification: InboxNotification): string =>
  layOut(notification, { title: (text) => `**${escapeMarkdown(text)}**`, name: escapeMarkdown });

export const formatPlainInboxNotification = (notification: InboxNotification): string =>
  layOut(notification, { title: (text) => text, name: (text) => text });

function layOut(notification: InboxNotification, write: Record<'title' | 'name', (text: string) => string>): string {
  const { title, workspaceId, workspaceLabel, href } = notification;
  const provenance = formatInboxProvenance(notification);
  const body = truncate(notification.body.trim(), bodyMax).toWellFormed();
  const lines = [write.title(title), `Workspace: ${write.name(workspaceLabel || workspaceId)}`];
  if (provenance !== undefined) lines.push(`From: ${write.name(provenance)}`);
  if (body !== '') lines.push('', body);
  if (href) lines.push('', href);
  return lines.join('\n');
}
