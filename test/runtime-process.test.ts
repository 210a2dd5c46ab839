/*
 * Runs the runtime on temporary homes and checks its start, what it serves to the owner, agents
 * and the desktop, and its end. From startRuntime a test gets a child process, which it judges by
 * exit code, signal and output; from openRuntime it gets a handle to ask and to stop. `await
 * using` ends things in reverse order, so a home outlives the runtime on it. After an end,
 * stateLeftovers lists the files still in the home's state, and the tests that call it expect
 * none.
 */
import { once } from 'node:events';
import { access, chmod, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import { SERVER_KEY_VARIABLE } from '@corvask/base/server-address.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { CONNECTOR_SWITCH_FILE } from '@corvask/connector-protocol/connector-service.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { StopList, StopRequestedError } from '#src/core/stop-list.ts';
import { openRuntime, startRuntime, startSystem } from './servers.ts';

/** What a runtime has left in the home's state, besides the notes of where the home lies and of what the owner has forbidden. */
const stateLeftovers = async (home: { path: (name: string) => string }): Promise<string[]> =>
  (await readdir(home.path('state')).catch(() => [])).filter((name) => !/^(home-place|permissions)\.json$/.test(name));

test('the runtime starts on an empty home, keeps others out, and leaves nothing behind', async () => {
  await using home = await tempHome();
  await using runtime = await startRuntime(home.root);
  expect(runtime.output()).toContain('First-run admin token');
  expect(await (await fetch(`${runtime.url}/api/version?currentOnly=1`)).json()).toMatchObject({ latest: null, error: null });
  expect(await (await fetch(`${runtime.url}/api/nerith-project`)).json()).toMatchObject({
    project: { home: home.root, product: 'trader' },
  });
  expect(await (await fetch(runtime.url)).text()).toContain('<title>Brivora</title>');
  await access(home.path('state/cli-endpoint.json'));
  // Changed through the first runtime and read from the heir below, which shows that the setting
  // lies in the home and outlasts the change of process.
  expect((await fetch(`${runtime.url}/api/config/trading`, { method: 'PUT', body: '{"mode":"readonly"}' })).status).toBe(200);
  await eventually(() => access(home.path('data/control/restart-uta.flag'))); // asked for after the answer

  // Without the takeover variable a second start gives way: it ends by itself with code 75, and
  // the first goes on.
  await using second = await startRuntime(home.root);
  expect(await second.ended).toEqual([75, null]);
  expect(second.output()).toMatch(/Brivora runs already, with the data in /);

  // With the variable it is the other way round: the running process ends with code 0 and the new
  // one keeps the home.
  await using heir = await startRuntime(home.root, { env: { BRIVORA_TAKEOVER: '1' } });
  expect(await runtime.ended).toEqual([0, null]);
  expect(heir.output()).not.toContain('admin token');
  expect(await (await fetch(`${heir.url}/api/config`)).json()).toMatchObject({ trading: { mode: 'readonly' } });
  // A process killed by the signal itself would give `[null, 'SIGTERM']`. Code 0 without a signal
  // means that the runtime caught it and ended in order.
  heir.child.kill('SIGTERM');
  expect(await heir.ended).toEqual([0, null]);
  expect(await stateLeftovers(home)).toEqual([]);
});

test('that MCP found its port taken is told until it finds a free one', async () => {
  await using home = await tempHome();
  // Each call starts and ends a runtime on the same home, so the second call also shows whether
  // the notice of the first has stayed. The answer is read before the return, while the runtime
  // still runs.
  const noticesWith = async (env: Record<string, string>) => {
    await using runtime = await openRuntime(home.root, env);
    return (await runtime.get('/api/notices')).body.notices as { text: string }[];
  };
  await using other = await httpPeer(() => undefined);
  const taken = { BRIVORA_MCP_ENABLED: '1', BRIVORA_MCP_PORT: new URL(other.url).port };
  expect(await noticesWith(taken)).toMatchObject([{ text: expect.stringContaining('MCP is off') }]);
  expect(await noticesWith({})).toEqual([]);
});

test('an error that nobody has caught is told, and the runtime goes on', async () => {
  await using home = await tempHome();
  // The handler makes both kinds of stray error at one signal. The throw is told first, because
  // Node looks at unhandled rejections only after the handler is done; the pattern below relies on
  // that order.
  const stray = `process.on('SIGUSR2', () => { void Promise.reject(new Error('a forgotten promise')); throw new Error('a lost socket'); })`;
  // NODE_OPTIONS is split at spaces, so the script has to be encoded to remain one argument.
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(stray)}` };
  await using runtime = await startRuntime(home.root, { env });
  runtime.child.kill('SIGUSR2');
  await eventually(() => expect(runtime.output()).toMatch(/a lost socket[^]*a forgotten promise/));
  expect((await fetch(`${runtime.url}/api/version?currentOnly=1`)).status).toBe(200);
});

test('agents find their tools where the home says, and MCP clients on a port of their own', async () => {
  await using home = await tempHome();
  const [port] = await freePorts(1);
  const env = { BRIVORA_MCP_ENABLED: '1', BRIVORA_MCP_PORT: String(port) };
  await using runtime = await openRuntime(home.root, env);
  // Agents learn both the address and the project from this file; the request for the manifest
  // sends the project back in a header.
  const { url, projectId } = JSON.parse(await readFile(home.path('state/cli-endpoint.json'), 'utf8')) as Record<string, string>;
  expect(url).toBe(`${runtime.url}/cli`);
  const manifest = await fetch(`${url}/project/uta/manifest`, { headers: { 'x-brivora-project': projectId ?? '' } });
  expect(await manifest.json()).toMatchObject({ groups: { order: { place: { tool: 'placeOrder' } } } });
  // MCP over HTTP wants a client to accept JSON and an event stream alike. The answer may come as
  // either, so it is looked at as text.
  const listed = await fetch(`http://127.0.0.1:${port}/mcp`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' }),
  });
  expect(await listed.text()).toContain('"placeOrder"');
});

