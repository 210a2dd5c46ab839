import { execFileSync } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { runningProcesses } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { serverPrograms } from './program-build.ts';

/** The compiler processes that this one has started. */
const compilers = () => runningProcesses().filter(({ parent, command }) => parent === process.pid && command.includes('esbuild'));

test('a server starts from one file that follows its sources, and from the sources when there can be none', async () => {
  await using app = await tempHome({
    'src/main.ts': "import { word } from './word.ts'; console.log(word satisfies string);",
    'src/word.ts': "export const word = 'one';",
  });
  const run = async () => {
    const program = (await serverPrograms(app.root))('nerith');
    return { program, said: execFileSync(process.execPath, [program], { encoding: 'utf8' }).trim() };
  };
  const first = await run();
  expect(first.said).toBe('one');
  expect(await run()).toEqual(first);
  await eventually(() => expect(compilers()).toEqual([]));

  await writeFile(app.path('src/word.ts'), "export const word = 'two';");
  expect((await run()).said).toBe('two');
  // A system that was started before the change goes on with what it began with.
  expect(execFileSync(process.execPath, [first.program], { encoding: 'utf8' }).trim()).toBe('one');

  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  await writeFile(app.path('src/word.ts'), 'export const');
  expect((await serverPrograms(app.root))('nerith')).toBe(app.path('src/main.ts'));
  expect(warn).toHaveBeenCalledOnce();
});

test('the programs of the servers have no letter beyond ASCII, which would double what each start reads and keeps', async () => {
  const appHome = resolve(import.meta.dirname, '../../..');
  const programOf = await serverPrograms(appHome);
  for (const name of ['nerith', 'uta', 'connector'] as const) {
    const text = await readFile(programOf(name), 'utf8');
    expect(text.match(/.{0,40}[^\0-\x7f].{0,40}/g)).toBeNull();
  }
});

test('who is done first does not end the making of others', async () => {
  await using small = await tempHome({ 'src/main.ts': '' });
  await using large = await tempHome({
    'src/main.ts': Array.from({ length: 300 }, (_, index) => `import './part-${index}.ts';`).join('\n'),
    ...Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`src/part-${index}.ts`, `console.log(${index});`])),
  });
  const made = await Promise.all([large, small].map(async ({ root }) => (await serverPrograms(root))('nerith')));
  expect(made.every((program) => program.endsWith('.mjs'))).toBe(true);
});
