import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { createSecureContext } from 'node:tls';
import { createAuthority } from './certificates.ts';
import { listenAnywhere, sendAnswer } from './http-peer.ts';

export interface OutsideRequest {
  method: string;
  url: URL;
  headers: IncomingMessage['headers'];
  body: string;
}

/**
 * Stands for all hosts of the internet towards a child process that is started with `env`: the child's own `fetch` and TLS
 * are at work, and nothing leaves the machine. `answer` gives a `Response`, or any other value for its JSON. A host that
 * `serverOf` knows is that server, sockets included.
 */
export async function outsideWorld(answer: (request: OutsideRequest) => unknown, serverOf?: (host: string) => Server | undefined) {
  const authority = createAuthority();
  const directory = await mkdtemp(join(tmpdir(), 'brivora-outside-'));
  const trusted = join(directory, 'authority.pem');
  await writeFile(trusted, authority.cert);
  const requests: OutsideRequest[] = [];

  const respond = (scheme: string) => async (incoming: IncomingMessage, outgoing: ServerResponse) => {
    const url = new URL(incoming.url ?? '', `${scheme}://${incoming.headers.host}`);
    const request = { method: incoming.method ?? 'GET', url, headers: incoming.headers, body: await text(incoming) };
    requests.push(request);
    try {
      await sendAnswer(outgoing, await answer(request));
    } catch {
      outgoing.destroy(); // a host that breaks off
    }
  };

  const contexts = new Map<string, ReturnType<typeof createSecureContext>>();
  const contextFor = (host: string) => {
    const context = contexts.get(host) ?? createSecureContext(authority.issue(host));
    contexts.set(host, context);
    return context;
  };
  const respondSecurely = respond('https');
  const ownServer = ({ headers }: IncomingMessage) => serverOf?.(headers.host ?? '');
  const hosts = createSecureServer(
    { SNICallback: (host, done) => done(null, contextFor(host)) },
    (incoming, outgoing) => void (ownServer(incoming)?.emit('request', incoming, outgoing) ?? respondSecurely(incoming, outgoing)),
  );
  hosts.on('upgrade', (incoming, socket, head) => {
    if (!ownServer(incoming)?.emit('upgrade', incoming, socket, head)) socket.destroy();
  });
  const proxy = createServer((incoming, outgoing) => void respond('http')(incoming, outgoing));
  const sockets = new Set<Socket>();
  proxy.on('connection', (socket: Socket) => sockets.add(socket.on('error', () => socket.destroy())));
  proxy.on('connect', (request: IncomingMessage, socket: Socket) => {
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    (request.url?.endsWith(':80') ? proxy : hosts).emit('connection', socket);
  });
  const address = await listenAnywhere(proxy);

  return {
    env: {
      NODE_USE_ENV_PROXY: '1',
      HTTPS_PROXY: address,
      HTTP_PROXY: address,
      NO_PROXY: '127.0.0.1,localhost',
      NODE_EXTRA_CA_CERTS: trusted,
    },
    requests,
    async [Symbol.asyncDispose]() {
      for (const socket of sockets) socket.destroy();
      proxy.close();
      await rm(directory, { recursive: true, force: true });
    },
  };
}
