import { once } from 'node:events';
import { access, readdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { startRuntime } from './servers.ts';

test('the runtime starts on an empty home, keeps others out, and leaves nothing behind', async () => {
  await using home = await tempHome();
  await using runtime = await startRuntime(home.root);
  expect(runtime.output()).toContain('First-run admin token');
  expect(await (await fetch(`${runtime.url}/api/version?currentOnly=1`)).json()).toMatchObject({ latest: null, error: null });
  expect(await (await fetch(`${runtime.url}/api/nerith-project`)).json()).toMatchObject({
    project: { home: home.root, product: 'trader' },
  });
  expect(await (await fetch(runtime.url)).text()).toContain('/api/version');
  await access(home.path('state/cli-endpoint.json'));
  expect((await fetch(`${runtime.url}/api/config/trading`, { method: 'PUT', body: '{"mode":"readonly"}' })).status).toBe(200);

  await using second = await startRuntime(home.root);
  expect(await second.ended).toEqual([75, null]);
  expect(second.output()).toMatch(/in use: held by standalone \(process \d+\)/);

  await using heir = await startRuntime(home.root, { env: { BRIVORA_TAKEOVER: '1' } });
  expect(await runtime.ended).toEqual([0, null]);
  expect(heir.output()).not.toContain('admin token');
  expect(await (await fetch(`${heir.url}/api/config`)).json()).toMatchObject({ trading: { mode: 'readonly' } });
  await access(home.path('data/control/restart-uta.flag'));
  heir.child.kill('SIGTERM');
  expect(await heir.ended).toEqual([0, null]);
  expect(await readdir(home.path('state'))).toEqual([]);
});

test('for the desktop the web API is on the message channel only, and surfaces on a port of their own', async () => {
  await using home = await tempHome();
  await using runtime = await startRuntime(home.root, { env: { BRIVORA_WEB_TRANSPORT: 'ipc', BRIVORA_LAUNCHER: 'desktop' } });
  runtime.child.send({ type: 'brivora:pty:connect', connectionId: 'a', sessionId: 'none' });
  expect((await once(runtime.child, 'message'))[0]).toMatchObject({ code: 4404 });
  const headers = [['origin', 'app://brivora']];
  runtime.child.send({ type: 'brivora:web:request', id: 'a', method: 'GET', url: 'app://brivora/api/config', headers });
  expect((await once(runtime.child, 'message'))[0]).toMatchObject({ id: 'a', status: 200 });
  await expect(fetch(runtime.url)).rejects.toThrow('fetch failed');
  const [, gateway] = /Harness Surface Gateway listening on (\S+)/.exec(runtime.output()) ?? [];
  expect(await (await fetch(`http://${gateway}/api/config`)).text()).toBe('Harness surface not found');
  runtime.child.kill('SIGTERM');
  expect(await runtime.ended).toEqual([0, null]);
});

test.for([
  [{ BRIVORA_BIND_HOST: '0.0.0.0' }, /Refusing to start: BRIVORA_BIND_HOST="0.0.0.0"/],
  [{ BRIVORA_TOOL_SOCKET: '/nowhere/tools.sock' }, /fatal: listen /],
] as const)('a start that fails under %o frees the home', async ([env, message]) => {
  await using home = await tempHome();
  await using runtime = await startRuntime(home.root, { env });
  expect(await runtime.ended).toEqual([1, null]);
  expect(runtime.output()).toMatch(message);
  expect(runtime.output()).not.toMatch(/^ +at /m); // the owner is told in a sentence
  expect(await readdir(home.path('state'))).toEqual([]);
});

test.for([
  [['script.mjs', 'tag', 'dir'], 0, 'tag dir'],
  [['script.sh'], 1, 'requires an .mjs script path'],
] as const)('the bootstrap role with %o', async ([args, status, message]) => {
  await using home = await tempHome({ 'script.mjs': 'await null; console.log(...process.argv.slice(2));' });
  const [script, ...rest] = args;
  await using runtime = await startRuntime(home.root, { args: ['--brivora-internal-bootstrap', home.path(script), ...rest] });
  expect(await runtime.ended).toEqual([status, null]);
  expect(runtime.output()).toContain(message);
  expect(await readdir(home.root)).toEqual(['script.mjs']);
});
