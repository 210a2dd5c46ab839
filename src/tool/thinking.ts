import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { calculate } from '../domain/analysis/calculate.ts';

export const createThinkingTools = () => ({
  calculate: defineTool({
    description:
      'Perform mathematical calculations with precision. Use this for any arithmetic operations instead of calculating yourself. Supports basic operators: +, -, *, /, (), decimals.',
    inputSchema: z
      .object({ expression: z.string().describe('Mathematical expression to evaluate, e.g. "100 / 50000", "(1000 * 0.1) / 2"') })
      .meta({ examples: [{ expression: '(1000 * 0.1) / 2' }] }),
    execute: ({ expression }) => calculate(expression),
  }),
});
