// Installs a broker pack and kills itself just before the given change of the disk, counted from 0.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const [home = '', catalogBase, version = '', change] = process.argv.slice(2);
let left = Number(change);
type Calls = Record<string, (...args: unknown[]) => unknown>;
for (const api of [fs, fs.promises] as unknown as Calls[]) {
  for (const name of ['chmod', 'mkdir', 'open', 'rename', 'rm', 'rmdir', 'symlink', 'unlink', 'write', 'writeFile', 'writev']) {
    const call = api[name];
    if (call === undefined) continue;
    api[name] = (...args) => {
      if (left === 0) process.kill(process.pid, 'SIGKILL');
      left -= 1;
      return call.apply(api, args);
    };
  }
}
syncBuiltinESMExports();

const { installBrokerPack } = await import('#src/services/broker-packs/installer.ts');
await installBrokerPack('ccxt', { home, appHome: home, version, env: { BRIVORA_BROKER_PACK_BASE_URL: catalogBase } });
process.stdout.write(`${Number(change) - left}\n`);
