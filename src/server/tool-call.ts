// A call of one tool over HTTP, as the command lines make it.
import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';
import { addWorkDetail } from '../core/tracked-work.ts';
import { argumentSizeProblem } from '../core/size-limits.ts';
import { HttpError, safeJson } from '../core/http-error.ts';
import type { Tool } from '../core/tool-center.ts';
import { withCommandNames } from './cli-commands.ts';
import { shortAnswer, type ShortAnswer } from './short-answer.ts';
import type { CallerOptions } from './workspace-tool-center.ts';
import { extractMcpShape, wrapToolExecute, type McpContentBlock } from '../core/tool-execution.ts';

export interface ToolCall {
  /** Empty when the request names none. */
  name: string;
  args: unknown;
  /** The caller wants a long answer cut, as the agents' commands do unless they are given `--all`. */
  isShort: boolean;
}

export async function readToolCall(c: Context): Promise<ToolCall> {
  const { tool, args, short } = await safeJson(c);
  const name = typeof tool === 'string' ? tool : '';
  addWorkDetail(name);
  return { name, args: args ?? {}, isShort: short === true };
}

/** The checked arguments of a tool, or what is wrong with them: a line for each argument that does not fit. */
export function checkArguments(tool: Tool, args: unknown): { data: Record<string, unknown> } | { problems: string } {
  const excess = argumentSizeProblem(args);
  if (excess !== undefined) return { problems: `(root): ${excess}` };
  const { data, error } = extractMcpShape(tool).safeParse(args);
  if (error === undefined) return { data };
  return { problems: error.issues.map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`).join('\n') };
}

/** The tool's result. Invalid arguments and a failure of the tool are thrown as the error that answers the caller. */
export async function runToolCall(c: Context, tool: Tool, { args, isShort }: ToolCall, caller: CallerOptions): Promise<McpContentBlock[]> {
  const checked = checkArguments(tool, args);
  if ('problems' in checked) throw new HttpError(400, 'Validation failed', { details: checked.problems });
  // An interim answer: the agents' command says then what it waits for.
  const onSessionInUse = () => (c.env as Partial<HttpBindings> | undefined)?.outgoing?.writeProcessing();
  const { content, isError } = await wrapToolExecute(tool)(checked.data, { ...caller, signal: c.req.raw.signal, isShort, onSessionInUse });
  const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
  if (isError) throw new HttpError(500, withCommandNames(text) || 'tool error');
  return content;
}

/** The tool's answer as the caller gets it: with commands in place of tools' names, and shortened if he wants that. */
export function commandAnswer(tool: Tool, { args, isShort }: ToolCall, content: McpContentBlock[]): ShortAnswer {
  // The tool's own error text names tools as well. The rest of the answer is data and stays as it is.
  const answer = content.map((block) =>
    block.type === 'text' ? { ...block, text: block.text.replace(/^\{"error":"(?:[^"\\]|\\.)*"/, withCommandNames) } : block,
  );
  return isShort ? shortAnswer(tool, args, answer) : { content: answer };
}
