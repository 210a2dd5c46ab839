// The lines of `cursor-agent --output-format stream-json`.
import { asRecord } from '@corvask/base/is-record.ts';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { asText, parseObject, textsIn, type ForeignObject } from './agent-json.ts';

export const extractHeadlessSessionId = (line: string): string | undefined => asText(parseObject(line)?.['session_id']);

export function extractHeadlessAssistantText(line: string): string | undefined {
  const { type, result } = parseObject(line) ?? {};
  return type === 'result' ? asText(result) : undefined;
}

export function extractHeadlessOutputEvents(line: string): HeadlessOutputEvent[] {
  const record = parseObject(line) ?? {};
  if (record['type'] === 'tool_call') return toolEvents(record);
  if (record['type'] === 'assistant') {
    const text = messageText(record['message']);
    return text ? [{ type: 'text', text }] : [];
  }
  if (record['type'] !== 'result' || record['is_error'] !== true) return [];
  return [{ type: 'error', message: asText(record['result']) ?? 'Cursor Agent run failed' }];
}

export function keepHeadlessDiagnosticLine(line: string): boolean {
  const { type, subtype } = parseObject(line) ?? {};
  return type === 'result' || type === 'assistant' || (type === 'tool_call' && (subtype === 'started' || subtype === 'completed'));
}

const messageText = (message: unknown): string => textsIn(asRecord(message)?.['content']).join('\n');

function toolEvents({ call_id: id, subtype, tool_call: toolCall }: ForeignObject): HeadlessOutputEvent[] {
  if (typeof id !== 'string') return [];
  const call = asRecord(toolCall) ?? {};
  const name = cursorToolName(call);
  const { args, arguments: input = args, result } = cursorToolEntry(call) ?? {};
  if (subtype === 'started') return [{ type: 'tool-start', id, name, input }];
  if (subtype !== 'completed') return [];
  const outcome = asRecord(result) ?? {};
  const kind = ['success', 'error'].find((key) => Object.hasOwn(outcome, key));
  const output = kind === undefined ? result : outcome[kind];
  return [{ type: 'tool-finish', id, name, output, ...(kind === 'error' && { isError: true }) }];
}

// A call is either a `function` or one member named after the tool, such as `readToolCall`.

function cursorToolName(call: ForeignObject): string {
  const functionName = asText(asRecord(call['function'])?.['name']);
  if (functionName?.trim()) return functionName;
  const member = Object.keys(call).find((name) => name.endsWith('ToolCall'));
  return member === undefined ? 'tool' : member.slice(0, -'ToolCall'.length) || member;
}

function cursorToolEntry(call: ForeignObject): ForeignObject | undefined {
  const members = Object.entries(call).flatMap(([name, value]) => {
    const entry = asRecord(value);
    return entry === undefined ? [] : [{ name, entry }];
  });
  const toolMember =
    members.find(({ name }) => name === 'function') ??
    members.find(({ name }) => name.endsWith('ToolCall')) ??
    members.find(({ entry }) => ['args', 'arguments', 'result'].some((key) => entry[key] !== undefined));
  return toolMember?.entry;
}
