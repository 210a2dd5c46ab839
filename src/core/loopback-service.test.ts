/*
 * Runs real services on free or occupied ports and checks how they start, answer and stop.
 * Requests come over the port or over the keyed socket, and a StopList ends each service, which
 * closes its listeners. The cases cover a request still at work during the stop, a port that
 * another program holds, and a flood of connections.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { callLoopback, callServer } from '@corvask/base/loopback-client.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { loopbackService } from './loopback-service.ts';
import { StopList } from './stop-list.ts';

test('a service that ends answers the request at work, and does not wait for connections without one', async () => {
  await using home = await tempHome();
  const [stops, port] = [new StopList(), (await freePorts(1))[0]!];
  const serve = await loopbackService({ name: 'service', home: home.root, port, stops });
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<Response>();
  serve(
    new Hono().get('/', () => {
      asked.resolve();
      return answer.promise;
    }),
  );
  // This connection never sends a byte. Closing has to destroy it after maxFirstByteMs, or the
  // server would go on waiting for it.
  await once(connect(port, '127.0.0.1'), 'connect');
  const call = callLoopback(`http://127.0.0.1:${port}`);
  // The handler must have been entered before the stop begins, otherwise no request would be under
  // way.
  await asked.promise;
  const stopped = stops.stop(Promise.resolve(), 10 * 60_000);
  answer.resolve(new Response('"whole"'));
  expect((await call).body).toBe('whole');
  await stopped;
});

test('our own servers get through while another program has the port, and agents don’t get in by the socket', async () => {
  await using home = await tempHome({ 'state/.keep': '' });
  // Holds the port, so the service has only its socket and leaves the owner the notice that is
  // read below.
  await using other = await httpPeer((_request, response) => response.end('"other"'));
  const socket = { path: home.path('state/x.sock'), key: 'key' };
  const stops = new StopList();
  const serve = await loopbackService({ name: 'service', home: home.root, port: Number(new URL(other.url).port), socket, stops });
  const address = { baseUrl: other.url, project: 'own', socket };
  // Sent before there is an application, yet it must get that application's answer.
  const early = callServer(address, '/');
  serve(new Hono().get('/', (c) => c.json('ours')));
  expect((await early).body).toBe('ours');
  expect((await callServer({ ...address, socket: { ...socket, key: 'guess' } }, '/')).status).toBe(403);
  expect(await ownerNotices(home.root).list()).toMatchObject([{ text: expect.stringContaining('another program or the system keeps it') }]);
  await stops.stop(Promise.resolve(), 60_000);
});

test('whoever connects again and again at the port doesn’t get all files of the service', async () => {
  await using home = await tempHome({ 'state/.keep': '' });
  const [stops, port] = [new StopList(), (await freePorts(1))[0]!];
  const socket = { path: home.path('state/x.sock'), key: 'key' };
  // The application is never served here, so the stop goes through the 'requests' entry, which
  // closes the listeners itself.
  await loopbackService({ name: 'service', home: home.root, port, socket, stops });
  // A refused client may emit an error, which would be thrown if nobody listened.
  const clients = Array.from({ length: 1500 }, () => connect(port, '127.0.0.1').on('error', () => undefined));
  // With 500 of 1500 clients closed, at most 1000 are still open.
  await eventually(() => expect(clients.filter(({ closed }) => closed).length).toBeGreaterThanOrEqual(500));
  for (const client of clients) client.destroy();
  await stops.stop(Promise.resolve(), 60_000);
});
