import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { prefixLines } from './line-prefix.ts';

test('what is remembered of a child that fails says why, however deep it happened', async () => {
  const deep = 'const f = (n) => { if (n === 0) throw new Error("the reason"); f(n - 1); }; f(20)';
  const child = spawn(process.execPath, ['-e', deep], { stdio: ['ignore', 'ignore', 'pipe'] });
  const last: string[] = [];
  prefixLines(child.stderr, { write: () => true }, '', { last });
  await once(child, 'close');
  expect(last).toContain('Error: the reason');
});
