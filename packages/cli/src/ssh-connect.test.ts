import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { chmod, mkdir, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { hasSshServer, loginShells, sshNetwork } from '@corvask/testing/ssh-host.ts';
import { runningProcesses } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openRemotePage } from './remote-page.ts';
import type { Endpoint } from './runtime-client.ts';
import { parsePort, requireAbsoluteRemotePath, shellQuote, validateSshDestination } from './ssh-arguments.ts';
import { connectSsh, runSshCommand } from './ssh-connect.ts';

test.for(['', '-oProxyCommand=x', 'a b', 'a\tb', 'a\u0007'])('%j is no machine', (destination) => {
  expect(() => validateSshDestination(destination)).toThrow('SSH destination contains unsupported characters');
});

test('ports and paths are checked before anything runs', () => {
  expect([parsePort('auto', '--local-port', true), parsePort('22', '--ssh-port')]).toEqual([0, 22]);
  for (const text of ['0', '65536', '1e3', '', 'auto'])
    expect(() => parsePort(text, '--ssh-port')).toThrow('--ssh-port must be an integer');
  expect(() => requireAbsoluteRemotePath('~/x', '--home')).toThrow('--home must be an absolute path');
});

describe.skipIf(!hasSshServer)('another machine', () => {
  const before = process.env['PATH'];
  const open = new AsyncDisposableStack();
  const far = { destination: 'far', batchMode: true };
  beforeAll(async () => {
    const home = open.use(await tempHome());
    // As owners have it who connect often.
    const shared = `Host *\n  ControlMaster auto\n  ControlPersist 60\n  ControlPath ${home.root}/%n.sock\n`;
    const holder = createServer().listen(0, '127.0.0.1');
    open.defer(() => void holder.close());
    await once(holder, 'listening');
    const { port } = holder.address() as { port: number };
    const forward = `LocalForward ${port} 127.0.0.1:1\n  ExitOnForwardFailure yes`;
    const busy = `Host busy\n  RemoteCommand tmux\n  PermitLocalCommand yes\n  LocalCommand echo hello\n  ${forward}\n`;
    const network = await sshNetwork(home.root, `${busy}${shared}`);
    open.use(await network.open('far'));
    open.use(await network.open('busy'));
    process.env['PATH'] = network.path;
  });
  afterAll(async () => {
    await once(spawnChild('ssh', ['-O', 'exit', 'far'], { stdio: 'ignore' }), 'exit');
    process.env['PATH'] = before;
    await open.disposeAsync();
  });

  test('runs a command whose words arrive as they are, and tells why another failed', async () => {
    const name = `O'Neil $HOME "x" \\ ü`;
    expect(await runSshCommand(far, `printf %s ${shellQuote(name)}`)).toBe(name);
    const failure = runSshCommand(far, 'echo half; echo why >&2; exit 3');
    await expect(failure).rejects.toMatchObject({
      message: 'Remote SSH command failed (code=3, signal=null)',
      stdout: 'half\n',
      stderr: 'why\n',
    });
  });

  test.for(loginShells)('with %s, a greeting is no part of the answer, and each word arrives as it is', async (shell) => {
    const greeting = 'echo Welcome\nprintf kernel=Minix\n';
    const startFiles = ['.bashrc', '.tcshrc', '.config/fish/config.fish'].map((file) => [`far/${file}`, greeting]);
    await using home = await tempHome(Object.fromEntries(startFiles));
    const path = process.env['PATH'];
    const network = await sshNetwork(home.root);
    await using _ = await network.open('far', undefined, shell);
    process.env['PATH'] = network.path;
    try {
      const words = `O'Neil's \\'!x' $HOME "x" \\\\ \n ü`;
      expect(await runSshCommand(far, `set -eu\nprintf %s ${shellQuote(words)}`)).toBe(words);
    } finally {
      process.env['PATH'] = path;
    }
  });

  test('what the owner has set up for his own sessions does not get in the way', async () => {
    expect(await runSshCommand({ destination: 'busy', batchMode: true }, 'echo there')).toBe('there\n');
  });

  test('an answer is there although `ssh` goes on in the background', async () => {
    await using home = await tempHome();
    const path = process.env['PATH'];
    await mkdir(home.path('bin'));
    await writeFile(home.path('bin/ssh'), '#!/bin/sh\nsleep 60 >/dev/null &\nSLEEPER=$! exec sh\n');
    await chmod(home.path('bin/ssh'), 0o755);
    process.env['PATH'] = `${home.path('bin')}:${path}`;
    try {
      process.kill(Number(await runSshCommand(far, 'echo $SLEEPER')));
    } finally {
      process.env['PATH'] = path;
    }
  });

  test('a disturbed connection is tried again, a hanging or endless answer is not waited for', async () => {
    const told: string[] = [];
    const again = runSshCommand(far, 'echo connection reset by peer >&2; exit 1', {
      progress: (line) => told.push(line),
      retryDelay: async (ms) => void told.push(String(ms)),
    });
    await expect(again).rejects.toThrow('code=1');
    expect(told).toEqual(['Connection interrupted; retrying (1 of 2)...', '750', 'Connection interrupted; retrying (2 of 2)...', '1500']);
    await expect(runSshCommand(far, 'sleep 60', { timeoutMs: 500 })).rejects.toThrow('did not answer within 1s');
    await expect(runSshCommand(far, 'yes')).rejects.toThrow('Remote SSH command produced too much output');
  });

  test('a way to a runtime is opened again when its connection is lost, and ends when it is told to', async () => {
    const answer =
      'HTTP/1.1 200 OK\\r\\nContent-Type: application/json\\r\\nConnection: close\\r\\n\\r\\n{"authed":true,"tokenConfigured":true}';
    const script = `require('net').createServer(s=>s.once('data',()=>s.end('${answer}'))).listen(47331,'127.0.0.1')`;
    void runSshCommand(far, `${shellQuote(process.execPath)} -e ${shellQuote(script)}`).catch(() => undefined);
    const end = new AbortController();
    const ready = Promise.withResolvers<Endpoint>();
    let losses = 0;
    const onLost = () => {
      losses += 1;
    };
    const tunnel = connectSsh({ ...far, remotePort: 47_331, waitMs: 20_000, signal: end.signal, onReady: ready.resolve, onLost });
    tunnel.catch(ready.reject);
    const { url, socketPath = '' } = await ready.promise;
    const { mode } = await stat(dirname(socketPath));
    expect(mode & 0o777).toBe(0o700);
    const ask = async () => (await callLoopback(url, { socketPath })).body;
    const status = { authed: true, tokenConfigured: true };
    expect(await ask()).toEqual(status);

    const connection = () => runningProcesses().find(({ command }) => command.startsWith('/usr/bin/ssh') && command.includes(socketPath));
    process.kill(connection()?.pid ?? 0, 'SIGKILL');
    await expect.poll(() => losses).toBe(1);
    await expect.poll(() => ask().catch(() => undefined), { timeout: 20_000 }).toEqual(status);
    end.abort();
    expect([await tunnel, losses]).toEqual([0, 1]);
    expect(existsSync(dirname(socketPath))).toBe(false);
  });

  test('a port that somebody else has is never taken for the other machine', async () => {
    const other = createServer().listen(0, '127.0.0.1');
    await new Promise((done) => void other.once('listening', done));
    const { port } = other.address() as { port: number };
    const tunnel = openRemotePage(
      { ...far, env: {}, command: '', projectId: undefined, localPort: port, remotePort: 47_331, waitMs: 1000 },
      () => undefined,
    );
    await expect(tunnel).rejects.toThrow(`Local port ${port} is in use`);
    other.close();
    const nowhere = connectSsh({ ...far, destination: 'no-such-machine.invalid', remotePort: 1, waitMs: 20_000 });
    await expect(nowhere).rejects.toThrow('SSH tunnel exited before Brivora was ready (code=255');
  });
});
