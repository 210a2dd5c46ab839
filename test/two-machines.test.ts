import { once } from 'node:events';
import { resolve } from 'node:path';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { hasSshServer, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

const bin = resolve(import.meta.dirname, '../bin');

test.skipIf(!hasSshServer)('a checkout uses the system of a checkout on another machine', { timeout: 180_000 }, async () => {
  await using home = await tempHome();
  const network = await sshNetwork(home.root);
  await using far = await network.open('far', `${bin}:/usr/bin:/bin`);
  const env = { PATH: network.path, HOME: home.root };
  const remote = (...args: string[]) => {
    const child = spawnChild(`${bin}/brivora`, ['--remote', 'far', ...args], { env, stdio: ['ignore', 'pipe', 'inherit'] });
    const said = { text: '' };
    child.stdout?.setEncoding('utf8').on('data', (piece: string) => (said.text += piece));
    return { child, said, ended: once(child, 'close') };
  };
  far.run('brivora server start');
  try {
    const { child, said, ended } = remote();
    await expect.poll(() => said.text, { timeout: 60_000 }).toContain('SSH tunnel ready');
    const [address] = /http:\S+$/m.exec(said.text.slice(said.text.indexOf('SSH tunnel ready'))) ?? [];
    const answer = (await (await fetch(`${address}/api/nerith-project`)).json()) as { project: { home: string } };
    expect(answer.project.home).toBe(`${far.home}/.brivora`);
    child.kill('SIGINT');
    expect(await ended).toEqual([0, null]);
    await expect(fetch(address ?? '')).rejects.toThrow();
  } finally {
    const { said, ended } = remote('--stop');
    expect(await ended).toEqual([0, null]);
    expect(said.text).toContain('Brivora Server is stopped on far.');
  }
});
