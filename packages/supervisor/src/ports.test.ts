import { connect, createServer, type AddressInfo } from 'node:net';
import { once } from 'node:events';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { resolveGuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { parseEnabledEnv, selectPorts, webUrlOf } from './ports.ts';
import { isPortFree } from './probe-port.ts';

const quiet = { step: () => '', log: () => undefined };

/** The ports of one start, whose page ends again. */
async function select(home: string, env: Record<string, string> = {}) {
  const { page, ...ports } = await selectPorts({ home, env, web: true, ...quiet });
  page?.close();
  return ports;
}

async function holder(host: string) {
  const server = createServer().listen(0, host);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { port, [Symbol.asyncDispose]: async () => void server.close() };
}

test.for(['127.0.0.1', '0.0.0.0', '::'])('a port held on %s is taken', async (host) => {
  await using taken = await holder(host);
  expect(await isPortFree(taken.port)).toBe(false);
});

test('a port that an outgoing connection uses is waited for', async () => {
  await using home = await tempHome();
  const server = createServer((socket) => socket.on('error', () => undefined)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const client = connect({ port: (server.address() as AddressInfo).port, host: '127.0.0.1' });
  await once(client, 'connect');
  const port = client.localPort!;
  setTimeout(() => client.resetAndDestroy(), 300);
  expect((await select(home.root, { BRIVORA_WEB_PORT: String(port) })).webPort).toBe(port);
  server.close();
});

test('ports that nobody pinned differ from each other and follow the switch for MCP', async () => {
  await using home = await tempHome();
  const off = await select(home.root, { BRIVORA_UTA_PORT: '' });
  expect(off.mcpPort).toBeUndefined();
  const on = await select(home.root, { BRIVORA_MCP_ENABLED: 'TRUE' });
  const chosen = [on.webPort, on.mcpPort, on.utaPort, on.connectorPort];
  expect(new Set(chosen).size).toBe(4);
  expect(on.utaUrl).toBe(`http://127.0.0.1:${on.utaPort}`);
  expect([parseEnabledEnv('yes'), parseEnabledEnv(''), parseEnabledEnv('1')]).toEqual([false, undefined, true]);
});

test('systems that start at the same moment get pages of their own, and nobody gets between', async () => {
  await using home = await tempHome();
  const start = () => selectPorts({ home: home.root, env: {}, web: true, ...quiet });
  const systems = await Promise.all([start(), start(), start()]);
  expect(new Set(systems.map(({ webPort }) => webPort)).size).toBe(3);
  for (const { page, webPort } of systems) {
    await expect(select(home.root, { BRIVORA_WEB_PORT: String(webPort) })).rejects.toThrow('already in use');
    page?.close();
  }
});

test('whoever opens the page before there is a runtime reads what the start is doing', async () => {
  await using home = await tempHome();
  const options = { ...quiet, step: () => 'Making the programs' };
  const { page, webPort } = await selectPorts({ home: home.root, env: {}, web: true, ...options });
  const ask = (path: string) => callLoopback(`http://127.0.0.1:${webPort}${path}`);
  expect(await ask('/chat')).toEqual({ status: 503, body: expect.stringContaining('Making the programs. This page opens by itself.') });
  expect(await ask('/api/issues')).toEqual({ status: 503, body: { starting: 'Making the programs', error: 'Brivora is starting.' } });
  const unused = connect({ port: webPort!, host: '127.0.0.1' });
  await once(unused, 'connect');
  page?.close();
  await once(unused.resume(), 'close'); // its first request is for the runtime
});

test('of the ports that the owner has set, only the page’s has to be free', async () => {
  await using taken = await holder('127.0.0.1');
  const { port } = taken;
  await using home = await tempHome({ 'data/config/ports.json': { uta: port }, 'data/config/mcp.json': { enabled: true, port } });
  expect(await select(home.root)).toMatchObject({ utaPort: port, mcpPort: port });
  await expect(select(home.root, { BRIVORA_WEB_PORT: ` ${port} ` })).rejects.toThrow(
    `port ${port} (web, from BRIVORA_WEB_PORT) is already in use — free it or configure another port`,
  );
});

test('a damaged file of settings keeps nobody from starting', async () => {
  await using home = await tempHome({
    'data/config/ports.json': '{"uta":',
    'data/config/mcp.json': '[1]',
    'data/config/trading.json': '{',
  });
  expect((await select(home.root)).utaPort).toBeGreaterThan(0);
  expect(await resolveGuardianTradingMode({}, home.root)).toMatchObject({ mode: 'lite', source: 'auto' });
});

test.for([
  ['{"uta":0}', '("uta") — expected an integer in 1..65535'],
  ['{"web":"abc"}', 'invalid port "abc"'],
  ['{"connector":null}', 'invalid port null'],
  ['{"mcp":47331.5}', 'invalid port 47331.5'],
])('ports.json holding %s ends the start', async ([content, message]) => {
  await using home = await tempHome({ 'data/config/ports.json': content });
  await expect(select(home.root)).rejects.toThrow(message);
});

test.for([
  [' ', 'http://127.0.0.1:5000'],
  ['0.0.0.0', 'http://127.0.0.1:5000'],
  ['::1', 'http://[::1]:5000'],
  ['10.0.0.7', 'http://10.0.0.7:5000'],
])('bound to "%s" the web API is looked for at %s', ([host, url]) => {
  expect(webUrlOf({ webPort: 5000 }, { BRIVORA_BIND_HOST: host })).toBe(url);
});
