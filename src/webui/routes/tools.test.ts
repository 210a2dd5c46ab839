/*
 * Runs the tools routes against a real tool center and a temporary home, first the switching off
 * and then the lookup and execution of one tool. The steps share that state, so each listing
 * reflects the PUT before it.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { rootsIn } from '#test/roots.ts';
import { routeClient } from '#test/route-client.ts';
import { loadConfig } from '../../core/config.ts';
import { defineTool, ToolCenter } from '../../core/tool-center.ts';
import { createToolsRoutes } from './tools.ts';

const text = (of: unknown) => ({ type: 'text', text: typeof of === 'string' ? of : JSON.stringify(of) });

test('the owner sees, switches off and runs the tools', async () => {
  await using home = await tempHome();
  const roots = rootsIn(home.root);
  const toolCenter = new ToolCenter(async () => []);
  const half = defineTool({
    description: 'x'.repeat(300),
    inputSchema: z.object({ of: z.number() }),
    // Returning the input unchanged lets the answer show what reached the tool after parsing.
    execute(given) {
      if (given.of === 0) throw new Error('nothing to halve');
      return given;
    },
  });
  toolCenter.register({ half }, 'thinking');
  const call = routeClient(createToolsRoutes({ toolCenter, config: await loadConfig(roots, {}), roots, env: {} }));

  expect(await call('PUT', '/', { disabled: ['half'], more: 1 })).toEqual([200, { disabled: ['half'] }]);
  // The description of 300 characters is cut to 200 in the inventory.
  const inventory = [{ name: 'half', group: 'thinking', description: 'x'.repeat(200) }];
  expect(await call('GET', '/')).toEqual([200, { inventory, disabled: ['half'] }]);
  expect(await call('PUT', '/', { disabled: 'half' })).toMatchObject([
    400,
    { error: 'Validation failed', details: [{ path: ['disabled'] }] },
  ]);
  // Broken JSON is a 500 when storing the section, whereas the execute route reads it as no
  // arguments.
  expect(await call('PUT', '/', '{')).toEqual([500, { error: expect.stringMatching(/^SyntaxError: /) as string }]);
  // A body without the list stores an empty one, which switches the tool on again.
  expect(await call('PUT', '/', {})).toEqual([200, { disabled: [] }]);

  expect(await call('GET', '/half')).toMatchObject([200, { group: 'thinking', inputSchema: { properties: { of: { type: 'number' } } } }]);
  expect(await call('GET', '/none')).toEqual([404, { error: 'Tool not found: none' }]);
  // The text "4" arrives as the number 4, and the unknown field is stripped.
  expect(await call('POST', '/half/execute', { of: '4', more: 1 })).toEqual([200, { content: [text({ of: 4 })] }]);
  // An error thrown by the tool is still a 200, marked by isError.
  expect(await call('POST', '/half/execute', { of: 0 })).toEqual([200, { content: [text('Error: nothing to halve')], isError: true }]);
  // The unreadable body becomes an empty object, which then fails because "of" is required.
  expect(await call('POST', '/half/execute', '{')).toMatchObject([400, { error: 'Validation failed' }]);
});
