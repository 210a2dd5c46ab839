/*
 * Tests the trading proxy over real sockets, between a raw HTTP client and a small service that
 * plays the trading side. The readonly tests compare what the client sends with the list of routes
 * that the service saw, and repeat the requests in pro mode to show that they would have arrived.
 * The others check what is passed on in both directions, how timeouts and broken connections are
 * reported, and what the status route says in different modes. Servers are opened with await
 * using, so they close at the end of a test even if it fails.
 */
import { once } from 'node:events';
import { request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { errorHandler } from '../../core/http-error.ts';
import { listen } from '../../core/listen.ts';
import type { TradingModePolicy } from '../../services/trading-mode.ts';
import { createTradingProxyRoutes } from './trading-proxy.ts';

const policy = (mode: TradingModePolicy['mode']): TradingModePolicy => ({ mode, source: 'config', envLocked: false, hasUTAConfig: true });

/** The proxy as the web API serves it, reached by paths that no URL parser has touched. */
async function openProxy(mode: TradingModePolicy['mode'], utaBaseUrl: string, timeoutMs = 5000) {
  const uta = { baseUrl: utaBaseUrl, project: 'own' };
  const proxy = createTradingProxyRoutes({ uta, getPolicy: async () => policy(mode), timeoutMs, probeMs: 60_000 });
  // One proxy under both prefixes, as the tests call trading and simulator paths alike. The error
  // handler turns a thrown HttpError into the status and body that they compare.
  const app = new Hono().onError(errorHandler('web')).route('/api/trading', proxy).route('/api/simulator', proxy);
  const server = await listen(app, { host: '127.0.0.1', port: 0 });
  return {
    async send(method: string, path: string, { body, headers = {} }: { body?: string; headers?: Record<string, string> } = {}) {
      const { port } = server.address() as AddressInfo;
      // The path goes out exactly as given, whereas fetch would resolve the dots and cut off the
      // fragment first. Without an agent no connection is kept for reuse, which would hold up the
      // closing of the server.
      const sent = request({ host: '127.0.0.1', port, method, path, headers, agent: false }).end(body);
      const [answer] = (await once(sent, 'response')) as [import('node:http').IncomingMessage];
      return { status: answer.statusCode, headers: answer.headers, body: await text(answer) };
    },
    async [Symbol.asyncDispose]() {
      server.close();
      await once(server, 'close');
    },
  };
}

/** A service with the routes that matter, which tells what was reached. */
async function openVenue() {
  // Keeps the order of arrival. Since push returns the new length, each route answers with the
  // number of requests so far.
  const reached: string[] = [];
  const app = new Hono();
  for (const path of ['push', 'place-order', 'close-position', 'cancel-order', 'stage-place-order', 'commit', 'reject'].map(
    (name) => `wallet/${name}`,
  )) {
    app.post(`/api/trading/uta/:id/${path}`, (c) => c.json(reached.push(path)));
  }
  app.post('/api/trading/uta/:id/simulate-price', (c) => c.json(reached.push('simulate-price')));
  app.post('/api/simulator/uta/:id/mark-price', (c) => c.json(reached.push('mark-price')));
  app.get('/api/simulator/utas', (c) => c.json(reached.push('simulators')));
  const server = await listen(app, { host: '127.0.0.1', port: 0 });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    reached,
    async [Symbol.asyncDispose]() {
      server.close();
      await once(server, 'close');
    },
  };
}

const wallet = '/api/trading/uta/a/wallet';
/**
 * Requests that change something at a venue. Staging, commit and reject are left out, because
 * readonly lets them pass; a later test covers them.
 */
const changing = [
  `${wallet}/push`,
  `${wallet}/place-order`,
  `${wallet}/close-position`,
  `${wallet}/cancel-order`,
  '/api/trading/uta/a/simulate-price',
  '/api/simulator/uta/a/mark-price',
];
/**
 * Applies a change to what follows the last slash and leaves the rest of the path alone.
 */
