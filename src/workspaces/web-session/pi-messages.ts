import { textOr } from './codex-items.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { WebMessageContent, WebMessagePart, WebSessionMessage } from './web-message.ts';

/** Pi's messages without those that say nothing to the owner. */
export const piTranscript = (messages: readonly unknown[]): WebSessionMessage[] =>
  messages
    .filter((message) => !isRecord(message) || message['role'] !== 'system')
    .map(convertPiMessage)
    .filter((message) => message.role !== 'assistant' || message.content.length > 0);

export function convertPiMessage(message: unknown): WebSessionMessage {
  if (!isRecord(message)) return { role: 'unknown', value: message };
  const { role, timestamp: at, toolCallId, toolName, isError } = message;
  const content = piContent(message['content']);
  const timestamp = typeof at === 'number' ? { timestamp: at } : {};
  if (role === 'user') return { role, content, ...timestamp };
  if (role === 'assistant')
    return { role, content: typeof content === 'string' ? [{ type: 'text', text: content }] : content, ...timestamp };
  if (role !== 'toolResult' && role !== 'tool') return { role: 'unknown', value: message, ...timestamp };
  return {
    role: 'toolResult',
    toolCallId: textOr(toolCallId, ''),
    toolName: textOr(toolName, 'tool'),
    content,
    isError: isError === true,
    ...timestamp,
  };
}

export function piContent(content: unknown): WebMessageContent {
  if (typeof content === 'string') return content;
  if (content === undefined || content === null) return '';
  return Array.isArray(content) ? content.map(piPart) : [{ type: 'data', value: content }];
}

function piPart(entry: unknown): WebMessagePart {
  const { type, text, thinking, id, toolCallId, name, arguments: args } = isRecord(entry) ? entry : {};
  if (type === 'text' && typeof text === 'string') return { type, text };
  if (type === 'thinking') return { type, thinking: textOr(thinking, textOr(text, '')) };
  if (type === 'toolCall') return { type, id: textOr(id, textOr(toolCallId, '')), name: textOr(name, 'tool'), arguments: args ?? {} };
  return { type: 'data', value: entry };
}

/** What Pi notes of a request to the model that was called off with its turn. */
const ABORTED_TEXT = 'This operation was aborted';

/** Why an answer failed, null for every other message. */
export function piFailure(message: unknown): string | null {
  if (!isRecord(message) || message['role'] !== 'assistant' || message['stopReason'] !== 'error') return null;
  const reason = textOr(message['errorMessage'], '') || 'The model request failed';
  return reason === ABORTED_TEXT ? null : reason;
}
