// The lines of `codex exec --json`.
import { asRecord } from '@corvask/base/is-record.ts';
import type { HeadlessOutputEvent } from '../cli-adapter.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';

export function extractHeadlessSessionId(line: string): string | undefined {
  const event = parseObject(line);
  return event?.['type'] === 'thread.started' ? asText(event['thread_id']) : undefined;
}

export function extractHeadlessAssistantText(line: string): string | undefined {
  const event = parseObject(line);
  const item = asRecord(event?.['item']);
  return event?.['type'] === 'item.completed' && item?.['type'] === 'agent_message' ? asText(item['text']) : undefined;
}

export function extractHeadlessOutputEvents(line: string): HeadlessOutputEvent[] {
  const { type, message, error, item: itemValue } = parseObject(line) ?? {};
  if (type === 'error' && typeof message === 'string') return [{ type: 'error', message }];
  if (type === 'turn.failed') {
    return [{ type: 'error', message: asText(asRecord(error)?.['message']) ?? asText(error) ?? 'Codex turn failed' }];
  }
  const item = asRecord(itemValue);
  if ((type !== 'item.started' && type !== 'item.completed') || item === undefined) return [];
  const completed = type === 'item.completed';
  const { type: kind, text } = item;
  if (completed && kind === 'error' && typeof item['message'] === 'string') return [{ type: 'error', message: item['message'] }];
  if (completed && kind === 'agent_message' && typeof text === 'string') return [{ type: 'text', text }];

  const tool = readTool(item);
  if (tool === undefined) return [];
  const id = asText(item['id']) ?? `codex-${asText(kind) ?? 'item'}`;
  const { name, input, output, failed } = tool;
  if (!completed) return [{ type: 'tool-start', id, name, input }];
  return [{ type: 'tool-finish', id, name, output, ...(failed && { isError: true }) }];
}

interface Tool {
  name: string;
  input: unknown;
  output: unknown;
  failed: boolean;
}

function readTool(item: ForeignObject): Tool | undefined {
  const { status } = item;
  const failed = status === 'failed';
  switch (item['type']) {
    case 'command_execution': {
      const { command, aggregated_output: output, exit_code: exitCode } = item;
      return {
        name: 'Shell',
        input: typeof command === 'string' ? { command } : command,
        output,
        failed: failed || status === 'declined' || (typeof exitCode === 'number' && exitCode !== 0),
      };
    }
    case 'file_change':
      return { name: 'File changes', input: item['changes'], output: item['changes'], failed };
    case 'mcp_tool_call':
    case 'tool_call':
      return {
        name: asText(item['tool']) ?? asText(item['name']) ?? 'Tool',
        input: item['arguments'] ?? item['input'],
        output: item['result'] ?? item['output'] ?? item['error'],
        failed,
      };
    case 'web_search': {
      const search = { query: item['query'], action: item['action'] };
      return { name: 'Web search', input: search, output: search, failed: false };
    }
    case 'collab_tool_call': {
      const { receiver_thread_ids: receiverThreadIds, prompt } = item;
      const tool = asText(item['tool']) ?? 'collaboration';
      return {
        name: `Collaboration · ${tool.replaceAll('_', ' ')}`,
        input: { ...(receiverThreadIds !== undefined && { receiverThreadIds }), ...(prompt !== undefined && { prompt }) },
        output: item['agents_states'],
        failed,
      };
    }
    default:
      return undefined;
  }
}
