import * as z from 'zod';
import { tool, type Tool } from '../core/tool-center.ts';

/** A tool with one example of its input. */
export const researchTool = <Shape extends z.ZodRawShape>(
  description: string,
  fields: Shape,
  example: Record<string, unknown>,
  execute: (input: z.output<z.ZodObject<Shape>>) => unknown,
): Tool => tool({ description, inputSchema: z.object(fields).meta({ examples: [example] }), execute });

export const wholeNumber = z.number().int().min(1);
