/*
 * Runs a real `WebRelay` on a local port between a client and small HTTP servers that play the
 * systems behind it. `runtime` starts such a server and records what reaches it; `opened` starts
 * the relay with an inventory that names those servers. The tests then select a system, send
 * requests through the relay, and check both the answer and what the system saw. `generation` and
 * `target` in the relay's status serve to show whether a selection took effect. Servers and relays
 * are released by `using`, so ports are given back when a test fails as well.
 */
import { once } from 'node:events';
import { createServer, request, type IncomingMessage } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { isForOtherProject, PROJECT_HEADER } from '@corvask/base/project-header.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import type { MachineInventory } from './inventory-record.ts';
import { WebRelay, type WebRelayOptions } from './web-relay.ts';

/** A system as the relay sees one. */
async function runtime(key: string, listenPort = 0) {
  // Requests that got past the check of the project header and are not among the fixed answers
  // below. An empty list therefore shows that nothing of substance came through.
  const seen: IncomingMessage[] = [];
  // Answers kept back until a test calls them, so that it can switch systems while a request is
  // still under way.
  const held: (() => void)[] = [];
  const server = createServer((incoming, outgoing) => {
    const { url = '' } = incoming;
    const json = (body: unknown, headers = {}) =>
      outgoing.writeHead(200, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
    // Comes first, so a request meant for another home is answered with 409 and leaves no trace in
    // `seen`.
    if (isForOtherProject(incoming.headers[PROJECT_HEADER], `id-${key}`)) outgoing.writeHead(409).end();
    else if (url === '/api/auth/status') json({ authed: true, tokenConfigured: false });
    else if (url === '/api/turn') outgoing.writeHead(307, { location: '/relay/v1/connect' }).end();
    else if (url === '/api/nerith-project') json({ project: { id: `id-${key}` } });
    else {
      seen.push(incoming);
      // Written but not ended: the stream stays open until somebody cuts it.
      if (url === '/api/stream') outgoing.writeHead(200).write(`${key} `);
      else if (url === '/api/hold') held.push(() => json({ key }));
      else json({ key }, { 'set-cookie': [`sid=${key}; Path=/`, 'theme=dark'] });
    }
  });
  const sockets = new WebSocketServer({
    server,
    // Decides on a terminal in three ways: later, when the test calls the held function; by
    // refusal; or at once.
    verifyClient({ req: { url, socket } }, decide: (isWelcome: boolean) => void) {
      if (url === '/api/late') held.push(() => decide(true));
      else if (url === '/api/refused') {
        // Written straight to the socket, without calling `decide`, so that the answer has a
        // chunked body and two cookies for the relay to carry over.
        socket.end('HTTP/1.1 401 No\r\nTransfer-Encoding: chunked\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\n\r\n5\r\nlogin\r\n0\r\n\r\n');
      } else decide(true);
    },
  });
  sockets.on('connection', (socket) => socket.on('message', (said: Buffer) => socket.send(`${key}: ${said.toString()}`)));
  // Port 0 takes any free one. A fixed port lets a test put a system where another has just
  // stopped.
  await new Promise<void>((done) => void server.listen(listenPort, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  // What the inventory says of this system. Null for the endpoint stands for one that runs without
  // a Web address; left out, it is the server's own.
  const project = (webEndpoint: string | null = `http://127.0.0.1:${port}`) => ({
    key,
    id: `id-${key}`,
    displayName: key.toUpperCase(),
    home: `/${key}`,
    port,
    portAutomatic: false,
    product: 'trader' as const,
    isDefault: false,
    available: true,
    runtime: { class: 'running', state: 'running', ownerSurface: 'cli', uptimeSeconds: 1, webEndpoint, components: {} },
  });
  const close = () => {
    // Upgraded sockets are not covered by `closeAllConnections`, so they are ended by hand;
    // otherwise `server.close` would go on waiting for them.
    for (const socket of sockets.clients) socket.terminate();
    server.closeAllConnections();
    server.close();
  };
  return { seen, held, port, project, [Symbol.dispose]: close };
}

/**
 * `options` are spread last, so a test can replace `inspectLocal` as well as add to it.
 */
async function opened(projects: MachineInventory['projects'], options: Partial<WebRelayOptions> = {}) {
  const capabilities = { inspect: true, lifecycle: true, openTunnel: true, transferReceive: true, credentialReseal: true };
  const machine = {
    key: 'local',
    displayName: 'Here',
    projects,
    capabilities,
    connection: 'local',
    issue: null,
  } as unknown as MachineInventory;
  const relay = new WebRelay({
    env: {},
    inspectLocal: async () => ({ schemaVersion: 1, generatedAt: '', machine }),
    ...options,
  });
  const origin = await relay.listen();
  // Sends the relay's own origin, since a POST without one is refused.
  const post = (path: string, body: unknown, headers = {}) =>
    fetch(origin + path, { method: 'POST', headers: { origin, ...headers }, body: JSON.stringify(body) });
  return { relay, origin, post, [Symbol.asyncDispose]: () => relay.close() };
}

test('the page moves from one system to the other, and each keeps its own login', async () => {
  using a = await runtime('a');
  using b = await runtime('b');
  await using at = await opened([a.project(), b.project(), { ...a.project(null), key: 'off', displayName: 'Off' }]);
  const { relay, origin, post } = at;
  // Nothing has been selected yet, so there is no system to pass the request to.
  expect((await fetch(`${origin}/api/version`)).status).toBe(503);
  expect(await (await post('/relay/v1/connect', { machine: 'local', project: 'a' })).json()).toMatchObject({
    generation: 1,
    target: { project: 'a' },
  });

  // Both systems share one browser origin, so the relay keeps their cookies apart by a prefix. Of
  // these three only the one for `a` may arrive, without its prefix; that of `b` and the foreign
  // `other` are held back.
  const answer = await fetch(`${origin}/api/x?y=1`, {
    headers: { cookie: 'nerith_5_local_1_a_sid=1; nerith_5_local_1_b_sid=2; other=3', origin },
  });
  expect(answer.headers.get('content-security-policy')).toBe('sandbox');
  expect(answer.headers.getSetCookie()).toEqual(['nerith_5_local_1_a_sid=a; Path=/', 'nerith_5_local_1_a_theme=dark']);
  // Host and origin are rewritten to the system's own address, as if the page had come from there.
  expect(a.seen.at(-1)).toMatchObject({
    url: '/api/x?y=1',
    headers: { host: `127.0.0.1:${a.port}`, origin: `http://127.0.0.1:${a.port}`, cookie: 'sid=1' },
  });

  // The system answers with a redirect to the relay's own connect path. `fetch` would follow it
  // and repeat the POST, which would select `b`; seeing the bare 307 and generation 1 shows that
  // the location was not passed on.
  expect((await post('/api/turn', { machine: 'local', project: 'b' })).status).toBe(307);
  expect(relay.status()).toMatchObject({ generation: 1, target: { project: 'a' } });

  // What belongs to the old system ends with it: its socket, its stream, and an order that it may have carried out.
  const socket = new WebSocket(`${origin.replace('http', 'ws')}/api/terminal`, { origin });
  await new Promise((done) => void socket.once('open', done));
  const said = new Promise((done) => void socket.once('message', (heard: Buffer) => done(heard.toString())));
  socket.send('hello');
  expect(await said).toBe('a: hello');
  const closed = new Promise((done) => void socket.once('close', done));
  const stream = (await fetch(`${origin}/api/stream`)).text();
  // The stream is cut during the switch, before the test awaits it below; without this handler the
  // rejection would count as unhandled.
  stream.catch(() => undefined);
  const order = post('/api/hold', { buy: 1 });
  const look = fetch(`${origin}/api/hold`);
  // Both requests must have reached `a` before the switch, or they would simply go to `b`.
  await expect.poll(() => a.held.length).toBe(2);
  await relay.connect('local', 'b');
  expect([await order, await look].map(({ status }) => status)).toEqual([409, 409]);
  const changed = { error: 'Relay target changed during request.', isUnanswered: true };
  // The POST may have taken effect on `a`, so its outcome is given as unknown. The GET changes
  // nothing and carries no such field.
  expect(await (await order).json()).toEqual({ ...changed, outcome: 'unknown' });
  expect(await (await look).json()).toEqual(changed);
  await expect(stream).rejects.toThrow();
  await closed;
  expect(await (await fetch(`${origin}/api/x`)).json()).toEqual({ key: 'b' });

  // What cannot be chosen leaves the chosen one alone.
  for (const [project, error] of [
    ['off', 'NerithProject "Off" is not running with a Web endpoint. Start it on that Machine first.'],
    ['nobody', 'NerithProject "nobody" is not registered on Here.'],
  ]) {
    expect(await (await post('/relay/v1/connect', { machine: 'local', project })).json()).toEqual({ error });
  }
  // Still 2, from the switch to `b`: a refused selection does not count.
  expect(relay.status()).toMatchObject({ generation: 2, target: { project: 'b' }, switching: false });
});

test('a terminal that the old system opens late never gets into the page of the new one', async () => {
  using a = await runtime('a');
  using b = await runtime('b');
  await using at = await opened([a.project(), b.project()]);
  await at.relay.connect('local', 'a');
  const socket = new WebSocket(`${at.origin.replace('http', 'ws')}/api/late`, { origin: at.origin });
  // Whichever comes first settles the promise. The `error` listener is also needed because a
  // socket error without one would be thrown.
  const outcome = new Promise((done) => void socket.once('open', () => done('open')).once('error', () => done('cut')));
  await expect.poll(() => a.held.length).toBe(1);
  await at.relay.connect('local', 'b');
  // `a` agrees to the terminal only now, when the relay already points to `b`.
  a.held[0]?.();
  expect(await outcome).toBe('cut');
});

test('a page reads why it gets no terminal', async () => {
  using a = await runtime('a');
  await using at = await opened([a.project()]);
  await at.relay.connect('local', 'a');
  const key = { 'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==', 'sec-websocket-version': '13' };
  // A plain request with upgrade headers, because its `response` event hands over status, cookies
  // and body of a refusal.
  const asked = request(`${at.origin}/api/refused`, { headers: { connection: 'Upgrade', upgrade: 'websocket', ...key } }).end();
  const [answer] = (await once(asked, 'response')) as [IncomingMessage];
  // The body arrives as `login`, free of the chunk sizes, and both cookies have the prefix of
  // their system.
  expect([answer.statusCode, answer.headers['set-cookie'], await text(answer)]).toEqual([
    401,
    ['nerith_5_local_1_a_a=1', 'nerith_5_local_1_a_b=2'],
    'login',
  ]);
});

test('whoever leaves or closes the relay ends each question to another machine', async () => {
  const asked: AbortSignal[] = [];
  // Stands for a machine that does not answer: it ends by its signal and in no other way. A call
  // without a signal is not recorded, so the polls below would fail.
  const hangs = (signal: AbortSignal | undefined) =>
    new Promise<never>((_, failed) => {
      if (signal === undefined) return;
      asked.push(signal);
      signal.addEventListener('abort', () => failed(new Error('cancelled')));
    });
  const rig = { key: 'rig', displayName: 'Rig', sshTarget: 'rig', enabled: true };
  await using at = await opened([], {
    readRegistry: async () => ({ machines: [rig] }) as never,
    inspectRegistered: (_, options) => hangs(options?.signal),
    inspectFleet: ({ signal }) => hangs(signal),
  });
  const select = () => expect(at.relay.connect('rig', 'far')).rejects.toThrow('cancelled');
  const left = select();
  // Waits until the question is really under way; a disconnect before that would prove nothing.
  await expect.poll(() => asked.length).toBe(1);
  at.relay.disconnect();
  await left;
  const selection = select();
  const fleet = fetch(`${at.origin}/relay/v1/fleet`).catch(() => undefined);
  // Three in all: the selection that was left, the new one, and the fleet.
  await expect.poll(() => asked.length).toBe(3);
  // `await using` closes the relay once more at the end, so closing twice has to work.
  await at.relay.close();
  expect(asked.map(({ aborted }) => aborted)).toEqual([true, true, true]);
  await selection;
  await fleet;
  await expect(at.relay.connect('rig', 'far')).rejects.toThrow('The relay is closed.');
});

test('a system that answers for another home is not taken', async () => {
  using a = await runtime('a');
  // The inventory promises `id-of-another`, while the server on that port reports `id-a`.
  await using at = await opened([{ ...a.project(), id: 'id-of-another' }]);
  await expect(at.relay.connect('local', 'a')).rejects.toThrow('The Runtime answered for a different NerithProject');
  expect(at.relay.status()).toMatchObject({ generation: 0, target: null });
});

test('other sites reach nothing, and what breaks off does not matter', async () => {
  await using home = await tempHome();
  await writeFile(home.path('index.html'), '<title>Page</title>');
  await writeFile(home.path('../secret.txt'), 'secret').catch(() => undefined);
  using a = await runtime('a');
  await using at = await opened([a.project()], { uiRoot: home.root });
  const { relay, origin, post } = at;
  await relay.connect('local', 'a');
  const port = Number(new URL(origin).port);
  // `request` sends path and `Host` as written. `fetch` would set its own host and resolve
  // `%2e%2e` before sending.
  const statusOf = (path: string, headers: Record<string, string>, method = 'GET') =>
    new Promise((done, failed) => {
      request({ host: '127.0.0.1', port, path, method, headers }, ({ statusCode }) => done(statusCode))
        .on('error', failed)
        .end();
    });
  const host = `127.0.0.1:${port}`;
  expect(await statusOf('/api/x', { host: `localhost:${port}` })).toBe(200);
  // Opening a page under `localhost` leads to a redirect, whereas the API call above is served
  // there directly.
  expect(await statusOf('/x', { host: `localhost:${port}`, 'sec-fetch-mode': 'navigate', 'sec-fetch-site': 'none' })).toBe(302);
  // The owner's browser comes through SSH, which forwards another port.
  expect(await statusOf('/api/x', { host: '127.0.0.1:9', origin: 'http://127.0.0.1:9' }, 'POST')).toBe(200);
  expect(await statusOf('/api/x', { host: 'evil.example', origin: 'http://evil.example' })).toBe(403);
  expect(await statusOf('/api/x', { host, origin, 'sec-fetch-site': 'cross-site' }, 'POST')).toBe(403);
  expect(await statusOf('/api/x', { host, origin: 'http://evil.example' })).toBe(403);
  // A GET without an origin was served above; a POST has to name one.
  expect(await statusOf('/api/x', { host }, 'POST')).toBe(403);
  expect(await statusOf('/api/x', { host, origin, 'x-forwarded-for': '1.2.3.4' }, 'POST')).toBe(403);
  expect(await statusOf('/relay/v1/fleet', { host, 'sec-fetch-site': 'cross-site' })).toBe(403);
  expect(await statusOf('/relay/v2/x', { host })).toBe(404);
  // About five megabytes, which is over the limit for a body. The relay answers with an error
  // instead of dropping the connection.
  const tooMuch = await post('/relay/v1/connect', { machine: 'local', project: 'x'.repeat(5_000_000) });
  expect([tooMuch.status, await tooMuch.json()]).toEqual([502, { error: 'Request body is too large.' }]);

  const page = await fetch(`${origin}/settings`);
  // `/settings` is no file, yet it gets `index.html`. The page may be framed by its own origin,
  // while answers of a system are marked `sandbox`.
  expect([page.headers.get('content-security-policy'), await page.text()]).toEqual(["frame-ancestors 'self'", '<title>Page</title>']);
  expect(await statusOf('/%2e%2e/secret.txt', { host })).toBe(404);
  // A target that is no proper path, and an upgrade without its WebSocket key. Both are followed
  // by a reset, and the status request after the loop shows that the relay has survived them.
  for (const line of ['GET // HTTP/1.1', 'GET /api/x HTTP/1.1']) {
    const broken = connect(port, '127.0.0.1');
    broken.on('error', () => undefined);
    broken.write(`${line}\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
    // Leaves the relay time to start on the request, so that the reset hits it midway.
    await new Promise((done) => setTimeout(done, 50));
    broken.resetAndDestroy();
  }
  expect((await fetch(`${origin}/relay/v1/status`)).status).toBe(200);
});

test('another home’s system that takes the port gets nothing, and the page does not go on under the old name', async () => {
  // Not `using`, as this system is stopped by hand to free its port.
  const a = await runtime('a');
  await using at = await opened([a.project()]);
  await at.relay.connect('local', 'a');
  a[Symbol.dispose]();
  // Nobody listens on the port now, which is a failure to reach the system and not yet a change of
  // target.
  expect((await fetch(`${at.origin}/api/x`)).status).toBe(502);
  using b = await runtime('b', a.port);
  // The relay names the home it means, so `b` refuses with 409. That answer makes the relay drop
  // its target, which counts as generation 2.
  expect((await at.post('/api/order', { buy: 1 })).status).toBe(409);
  await expect.poll(() => at.relay.status()).toMatchObject({ generation: 2, target: null });
  expect(b.seen).toEqual([]);
});

test('a page hears of every change, and of the end of a way to another machine', async () => {
  using far = await runtime('far');
  const machine = { key: 'rig', displayName: 'Rig', sshTarget: 'rig', enabled: true };
  const inventory = {
    ...machine,
    connection: 'online',
    capabilities: { openTunnel: true },
    projects: [far.project('http://127.0.0.1:47331')],
    issue: null,
  };
  // Stands for the life of the tunnel: pending while it is open, resolved when it ends.
  const tunnel = Promise.withResolvers<void>();
  await using at = await opened([], {
    readRegistry: async () => ({ machines: [machine] }) as never,
    inspectRegistered: async () => inventory as never,
    async connect({ remotePort, onReady, signal }) {
      // The port comes from the endpoint in the inventory, as the other machine sees it; the URL
      // given to `onReady` is the near end, here the real port of `far`.
      expect(remotePort).toBe(47_331);
      await onReady?.({ url: `http://127.0.0.1:${far.port}` });
      // Lets the relay end the tunnel; otherwise `connect` would not return when the relay is
      // closed first.
      signal?.addEventListener('abort', () => tunnel.resolve());
      await tunnel.promise;
      return 0;
    },
  });
  const { relay, origin } = at;
  // Opened before the selection, so that the first event shows the state with nothing chosen.
  const events = await fetch(`${origin}/relay/v1/events`);
  const told: string[] = [];
  const reading = (async () => {
    for await (const piece of events.body as unknown as AsyncIterable<Uint8Array>)
      told.push(...Buffer.from(piece).toString().split('\n\n').filter(Boolean));
  })();
  reading.catch(() => undefined);
  await relay.connect('rig', 'far');
  expect(await (await fetch(`${origin}/api/x`)).json()).toEqual({ key: 'far' });
  // The tunnel ends by itself, without a call to the relay.
  tunnel.resolve();
  await expect.poll(() => relay.status()).toMatchObject({ generation: 2, target: null });
  await expect.poll(() => told.length).toBe(5);
  // `slice(6)` cuts off `data: `. The five events are the state at the start, two during the
  // switch, the finished selection, and the end of the tunnel.
  expect(told.map((line) => (JSON.parse(line.slice(6)) as { generation: number; switching: boolean }).switching)).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
});

test('a page that shows one system alone goes on after another home’s had its port for a moment', async () => {
  const a = await runtime('a');
  const endpoint = { url: `http://127.0.0.1:${a.port}` };
  // A target given from the start: the test makes no selection, and the id alone decides which
  // system may answer.
  const target = { machine: 'rig', machineName: 'Rig', project: '', projectName: '', id: 'id-a', endpoint };
  await using at = await opened([], { target });
  a[Symbol.dispose]();
  // The block ends the life of `b`, which frees the port for `a` to come back.
  {
    using b = await runtime('b', a.port);
    expect((await at.post('/api/order', { buy: 1 })).status).toBe(409);
    expect(b.seen).toEqual([]);
  }
  using again = await runtime('a', a.port);
  // Unlike a chosen target, this one outlives the 409, so the page works again without anyone
  // selecting it.
  expect(await (await fetch(`${at.origin}/api/x`)).json()).toEqual({ key: 'a' });
  expect(await (await fetch(`${at.origin}/relay/v1/status`)).json()).toMatchObject({ fixed: true, target: { machineName: 'Rig' } });
  expect((await fetch(`${at.origin}/relay/v1/fleet`)).status).toBe(404);
  // Only `/api/x` came through; the relay answered for its status and the fleet itself.
  expect(again.seen).toHaveLength(1);
});
