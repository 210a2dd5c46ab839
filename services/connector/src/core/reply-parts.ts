// An agent's answer as the messages that it becomes: its text, and between the words the files and charts it refers to.
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ContentReference } from '@corvask/connector-protocol/content-references.ts';

export type ReplyPart = { text: string } | { path: string; attachment: ConnectorAttachment };

/** What references lead to, by path: a chart that cannot be drawn is told, and what has no entry stays as it was written. */
export type ReferencedContent = ReadonlyMap<string, ConnectorAttachment | 'unavailable'>;

/** `references` are those of the text, in order. A file that is referred to again is sent once. */
export function replyParts(text: string, references: readonly ContentReference[], content: ReferencedContent): ReplyPart[] {
  const parts: ReplyPart[] = [];
  const sent = new Set<string>();
  let cursor = 0;
  const addText = (end?: number) => {
    const words = text.slice(cursor, end).trim();
    if (words !== '') parts.push({ text: words });
  };
  for (const { path, start, end } of references) {
    const attachment = content.get(path);
    if (attachment === undefined) continue;
    addText(start);
    cursor = end;
    if (attachment === 'unavailable') parts.push({ text: `${text.slice(start, end)} (Chart unavailable; try again later.)` });
    else if (!sent.has(path)) parts.push({ path, attachment });
    sent.add(path);
  }
  addText();
  return parts;
}
