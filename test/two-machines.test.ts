/*
 * Drives the command line against a second machine reached by SSH, which stands in a temporary
 * home. The first half opens a tunnel with `--remote`, checks that the answers come from the far
 * home and under which content policy, and interrupts it. The second half starts a relay for each
 * of four signals and checks that no SSH connection outlives it. The far server is started before
 * the `try` and stopped in `finally`, because it does not end with the programs that the test
 * starts.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { startProgram } from '@corvask/testing/program.ts';
import { hasSshServer, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

const bin = resolve(import.meta.dirname, '../bin');

test.skipIf(!hasSshServer)('a checkout uses the system of a checkout on another machine', { timeout: 360_000 }, async () => {
  await using home = await tempHome();
  const network = await sshNetwork(home.root);
  await using far = await network.open('far', `${bin}:/usr/bin:/bin`);
  // HOME points to the temporary home, so the programs leave the settings of the user who runs the
  // test alone.
  const env = { PATH: network.path, HOME: home.root };
  const remote = (...args: string[]) => {
    const child = spawnChild(`${bin}/brivora`, ['--remote', 'far', ...args], { env, stdio: ['ignore', 'pipe', 'inherit'] });
    // An object, because the output keeps growing after `remote` has returned. A plain string
    // would be handed out as it was at that moment, which is empty.
    const said = { text: '' };
    child.stdout?.setEncoding('utf8').on('data', (piece: string) => (said.text += piece));
    return { child, said, ended: once(child, 'close') };
  };
  far.run('brivora server start');
  try {
    const { child, said, ended } = remote();
    // It starts a dozen programs on the way, one after another.
    await expect.poll(() => said.text, { timeout: 180_000 }).toContain('SSH tunnel ready');
    // Searches after the ready message alone, so an address printed earlier is not mistaken for
    // that of the tunnel.
    const [address] = /http:\S+$/m.exec(said.text.slice(said.text.indexOf('SSH tunnel ready'))) ?? [];
    const answer = (await (await fetch(`${address}/api/nerith-project`)).json()) as { project: { home: string } };
    expect(answer.project.home).toBe(`${far.home}/.brivora`);
    // What is shown at this machine's own address is its own page, whatever the other machine sends.
    const sent = await fetch(`${address}/api/version`);
    expect(sent.headers.get('content-security-policy')).toBe('sandbox');
    expect((await fetch(`${address}/settings`)).headers.get('content-security-policy')).toBe("frame-ancestors 'self'");
    child.kill('SIGINT');
    expect(await ended).toEqual([0, null]);
    await expect(fetch(address ?? '')).rejects.toThrow();

    // The relay takes every connection with it, also one on which it still waits.
    const runs = promisify(execFile);
    await runs(`${bin}/brivora`, ['machine', 'add', 'far', 'far'], { env });
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGKILL'] as const) {
      await using relay = await startProgram(resolve(bin, '../packages/cli/src/main.ts'), {
        args: ['relay', '--no-open'],
        env,
        readyLine: 'Brivora relay: ',
      });
      const origin = /http:\S+/.exec(relay.output())?.[0] ?? '';
      const body = JSON.stringify({ machine: 'far', project: 'default' });
      const chosen = await fetch(`${origin}/relay/v1/connect`, { method: 'POST', headers: { origin }, body });
      expect(await chosen.json()).toMatchObject({ target: { machine: 'far' } });
      let fleet: Promise<unknown> | undefined;
      // Keeps at most one fleet request running and starts the next when it has ended, while each
      // poll counts the connections. The relay may be killed in the middle of a request, so a
      // failure is swallowed here.
      const askFleet = () => {
        fleet ??= fetch(`${origin}/relay/v1/fleet`)
          .catch(() => undefined)
          .finally(() => (fleet = undefined)); // the answer may come between two looks
        return network.connections();
      };
      await expect.poll(askFleet).toHaveLength(2);
      // The three signals that can be handled lead to a clean exit with 0. SIGKILL gives no exit
      // code, yet the connections must be gone after it too.
      expect(await relay.stop(signal)).toEqual(signal === 'SIGKILL' ? [null, signal] : [0, null]);
      await expect.poll(() => network.connections()).toEqual([]);
      // Lets the last request settle, so that it does not reach into the round of the next signal.
      await fleet;
    }
  } finally {
    const { said, ended } = remote('--stop');
    expect(await ended).toEqual([0, null]);
    expect(said.text).toContain('Brivora Server is stopped on far.');
  }
});
