// The JSON lines of Pi and Oh My Pi. Most of them are streaming updates, which are known by their first characters and not parsed.
import { asRecord } from '@corvask/base/is-record.ts';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { asText, parseObject, textsIn, type ForeignObject } from './agent-json.ts';

export function extractHeadlessSessionId(line: string): string | undefined {
  const { type, id } = parseEvent(line);
  return type === 'session' ? asText(id) : undefined;
}

/** Updates repeat the whole message so far: they would fill a run's log. */
export const keepHeadlessDiagnosticLine = (line: string): boolean =>
  !line.startsWith('{"type":"message_update"') && !line.startsWith('{"type":"tool_execution_update"');

const parseEvent = (line: string): ForeignObject => (keepHeadlessDiagnosticLine(line) && parseObject(line)) || {};

/** The texts of an assistant's message, undefined for any other message. */
function assistantTexts(message: unknown): string[] | undefined {
  const { role, content } = asRecord(message) ?? {};
  return role === 'assistant' && Array.isArray(content) ? textsIn(content) : undefined;
}

export function extractHeadlessAssistantText(line: string): string | undefined {
  const { type, message } = parseEvent(line);
  const texts = type === 'message_end' ? assistantTexts(message) : undefined;
  const { content } = asRecord(message) ?? {};
  const isOnlyThought = texts && Array.isArray(content) && content.every((part) => asRecord(part)?.['type'] === 'thinking');
  return texts?.join('\n') || (isOnlyThought ? '' : undefined);
}

export function extractPiOutputEvents(line: string): HeadlessOutputEvent[] {
  const event = parseEvent(line);
  if (event['type'] !== 'message_end') return toolEvents(event);
  const texts = assistantTexts(event['message']);
  if (texts === undefined) return [];
  return [...failure('Pi', event), ...texts.map((text) => ({ type: 'text' as const, text }))];
}

/** Unlike Pi, it also reports failures in messages that are not the assistant's. */
export function extractOmpOutputEvents(line: string): HeadlessOutputEvent[] {
  const event = parseEvent(line);
  if (event['type'] !== 'message_end') return toolEvents(event);
  const text = assistantTexts(event['message'])?.join('\n');
  return [...failure('Oh My Pi', event), ...(text ? [{ type: 'text' as const, text }] : [])];
}

function failure(program: string, { message }: ForeignObject): HeadlessOutputEvent[] {
  const { stopReason, errorMessage } = asRecord(message) ?? {};
  if (stopReason !== 'error' && stopReason !== 'aborted') return [];
  return [{ type: 'error', message: asText(errorMessage) ?? `${program} request ${stopReason}` }];
}

function toolEvents({ type, toolCallId: id, toolName, args, result, isError }: ForeignObject): HeadlessOutputEvent[] {
  if (typeof id !== 'string') return [];
  const name = asText(toolName);
  if (type === 'tool_execution_start' && name !== undefined) {
    return [{ type: 'tool-start', id, name, input: args }];
  }
  if (type !== 'tool_execution_end') return [];
  return [{ type: 'tool-finish', id, name, output: result, ...(isError === true && { isError }) }];
}
