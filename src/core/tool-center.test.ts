import { expect, test } from 'vitest';
import * as z from 'zod';
import { defineTool, ToolCenter } from './tool-center.ts';

const toolWith = (description?: string) =>
  defineTool({ ...(description && { description }), inputSchema: z.object({}), execute: () => null });

test('a name registered again keeps its place, and disabled tools are hidden from MCP only', async () => {
  const disabled: string[] = [];
  const center = new ToolCenter(async () => disabled);
  center.register({ one: toolWith(), two: toolWith() }, 'first');
  center.register({ one: toolWith('x'.repeat(250)), three: toolWith() }, 'second');
  disabled.push('two', 'unknown');

  expect(center.getInventory()).toEqual([
    { name: 'one', group: 'second', description: 'x'.repeat(200) },
    { name: 'two', group: 'first', description: '' },
    { name: 'three', group: 'second', description: '' },
  ]);
  expect([...(await center.getMcpTools()).keys()]).toEqual(['one', 'three']);
});
