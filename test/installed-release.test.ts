import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { hasCurl, runningProcesses } from '@corvask/testing/machine-tools.ts';
import { startProgram } from '@corvask/testing/program.ts';
import { hasSshServer, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { packRelease } from '../scripts/pack-release.ts';

const run = promisify(execFile);
const server = resolve(import.meta.dirname, 'release-server.ts');

test.skipIf(!hasSshServer || !hasCurl)(
  'a release installs itself on an empty machine, and brings it along with its updates, also over a connection that breaks',
  { timeout: 600_000 },
  async () => {
    await using home = await tempHome();
    const served = home.path('served');
    const next = home.path('next');
    await Promise.all([served, next].map((directory) => mkdir(directory)));
    await Promise.all([packRelease(served, { version: '1.0.0' }), packRelease(next, { version: '1.1.0' })]);
    const network = await sshNetwork(home.root);
    await using far = await network.open('far');
    const [port] = await freePorts(1);
    const args = [served, String(port)];
    // Both machines see the release at the same address, each in its own network.
    await using here = await startProgram(server, { args, readyLine: 'serving' });
    expect(here.output()).toContain('serving');
    const there = Number(far.run(`'${process.execPath}' '${server}' ${args.join(' ')} >/dev/null 2>&1 & echo $!`));

    const env = { PATH: network.path, HOME: home.root };
    const url = `http://127.0.0.1:${port}/install.sh`;
    await run('sh', ['-c', `curl -fsSL ${url} | BRIVORA_INSTALL_URL=${url} bash`], { env });
    const brivora = home.path('.brivora/bin/brivora');
    const remote = (...options: string[]) => {
      const child = spawnChild(brivora, ['--remote', 'far', ...options], { env, stdio: ['ignore', 'pipe', 'pipe'] });
      const said = { text: '' };
      for (const stream of [child.stdout, child.stderr]) stream?.setEncoding('utf8').on('data', (piece: string) => (said.text += piece));
      return { child, said, ended: once(child, 'close') };
    };
    /** Connects, and gives what the system there says of itself. */
    const use = async () => {
      const { child, said, ended } = remote('--yes');
      await Promise.race([ended, expect.poll(() => said.text, { timeout: 120_000 }).toContain('SSH tunnel ready')]);
      const [address] = /http:\S+$/m.exec(said.text.slice(said.text.indexOf('SSH tunnel ready'))) ?? [];
      expect(address, said.text).toBeDefined();
      const ask = async (path: string) => (await fetch(`${address}${path}`)).json() as Promise<Record<string, unknown>>;
      const answers = { version: await ask('/api/version'), project: await ask('/api/nerith-project') };
      child.kill('SIGINT');
      expect(await ended).toEqual([0, null]);
      return { ...answers, said: said.text };
    };
    const status = () => JSON.parse(far.run(`${far.home}/.brivora/bin/brivora server status --json`)) as unknown;

    try {
      const plan = remote('--plan');
      expect(await plan.ended).toEqual([0, null]);
      expect(plan.said.text).toContain('install remote Brivora CLI; start remote Brivora Server');
      expect(await readdir(far.home)).toEqual([]);

      expect(await use()).toMatchObject({ version: { current: '1.0.0' }, project: { project: { home: `${far.home}/.brivora` } } });
      expect(status()).toMatchObject({ class: 'running', provider: { kind: 'native' }, pendingActivation: null });
      expect((await use()).said).toContain('reuse compatible remote Runtime');

      await cp(next, served, { recursive: true });
      await run(brivora, ['update'], { env });
      await writeFile(home.path('served/hold'), '');
      const broken = remote('--yes');
      await expect.poll(() => existsSync(home.path('served/held'))).toBe(true);
      process.kill(installingSsh(home.root), 'SIGTERM');
      expect(await broken.ended, broken.said.text).toEqual([1, null]);
      expect(status()).toMatchObject({ class: 'running', productVersion: '1.0.0' });
      // The first installer goes on over there, beside the one that comes now.
      await rm(home.path('served/hold'));
      const updated = await use();
      expect(updated.said).toContain('Stopping the previous Brivora Server on far');
      expect(updated.version).toMatchObject({ current: '1.1.0' });
      expect(status()).toMatchObject({ class: 'running', productVersion: '1.1.0', pendingActivation: null });
      expect(await readdir(`${far.home}/.brivora/cli/releases`)).toHaveLength(2);
    } finally {
      await remote('--stop').ended;
      process.kill(there);
    }
  },
);

/** The process that holds the connection over which a release is installed: no other command runs there then. */
function installingSsh(directory: string): number {
  const found = runningProcesses().find(({ command }) => command.includes(`ssh -F ${directory}/`) && command.includes('sh -c'));
  return found?.pid ?? Number.NaN;
}
