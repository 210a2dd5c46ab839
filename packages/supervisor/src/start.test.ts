import { join } from 'node:path';
import { startProgram } from '@corvask/testing/program.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

test('whoever starts a checkout that still holds its own data is told, and a port that cannot be ends the start', async () => {
  await using root = await tempHome({ 'checkout/data/config/trading.json': {} });
  await using system = await startProgram(join(import.meta.dirname, 'start.ts'), {
    cwd: root.path('checkout'),
    env: { HOME: root.root, BRIVORA_WEB_PORT: '65536' },
    readyLine: 'Brivora is running',
  });
  expect(await system.ended).toEqual([1, null]);
  expect(system.output()).toContain(`mv "${root.path('checkout/data')}" "${root.path('.brivora/data')}"`);
  expect(system.output()).toContain('invalid port');
});
