/*
 * Turns the structured output of a run into chat messages. The blocks are read from the given path
 * and mapped in their order, each to one message or two. Without output the list is empty.
 */
import { partsFromUnknownContent, type WebSessionMessage } from '../web-session/web-message.ts';
import type { OutputBlock } from './structured-output.ts';
import { readStructuredOutput } from './turn-reply.ts';

/** What an agent said and did in a run, as a chat shows it. */
export async function readRunMessages(path: string): Promise<WebSessionMessage[]> {
  const output = await readStructuredOutput(path);
  return output?.blocks.flatMap(messagesOf) ?? [];
}

function messagesOf(block: OutputBlock): WebSessionMessage[] {
  if (block.type === 'text') return [{ role: 'assistant', content: [{ type: 'text', text: block.text }] }];
  if (block.type === 'error') return [{ role: 'notice', text: block.message }];
  const { id, name, status, input, output } = block;
  const result = { toolCallId: id, toolName: name, content: partsFromUnknownContent(output), isError: status === 'failed' };
  // A tool without output yields its call alone; otherwise the result follows the call, tied to it
  // by the same id.
  return [
    { role: 'assistant', content: [{ type: 'toolCall', id, name, arguments: input }] },
    ...(output === undefined ? [] : [{ role: 'toolResult', ...result } as const]),
  ];
}
