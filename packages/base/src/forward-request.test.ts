/*
 * Puts forwardRequest between a client and a server, all on free ports of 127.0.0.1. The first
 * test follows one client connection through two requests. The second feeds the proxy raw answers,
 * odd and broken ones, to see which are passed on and which become a 502.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { connect, createServer as createTcpServer, type AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { connectionHeaders, forwardRequest, headersWithout } from './forward-request.ts';

async function served(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Kept connections could hold the server open, so they are ended first; "using" calls this when
  // the test is over.
  const close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { port: (server.address() as AddressInfo).port, [Symbol.dispose]: close };
}

test('a server that refuses a large body is heard, and the next request on the same connection too', async () => {
  using server = await served(({ method }, outgoing) => {
    if (method === 'POST') outgoing.writeHead(413).end('too large');
    else outgoing.end('next');
  });
  using proxy = await served(
    (incoming, outgoing) =>
      void forwardRequest(incoming, outgoing, {
        origin: `http://127.0.0.1:${server.port}`,
        headers: {},
        answerHeaders: (answer) => headersWithout(answer, connectionHeaders),
        refuse: (error) => outgoing.writeHead(502).end(String(error)),
      }),
  );
  const client = connect(proxy.port, '127.0.0.1');
  let answers = '';
  client.setEncoding('utf8').on('data', (piece: string) => (answers += piece));
  const body = Buffer.alloc(20_000_000);
  client.write(`POST / HTTP/1.1\r\nHost: x\r\nContent-Length: ${body.length}\r\n\r\n`);
  client.write(body);
  // Sent right behind the body, without waiting for the 413. The proxy has to read and drop what
  // is left of the 20 MB, or it never gets to this request.
  client.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n');
  await expect.poll(() => answers).toContain('next');
  expect(answers.match(/HTTP\/1.1 \d+/g)).toEqual(['HTTP/1.1 413', 'HTTP/1.1 200']);
  client.destroy();
});

// A control character in the status text does no harm, as only the code is passed on; one in a
// header ends in a 502.
test.for([
  ['HTTP/1.1 200 x\u0001y\r\ncontent-length: 2\r\n\r\nok', 200, 'ok'],
  ['HTTP/1.1 101 Now\r\nconnection: upgrade\r\nupgrade: other\r\n\r\n', 502, 'changed the protocol'],
  ['HTTP/1.1 200 OK\r\nx: a\u0001b\r\ncontent-length: 2\r\n\r\nok', 502, ''],
  ['nonsense\r\n\r\n', 502, ''],
] as const)('an answer of %j is passed on as %i', async ([text, status, body]) => {
  // Plain TCP, since an HTTP server of node would refuse to send some of these. It answers the
  // first bytes that come, whatever they say.
  const server = createTcpServer((socket) => socket.on('error', () => undefined).once('data', () => socket.write(text))).listen(
    0,
    '127.0.0.1',
  );
  await once(server, 'listening');
  using proxy = await served(
    (incoming, outgoing) =>
      void forwardRequest(incoming, outgoing, {
        origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
        headers: {},
        answerHeaders: (answer) => headersWithout(answer, connectionHeaders),
        refuse: (error) => outgoing.writeHead(502).end(String(error)),
      }),
  );
  const answer = await fetch(`http://127.0.0.1:${proxy.port}`);
  expect([answer.status, await answer.text()]).toEqual([status, expect.stringContaining(body)]);
  server.close();
});
