import { readdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startControlServer } from '@corvask/guardian-runtime/control-server.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { acquireRuntimeLock } from '@corvask/guardian-runtime/runtime-lock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { localSystem, SystemStoppedError } from './local-system.ts';

type TempHome = Awaited<ReturnType<typeof tempHome>>;
const unexpected = () => expect.unreachable();

const systemOn = (home: TempHome) =>
  localSystem({
    home: home.root,
    launcherRoot: home.path('workspaces'),
    appHome: resolve(import.meta.dirname, '../../..'),
    cache: home.path('cache'),
    project: resolveNerithProjectIdentity({ home: home.root, env: {} }),
    env: {},
    managedRuntime: {},
    launcher: 'guardian-desktop-dev',
    provider: { kind: 'source' },
    web: { transport: 'ipc', proxyEnv: unexpected },
    note: unexpected,
    onOwnershipLost: unexpected,
    onRuntimeExit: unexpected,
    onStopRequest: unexpected,
  });

test('an end while the home is being taken gives it back, and nothing takes it again', async () => {
  await using home = await tempHome();
  const system = systemOn(home);
  const owning = expect(system.acquireHome()).rejects.toThrow(SystemStoppedError);
  await system.stop();
  await system.release();
  await owning;
  expect(await readdir(home.path('state'))).toEqual([]);
  await expect(system.resume()).rejects.toThrow(SystemStoppedError);
});

test('a system that is just ending is waited for, also until it has given its home back', async () => {
  await using home = await tempHome();
  const lock = await acquireRuntimeLock(home.path('state/guardian.lock'), { launcher: 'guardian-cli' });
  const methods = { 'runtime.status': () => ({ state: 'stopping' }) };
  const stop = await startControlServer({ home: home.root, log: console.error, methods });
  const system = systemOn(home);
  const owning = system.acquireHome();
  owning.catch(() => undefined);
  await delay(300);
  await stop();
  await delay(300);
  await lock.release();
  await owning;
  await system.release();
});