const lastSegment = (change: (name: string) => string) => (path: string) => path.replace(/[^/]+$/, change);
/**
 * Writes the first character as a percent escape: push becomes %70ush, as p has the code 70 in
 * hexadecimal. Given a single letter, it returns just the escape.
 */
const escaped = (name: string) => `%${name.charCodeAt(0).toString(16)}${name.slice(1)}`;
/**
 * Ways to write a path so that a plain text comparison misses it, though the service may still
 * read the same route. The detour turns wallet/push into wallet/x/../push; the one from elsewhere
 * climbs three levels, out of status, trading and api, before the real path begins.
 */
const spellings: Record<string, (path: string) => string> = {
  plain: (path) => path,
  'a letter escaped': lastSegment(escaped),
  'every letter escaped': (path) => path.replaceAll(/[a-z]/g, escaped),
  'a detour': lastSegment((name) => `x/../${name}`),
  'a detour from elsewhere': (path) => `/api/trading/status/../../..${path}`,
  'a broken escape besides': (path) => lastSegment(escaped)(path).replace('/a/', '/%zz/'),
  'a fragment': (path) => `${path}#x`,
  'a query': (path) => `${path}?/stage`,
  'a whole address': (path) => `http://localhost${lastSegment(escaped)(path)}`,
};

// Each spelling runs against a service of its own, with two proxies in front of it that differ in
// their mode.
test.for(Object.entries(spellings))('readonly lets nothing reach a venue, spelled with %s', async ([, spell]) => {
  await using venue = await openVenue();
  await using readonly = await openProxy('readonly', venue.url);
  await using pro = await openProxy('pro', venue.url);
  for (const path of changing) await readonly.send('POST', spell(path));
  expect(venue.reached).toEqual([]);
  // The list of the service is still empty here, so the six requests in pro mode must give a
  // length of six.
  for (const path of changing) await pro.send('POST', spell(path));
  expect(venue.reached).toHaveLength(changing.length); // else this spelling proves nothing
});

test('readonly refuses with a reason, and lets orders be prepared and simulators be looked at', async () => {
  await using venue = await openVenue();
  await using readonly = await openProxy('readonly', venue.url);
  const { status, body } = await readonly.send('POST', `${wallet}/push`);
  expect([status, JSON.parse(body)]).toMatchObject([
    403,
    { error: 'Trading mode is readonly', hint: expect.stringMatching(/^Readonly mode/) },
  ]);
  // These prepare or settle an order without sending it to a venue. The push above was refused, so
  // it must be missing from the list below.
  for (const name of ['stage-place-order', 'commit', 'reject']) await readonly.send('POST', `${wallet}/${name}`);
  await readonly.send('GET', '/api/simulator/utas');
  expect(venue.reached).toEqual(['wallet/stage-place-order', 'wallet/commit', 'wallet/reject', 'simulators']);
});

test('requests and answers pass as they are, without what concerns only one side', async () => {
  // Sends back what arrived as JSON, so the test can look at the request from the side of the
  // service. The redirect must reach the client unfollowed, and the two cookies must stay two
  // headers.
  await using service = await httpPeer(async (incoming, response) => {
    const body = await text(incoming);
    response.writeHead(302, 'Elsewhere', { location: '/there', 'set-cookie': ['a=1', 'b=2'], connection: 'close' });
    response.end(JSON.stringify({ url: incoming.url, headers: incoming.headers, body }));
  });
  // The base address ends in a slash here, and the path that the service receives must not show a
  // second one.
  await using proxy = await openProxy('pro', `${service.url}/`);
  const headers = { cookie: 'login', authorization: 'token', origin: 'http://localhost', 'content-type': 'text/x', 'x-request-id': '7' };
  // The escapes %20 and %26 have to arrive undecoded: a decoded %26 would split the query in
  // another place.
  const answer = await proxy.send('POST', '/api/trading/a%20b?q=%26&r', { body: 'as it is', headers });
  expect(answer).toMatchObject({ status: 302, headers: { location: '/there', 'set-cookie': ['a=1', 'b=2'] } });
  const received = JSON.parse(answer.body) as { headers: object };
  expect(received).toMatchObject({
    url: '/api/trading/a%20b?q=%26&r',
    body: 'as it is',
    headers: { 'content-type': 'text/x', 'x-request-id': '7' },
  });
  // These three tell who is calling and concern the web interface alone.
  for (const name of ['cookie', 'authorization', 'origin']) expect(received.headers).not.toHaveProperty(name);
  // The header announces five bytes that never follow. A proxy that waited for the body of a HEAD
  // request, or passed this length on, would hang here.
  expect((await proxy.send('HEAD', '/api/trading/x', { headers: { 'content-length': '5' } })).status).toBe(302);
});

