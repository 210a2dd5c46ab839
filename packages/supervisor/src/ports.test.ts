import { connect, createServer, type AddressInfo } from 'node:net';
import { once } from 'node:events';
import { resolveGuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { portClaims } from './port-claims.ts';
import { parseEnabledEnv, selectPorts, webUrlOf } from './ports.ts';
import { isPortFree, probeFreePort } from './probe-port.ts';

const select = async (home: string, env: Record<string, string> = {}, tradingMode: 'lite' | 'pro' = 'pro') => {
  const claims = portClaims();
  try {
    return await selectPorts({ home, env, tradingMode, web: true, claims });
  } finally {
    await claims.release();
  }
};

async function holder(host: string) {
  const server = createServer().listen(0, host);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return { port, [Symbol.asyncDispose]: async () => void server.close() };
}

test.for(['127.0.0.1', '0.0.0.0', '::'])('a port held on %s is taken', async (host) => {
  await using taken = await holder(host);
  expect(await isPortFree(taken.port)).toBe(false);
  await expect(probeFreePort(taken.port, taken.port)).rejects.toThrow(`no free port in range ${taken.port}..${taken.port}`);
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

test('systems that start at the same moment get different ports, also before any of them listens', async () => {
  await using home = await tempHome();
  const systems = [portClaims(), portClaims(), portClaims()];
  const start = { home: home.root, env: {}, tradingMode: 'pro', web: true } as const;
  const chosen = await Promise.all(systems.map((claims) => selectPorts({ ...start, claims })));
  expect(new Set(chosen.flatMap(({ webPort, utaPort, connectorPort }) => [webPort, utaPort, connectorPort])).size).toBe(9);

  for (const claims of systems) await claims.release();

  const [port] = await freePorts(1);
  const [pinned, claims] = [{ BRIVORA_UTA_PORT: String(port) }, portClaims()];
  await selectPorts({ ...start, env: pinned, claims });
  await expect(select(home.root, pinned)).rejects.toThrow('already in use');
  expect((await select(home.root, { BRIVORA_CONNECTOR_PORT: String(port) })).connectorPort).toBe(port);
  await claims.release();
  expect((await select(home.root, pinned)).utaPort).toBe(port);
});

test('a pinned port that is taken ends the start, unless nothing will use it', async () => {
  await using taken = await holder('127.0.0.1');
  await using home = await tempHome({ 'data/config/ports.json': { uta: taken.port } });
  await expect(select(home.root)).rejects.toThrow(
    `port ${taken.port} (uta, from data/config/ports.json) is already in use — free it or configure another port`,
  );
  expect((await select(home.root, {}, 'lite')).utaPort).toBe(taken.port);
  await expect(select(home.root, { BRIVORA_UTA_PORT: ` ${taken.port} ` })).rejects.toThrow('from BRIVORA_UTA_PORT');
});

test('another program on the MCP port of the settings costs MCP alone', async () => {
  await using taken = await holder('127.0.0.1');
  await using home = await tempHome({ 'data/config/mcp.json': { enabled: true, port: taken.port } });
  const { mcpPort, takenMcpPort, webPort } = await select(home.root);
  expect([mcpPort, takenMcpPort, webPort === undefined]).toEqual([undefined, taken.port, false]);
  await expect(select(home.root, { BRIVORA_MCP_PORT: String(taken.port) })).rejects.toThrow('from BRIVORA_MCP_PORT');
});

test('the page’s own port, entered for MCP, costs MCP alone', async () => {
  const [port = 0] = await freePorts(1);
  await using home = await tempHome({ 'data/config/mcp.json': { enabled: true, port } });
  const { mcpPort, takenMcpPort, webPort } = await select(home.root, { BRIVORA_WEB_PORT: String(port) });
  expect([mcpPort, takenMcpPort, webPort]).toEqual([undefined, port, port]);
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

test('a home without trading gets a trading port of its own too', async () => {
  await using home = await tempHome();
  const { utaPort } = await select(home.root, {}, 'lite');
  const server = createServer().listen(utaPort, '127.0.0.1');
  await once(server, 'listening').catch(() => undefined); // then some other program has it by now
  expect((await select(home.root, {}, 'lite')).utaPort).not.toBe(utaPort);
  server.close();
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