test('what a workspace is made with gets no key of the servers', async () => {
  // Takes the place of git: it appends its environment to `git.env` beside itself, then hands over
  // to the real git from PATH. Its own directory is not put on PATH, so it does not call itself.
  const script = '#!/bin/sh\nenv >> "$0.env"\nexec git "$@"\n';
  await using home = await tempHome({ git: script });
  await chmod(home.path('git'), 0o755);
  const env = { PATH: process.env['PATH'] ?? '', BRIVORA_SYSTEM_GIT_PATH: home.path('git'), [SERVER_KEY_VARIABLE]: 'only-for-servers' };
  await using runtime = await openRuntime(home.root, env);
  expect((await runtime.post('/api/workspaces', { tag: 'desk', template: 'chat' })).status).toBe(201);
  const inherited = await readFile(home.path('git.env'), 'utf8');
  // Shows that the record holds an environment prepared for git; without this, the missing key
  // below would prove little.
  expect(inherited).toContain('GIT_CEILING_DIRECTORIES');
  expect(inherited).not.toContain('only-for-servers');
});

test('for the desktop the web API is on the message channel only, surfaces on a port of their own, and the end comes with it', async () => {
  await using home = await tempHome();
  const env = { BRIVORA_WEB_TRANSPORT: 'ipc', BRIVORA_LAUNCHER: 'desktop', BRIVORA_GUARDIAN_PID: String(process.pid) };
  // The directory `moved` does not exist. For the desktop that is an error with code 1, and the
  // empty listing shows that no new home was made in its place.
  await using moved = await startRuntime(home.path('moved'), { env });
  expect(await moved.ended).toEqual([1, null]);
  expect([moved.output(), await readdir(home.root)]).toEqual([expect.stringContaining('moved is gone'), []]);
  await mkdir(home.path('state'));
  await using runtime = await startRuntime(home.root, { env });
  // One message goes out at a time, and `once` listens in the same turn, so the next message to
  // arrive is taken as the answer to this one. No session is called `none`, hence 4404.
  runtime.child.send({ type: 'brivora:pty:connect', connectionId: 'a', sessionId: 'none' });
  expect((await once(runtime.child, 'message'))[0]).toMatchObject({ code: 4404 });
  const headers = [['origin', 'app://brivora']];
  runtime.child.send({ type: 'brivora:web:request', id: 'a', method: 'GET', url: 'app://brivora/api/config', headers });
  expect((await once(runtime.child, 'message'))[0]).toMatchObject({ id: 'a', status: 200 });
  await expect(fetch(runtime.url)).rejects.toThrow('fetch failed');
  // The port of the gateway is known only from the output. The path that has just answered on the
  // message channel is unknown there, so the web API cannot be reached through this port either.
  const [, gateway] = /Harness Surface Gateway listening on (\S+)/.exec(runtime.output()) ?? [];
  expect(await (await fetch(`http://${gateway}/api/config`)).text()).toBe('Harness surface not found');
  // No signal is sent: the loss of the channel alone has to end the runtime, and with code 0.
  runtime.child.disconnect();
  expect(await runtime.ended).toEqual([0, null]);
  expect(await stateLeftovers(home)).toEqual([]);
});