test('an order takes as long as it takes, and is never called failed when nobody knows', async () => {
  await using service = await httpPeer((incoming, response) => {
    // A path with "cut" loses its connection after the request has arrived; others get their
    // answer after 60 ms, three times the limit of 20 ms set below.
    if (incoming.url?.includes('cut')) incoming.socket.destroy();
    else setTimeout(() => response.end('"done"'), 60);
  });
  await using proxy = await openProxy('pro', service.url, 20);
  // The push outlives the limit because a request to a venue has none. The status request runs
  // into it, and 20 ms is reported as 0.02s.
  expect((await proxy.send('POST', `${wallet}/push`)).body).toBe('"done"');
  expect(await proxy.send('GET', `${wallet}/status`)).toMatchObject({
    status: 502,
    body: expect.stringMatching(/No answer within 0\.02s.*"reason":"timeout"/),
  });
  const unknown = 'outcome unknown: look at the order history before placing this again';
  // The service had the order before the connection broke, so the answer must not claim that
  // nothing happened.
  expect(await proxy.send('POST', '/api/trading/uta/cut/wallet/push')).toMatchObject({
    status: 502,
    body: expect.stringContaining(unknown),
  });
  // Nothing is expected to listen on this port. The connection is refused before the order is
  // sent, so even a push may be reported as plainly unavailable.
  await using nobody = await openProxy('pro', 'http://127.0.0.1:1');
  expect(await nobody.send('POST', `${wallet}/push`)).toMatchObject({ status: 502, body: expect.stringContaining('"UTA unavailable"') });
});

// An undefined answer stands for a service that cannot be reached. The bare ok in the third row
// lacks the other fields and counts as an invalid response.
test.for<[mode: TradingModePolicy['mode'], answer: object | undefined, status: object]>([
  ['lite', {}, { available: false, reason: 'lite_mode', mode: 'lite', hint: expect.stringMatching(/^Lite mode/) }],
  [
    'pro',
    { ok: true, project: 'own', startedAt: 'now', utas: 2 },
    { available: true, state: 'available', startedAt: 'now', utas: 2, hint: expect.stringMatching(/^Pro mode/) },
  ],
  ['pro', { ok: true }, { available: false, reason: 'invalid_response', hint: 'Trading service is not healthy.' }],
  ['pro', undefined, { available: false, reason: 'unreachable', hint: 'Trading service is not reachable.', hasUTAConfig: true }],
])('the status in %s mode of a service that says %o', async ([mode, answer, status]) => {
  let asked = 0;
  await using service = await httpPeer((_incoming, response) => {
    asked += 1;
    response.end(JSON.stringify(answer));
  });
  await using proxy = await openProxy(mode, answer === undefined ? 'http://127.0.0.1:1' : service.url);
  expect(JSON.parse((await proxy.send('GET', '/api/simulator/status')).body)).toMatchObject(status);
  // In lite mode the service must not even be asked; where it cannot be reached, the request does
  // not get to this peer.
  expect(asked).toBe(mode === 'lite' || answer === undefined ? 0 : 1);
});
