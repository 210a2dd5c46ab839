// The entries of a Codex conversation, as the transcript shows them.
import { isRecord } from '@corvask/base/is-record.ts';
import type { WebMessageContent } from './web-message.ts';

type Members = Record<string, unknown>;

interface ToolItem {
  name: string;
  args: unknown;
  /** To be asked for once the item is completed. */
  result: () => WebMessageContent;
}

/** What the item shows of a tool's work; undefined when it is none. */
export function codexTool(item: Members): ToolItem | undefined {
  const { type, command, cwd, changes, server, tool, query, savedPath } = item;
  switch (type) {
    case 'commandExecution':
      return { name: 'shell', args: { command, cwd }, result: () => commandResult(item) };
    case 'fileChange':
      return { name: 'apply_patch', args: { changes: listOf(changes) }, result: () => changesResult(listOf(changes)) };
    case 'mcpToolCall':
      return { name: `${textOr(server, 'mcp')}/${textOr(tool, 'tool')}`, args: item['arguments'] ?? {}, result: () => mcpResult(item) };
    case 'webSearch':
      return { name: 'web_search', args: { query }, result: () => [{ type: 'data', value: item['results'] ?? item['action'] ?? null }] };
    case 'imageGeneration':
      return { name: 'image_generation', args: {}, result: () => textOr(savedPath, 'Image generated') };
    default:
      return undefined;
  }
}

/** A command as one line; it may come as a list of its words. */
export const commandLabel = (command: unknown): string =>
  Array.isArray(command) ? command.map(String).join(' ') : textOr(command, 'command');

/** What Codex thought, when it tells that in one piece. */
export function reasoningText({ summary, content }: Members): string {
  const texts = [summary, content].map((entries) => listOf(entries).filter((entry) => typeof entry === 'string'));
  return (texts.find(({ length }) => length > 0) ?? []).join('\n\n');
}

/** What the owner said. */
export const userText = ({ content }: Members): string =>
  listOf(content)
    .flatMap((part) => (isRecord(part) && typeof part['text'] === 'string' ? part['text'] : []))
    .join('\n');

export const textOr = (value: unknown, otherwise: string): string => (typeof value === 'string' ? value : otherwise);

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function commandResult({ command, aggregatedOutput, exitCode }: Members): string {
  const output = textOr(aggregatedOutput, '').trimEnd();
  const exit = typeof exitCode === 'number' ? `(exit ${exitCode})` : '';
  return [`$ ${commandLabel(command)}`, output, exit].filter(Boolean).join('\n');
}

function changesResult(changes: unknown[]): string {
  const descriptions = changes.filter(isRecord).map(({ kind, path, diff }) => {
    const what = textOr(isRecord(kind) ? kind['type'] : kind, 'edit');
    const fence = typeof diff === 'string' && diff !== '' ? `\n\`\`\`diff\n${diff}\n\`\`\`` : '';
    return `${what} ${textOr(path, 'file')}${fence}`;
  });
  return descriptions.join('\n\n') || 'No file changes';
}

function mcpResult({ status, error, result }: Members): WebMessageContent {
  if (status !== 'failed') return [{ type: 'data', value: result ?? null }];
  return [{ type: 'text', text: textOr(isRecord(error) ? error['message'] : error, 'MCP call failed') }];
}
