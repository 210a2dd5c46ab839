/*
 * Pins which roots follow from the environment and how paths are joined below them, without
 * touching the disk.
 */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { dataPath, rootsFromEnv, runtimePath, uiBundlePath, type Roots } from './paths.ts';

const userHome = join(homedir(), '.brivora');

// Unset and empty part ways here: an empty `BRIVORA_HOME` is kept, since `??` passes it on, while
// an empty `BRIVORA_GLOBAL_DIR` gives way to the default, since `||` does not. An empty
// `VD_LAUNCHER_ROOT` resolves to the working directory.
test.for<[NodeJS.ProcessEnv, Partial<Roots>]>([
  [{}, { home: userHome, sharedHome: userHome, appHome: '/checkout', launcherRoot: join(userHome, 'workspaces') }],
  [{ BRIVORA_HOME: '' }, { home: '', launcherRoot: resolve('workspaces') }],
  [
    { BRIVORA_HOME: 'x', BRIVORA_GLOBAL_DIR: '' },
    { home: 'x', sharedHome: userHome, launcherRoot: resolve('x/workspaces') },
  ],
  [
    { BRIVORA_HOME: '/home', BRIVORA_GLOBAL_DIR: '/user', BRIVORA_APP_HOME: '/app', VD_LAUNCHER_ROOT: '/else' },
    { home: '/home', sharedHome: '/user', appHome: '/app', launcherRoot: '/else' },
  ],
  [{ BRIVORA_HOME: '/home', VD_LAUNCHER_ROOT: '' }, { launcherRoot: process.cwd() }],
])('the environment %j gives the roots %j', ([env, expected]) => {
  expect(rootsFromEnv(env, '/checkout')).toMatchObject(expected);
});

test('paths below a root are absolute', () => {
  expect([dataPath('/h'), dataPath('/h', 'a', '..', 'b'), runtimePath('/h', 'broker-packs', 'ccxt'), uiBundlePath('/app')]).toEqual([
    '/h/data',
    '/h/data/b',
    '/h/runtime/broker-packs/ccxt',
    '/app/ui/dist',
  ]);
  // An empty home counts from the working directory.
  expect(dataPath('', 'config')).toBe(resolve('data/config'));
});
