import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

/** The roots are read when the module loads, so each case is a process of its own. */
async function pathsWith(cwd: string, env: Record<string, string>, expressions: string) {
  const script = `const paths = await import(${JSON.stringify(import.meta.resolve('./paths.ts'))});
    process.env.BRIVORA_HOME = '/moved'; process.env.BRIVORA_APP_HOME = '/moved';
    const { userDataHome, dataPath, runtimePath, uiBundlePath } = paths; console.log(JSON.stringify([${expressions}]))`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script], {
    cwd,
    env: { HOME: homedir(), ...env },
  });
  return JSON.parse(stdout) as string[];
}

test('the home comes from the environment at the start, else from the user', async () => {
  await using cwd = await tempHome();
  const cases = [
    [{}, 'userDataHome, dataPath("config")', [join(homedir(), '.brivora'), join(homedir(), '.brivora/data/config')]],
    [{ BRIVORA_HOME: '' }, 'userDataHome, dataPath("config")', ['', cwd.path('data/config')]],
    [{ BRIVORA_HOME: 'x' }, 'userDataHome, dataPath("config")', ['x', cwd.path('x/data/config')]],
    [
      { BRIVORA_HOME: '/home' },
      'dataPath(), dataPath("a", "..", "b"), dataPath(".."), dataPath("/else"), runtimePath("broker-packs", "ccxt"), uiBundlePath()',
      ['/home/data', '/home/data/b', '/home', '/else', '/home/runtime/broker-packs/ccxt', cwd.path('ui/dist')],
    ],
  ] as const;
  const found = await Promise.all(cases.map(([env, expressions]) => pathsWith(cwd.root, env, expressions)));
  expect(found).toEqual(cases.map(([, , expected]) => expected));
});
