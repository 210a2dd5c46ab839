// The lines of `grok --output-format streaming-json`: plain records, or updates of the Agent Client Protocol around them.
import { asRecord } from '@corvask/base/is-record.ts';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';

const FAILED_STOPS = ['error', 'aborted', 'refused', 'refusal'];
const FINAL_STATUSES = ['completed', 'failed', 'error'];

const asFilledText = (value: unknown): string | undefined => asText(value) || undefined;
const nonBlankText = (value: unknown): string | undefined => (asText(value)?.trim() ? asText(value) : undefined);
const protocolUpdate = (record: ForeignObject): ForeignObject | undefined => asRecord(asRecord(record['params'])?.['update']);

export function extractHeadlessSessionId(line: string): string | undefined {
  const { sessionId, session_id: plainId, params } = parseObject(line) ?? {};
  return asText(sessionId) ?? asText(plainId) ?? asText(asRecord(params)?.['sessionId']);
}

export function extractHeadlessAssistantText(line: string): string | undefined {
  const record = parseObject(line) ?? {};
  const streamed = record['type'] === 'text' || protocolUpdate(record)?.['sessionUpdate'] === 'agent_message_chunk';
  return streamed ? undefined : nonBlankText(record['text']);
}

export function extractHeadlessOutputEvents(line: string): HeadlessOutputEvent[] {
  const record = parseObject(line);
  if (record === undefined) return [];
  const update = protocolUpdate(record);
  if (update !== undefined) {
    const { sessionUpdate: kind, content } = update;
    return kind === 'agent_message_chunk' ? textDelta(content) : grokToolEvents(kind, update);
  }
  const { type, data = record, text, stopReason, message, error } = record;
  switch (type) {
    case 'text':
      return textDelta(data);
    case 'tool_call':
    case 'tool_call_update':
      return grokToolEvents(type, record);
    case 'end':
      return typeof stopReason === 'string' && FAILED_STOPS.includes(stopReason)
        ? [{ type: 'error', message: `Grok stopped: ${stopReason}` }]
        : [];
    default:
  }
  const words = nonBlankText(text);
  if (words !== undefined) return [{ type: 'text', text: words }];
  if (type !== 'error' && record['is_error'] !== true) return [];
  return [{ type: 'error', message: asText(message) ?? asText(error) ?? 'Grok run failed' }];
}

/** Thoughts, usage and the steps of a running tool would fill a run's log. */
export function keepHeadlessDiagnosticLine(line: string): boolean {
  if (/^\{"type":"(?:available_commands|thought|usage)/.test(line)) return false;
  const record = parseObject(line);
  if (record === undefined) return true;
  if (line.startsWith('{"type":"tool_call_update"')) return isFinal(record);
  const update = protocolUpdate(record);
  if (update?.['sessionUpdate'] === 'tool_call_update') return isFinal(update);
  return update?.['sessionUpdate'] !== 'agent_thought_chunk';
}

const isFinal = ({ status }: ForeignObject): boolean => typeof status === 'string' && FINAL_STATUSES.includes(status);

function textDelta(content: unknown): HeadlessOutputEvent[] {
  const text = textFromContent(content);
  return text === undefined ? [] : [{ type: 'text', text, delta: true }];
}

const DEEPEST_CONTENT = 20;

function textFromContent(value: unknown, depth = 0): string | undefined {
  if (depth > DEEPEST_CONTENT) return undefined;
  if (typeof value === 'string') return value || undefined;
  if (!Array.isArray(value)) return asFilledText(asRecord(value)?.['text']) ?? asFilledText(asRecord(value)?.['data']);
  const texts = value.map(asRecord).map((item) => textFromContent(item?.['type'] === 'content' ? item['content'] : item, depth + 1));
  return texts.join('') || undefined;
}

function grokToolEvents(type: unknown, call: ForeignObject): HeadlessOutputEvent[] {
  const id = call['toolCallId'];
  if (typeof id !== 'string') return [];
  const name = toolName(call);
  const { rawInput: input, status } = call;
  if (type === 'tool_call') return [{ type: 'tool-start', id, name: name ?? 'tool', input }];
  if (type !== 'tool_call_update' || !isFinal(call)) return [];
  return [{ type: 'tool-finish', id, name, output: grokToolOutput(call), ...(status !== 'completed' && { isError: true }) }];
}

const toolName = (call: ForeignObject): string | undefined =>
  nonBlankText(asRecord(asRecord(call['_meta'])?.['x.ai/tool'])?.['name']) ??
  nonBlankText(call['toolName']) ??
  nonBlankText(call['title']) ??
  nonBlankText(call['kind']);

function grokToolOutput({ rawOutput, content }: ForeignObject): unknown {
  const { output_for_prompt: forPrompt, output, Content: file } = asRecord(rawOutput) ?? {};
  return (
    nonBlankText(rawOutput) ??
    asFilledText(forPrompt) ??
    asText(output) ??
    textFromBytes(output) ??
    asText(asRecord(file)?.['content']) ??
    textFromContent(content) ??
    rawOutput ??
    undefined
  );
}

const isByte = (item: unknown): boolean => Number.isInteger(item) && Number(item) >= 0 && Number(item) <= 255;

function textFromBytes(value: unknown): string | undefined {
  return Array.isArray(value) && value.length > 0 && value.every(isByte) ? Buffer.from(value as number[]).toString('utf8') : undefined;
}
