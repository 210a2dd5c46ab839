import { once } from 'node:events';
import { Agent, createServer as createHttpServer, request, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { listen } from '../core/listen.ts';
import { withSurfaces } from './surface-proxy.ts';
import { attachHarnessSurfaceWS } from './surface-websocket.ts';
import { answerUpgrades } from './websocket-upgrades.ts';

const host = 'bv-surface-0123456789abcdef01234567.localhost';

/** A runtime's listener, and behind the surface host the given server. */
async function openSurface(upstream: Server) {
  upstream.listen(0, '127.0.0.1');
  await once(upstream, 'listening');
  const { port } = upstream.address() as AddressInfo;
  const harnessSurfaces = { resolveHost: (name?: string) => (name?.startsWith(host) ? { host: '127.0.0.1', port } : null) };
  const workspaces = { harnessSurfaces };
  const fetch = withSurfaces(() => new Response('runtime'), workspaces);
  const server = await listen({ fetch }, { host: '127.0.0.1', port: 0 });
  answerUpgrades(server, { surfaces: [attachHarnessSurfaceWS(workspaces)], runtime: [] });
  const own = (server.address() as AddressInfo).port;
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  return {
    port,
    own,
    ask: (path: string, { method = 'GET', headers = {}, body = '' } = {}) => {
      const asked = request({ port: own, host: '127.0.0.1', path, method, agent, headers: { host: `${host}:${own}`, ...headers } });
      asked.end(body);
      return once(asked, 'response').then(([answer]) => answer as IncomingMessage);
    },
    [Symbol.asyncDispose]: async () => {
      agent.destroy();
      server.close();
      upstream.close();
    },
  };
}

const httpSurface = (answer: (asked: IncomingMessage, answer: ServerResponse) => unknown) =>
  openSurface(createHttpServer((asked, response) => void answer(asked, response)));
const textOf = async (answer: IncomingMessage) => (await buffer(answer)).toString();

test('a surface gets what is meant for it, and answers as if it were there itself', async () => {
  await using surface = await httpSurface(async (asked, answer) => {
    const { method, url, headers } = asked;
    answer.writeHead(201, { 'content-encoding': 'gzip', 'set-cookie': ['a=1', 'b=2'] });
    answer.end(gzipSync(JSON.stringify({ method, url, headers, body: (await buffer(asked)).toString() })));
  });
  const origin = `http://127.0.0.1:${surface.port}`;
  const secrets = { cookie: 'nerith_session=x', authorization: 'Bearer x', 'x-csrf-token': 'x', 'x-brivora-token': 'x' };
  const page = { origin: `http://${host}:${surface.own}`, referer: `http://${host}:${surface.own}/page`, 'x-own': '1' };
  const answer = await surface.ask('//elsewhere.example/x?q=1', { method: 'POST', headers: { ...secrets, ...page }, body: 'text' });
  expect(answer).toMatchObject({ statusCode: 201, headers: { 'set-cookie': ['a=1', 'b=2'] } });
  expect(answer.headers['content-encoding']).toBe('gzip');
  const body = new Response(new Response(await buffer(answer)).body?.pipeThrough(new DecompressionStream('gzip')));
  expect(await body.json()).toEqual({
    method: 'POST',
    url: '//elsewhere.example/x?q=1',
    headers: {
      host: origin.slice(7),
      origin,
      referer: `${origin}/`,
      'x-own': '1',
      'x-brivora-page-host': host,
      'content-length': '4',
      connection: 'keep-alive',
    },
    body: 'text',
  });
});

test.for([
  ['DELETE', { 'transfer-encoding': 'chunked' }, 'body'],
  ['POST', {}, 'body'],
  ['GET', { 'content-length': '4' }, ''],
] as const)('the body of a %s with %o arrives as "%s"', async ([method, headers, arrives]) => {
  await using surface = await httpSurface((asked, answer) => void asked.pipe(answer));
  expect(await textOf(await surface.ask('/', { method, headers, body: 'body' }))).toBe(arrives);
  expect((await surface.ask('/', { headers: { host: 'localhost' } })).statusCode).toBe(200); // the connection goes on
});

test('a HEAD gets what the surface answers, without a body', async () => {
  await using surface = await httpSurface((_, answer) => answer.writeHead(302, { location: '/login', 'content-length': 9 }).end());
  const answer = await surface.ask('/', { method: 'HEAD' });
  expect(answer).toMatchObject({ statusCode: 302, headers: { location: `http://${host}:${surface.own}/login`, 'content-length': '9' } });
});

test.for([
  ['/login?a#b', 'HOST/login?a#b'],
  ['next', 'HOST/dir/next'],
  ['http://127.0.0.1:PORT/login', 'HOST/login'],
  ['https://other.example/x', 'https://other.example/x'],
  ['http://[', 'http://['],
] as const)('a redirect to %s leads to %s', async ([location, leads]) => {
  await using surface = await httpSurface((asked, answer) =>
    answer.writeHead(302, { location: location.replace('PORT', String(asked.socket.localPort)) }).end(),
  );
  const { headers } = await surface.ask('/dir/page');
  expect(headers.location).toBe(leads.replace('HOST', `http://${host}:${surface.own}`));
});

test.for<[what: string, answer: (socket: Socket) => unknown]>([
  ['hangs up', (socket) => socket.destroy()],
  ['speaks nonsense', (socket) => socket.end('hello\r\n\r\n')],
  ['answers with a status that cannot be', (socket) => socket.end('HTTP/1.1 000 Nothing\r\n\r\n')],
])('a surface that %s is unavailable, and nothing else is', async ([, answer]) => {
  await using surface = await openSurface(
    createServer((socket) => void socket.on('error', () => undefined).once('data', () => answer(socket))),
  );
  const refused = await surface.ask('/', { method: 'POST', body: 'x'.repeat(1 << 20) });
  expect(refused.statusCode).toBe(502);
  expect(await textOf(refused)).not.toBe('');
  expect(await textOf(await surface.ask('/', { headers: { host: 'localhost' } }))).toBe('runtime');
  expect(await textOf(await surface.ask('/', { headers: { host: 'bv-surface-0.localhost' } }))).toBe('Harness surface not found');
});

test('a connection that breaks on one side is closed on the other', async () => {
  const left = Promise.withResolvers<void>();
  await using surface = await httpSurface((asked, answer) => {
    answer.write('half');
    if (asked.url === '/broken') setImmediate(() => answer.destroy());
    answer.on('close', () => left.resolve());
  });
  await expect(textOf(await surface.ask('/broken'))).rejects.toThrow('aborted');
  (await surface.ask('/endless')).destroy();
  await left.promise;
});

interface Peer {
  client: WebSocket;
  upstream: Promise<WebSocket>;
}

async function joined(surface: Awaited<ReturnType<typeof openSurface>>, sockets: WebSocketServer, path = '/live?x'): Promise<Peer> {
  const upstream = once(sockets, 'connection').then(([socket]) => socket as WebSocket);
  const client = new WebSocket(`ws://127.0.0.1:${surface.own}${path}`, ['one', 'two'], {
    headers: { host, cookie: 'a=1' },
    origin: `http://${host}`,
  });
  await once(client, 'open');
  return { client, upstream };
}

test('WebSockets of a surface are joined, with their frames and closes', async () => {
  const server = createHttpServer();
  const sockets = new WebSocketServer({ noServer: true });
  const seen: IncomingMessage[] = [];
  // The surface takes its time, and nothing is lost meanwhile.
  server.on('upgrade', (asked: IncomingMessage, socket, head) => {
    seen.push(asked);
    setTimeout(() => sockets.handleUpgrade(asked, socket, head, (client) => sockets.emit('connection', client)), 50);
  });
  await using surface = await openSurface(server);
  const { client, upstream } = await joined(surface, sockets);
  for (let frame = 1; frame <= 65; frame += 1) client.send(String(frame));
  const got: string[] = [];
  const peer = await upstream;
  peer.on('message', (data: Buffer, binary) => got.push(`${data.toString()}${binary ? ' binary' : ''}`));
  await once(peer, 'message');
  client.send(Buffer.from('last'));
  while (got.at(-1) !== 'last binary') await once(peer, 'message');
  expect(got).toEqual([...Array.from({ length: 65 }, (_, index) => String(index + 1)), 'last binary']);
  expect(seen[0]).toMatchObject({
    url: '/live?x',
    headers: { origin: `http://127.0.0.1:${surface.port}`, 'sec-websocket-protocol': 'one,two' },
  });
  expect(seen[0]?.headers.cookie).toBeUndefined();

  peer.send('back');
  expect(String((await once(client, 'message'))[0])).toBe('back');
  client.close(4000, 'bye');
  expect((await once(peer, 'close')).map(String)).toEqual(['4000', 'bye']);

  const second = await joined(surface, sockets);
  (await second.upstream).close();
  expect((await once(second.client, 'close'))[0]).toBe(1005);
});

test.for(['/', '/#x'])('the socket of a surface that has none for %s is closed with the reason', async (path) => {
  await using surface = await httpSurface((_, answer) => answer.end());
  const client = new WebSocket(`ws://127.0.0.1:${surface.own}`, {
    headers: { host },
    finishRequest: (asked) => {
      asked.path = path;
      asked.end();
    },
  });
  expect((await once(client, 'close')).map(String)).toEqual(['1011', 'Studio WebSocket unavailable']);
});
