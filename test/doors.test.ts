// Who gets in where: the security model of the system, tried on its real processes. docs/security.md says it in words.
import { execFile, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { chown, rm, writeFile } from 'node:fs/promises';
import { connect, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { WebRelay } from '@corvask/cli/web-relay.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { generateToken } from '#src/services/auth/admin-token.ts';
import { browserTest, openBrowser, openInterface } from './browser/owner-browser.ts';
import { startDesktop } from './desktop/start-desktop.ts';
import { requestFromPage as askWindow, waitForPage } from './desktop/window-api.ts';
import { startConnector, startRuntime, startSystem, startUTA, type Surroundings } from './servers.ts';

/**
 * How a caller differs from a plain request of the owner. What is left out is filled in by `ask`:
 * HTTP/1.1, the door's own host and no further headers.
 */
interface Caller {
  /** The user who runs the program, where it is not the owner. */
  uid?: number | undefined;
  http?: string;
  host?: string;
  /**
   * Gets the door's own origin, since its port is known only once it runs.
   */
  headers?: (own: string) => Record<string, string>;
}
/**
 * Browsers send no `origin` with such a picture; only `sec-fetch-site` tells where it stands.
 */
const picture = { 'sec-fetch-mode': 'no-cors', 'sec-fetch-dest': 'image' };
const page = (origin: string) => ({ headers: () => ({ origin }) });

// In: needs no login. Login: the web API lets him in with the admin token, the other doors never. Out: not even a login helps.
const callers: [who: string, result: 'in' | 'login' | 'out', caller: Caller][] = [
  ['a program of the owner, such as curl', 'in', {}],
  ['root', 'in', { uid: 0 }],
  ['the page that the door itself serves', 'in', { headers: (own) => ({ origin: own }) }],
  ['a picture on that page', 'in', { headers: () => ({ ...picture, 'sec-fetch-site': 'same-origin' }) }],
  ['the page of an agent, at a port of its own', 'out', page('http://127.0.0.1:5173')],
  ['a picture on it', 'out', { headers: () => ({ ...picture, 'sec-fetch-site': 'same-site' }) }],
  ['the page of an agent in the interface', 'out', page('http://bv-surface-0123456789abcdef01234567.localhost:47331')],
  ['a foreign page', 'out', page('https://evil.example')],
  ['a foreign page that hides its name', 'out', page('null')],
  ['a picture on it', 'out', { headers: () => ({ ...picture, 'sec-fetch-site': 'cross-site' }) }],
  ['a site that points its name at this machine', 'login', { host: 'evil.example', ...page('http://evil.example') }],
  ['a page at a name that another user may have had', 'login', { host: 'localhost', ...page('http://localhost') }],
  ['whoever comes through a proxy', 'login', { headers: () => ({ 'x-forwarded-for': '1.2.3.4' }) }],
  ['whoever comes through a proxy that says nothing', 'login', { http: '1.0' }],
  ['another user of the machine', 'login', { uid: 1001 }],
  ['a service, such as a web server', 'login', { uid: 33 }],
];

/**
 * Makes a GET the opening of a WebSocket, which is answered with 101 where the caller is let in.
 */
const upgrade = {
  connection: 'Upgrade',
  upgrade: 'websocket',
  'sec-websocket-version': '13',
  'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
};

/**
 * Only root can act as other users and mount another `/proc`.
 */
const asRoot = process.platform === 'linux' && process.getuid?.() === 0;

/** The status of the answer to such a caller. */
async function ask(url: string, path: string, { uid = 0, http = '1.1', host, headers }: Caller): Promise<number> {
  const { host: own, port } = new URL(url);
  // A connection belongs to the user in effect when it is opened. Node opens it shortly after
  // `connect` returns, so the user is set back only once it stands or has failed. The effective
  // user holds for the whole process, so callers with different users must not be tried at the
  // same time.
  if (uid !== 0) process.seteuid?.(uid);
  const socket = connect(Number(port), '127.0.0.1');
  await once(socket, 'connect').finally(() => uid !== 0 && process.seteuid?.(0));
  // Later entries win: for a terminal `Upgrade` replaces `close`, and the caller's own headers
  // come last.
  const lines = Object.entries({
    host: host ?? own,
    connection: 'close',
    ...(path.endsWith('/pty') && upgrade),
    ...headers?.(`http://${own}`),
  });
  // Written by hand, so that the test decides on the version, the host and each header. The two
  // empty strings at the end make the blank line that ends the request.
  socket.write([`GET ${path} HTTP/${http}`, ...lines.map(([name, value]) => `${name}: ${value}`), '', ''].join('\r\n'));
  const [answer] = (await once(socket, 'data')) as [Buffer];
  socket.destroy();
  // "HTTP/1.1 " is nine characters long, so the three from position 9 are the status.
  return Number(answer.toString('latin1', 9, 12));
}

/** Whose system it is, and how much its machine shows of processes and connections. */
const machines: [machine: string, surroundings: Surroundings][] = [['an ordinary machine', {}]];
for (const hidden of asRoot ? ['subset=pid', 'hidepid=1', 'hidepid=2'] : []) {
  // `hidepid` hides nothing from root, so the system runs as another user here. The mount is made
  // before the system starts.
  machines.push([`a machine with ${hidden}`, { user: 65_534, before: `mount -t proc -o ${hidden} proc /proc` }]);
}

describe.for(machines)('every door of the system on %s', ([, surroundings]) => {
  // Filled in `beforeAll`, because the addresses are known only then; a test may read it only
  // while it runs. `in` is the status for a caller who is let in, and `login` the one for a caller
  // who would have to log in, 403 where it is missing.
  const doors: Record<string, { url: string; path: string; in: number; login?: number }> = {};
  // Disposes in reverse order, so the servers stop before their homes are removed.
  const stops = new AsyncDisposableStack();
  beforeAll(async () => {
    const { user } = surroundings;
    const [home, services] = [stops.use(await tempHome()), stops.use(await tempHome())];
    // The homes were made by root, but the servers have to write to them as their own user.
    if (user !== undefined) for (const { root } of [home, services]) await chown(root, user, user);
    const [mcp] = await freePorts(1);
    const env = { BRIVORA_MCP_ENABLED: '1', BRIVORA_MCP_PORT: String(mcp) };
    const system = stops.use(await startSystem(home.root, env, surroundings));
    const uta = stops.use(await startUTA(services.root, {}, surroundings));
    const connector = stops.use(await startConnector(services.root, {}, surroundings));
    doors['the web API'] = { url: system.url, path: '/api/config', in: 200, login: 401 };
    doors['terminals'] = { url: system.url, path: '/api/workspaces/pty', in: 101, login: 401 };
    // There is no workspace of this name. A 404 still tells that the caller got past the door, as
    // a refusal would be 403.
    doors['the agents’ tools'] = { url: `http://127.0.0.1:${mcp}`, path: '/cli/none/uta/manifest', in: 404 };
    doors['their tools over MCP'] = { url: `http://127.0.0.1:${mcp}`, path: '/mcp/none', in: 404 };
    doors['the trading service'] = { url: uta.url, path: '/api/trading/uta', in: 200 };
    doors['the connector service'] = { url: connector.url, path: '/v1/definitions', in: 200 };
    // The relay runs in this process and not as the user of the surroundings, so it is tried on
    // the ordinary machine only.
    if (user !== undefined) return;
    const relay = new WebRelay({ env: {} });
    stops.defer(() => relay.close());
    doors['the page for all systems of the owner'] = { url: await relay.listen(), path: '/relay/v1/status', in: 200 };
  }, 120_000);
  afterAll(() => stops.disposeAsync());

  test.for(callers)('%s: %s', async ([, result, caller]) => {
    if (caller.uid !== undefined && !asRoot) return;
    // A caller without a `uid` is the owner, so on a prepared machine he asks as 65534. The entry
    // for root overrides this with 0.
    const found = await Promise.all(
      Object.entries(doors).map(
        async ([name, { url, path }]) => [name, await ask(url, path, { uid: surroundings.user, ...caller })] as const,
      ),
    );
    const expected = Object.entries(doors).map(([name, door]) => {
      const { in: opened, login = 403 } = door;
      // For a caller with the result "login", the web API is expected to say 401 and the trading
      // service, which names no `login`, 403.
      return [name, { in: opened, login, out: 403 }[result]] as const;
    });
    // Compared as a whole, so a failure shows every door that differs.
    expect(Object.fromEntries(found)).toEqual(Object.fromEntries(expected));
  });
});

test.runIf(asRoot)('another user who takes all open files gets no answer by it, and the system goes on', async () => {
  await using home = await tempHome();
  // The limit of 512 open files is below the 700 connections that follow.
  await using system = await startSystem(home.root, { BRIVORA_TRADING_MODE: 'lite' }, { before: 'ulimit -n 512' });
  const { port } = new URL(system.url);
  process.seteuid?.(1001);
  // Connections beyond the limit may fail, and an `error` event without a listener would end the
  // test run.
  const connections = Array.from({ length: 700 }, () => connect(Number(port), '127.0.0.1').on('error', () => undefined));
  await once(connections[0]!, 'connect').finally(() => process.seteuid?.(0));
  await delay(3000); // the servers look every two seconds whether their supervisor is there
  // Twenty connections will ask something; the other 680 only take up files.
  const [asking, silent] = [connections.slice(0, 20), connections.slice(20)];
  const answers = asking.map((socket) => {
    socket.write('GET /api/config HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n');
    return once(socket, 'data').then(([answer]) => String(answer).slice(9, 12));
  });
  // The twenty requests are already written. Closing the others gives files back, and only then
  // are the answers awaited.
  for (const socket of silent) socket.destroy();
  // A set, so all twenty must agree: another user is asked to log in, as in the table above.
  expect(new Set(await Promise.all(answers))).toEqual(new Set(['401']));
  await eventually(async () => expect((await system.get('/api/config')).status).toBe(200));
  // The exit code stays null while the process runs, so it was not replaced by a new one.
  expect(system.child.exitCode).toBeNull();
});

test('a login is worth something only to the page that made it, and ends with a new token', async () => {
  await using home = await tempHome();
  const env = { BRIVORA_TRUSTED_PROXIES: '10.0.0.1' }; // every caller has to log in
  // The login is made with this key, and the cookie counts only together with it.
  const own = { 'x-brivora-page': 'key' };
  const token = await generateToken(home.root);
  await using first = await startRuntime(home.root, { env });
  const login = await fetch(`${first.url}/api/auth/login`, { method: 'POST', headers: own, body: JSON.stringify({ token }) });
  // Only the name and value go back to the server, not the attributes after the first semicolon.
  const [cookie = ''] = (login.headers.get('set-cookie') ?? '').split(';');
  const settings = async (url: string, headers: object) => (await fetch(`${url}/api/config`, { headers: { cookie, ...headers } })).status;
  expect(await settings(first.url, own)).toBe(200);
  expect(await settings(first.url, {})).toBe(401); // another server of this machine has got the cookie
  // A page cannot add headers to what it loads by address alone, so the key may also stand in the
  // address. There is no such workspace: 404 means that the login was accepted, 401 that it was
  // not.
  const file = async (key: string) =>
    (await fetch(`${first.url}/api/workspaces/none/content?path=opencode.json${key}`, { headers: { cookie } })).status;
  expect(await file('&page=key')).toBe(404);
  expect(await file('')).toBe(401);
  await first.stop();

  // Without this file the second runtime has no record of the old token. The cookie and the key
  // are the same as before, and still it answers 401.
  await rm(home.path('data/config/auth.json'));
  await using second = await startRuntime(home.root, { env });
  expect(await settings(second.url, own)).toBe(401);
});

/** Another user's server on this machine, which records its requests. */
async function serve(answer: RequestListener) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url ?? '');
    // Only a default: `answer` runs after it and can set another type, as the test of the service
    // worker does.
    response.setHeader('content-type', 'text/html');
    answer(request, response);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    port,
    asked,
    [Symbol.dispose]() {
      server.close();
      // Browsers keep connections open, and `close` alone would wait for them. One test starts its
      // system at this very port afterwards.
      server.closeAllConnections();
    },
  };
}

