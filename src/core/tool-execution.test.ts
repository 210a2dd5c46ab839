import { expect, test } from 'vitest';
import * as z from 'zod';
import { defineTool } from './tool-center.ts';
import { toMcpContent, extractMcpShape, wrapToolExecute } from './tool-execution.ts';

const text = (content: string) => ({ type: 'text', text: content });

test.for<[result: unknown, content: object[]]>([
  [{ ok: true }, [text('{"ok":true}')]],
  [undefined, [text('null')]],
  [{ content: [] }, [text('{"content":[]}')]],
  [{ content: [text('a')], details: { b: 1 } }, [text('a'), text('{"b":1}')]],
  [
    { content: [{ type: 'image', data: 'AA==', mimeType: 'image/png', more: 1 }] },
    [{ type: 'image', data: 'AA==', mimeType: 'image/png' }],
  ],
  [{ content: [{ type: 'image', data: 1 }] }, [text('{"type":"image","data":1}')]],
])('the result %o is shown as %o', ([result, content]) => {
  expect(toMcpContent(result)).toEqual(content);
});

test('an error of a tool is a result', async () => {
  const failing = defineTool({ inputSchema: z.object({}), execute: () => Promise.reject(new Error('no quote')) });
  expect(await wrapToolExecute(failing)({})).toEqual({ content: [text('Error: no quote')], isError: true });
});

const numbers = defineTool({
  inputSchema: z.object({
    count: z.number().int().min(1).describe('How many'),
    limit: z.number().optional().describe('At most'),
    page: z.number().default(1),
    name: z.string(),
  }),
  execute: () => null,
});

test.for([
  [
    { count: '5', limit: '2.5', name: '7' },
    { count: 5, limit: 2.5, page: 1, name: '7' },
  ],
  [
    { count: 5, name: '7' },
    { count: 5, page: 1, name: '7' },
  ],
  [{ count: '5.5', name: '' }, undefined],
  [{ count: 'many', name: '' }, undefined],
  [{ count: 5, limit: ' ', name: '' }, undefined],
  [{ count: 5, limit: null, name: '' }, undefined],
  [{ count: 5, page: '2', name: '' }, undefined],
  [{ name: '' }, undefined],
])('arguments %o are read as %o', ([given, read]) => {
  expect(extractMcpShape(numbers).safeParse(given).data).toEqual(read);
});

test('relaxed fields are described as declared', () => {
  const described = z.toJSONSchema(extractMcpShape(numbers), { io: 'input' });
  expect(described).toEqual(z.toJSONSchema(numbers.inputSchema.strict(), { io: 'input' }));
});