// The first row is refused for its setting, the second fails when it listens, as the directory of
// the socket does not exist. Both have to end with code 1 and an empty state.
test.for([
  [{ BRIVORA_BIND_HOST: '0.0.0.0' }, /Refusing to start: BRIVORA_BIND_HOST="0.0.0.0"/],
  [{ BRIVORA_TOOL_SOCKET: '/nowhere/tools.sock' }, /fatal: listen /],
] as const)('a start that fails under %o frees the home', async ([env, message]) => {
  await using home = await tempHome();
  await using runtime = await startRuntime(home.root, { env });
  expect(await runtime.ended).toEqual([1, null]);
  expect(runtime.output()).toMatch(message);
  // Matches the indented `at` lines of a stack trace.
  expect(runtime.output()).not.toMatch(/^ +at /m); // the owner is told in a sentence
  expect(await stateLeftovers(home)).toEqual([]);
});

test.for([
  [['script.mjs', 'tag', 'dir'], 0, 'tag dir'],
  [['script.sh'], 1, 'requires an .mjs script path'],
] as const)('the bootstrap role with %o', async ([args, status, message]) => {
  // The `await` at the top level works only in a module, so the script also shows that it is
  // loaded as one. `script.sh` is never written: its ending is enough for the refusal.
  await using home = await tempHome({ 'script.mjs': 'await null; console.log(...process.argv.slice(2));' });
  const [script, ...rest] = args;
  await using runtime = await startRuntime(home.root, { args: ['--brivora-internal-bootstrap', home.path(script), ...rest] });
  expect(await runtime.ended).toEqual([status, null]);
  expect(runtime.output()).toContain(message);
  // This role leaves the home as it was, without even a state directory.
  expect(await readdir(home.root)).toEqual(['script.mjs']);
});

test('asked to stop during its start, the process leaves no socket, lock or endpoint behind', async () => {
  await using socket = await tempHome();
  // Three starts run side by side, each on a home of its own, and are stopped 0, 100 and 250 ms
  // after the first file appears in the state, so that the signal meets different stages.
  await Promise.all(
    [0, 100, 250].map(async (ms) => {
      await using home = await tempHome();
      // Not awaited yet, as the signal has to come during the start. The child is not at hand
      // until this settles, so the pid is taken from the lock.
      const starting = startRuntime(home.root, { env: { BRIVORA_TOOL_SOCKET: socket.path(`${ms}.sock`) } });
      // Until the state directory exists, readdir throws and waitFor tries again. The interval of
      // 1 ms keeps the moment close to the first file.
      await vi.waitFor(async () => expect(await readdir(home.path('state'))).not.toEqual([]), { timeout: 60_000, interval: 1 });
      await delay(ms);
      const { pid } = (await lockHolder(home.path('state/runtime.lock'))) ?? {};
      if (pid !== undefined) process.kill(pid, 'SIGTERM');
      await using runtime = await starting;
      // Where nobody held the lock at that moment, no signal has been sent, and without this one
      // the wait for the end would not finish.
      if (pid === undefined) runtime.child.kill('SIGTERM');
      expect(await runtime.ended, runtime.output()).toEqual([0, null]);
      expect(await stateLeftovers(home)).toEqual([]);
    }),
  );
  expect(await readdir(socket.root)).toEqual([]);
});

