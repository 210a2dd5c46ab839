/*
 * Runs a real listener on a free local port and talks to it over raw sockets, so that the tests
 * control how requests are packed and when connections open. One test covers the turns that
 * requests of a connection take, the other the limit on connections that are not known to be the
 * owner's.
 */
import { once } from 'node:events';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { listen } from './listen.ts';
import { ownerOnly } from './owner-access.ts';

test('one connection has one request at a time in the works, however many it brings', async () => {
  let [working, most] = [0, 0];
  const answer = async (request: Request) => {
    // Raised before the wait and lowered after it, so any overlap of two requests would lift
    // `most` above 1.
    most = Math.max(most, (working += 1));
    await new Promise((done) => setTimeout(done, 1));
    working -= 1;
    // A failed request must not block those queued behind it: ten answers are still expected.
    if (request.url.endsWith('/3')) throw new Error('broken');
    return new Response(request.url.slice(-1));
  };
  const server = await listen({ fetch: answer }, { host: '127.0.0.1', port: 0 });
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1');
  // All ten are sent without awaiting an answer. The last asks to close, so the socket's end means
  // that everything has arrived.
  for (let n = 0; n < 10; n += 1) socket.write(`GET /${n} HTTP/1.1\r\nhost: a\r\n${n === 9 ? 'connection: close\r\n' : ''}\r\n`);
  let answers = '';
  socket.on('data', (data: Buffer) => (answers += data.toString()));
  await once(socket, 'close');
  server.close();
  expect([most, answers.match(/HTTP\/1.1 \d+/g)?.length, answers.at(-1)]).toEqual([1, 10, '9']);
});

async function ask(socket: Socket): Promise<string> {
  socket.write('GET / HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n');
  return String(await once(socket, 'data'));
}

test.runIf(process.platform === 'linux')(
  'whoever connects again and again closes no connection of the owner, and keeps out no new one',
  async () => {
    const server = await listen(ownerOnly('page', { fetch: () => new Response('owner') }), { host: '127.0.0.1', port: 0 });
    const { port } = server.address() as AddressInfo;
    const early = connect(port, '127.0.0.1');
    // Answered before the strangers come, so `early` is the oldest connection when room runs out.
    expect(await ask(early)).toMatch(/owner$/);
    // With 500 allowed, 1500 connections must cost at least 1000 of them. The error handler keeps
    // a reset from failing the test.
    const strangers = Array.from({ length: 1500 }, () => connect(port, '127.0.0.1').on('error', () => undefined));
    await eventually(() => expect(strangers.filter(({ closed }) => closed).length).toBeGreaterThanOrEqual(1000));
    const late = connect(port, '127.0.0.1');
    expect([await ask(early), await ask(late)]).toEqual([expect.stringMatching(/owner$/), expect.stringMatching(/owner$/)]);
    for (const socket of [early, late, ...strangers]) socket.destroy();
    server.close();
  },
);
