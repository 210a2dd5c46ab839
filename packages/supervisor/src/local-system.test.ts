import { readdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { localSystem, SystemStoppedError } from './local-system.ts';

const unexpected = () => expect.unreachable();

test('an end while the home is being taken gives it back, and nothing takes it again', async () => {
  await using home = await tempHome();
  const appHome = resolve(import.meta.dirname, '../../..');
  const system = localSystem({
    home: home.root,
    launcherRoot: home.path('workspaces'),
    appHome,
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
  const owning = expect(system.acquireHome()).rejects.toThrow(SystemStoppedError);
  await system.stop();
  await system.release();
  await owning;
  expect(await readdir(home.path('state'))).toEqual([]);
  await expect(system.resume()).rejects.toThrow(SystemStoppedError);
});
