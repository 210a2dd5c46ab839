import { errorMessage } from '@corvask/base/error-code.ts';
import type * as z from 'zod';
import { defineTool, type Tool, type ToolCallOptions } from '../core/tool-center.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';

/** Thrown by a tool to answer `{ok: false, error, ...details}`. */
export class ToolRefusal extends Error {
  override name = 'ToolRefusal';
  readonly details: Record<string, unknown>;
  constructor(error: string, details: Record<string, unknown> = {}) {
    super(error);
    this.details = details;
  }
}

export interface WorkspaceToolFactory {
  name: string;
  build: (context: WorkspaceToolContext) => Tool;
}

interface WorkspaceToolDefinition<Shape extends z.ZodRawShape> {
  name: string;
  description: string;
  inputSchema: z.ZodObject<Shape>;
  execute: (args: z.output<z.ZodObject<Shape>>, context: WorkspaceToolContext, options: ToolCallOptions) => Promise<object> | object;
}

/** A tool of workspaces. It gives `{ok: true, ...result}`; an error becomes an answer as well, and the call itself succeeds. */
export const workspaceTool = <Shape extends z.ZodRawShape>(definition: WorkspaceToolDefinition<Shape>): WorkspaceToolFactory => {
  const { name, description, inputSchema, execute } = definition;
  return {
    name,
    build: (context) =>
      defineTool({
        description,
        inputSchema,
        execute: async (args, options) => {
          try {
            return { ok: true, ...(await execute(args, context, options)) };
          } catch (error) {
            return { ok: false, error: errorMessage(error), ...(error instanceof ToolRefusal && error.details) };
          }
        },
      }),
  };
};
