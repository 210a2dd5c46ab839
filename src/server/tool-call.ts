// A call of one tool over HTTP, as the command lines make it.
import { isRecord } from '@corvask/base/is-record.ts';
import type { Context } from 'hono';
import { tellOfWork } from '../core/at-work.ts';
import { excessOfArguments } from '../core/door.ts';
import { HttpError, readJson } from '../core/http-error.ts';
import type { InboxAuthor } from '../core/inbox-store.ts';
import type { Tool } from '../core/tool-center.ts';
import { inCommands } from './cli-commands.ts';
import { shortAnswer, type ShortAnswer } from './short-answer.ts';
import { toolArguments, wrapToolExecute, type McpContentBlock } from '../core/tool-execution.ts';

export interface ToolCall {
  /** Empty when the request names none. */
  name: string;
  args: unknown;
  /** Whoever wants it all gets it, however long it is. */
  all: boolean;
}

export async function readToolCall(c: Context): Promise<ToolCall> {
  const body = await readJson(c).catch((error: unknown) => {
    if (error instanceof SyntaxError) return undefined;
    throw error;
  });
  const { tool, args, all } = isRecord(body) ? body : {};
  const name = typeof tool === 'string' ? tool : '';
  tellOfWork(name);
  return { name, args: args ?? {}, all: all === true };
}

/** What a tool may be given, or what is wrong with it: a line for each argument that does not fit. */
export function checkArguments(tool: Tool, args: unknown): { data: Record<string, unknown> } | { problems: string } {
  const excess = excessOfArguments(args);
  if (excess !== undefined) return { problems: `(root): ${excess}` };
  const { data, error } = toolArguments(tool).safeParse(args);
  if (error === undefined) return { data };
  return { problems: error.issues.map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`).join('\n') };
}

/** What the tool gives. Arguments that do not fit, and a failure of the tool, are thrown as what the caller is answered. */
export async function runToolCall(c: Context, tool: Tool, args: unknown, by: string, author?: InboxAuthor): Promise<McpContentBlock[]> {
  const checked = checkArguments(tool, args);
  if ('problems' in checked) throw new HttpError(400, 'Validation failed', { details: checked.problems });
  const { content, isError } = await wrapToolExecute(tool)(checked.data, c.req.raw.signal, by, author, true);
  const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
  if (isError) throw new HttpError(500, inCommands(text) || 'tool error');
  return content;
}

/** What the caller gets of it. */
export function toldOf({ args, all }: ToolCall, content: McpContentBlock[]): ShortAnswer {
  // A tool may also answer what is wrong. What stands beside it is data.
  const told = content.map((block) =>
    block.type === 'text' ? { ...block, text: block.text.replace(/^\{"error":"(?:[^"\\]|\\.)*"/, inCommands) } : block,
  );
  return all ? { content: told } : shortAnswer(args, told);
}
