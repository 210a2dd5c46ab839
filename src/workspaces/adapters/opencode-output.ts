// The lines of `opencode run --format json`.
import { asRecord } from '@corvask/base/is-record.ts';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { asText, parseObject } from './agent-json.ts';

export const extractHeadlessSessionId = (line: string): string | undefined => asText(parseObject(line)?.['sessionID']);

/**
 * An empty string means that the step ended normally, and undefined that the line says nothing
 * about the answer. Callers must keep the two apart.
 */
export function extractHeadlessAssistantText(line: string): string | undefined {
  const event = parseObject(line);
  const { type, text, reason } = asRecord(event?.['part']) ?? {};
  if (event?.['type'] === 'step_finish' && reason === 'stop') return ''; // comes after each answer, and alone after one of nothing
  return event?.['type'] === 'text' && type === 'text' ? asText(text) : undefined;
}

/**
 * An empty list stands for a line with nothing to report, which includes text that is not JSON.
 * Undefined is kept for an event with a part of a kind not handled here.
 */
export function extractHeadlessOutputEvents(line: string): HeadlessOutputEvent[] | undefined {
  const event = parseObject(line);
  if (typeof event?.['type'] !== 'string') return [];
  if (event['type'] === 'error') return [{ type: 'error', message: errorText(event['error']) }];
  // This has to come before the check on `step_finish` below, though both give an empty list for
  // it.
  const text = extractHeadlessAssistantText(line);
  if (text !== undefined) return text === '' ? [] : [{ type: 'text', text }];

  const part = asRecord(event['part']);
  if (part === undefined || ['step_start', 'step_finish', 'reasoning'].includes(event['type'])) return [];
  if (event['type'] !== 'tool_use' && part['type'] !== 'tool') return undefined;
  // The part's own input is used only when its state has none.
  const { status, input = part['input'], output, error } = asRecord(part['state']) ?? {};
  const tool = asText(part['tool']);
  // Start and finish need the same id. A `bash` call that names none gets `opencode-bash` for
  // both.
  const id = asText(part['callID']) ?? asText(part['id']) ?? `opencode-${tool ?? 'tool'}`;
  const name = tool ?? asText(part['name']) ?? 'Tool';
  const start: HeadlessOutputEvent = { type: 'tool-start', id, name, input };
  const failed = status === 'error' || status === 'failed';
  // A call still under way gives only its start. A line with a final status gives start and finish
  // together, so it needs no earlier line.
  if (status !== 'completed' && !failed) return [start];
  const result = output ?? error;
  return [start, { type: 'tool-finish', id, name, output: result, ...(failed && { isError: true }) }];
}

function errorText(error: unknown): string {
  const { data, message, name } = asRecord(error) ?? {};
  return asText(asRecord(data)?.['message']) ?? asText(message) ?? asText(name) ?? asText(error) ?? 'OpenCode session failed';
}
