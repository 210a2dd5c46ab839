import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** Opens a server on a free loopback port, and gives its address without a slash at the end. */
export async function listenAnywhere(server: Server): Promise<string> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Sends what a stand-in answers: a `Response`, or any other value for its JSON. */
export async function sendAnswer(outgoing: ServerResponse, answered: unknown): Promise<void> {
  const response = answered instanceof Response ? answered : Response.json(answered);
  outgoing.statusCode = response.status;
  outgoing.setHeaders(response.headers);
  outgoing.end(Buffer.from(await response.arrayBuffer()));
}

/** An HTTP server on a free loopback port, closed at the end of its scope: `await using peer = await httpPeer(...)`. */
export async function httpPeer(answer: (request: IncomingMessage, response: ServerResponse) => unknown) {
  const server = createServer((request, response) => void answer(request, response));
  return {
    url: await listenAnywhere(server),
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await server[Symbol.asyncDispose]();
    },
  };
}
