// Kills the installer of broker packs before each change that it makes on the disk, one after another.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cp, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { installBrokerPack } from '#src/services/broker-packs/installer.ts';
import { brokerPackEngineRoot } from '#src/services/broker-packs/pack-layout.ts';
import { brokerEngineLoader } from '#uta/domain/trading/brokers/engine-loader.ts';
import { packHost } from './pack-host.ts';
import { testProgram } from './test-programs.ts';

const lanes = 6;

async function load(home: string): Promise<unknown> {
  const engine = await brokerEngineLoader({ home, resourcesHome: home, env: {} })('ccxt');
  return engine.createBroker({ id: '', label: '', brokerConfig: {} });
}

/** Makes what a dead process left look like this one's, as after a restart in a container, where ids come again. */
async function inheritId(directory: string, pid: number): Promise<void> {
  for (const name of await readdir(directory)) {
    if (name.endsWith('.tmp')) await rename(join(directory, name), join(directory, name.replace(`.${pid}-`, `.${process.pid}-`)));
  }
  const lock = join(directory, '.install.lock');
  for (const name of await readdir(lock).catch(() => [])) {
    const owner = await readFile(join(lock, name), 'utf8');
    await writeFile(join(lock, name), owner.replace(`"pid":${pid},`, `"pid":${process.pid},`));
  }
}

test('wherever an install is killed, a whole pack loads, and the next install succeeds', async () => {
  await using host = await packHost();
  await using before = await tempHome();
  await using cache = await tempHome();
  const settings = { env: host.env, version: host.version, appHome: '/nowhere' };
  await host.publish('ccxt', 'old');
  await installBrokerPack('ccxt', { home: before.root, ...settings });
  await host.publish('ccxt', 'new');

  const program = await testProgram('crash-installer');
  const loaded: unknown[] = [];
  let changes = Infinity;
  let next = 0;
  const work = async () => {
    while (next < changes) {
      const change = next;
      next += 1;
      await using home = await tempHome();
      await cp(before.root, home.root, { recursive: true });
      const args = [program, home.root, host.url, host.version, String(change)];
      const env = { ...process.env, NODE_COMPILE_CACHE: cache.root };
      const installer = spawn(process.execPath, args, { env, stdio: ['ignore', 'pipe', 'inherit'] });
      const [output, [status]] = await Promise.all([text(installer.stdout), once(installer, 'close') as Promise<[number | null]>]);
      if (status !== null) {
        expect(status).toBe(0);
        changes = Math.min(changes, Number(output)); // it came to its end
        continue;
      }
      loaded[change] = await load(home.root);
      const engineRoot = brokerPackEngineRoot('ccxt', home.root);
      if (change % 2 === 1) await inheritId(engineRoot, installer.pid ?? 0);
      await installBrokerPack('ccxt', { home: home.root, ...settings });
      expect(await load(home.root), `killed before change ${change}`).toBe('new');
      expect(await readdir(engineRoot), `killed before change ${change}`).toEqual(['active.json', 'releases']);
    }
  };
  await Promise.all(Array.from({ length: lanes }, work));
  const switched = loaded.indexOf('new');
  expect(switched).toBeGreaterThan(0);
  expect(loaded).toEqual(loaded.map((_, change) => (change < switched ? 'old' : 'new')));
});
