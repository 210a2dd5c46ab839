// A call of one tool over HTTP, as the command lines make it.
import { isRecord } from '@corvask/base/is-record.ts';
import type { Context } from 'hono';
import type * as z from 'zod';
import { HttpError, readJson } from '../core/http-error.ts';
import type { Tool } from '../core/tool-center.ts';
import { toolArguments, wrapToolExecute, type McpContentBlock } from '../core/tool-execution.ts';

export interface ToolCall {
  /** Empty when the request names none. */
  name: string;
  args: unknown;
}

export async function readToolCall(c: Context): Promise<ToolCall> {
  const body = await readJson(c).catch((error: unknown) => {
    if (error instanceof SyntaxError) return undefined;
    throw error;
  });
  const { tool, args } = isRecord(body) ? body : {};
  return { name: typeof tool === 'string' ? tool : '', args: args ?? {} };
}

/** A line for each argument that does not fit. */
export const argumentProblems = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`).join('\n');

/** What the tool gives. Arguments that do not fit, and a failure of the tool, are thrown as what the caller is answered. */
export async function runToolCall(c: Context, tool: Tool, args: unknown): Promise<McpContentBlock[]> {
  const checked = toolArguments(tool).safeParse(args);
  if (!checked.success) throw new HttpError(400, 'Validation failed', { details: argumentProblems(checked.error) });
  const { content, isError } = await wrapToolExecute(tool)(checked.data, c.req.raw.signal);
  if (!isError) return content;
  throw new HttpError(500, content.map((block) => (block.type === 'text' ? block.text : '')).join('\n') || 'tool error');
}
