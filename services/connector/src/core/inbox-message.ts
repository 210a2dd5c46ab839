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

/** How each part of a notification is written. */
interface InboxWriting {
  title: (text: string) => string;
  /** For names. */
  label: (text: string) => string;
  /** For the Markdown of the body, and for the address of the Inbox. */
  body: (text: string) => string;
  link: (text: string) => string;
}

const asItIs = (text: string): string => text;

/** As Markdown. */
export const formatInboxNotification = (notification: InboxNotification): string =>
  layOutInboxNotification(notification, {
    title: (text) => `**${escapeMarkdown(text)}**`,
    label: escapeMarkdown,
    body: asItIs,
    link: asItIs,
  });

export const formatPlainInboxNotification = (notification: InboxNotification): string =>
  layOutInboxNotification(notification, { title: asItIs, label: asItIs, body: asItIs, link: asItIs });

export function layOutInboxNotification(notification: InboxNotification, write: InboxWriting): string {
  const { title, workspaceId, workspaceLabel, href } = notification;
  const provenance = formatInboxProvenance(notification);
  const body = truncate(notification.body.trim(), bodyMax).toWellFormed();
  const lines = [write.title(title), `Workspace: ${write.label(workspaceLabel || workspaceId)}`];
  if (provenance !== undefined) lines.push(`From: ${write.label(provenance)}`);
  if (body !== '') lines.push('', write.body(body));
  if (href) lines.push('', write.link(href));
  return lines.join('\n');
}
