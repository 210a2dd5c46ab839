// Most programs know HTTP proxies only, and of the others each wants another spelling for having names looked up by the proxy. This one on
// the loopback goes on through a SOCKS proxy.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { connect, type AddressInfo, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { connectionHeaders, forwardRequest, headersWithout } from '@corvask/base/forward-request.ts';
import { createServer } from '@corvask/base/node-http.ts';

const connectLimitMs = 8000;

/** In variables that name proxies, a bridge takes the place of each SOCKS proxy, until `close`. */
export async function withSocksBridges(env: Record<string, string | undefined>) {
  const bridges = new Map<string, Awaited<ReturnType<typeof openSocksBridge>>>();
  for (const value of Object.values(env)) {
    if (value?.startsWith('socks') && !bridges.has(value)) bridges.set(value, await openSocksBridge(value));
  }
  return {
    env: Object.fromEntries(Object.entries(env).map(([name, value]) => [name, bridges.get(value ?? '')?.url ?? value])),
    close: () => bridges.forEach((bridge) => bridge.close()),
  };
}

/** `url` holds a login that only our own programs know: other users of the machine must not go through the owner's proxy. */
export async function openSocksBridge(socksProxy: string): Promise<{ url: string; close: () => void }> {
  const secret = randomUUID();
  const login = `Basic ${Buffer.from(`brivora:${secret}`).toString('base64')}`;
  const connections = new Set<Duplex>();
  const server = createServer((request, response) => {
    if (request.headers['proxy-authorization'] === login) void forward(socksProxy, request, response);
    else response.writeHead(407, { 'proxy-authenticate': 'Basic' }).end();
  });
  server.on('connect', ({ url = '', headers }: IncomingMessage, client: Duplex, head: Buffer) => {
    connections.add(client);
    client.on('error', () => client.destroy()).once('close', () => connections.delete(client));
    if (headers['proxy-authorization'] !== login) {
      client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
      return;
    }
    void forwardTunnel(socksProxy, url, client, head);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://brivora:${secret}@127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.close();
      for (const connection of connections) connection.destroy();
    },
  };
}

/** An address without TLS is asked for in the open, by its whole address. */
async function forward(socksProxy: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const address = URL.parse(request.url ?? '');
  const connection = address?.protocol === 'http:' ? await connectThroughProxy(socksProxy, address.host).catch(() => undefined) : undefined;
  if (address === null || connection === undefined) {
    response.writeHead(502).end();
    return;
  }
  request.url = address.pathname + address.search;
  await forwardRequest(request, response, {
    origin: address.origin,
    connection: connection.resume(), // a server says nothing before it is asked
    headers: headersWithout(request, [...connectionHeaders, 'proxy-connection']),
    answerHeaders: (answer) => headersWithout(answer, connectionHeaders),
    refuse: () => response.writeHead(502).end(),
  });
}

async function forwardTunnel(socksProxy: string, target: string, client: Duplex, head: Buffer): Promise<void> {
  const way = await connectThroughProxy(socksProxy, target).catch(() => undefined);
  if (way === undefined) {
    client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    return;
  }
  way.on('error', () => client.destroy()).once('close', () => client.destroy());
  client.once('close', () => way.destroy());
  if (client.destroyed) way.destroy();
  client.write('HTTP/1.1 200 Connection established\r\n\r\n');
  way.write(head);
  client.pipe(way).pipe(client);
}

/** Addresses hold an IPv6 address in brackets, and nothing else does. */
const withoutBrackets = (hostname: string): string => hostname.replace(/^\[|\]$/g, '');

/** Asks the proxy, by version 5 of the protocol, for a way to "host:port". The name is looked up there. */
async function connectThroughProxy(socksProxy: string, target: string): Promise<Socket> {
  const { hostname, port, username, password } = new URL(socksProxy);
  const socket = connect(Number(port) || 1080, withoutBrackets(hostname));
  const signal = AbortSignal.timeout(connectLimitMs);
  let received = Buffer.alloc(0);
  const readAnswer = async (length: number): Promise<Buffer> => {
    while (received.length < length) {
      const next = once(socket, 'data', { signal });
      socket.resume();
      const [more] = (await next) as [Buffer];
      socket.pause(); // until the next answer is waited for, nothing may be lost
      received = Buffer.concat([received, more]);
    }
    const bytes = received.subarray(0, length);
    received = received.subarray(length);
    return bytes;
  };
  try {
    await once(socket, 'connect', { signal });
    const [user, secret] = [username, password].map((text) => Buffer.from(decodeURIComponent(text)));
    socket.write(username === '' ? Buffer.from([5, 1, 0]) : Buffer.from([5, 2, 0, 2]));
    const [, method] = await readAnswer(2);
    if (method === 2 && user && secret) {
      socket.write(Buffer.concat([Buffer.from([1, user.length]), user, Buffer.from([secret.length]), secret]));
      if ((await readAnswer(2))[1] !== 0) throw new Error('The SOCKS proxy refuses the login');
    } else if (method !== 0) throw new Error('The SOCKS proxy wants a login');
    const { hostname: name, port: number } = new URL(`http://${target}`);
    const host = Buffer.from(withoutBrackets(name));
    const place = Buffer.alloc(2);
    place.writeUInt16BE(Number(number) || 80);
    socket.write(Buffer.concat([Buffer.from([5, 1, 0, 3, host.length]), host, place]));
    const [, refusal, , kind] = await readAnswer(4);
    if (refusal !== 0) throw new Error(`The SOCKS proxy finds no way (${refusal})`);
    await readAnswer((kind === 4 ? 16 : kind === 1 ? 4 : ((await readAnswer(1))[0] ?? 0)) + 2);
    if (received.length > 0) socket.unshift(received);
    return socket;
  } catch (error) {
    socket.on('error', () => undefined).destroy();
    throw error;
  }
}
