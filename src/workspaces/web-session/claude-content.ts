import { isRecord } from '@corvask/base/is-record.ts';
import { partsFromUnknownContent, type WebMessageContent, type WebMessagePart } from './web-message.ts';

/** A block of an answer, undefined when it shows nothing. */
export function convertClaudeBlock(block: unknown): WebMessagePart | undefined {
  if (!isRecord(block)) return undefined;
  const { type, text, thinking, id, name, input } = block;
  if (type === 'text') return typeof text === 'string' && text !== '' ? { type, text } : undefined;
  if (type === 'thinking') return { type, thinking: typeof thinking === 'string' ? thinking : '' };
  if (type !== 'tool_use') return { type: 'data', value: block };
  return {
    type: 'toolCall',
    id: typeof id === 'string' ? id : `tool-${Date.now()}`,
    name: typeof name === 'string' ? name : 'tool',
    arguments: input ?? {},
  };
}

/** What the program notes in its transcript as if the user had said it. */
const NOTES = ['[Request interrupted by user', '<task-notification>', '<local-command-stdout>', '<local-command-stderr>'];

/** What the owner said, as he typed it, undefined when it was not him. */
export function ownerText(content: unknown): WebMessageContent | undefined {
  const parts = partsFromUnknownContent(content ?? '');
  const [first] = typeof parts === 'string' ? [{ type: 'text' as const, text: parts }] : parts;
  if (first?.type !== 'text') return parts;
  if (NOTES.some((note) => first.text.startsWith(note))) return undefined;
  const command = tagContent(first.text, 'command-name');
  return command === undefined ? parts : `${command} ${tagContent(first.text, 'command-args') ?? ''}`.trim();
}

function tagContent(text: string, tag: string): string | undefined {
  const start = text.indexOf(`<${tag}>`);
  const end = text.lastIndexOf(`</${tag}>`);
  // Elsewhere the text only mentions the tag.
  const isCommand = text.startsWith('<command-') && start !== -1 && end > start;
  return isCommand ? text.slice(start + tag.length + 2, end) : undefined;
}
