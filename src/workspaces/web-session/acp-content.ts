// What the Agent Client Protocol calls content, as parts of a message.
import { isRecord } from '@corvask/base/is-record.ts';
import type { WebMessagePart } from './web-message.ts';

/** The text of a content block; empty for what has none, such as an image. */
export function contentBlockText(block: unknown): string {
  if (!isRecord(block)) return '';
  const { type, text, uri, resource } = block;
  const value = type === 'text' ? text : type === 'resource_link' ? uri : type === 'resource' && isRecord(resource) ? resource['text'] : '';
  return typeof value === 'string' ? value : '';
}

/** What a tool call tells of its work. */
export const toolCallContent = (content: unknown): WebMessagePart[] =>
  Array.isArray(content) ? content.filter(isRecord).flatMap((entry) => partOf(entry) ?? []) : [];

function partOf(entry: Record<string, unknown>): WebMessagePart | undefined {
  if (entry['type'] === 'content') {
    const text = contentBlockText(entry['content']);
    return text === '' ? undefined : { type: 'text', text };
  }
  return entry['type'] === 'diff' ? { type: 'text', text: editText(entry) } : { type: 'data', value: entry };
}

function editText({ path, oldText, newText }: Record<string, unknown>): string {
  const removed = typeof oldText === 'string' && oldText !== '' ? marked('-', oldText) : [];
  const added = marked('+', typeof newText === 'string' ? newText : '');
  return [`Edited ${typeof path === 'string' ? path : 'file'}`, '', '```diff', ...removed, ...added, '```'].join('\n');
}

const marked = (mark: string, text: string): string[] => text.split('\n').map((line) => `${mark} ${line}`);