test('whatever runs by the time it is asked to stop, the runtime stops', async () => {
  await using socket = await tempHome();
  const env = { BRIVORA_TOOL_SOCKET: socket.path('tools.sock') };
  let isUp = false;
  // Each round lets the start get one step further. With `most` at 3, two additions pass, and the
  // third is entered and then throws. The loop ends with the first start that makes fewer
  // additions than `most`.
  for (let most = 1; !isUp; most += 1) {
    await using home = await tempHome();
    const stops = new StopList();
    // Bound before the replacement, which would otherwise call itself without end.
    const add = stops.add.bind(stops);
    let started = 0;
    stops.add = (name, stop) => {
      // Entered before the throw, so that what has just been started is on the list and can be
      // stopped.
      add(name, stop);
      started += 1;
      if (started === most) throw new StopRequestedError();
    };
    // A start that was broken off gives undefined, and nothing is stopped from here: it has to
    // have cleaned up by itself.
    const runtime = await openRuntime(home.root, env, stops).catch(() => undefined);
    isUp = runtime !== undefined;
    await runtime?.stop();
    expect([await stateLeftovers(home), await readdir(socket.root)], `after ${most} of them`).toEqual([[], []]);
  }
});

test('a silent peer keeps no agent running after the end', async () => {
  await using home = await tempHome({ 'workspaces/workspaces/desk/README.md': '', [CONNECTOR_SWITCH_FILE]: { enabled: true } });
  const desk = { id: 'desk', tag: 'desk', dir: home.path('workspaces/workspaces/desk'), createdAt: new Date(0).toISOString() };
  await writeFile(home.path('workspaces/workspaces.json'), JSON.stringify({ version: 1, workspaces: [desk] }));
  // Once an agent runs, the connector hands over a message of a chat that takes none, and then says nothing any more.
  const message = { queueId: 'q-1', connectorId: 'slack', userId: 'owner', text: 'Hello' };
  let isAgentUp = false;
  const silent = Promise.withResolvers<void>();
  await using connector = await httpPeer(({ url }, response) => {
    if (url?.endsWith('/ack')) silent.resolve();
    // Requests for other paths get no answer at all: the response stays open, and whoever asked is
    // left waiting.
    if (!url?.startsWith('/v1/inbound/claim')) return;
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ claimId: 'c-1', messages: isAgentUp ? [message] : [] }));
  });
  const env = { HOME: home.root, PATH: process.env['PATH'] ?? '', BRIVORA_CONNECTOR_URL: connector.url };
  await using runtime = await openRuntime(home.root, env);
  const started = await fetch(`${runtime.url}/api/workspaces/desk/sessions/spawn`, { method: 'POST', body: '{"agent":"shell"}' });
  const { pid } = (await started.json()) as { pid: number };
  // Set only after the spawn has given its pid, so no message is handed over before the agent
  // runs.
  isAgentUp = true;
  // The stop waits for the ack to arrive, so it falls into the time when the runtime deals with
  // the message.
  await silent.promise;
  await runtime.stop();
  // Looked at once and not with `eventually`: the agent has to be gone by the time `stop` settles.
  expect(pidExists(pid)).toBe(false);
});

test('a taken port leaves nothing behind', async () => {
  await using home = await tempHome();
  await using socket = await tempHome();
  await using other = await httpPeer((_request, response) => void response.end());
  // The peer already listens on this port. The tool socket lies in a directory of its own, so what
  // stays of it is seen apart from the state.
  const env = { BRIVORA_TOOL_SOCKET: socket.path('tools.sock'), BRIVORA_WEB_PORT: new URL(other.url).port };
  await using runtime = await startRuntime(home.root, { env });
  expect(await runtime.ended).toEqual([1, null]);
  expect(runtime.output()).toContain('is already in use by another program');
  expect(await stateLeftovers(home)).toEqual([]);
  expect(await readdir(socket.root)).toEqual([]);
});

// Mounting takes root, so the test is skipped for other users and where `getuid` does not exist.
// `subset=pid` leaves only the entries of processes in `/proc`, so the two starts see different
// amounts of the system and still have to notice each other.
test.runIf(process.getuid?.() === 0).for([
  ['sees less than the first', undefined, 'mount -t proc -o subset=pid proc /proc'],
  ['sees more than the first', 'mount -t proc -o subset=pid proc /proc', undefined],
])('a second start of a running home is refused that %s', async ([, first, second]) => {
  await using home = await tempHome();
  const env = { BRIVORA_TRADING_MODE: 'lite' };
  await using system = await startSystem(home.root, env, { before: first });
  await expect(startSystem(home.root, env, { before: second })).rejects.toThrow('Brivora runs already');
  // The refused start must not have harmed the one that runs.
  expect((await system.get('/api/version')).status).toBe(200);
});