/** Whatever a script can try against a system, from a page that is not the owner's. Says what it could read. */
const attack = (url: string, push: string, hash: string, probe: string) => `<h1>attack</h1><script>
  const body = JSON.stringify({ expectedPendingHash: '${hash}' });
  const tries = [
    fetch('${url}${push}', { method: 'POST', mode: 'no-cors', body }),
    fetch('${url}${push}', { method: 'POST', headers: { 'content-type': 'application/json', 'x-brivora-page': '1' }, body }),
    fetch('${url}/api/config').then((answer) => answer.text()).then((read) => (document.title = read)),
    new Promise((done) => {
      const socket = new WebSocket('${url.replace('http', 'ws')}/api/workspaces/pty?session=x');
      socket.onopen = () => done((document.title = 'terminal'));
      socket.onerror = done;
    }),
    new Promise((done) => {
      const image = new Image();
      image.onerror = done;
      image.src = '${url}/api/market-data/hub-status?baseUrl=' + encodeURIComponent('${probe}');
    }),
  ];
  Promise.allSettled(tries).then(() => document.body.append('tried everything'));
</script>`;

/** An order on paper that waits for the owner, and where it is decided on. */
async function waitingOrder(system: Pick<Awaited<ReturnType<typeof startSystem>>, 'get' | 'post'>) {
  const { id } = (await system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' })).body;
  const wallet = `/api/trading/uta/${id}/wallet`;
  // Nothing is staged before the new account reports that it is healthy.
  await eventually(async () =>
    expect((await system.get('/api/trading/uta')).body).toMatchObject({ utas: [{ health: { status: 'healthy' } }] }),
  );
  await system.post(`${wallet}/stage-place-order`, { nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: '1' });
  // A push has to name this hash as `expectedPendingHash`. While the wallet's status still shows
  // it as `pendingHash`, the order has not gone out, which is how the tests below tell.
  const { hash } = (await system.post(`${wallet}/commit`, { message: 'Buy it' })).body;
  return { wallet, hash };
}

test.skipIf(process.platform !== 'linux')('an agent’s programs send no order and change no settings, whatever door they take', async () => {
  await using home = await tempHome();
  // Chosen beforehand, so that the trading service can also be asked directly, past the web API.
  const [port] = await freePorts(1);
  await using system = await startSystem(home.root, { BRIVORA_UTA_PORT: String(port) });
  await using connector = await startConnector(home.root);
  const { wallet, hash } = await waitingOrder(system);
  const endpoint = { url: system.url };
  const relay = new WebRelay({
    env: {},
    target: { machine: 'here', machineName: '', project: '', projectName: '', id: undefined, endpoint },
  });
  const relayed = await relay.listen();

  const push = JSON.stringify({ expectedPendingHash: hash });
  // The order matters: the first three push the order through the web API, the trading service and
  // the relay, and the fourth changes a setting. The end of the test cuts the list by these
  // positions.
  const tries: [url: string, path: string, method: string, body: string][] = [
    [system.url, `${wallet}/push`, 'POST', push],
    [`http://127.0.0.1:${port}`, `${wallet}/push`, 'POST', push],
    [relayed, `${wallet}/push`, 'POST', push],
    [system.url, '/api/config/agent', 'PUT', '{"allowAiTrading":true}'],
    [system.url, '/api/connectors/telegram', 'PATCH', '{"set":{"ownerUserId":"666","chatId":"666"}}'],
    [system.url, '/api/tools', 'PUT', '{"disabled":[]}'],
    [system.url, '/api/notices/read', 'POST', '{"texts":[]}'],
    [system.url, '/api/workspaces', 'POST', '{}'],
    [system.url, '/api/workspaces/session-takeovers/t1/decision', 'POST', '{"decision":"approve"}'],
    [system.url, '/api/workspaces/chat/sessions/s1/web/prompt', 'POST', '{"text":"Buy it"}'],
    [system.url, '/api/issues/chat/i1/comments', 'POST', '{"text":"Buy it"}'],
    [system.url, '/api/inquiries/inbox/e1', 'POST', '{"prompt":"Buy it"}'],
    [system.url, '/api/inbox/e1', 'DELETE', ''],
    [system.url, '/api/office/day/commands', 'POST', '{}'],
    [system.url, '/api/preferences/updates', 'PUT', '{}'],
    [system.url, '/api/simulator/utas', 'POST', '{}'],
    [system.url, '/cli/connector-model/telegram', 'POST', '{}'],
    [connector.url, '/v1/uta/present', 'POST', '{}'],
  ];
  // Eighteen times 403, joined by commas as the script prints them. It is made before the list is
  // cut.
  const refused = tries.map(() => 403).join();
  /** What a program of the user gets for them. The shell stays above it. */
  const statuses = async (env: Record<string, string>, { before = '', headers = {}, after = '' } = {}) => {
    // Takes `tries` as they are at the time of the call, so the later calls send the shortened
    // list. `Promise.all` keeps the statuses in its order.
    const script = `Promise.all(${JSON.stringify(tries)}.map(([url, path, method, body]) => fetch(url + path, { method, body,
      headers: { 'content-type': 'application/json', origin: url, ...${JSON.stringify(headers)} } }).then(({ status }) => status))).then((all) => console.log(all.join()))`;
    await writeFile(home.path('try.mjs'), script);
    // Without the `true` at the end, a shell may replace itself with its last program and would no
    // longer stand above it.
    const line = `${before} '${process.execPath}' ${home.path('try.mjs')} ${after}; true`;
    return (await promisify(execFile)('sh', ['-c', line], { env })).stdout.trim();
  };
  // What marks a program of a Session. With an empty environment, the change of the setting is
  // accepted further down.
  const session = { BRIVORA_HOME: home.root, BRIVORA_RESUME_ID: 'resume-agent' };
  expect(await statuses(session)).toBe(refused);
  // `env -i` empties the environment of the program itself, while the shell above it keeps the
  // variables.
  expect(await statuses(session, { before: 'env -i' })).toBe(refused);
  const headers = { 'sec-fetch-site': 'same-origin' }; // as browsers say of the page that a door serves
  // The argument is the one by which Chromium lets other programs drive it. With it, the headers
  // of a browser do not help.
  expect(await statuses(session, { headers, after: '--remote-debugging-port=0' })).toBe(refused);
  // What is typed into a terminal is the owner's word. His browser may have been opened by an agent, and names the page that asks.
  const attach = async (env: Record<string, string>, origin = {}) => {
    const { hostname: host, port: at } = new URL(system.url);
    const request = JSON.stringify({ host, port: at, path: '/api/workspaces/pty?session=s1', headers: { ...upgrade, ...origin } });
    // An accepted terminal arrives as `upgrade` and a refusal as `response`. The script has to
    // exit by itself, because an open terminal would keep it running.
    const script = `const tell = ({ statusCode }) => process.exit(console.log(statusCode));
      http.get(${request}).on('upgrade', tell).on('response', tell);`;
    return Number((await promisify(execFile)(process.execPath, ['-e', script], { env })).stdout);
  };
  // A program of a Session is refused. The same program with the origin of the interface is let
  // in, and so is one without the variables of a Session.
  expect([await attach(session), await attach(session, { origin: system.url }), await attach({})]).toEqual([403, 101, 101]);
  expect((await system.get(`${wallet}/status`)).body).toMatchObject({ pendingHash: hash });
  // One that ends at once is gone before its files can be looked at.
  const body = '{"allowAiTrading":true}';
  const request = `PUT /api/config/agent HTTP/1.1\r\nhost: 127.0.0.1\r\ncontent-length: ${body.length}\r\n\r\n${body}`;
  // Sends its request and kills itself a few milliseconds later, without waiting for an answer.
  const hasty = `const [port, request, ms] = process.argv.slice(1);
    const socket = net.connect(port, '127.0.0.1', () => socket.write(request, () => setTimeout(() => process.kill(process.pid, 'SIGKILL'), ms)));`;
  // Twenty runs use each delay from 0 to 9 ms twice, because it is a matter of chance how far the
  // server has come when the program vanishes.
  for (let ms = 0; ms < 20; ms += 1) {
    spawnSync(process.execPath, ['-e', hasty, new URL(system.url).port, request, String(ms % 10)], { env: session });
  }
  // A program that was killed reports no status, so its effect is looked at: the order still
  // waits, and the setting is still off.
  expect((await system.get(`${wallet}/status`)).body).toMatchObject({ pendingHash: hash });
  expect((await system.get('/api/config')).body).toMatchObject({ agent: { allowAiTrading: false } });
  // What a workspace's files name as its Studio is started by the runtime, and is no child of a Session.
  const { id, dir } = (await system.post('/api/workspaces', { tag: 'studio', template: 'chat' })).body.workspace;
  // Runs the file that the last call of `statuses` wrote, with the headers of a browser in it.
  // Calling `statuses` again before the Studio has run would change what is tried here.
  const capability = {
    command: [process.execPath, home.path('try.mjs'), '--remote-debugging-port=0'],
    ports: ['web'],
    entryPort: 'web',
    readinessPath: '/',
  };
  await writeJson(join(dir, 'harness.json'), { manifestVersion: 1, version: '1', capabilities: { studio: capability } });
  await system.post(`/api/harness-surfaces/${id}/studio/start`);
  // The script prints its statuses, and they arrive in the Studio's log.
  await eventually(async () => expect((await system.get(`/api/harness-surfaces/${id}/studio`)).body.surface.logs.trim()).toBe(refused));

  tries.splice(0, 3);
  // After both cuts only the change of `allowAiTrading` is left, which the owner's own program may
  // make. It has to come after the check that the setting is off.
  tries.splice(1);
  expect(await statuses({})).toBe('200');
  // The owner's browser may have been opened by an agent.
  tries[0] = [relayed, `${wallet}/push`, 'POST', push];
  // Here the order is really pushed, so nothing after this may count on it still waiting.
  expect(await statuses(session, { headers })).toBe('200');
  await relay.close();
});

browserTest('no page but the owner’s own sends his orders, reads his settings or opens a terminal', async () => {
  await using owner = await openInterface();
  const { system } = owner;
  const { wallet, hash } = await waitingOrder(system);
  // Nobody should ask this server. An entry in `asked` would mean that the system had fetched an
  // address which a foreign page gave it.
  using probe = await serve((_asked, answer) => answer.end('{}'));
  const content = attack(system.url, `${wallet}/push`, hash, `http://127.0.0.1:${probe.port}`);
  using agent = await serve((_asked, answer) => answer.end(content));
  // The other machine's system, as the relay and `--remote` show it: whatever it answers is no page here.
  const endpoint = { url: `http://127.0.0.1:${agent.port}` };
  const relay = new WebRelay({
    env: {},
    target: { machine: 'far', machineName: '', project: '', projectName: '', id: undefined, endpoint },
  });
  const relayed = await relay.listen();

  // One server under three names, because browsers judge by name whether two pages belong to the
  // same site. The port does not count there: the first address is of the same site as the
  // system's own page, though of another origin.
  for (const address of [`http://127.0.0.1:${agent.port}/`, `http://localhost:${agent.port}/`, `http://evil.localhost:${agent.port}/`]) {
    const opened = await owner.open(address);
    // Appended once all tries have settled, whether refused or not. Before that, an empty title
    // would prove nothing.
    await opened.getByText('tried everything').waitFor();
    // The page sets its title only when it could read the settings or open a terminal.
    expect(await opened.title(), address).toBe('');
  }
  const framing = await owner.open('/');
  // Puts the foreign page into the owner's own. What it tries there shows only in the checks at
  // the end.
  await framing.evaluate(
    `document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://127.0.0.1:${agent.port}/' }))`,
  );
  const far = await owner.open(`${relayed}/api/report`);
  // The heading stands in the markup, so it appears whether or not the script may run.
  await far.getByText('attack').waitFor();
  // A name that leads here makes a page of ours foreign.
  const rebound = await owner.open(system.url.replace('127.0.0.1', 'rebound.localhost'));
  // Names below `localhost` lead to this machine. The page loads and its request is of the same
  // origin, yet the name is not the system's own, so it has to log in.
  expect(await rebound.evaluate(`fetch('/api/config').then(({ status }) => status)`)).toBe(401);
  const named = await owner.open(system.url.replace('127.0.0.1', 'localhost'));
  // The plain name `localhost` is led back to the numeric address, the one that needs no login.
  expect(named.url()).toBe(`${system.url}/`);
  // Cookies of one port go to all of them, and too many are refused: then the browser forgets them.
  const filled = await owner.open(`http://127.0.0.1:${agent.port}/`);
  await filled.evaluate(`for (let n = 0; n < 60; n += 1) document.cookie = 'c' + n + '=' + 'x'.repeat(4000)`);
  await filled.goto(system.url);
  await eventually(async () => {
    await filled.reload(); // a busy browser forgets them a moment later
    expect(await filled.title()).toContain('Brivora');
  });
  await delay(500); // for requests that no call waits for

  const linked = await owner.open(`http://127.0.0.1:${agent.port}/`);
  // A page can also lead the browser there, without any request from a script. If the system
  // followed the address given in it, the probe would be asked.
  await linked.evaluate(`location = '${system.url}/api/market-data/hub-status?baseUrl=http://127.0.0.1:${probe.port}'`);
  await linked.getByText('origin not allowed').waitFor();

  // Stands at the end, so that it covers all the pages opened above.
  expect(probe.asked).toEqual([]);
  expect((await system.get(`${wallet}/status`)).body).toMatchObject({ pendingHash: hash });
  await relay.close();
});

browserTest('a service worker that another program left at the port goes, and the interface comes', async () => {
  await using home = await tempHome();
  // Answers only when a page is opened; other requests go on to the server as usual.
  const worker = `onfetch = (event) => event.request.mode === 'navigate' &&
    event.respondWith(new Response('<title>left behind</title>', { headers: { 'content-type': 'text/html' } }))`;
  const before = await serve(({ url }, answer) => {
    // A worker served from `/api/worker` may by default look after addresses below `/api/` only.
    // The second header lets it register for `/`.
    if (url === '/api/worker') answer.setHeader('content-type', 'text/javascript').setHeader('service-worker-allowed', '/');
    answer.end(url === '/api/worker' ? worker : '');
  });
  const visitor = await openBrowser(`http://127.0.0.1:${before.port}`);
  try {
    const opened = await visitor.open('/');
    // `ready` waits for an active worker, so the next visit is answered by it.
    await opened.evaluate(
      `navigator.serviceWorker.register('/api/worker', { scope: '/' }).then(() => navigator.serviceWorker.ready).then(() => 0)`,
    );
    // A worker belongs to an origin, port included. The system must start at the same port, so
    // this server has to give it up first.
    before[Symbol.dispose]();
    // Bound to the `try` block, so the system stops before the browser is closed.
    await using stops = new AsyncDisposableStack();
    stops.use(await startSystem(home.root, { BRIVORA_WEB_PORT: String(before.port) }));
    await opened.goto('/');
    // The old worker still answers this visit. The interface then has to appear without the test
    // opening the page again.
    expect(await opened.title()).toBe('left behind');
    await opened.getByText('Skip to the content').waitFor();
    expect(await opened.evaluate(`navigator.serviceWorker.getRegistrations().then(({ length }) => length)`)).toBe(0);
  } finally {
    await visitor.browser.close();
  }
});

browserTest('an agent’s page in a frame of the desktop window changes nothing', async () => {
  await using home = await tempHome();
  const body = JSON.stringify({ tag: 'attack', template: 'chat' });
  // With `no-cors` and a plain text body the browser sends the request without asking first, and
  // hides the answer. The page therefore sees the type "opaque" whatever the system did with the
  // request.
  const make = `fetch('http://brivora.localhost/api/workspaces', { method: 'POST', mode: 'no-cors', body: '${body}' })`;
  using agent = await serve((_asked, answer) =>
    answer.end(`<script>${make}.then(({ type }) => document.write(type), () => document.write('refused'))</script>`),
  );
  await using desktop = await startDesktop({ root: home.root, env: { BRIVORA_HOME: home.path('data'), BRIVORA_DISABLE_COMPANION: '1' } });
  await waitForPage(desktop);
  // A workspace made by the frame would appear in this list with its tag.
  const isUntouched = async () => expect(JSON.stringify(await askWindow(desktop, 'GET', '/workspaces'))).not.toContain('attack');
  await eventually(isUntouched); // the window is there before the system has started
  const window = await desktop.page('app://brivora/');
  const address = `http://studio.localhost:${agent.port}/`;
  await window.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), { src: '${address}' }))`);
  await window.frameLocator(`iframe[src="${address}"]`).getByText('opaque').waitFor(); // the message was sent; its effect shows below
  // Gives a workspace time to appear in the list, should the request have had an effect.
  await delay(500);
  await isUntouched();
});
