/*
 * Runs the surface manager against real child processes in a temporary workspace, and the manifest
 * parser against bad input. A shared fixture declares four programs, each of which starts or fails
 * in its own way. Since a start returns before its program is ready, the tests poll the snapshot
 * until the phase has moved on. Disposing of the fixture ends the processes, so a failed test
 * leaves none running.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { parseHarnessManifest, readHarnessManifest } from './harness-manifest.ts';
import { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import { HarnessSurfaceManager } from './harness-surfaces.ts';

/**
 * Prints one line with a port, an address and a key, all of which the logs must hide. It answers
 * any path with its process id, so a test can tell which process served it.
 */
const page = `
  const port = JSON.parse(process.env.HARNESS_PORTS).web;
  console.log('Ready on port ' + port + ', pid=' + process.pid + ' at http://127.0.0.1:' + port + '/ with X_API_KEY=hidden-value');
  require('node:http').createServer((_, response) => response.end(String(process.pid))).listen(port, process.env.HARNESS_HOST);
`;
const capability = (...command: string[]) => ({ command, ports: ['web'], entryPort: 'web', readinessPath: '/ready' });

/**
 * Studio keeps running, ends exits with code 3, missing names a program that does not exist, and
 * leaves quits while its own child sleeps on.
 */
async function surfaces() {
  const home = await tempHome({
    'page.cjs': page,
    'harness.json': {
      manifestVersion: 1,
      version: '3',
      capabilities: {
        studio: capability(process.execPath, 'page.cjs'),
        ends: capability(process.execPath, '-e', 'process.exit(3)'),
        missing: capability('/no/such/program'),
        leaves: capability('sh', '-c', 'sleep 300 & echo child $!; exit 1'),
      },
    },
  });
  const operationGuard = new WorkspaceOperationGuard();
  const manager = new HarnessSurfaceManager({
    registry: { get: (id) => (id === 'w' ? { id, tag: id, dir: home.root, createdAt: '' } : undefined) },
    operationGuard,
    env: process.env,
    log: recordedLogger().logger,
    clock: systemClock,
  });
  const settled = async (name: string) => {
    // Failures end the wait too, so callers check the phase or the error they expect.
    while (manager.snapshot('w', name).phase === 'starting') await delay(20);
    return manager.snapshot('w', name);
  };
  return {
    manager,
    operationGuard,
    settled,
    // The manager goes first, because its programs run inside the directory that is removed next.
    async [Symbol.asyncDispose]() {
      await manager.dispose();
      await home[Symbol.asyncDispose]();
    },
  };
}

test('runs one program for a surface, on a route that leads to this start only', async () => {
  await using its = await surfaces();
  const { manager, settled } = its;
  // The second call finds the surface already starting and adds no process, so both report
  // generation 1.
  const [first, second] = await Promise.all([manager.start('w', 'studio'), manager.start('w', 'studio')]);
  expect([first.phase, first.generation, second.generation, first.routeHost]).toEqual(['starting', 1, 1, undefined]);
  const { phase, routeHost = '', harnessVersion, logs } = await settled('studio');
  expect([phase, harnessVersion]).toEqual(['ready', '3']);
  expect(logs).toMatch(/^Ready on port \[HARNESS_PORT\], pid=\d+ at http:\/\/\[HARNESS_LOOPBACK\]\/ with X_API_KEY=\[REDACTED\]\n$/);
  // Blanks, capitals and a port around the name must not matter.
  const target = manager.resolveHost(` ${routeHost.toUpperCase()}:47331`);
  const pid = Number(await (await fetch(`http://${target?.host}:${target?.port}/`)).text());
  expect(manager.hasRunningSurface('w')).toBe(true);
  await manager.restart('w', 'studio');
  // The name belonged to the first start. The new one has another, even though the surface is the
  // same.
  expect(manager.resolveHost(routeHost)).toBe(null);
  await eventually(() => expect(pidExists(pid)).toBe(false)); // the id exists until its parent has read the exit code
  expect(await settled('studio')).toMatchObject({ phase: 'ready', generation: 2 });
  await manager.stopWorkspace('w');
  expect([manager.snapshot('w', 'studio').phase, manager.hasRunningSurface('w')]).toEqual(['stopped', false]);
  await manager.dispose();
  await expect(manager.start('w', 'studio')).rejects.toThrow('shutting down');
});

test('tells why a surface does not run', async () => {
  await using its = await surfaces();
  const { manager, settled } = its;
  expect(await manager.capabilities('w')).toEqual(['studio', 'ends', 'missing', 'leaves']);
  // While another operation holds the workspace, a start is refused. The release below lets the
  // later starts through.
  const moving = its.operationGuard.acquire('w', 'offboarding');
  await expect(manager.start('w', 'studio')).rejects.toMatchObject({ code: 'workspace_busy' });
  moving?.release();
  await expect(manager.start('other', 'studio')).rejects.toMatchObject({ code: 'workspace_not_found' });
  // Every plain object inherits toString, so a lookup without an own-property check would find a
  // function here.
  await expect(manager.start('w', 'toString')).rejects.toMatchObject({ code: 'capability_not_found' });
  // Both calls succeed although the programs fail. The reason is found in the snapshot.
  await manager.start('w', 'ends');
  await manager.start('w', 'missing');
  expect((await settled('ends')).error).toBe('Studio stopped before it was closed (exit 3)');
  expect((await settled('missing')).error).toBe('Could not start /no/such/program');
  await manager.start('w', 'leaves');
  await eventually(() => {
    // Until the line has arrived there is no id, and the first value keeps the check failing so
    // that it is tried again.
    const [, child] = /child (\d+)/.exec(manager.snapshot('w', 'leaves').logs) ?? [];
    expect([child === undefined, pidExists(Number(child))]).toEqual([false, false]);
  });
  // Stopping a failed surface clears its error.
  expect(await manager.stop('w', 'ends')).not.toHaveProperty('error');
  // The earlier start of studio was refused before it was recorded, hence generation 0.
  expect(await manager.stop('w', 'studio')).toEqual({ workspaceId: 'w', capability: 'studio', phase: 'stopped', generation: 0, logs: '' });
});

test('a pipe in the place of the manifest holds nobody up', async () => {
  await using home = await tempHome({});
  // Opening a pipe for reading normally waits for a writer, and here none ever comes.
  execFileSync('mkfifo', [home.path('harness.json')]);
  await expect(readHarnessManifest(home.root)).rejects.toMatchObject({ code: 'not_a_file' });
});

// The 65,537 spaces are one byte over the limit and no JSON either. Size is checked first, so the
// code is too_large.
test.for([
  ['too_large', ' '.repeat(65_537)],
  ['invalid_json', '{'],
  ['invalid_manifest', { manifestVersion: 2, version: '1', capabilities: {} }, 'manifestVersion: '],
  ['invalid_manifest', { manifestVersion: 1, version: '1', capabilities: {} }, 'capabilities must not be empty'],
  [
    'invalid_manifest',
    { manifestVersion: 1, version: '1', capabilities: { a: { ...capability('x'), ports: ['p', 'p'] } } },
    'capabilities.a.ports: port names must be unique; capabilities.a.entryPort: entryPort must name a declared port',
  ],
] as const)('refuses a manifest as %s', ([code, content, message = '']) => {
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  expect(() => parseHarnessManifest(text)).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(message) as string }) as Error,
  );
});
