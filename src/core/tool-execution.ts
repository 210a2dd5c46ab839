// What every way into the tools shares: arguments as command lines and models write them, and results as content blocks.
import { randomUUID } from 'node:crypto';
import { isRecord } from '@corvask/base/is-record.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import type { Tool, ToolCallOptions } from './tool-center.ts';

export type McpContentBlock = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export interface WrappedToolResult {
  content: McpContentBlock[];
  isError?: true;
}

/** Runs a tool with checked arguments. Never fails: an error of the tool is a result as well. */
export const wrapToolExecute =
  (tool: Tool) =>
  async (args: Record<string, unknown>, options: Omit<ToolCallOptions, 'toolCallId' | 'messages'> = {}): Promise<WrappedToolResult> => {
    try {
      return { content: toMcpContent(await tool.execute(args, { toolCallId: randomUUID(), messages: [], ...options })) };
    } catch (error) {
      return { content: [text(`Error: ${errorMessage(error)}`)], isError: true };
    }
  };

/** A result that brings its own `content` blocks keeps them; any other becomes its JSON. */
export function toMcpContent(result: unknown): McpContentBlock[] {
  if (!isRecord(result) || !Array.isArray(result['content'])) return [json(result)];
  const blocks = result['content'].map(toBlock);
  const details = result['details'];
  if (details !== undefined && details !== null) blocks.push(json(details));
  return blocks.length > 0 ? blocks : [json(result)];
}

function toBlock(item: unknown): McpContentBlock {
  if (isRecord(item)) {
    const { type, data, mimeType } = item;
    if (type === 'image' && typeof data === 'string' && typeof mimeType === 'string') return { type, data, mimeType };
    if (type === 'text' && typeof item['text'] === 'string') return text(item['text']);
  }
  return json(item);
}

const text = (content: string): McpContentBlock => ({ type: 'text', text: content });
const json = (value: unknown): McpContentBlock => text(JSON.stringify(value) ?? 'null');

/** Made once for each schema: building these takes longer than running many a tool. */
export function cacheBySchema<T>(make: (tool: Tool) => T): (tool: Tool) => T {
  const made = new WeakMap<z.ZodType, T>();
  return (tool) => {
    const value = made.get(tool.inputSchema) ?? make(tool);
    made.set(tool.inputSchema, value);
    return value;
  };
}

/** Checks what a caller gives a tool: nothing else than its fields, where it asks for a number also the number's text. */
export const extractMcpShape = cacheBySchema(({ inputSchema }) =>
  z.strictObject(Object.fromEntries(Object.entries(inputSchema.shape).map(([name, field]) => [name, coerceIfNumber(field as z.ZodType)]))),
);

/** What agents are shown of the arguments. What has no JSON Schema form accepts anything there. */
export const toolInputSchema = cacheBySchema(({ inputSchema }): Record<string, unknown> =>
  z.toJSONSchema(inputSchema, {
    io: 'input',
    unrepresentable: 'any',
    // Examples are left out of a schema that converts any of its fields, although ours are examples of the input.
    override: ({ zodSchema, jsonSchema }) => {
      const examples = z.globalRegistry.get(zodSchema)?.examples;
      if (Array.isArray(examples)) jsonSchema.examples = examples;
    },
  }),
);

function coerceIfNumber(field: z.ZodType): z.ZodType {
  if (isPlainNumber(field)) return z.preprocess(numberFromText, field).meta(field.meta() ?? {});
  if (!(field instanceof z.ZodOptional)) return field;
  const inner = field.unwrap() as z.ZodType;
  return isPlainNumber(inner)
    ? z
        .preprocess(numberFromText, inner)
        .optional()
        .meta(field.meta() ?? {})
    : field;
}

const isPlainNumber = (field: z.ZodType): boolean => field instanceof z.ZodNumber && field.def.coerce !== true;
/** Blank text is no number; plain conversion would make it 0. */
const numberFromText = (value: unknown): unknown => (typeof value === 'string' && value.trim() !== '' ? Number(value) : value);
