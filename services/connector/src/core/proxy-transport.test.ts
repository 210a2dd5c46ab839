/*
 * Checks which proxy the environment yields, which targets skip it, and what a running transport
 * does with real requests. The first tests feed tables of input to the pure functions and open no
 * connection. The installation test starts a recording proxy and a plain peer on loopback, sends
 * requests through both `fetch` and Node's clients, and compares what the proxy was asked. It
 * changes the process-wide dispatcher, so it must close the transport even when an expectation
 * fails.
 */
import { once } from 'node:events';
import { createServer, get } from 'node:http';
import { get as getSecure } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import {
  bypassesProxy,
  DIRECT_CONNECTOR_PROXY_TRANSPORT,
  installConnectorProxyTransport,
  parseNoProxyEntry,
  resolveConnectorProxySettings,
} from './proxy-transport.ts';

const proxy = 'http://proxy:1';

// A blank upper-case variable gives way to its lower-case twin, and HTTPS falls back to the HTTP
// proxy but not the reverse. In the last row `proxy:1` parses as a URL with the scheme `proxy:`,
// so it counts as none and only `httpsProxy` remains.
test.for([
  [{ HTTPS_PROXY: 'socks5://proxy:1' }, {}],
  [{ all_proxy: proxy }, { httpProxy: proxy, httpsProxy: proxy }],
  [
    { HTTP_PROXY: ' ', http_proxy: proxy, NO_PROXY: ' a, b' },
    { httpProxy: proxy, httpsProxy: proxy, noProxy: 'a, b' },
  ],
  [{ HTTPS_PROXY: proxy, ALL_PROXY: 'proxy:1' }, { httpsProxy: proxy }],
] as const)('%o means %o', ([env, settings]) => {
  expect(resolveConnectorProxySettings(env)).toEqual(settings);
});

test.for([
  ['https://a.example.com', 'x, example.com', true],
  ['https://example.com', '.example.com', true],
  ['https://A.example.com', '*.Example.com', true],
  ['https://badexample.com', 'example.com', false],
  ['https://example.com', 'example.com:8443', false],
  ['https://example.com:8443', 'example.com:8443', true],
  ['https://example.com', 'example.com:443', true],
  ['http://[::1]:99', '[::1]:99', true],
  ['http://[::1]', '[::1]:99', false],
  ['http://[::1]:5', '::1', true],
  ['http://[::1]', '[::1', false],
  ['https://example.com', 'x *', true],
  ['https://example.com', undefined, false],
] as const)('%s is reached directly with %j: %s', ([url, list, expected]) => {
  expect(bypassesProxy(url, list)).toBe(expected);
});

test.for(['[::1', '[::1]x', '*.', '.'])('%j is no entry', (entry) => {
  expect(parseNoProxyEntry(entry)).toBeUndefined();
});

/** A proxy that notes where its clients want to go, answers plain requests itself and opens no tunnel. */
async function openProxy() {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    response.end('from the proxy');
  });
  server.on('connect', ({ url }, socket: Socket) => {
    asked.push(`CONNECT ${url}`);
    // Refusing the tunnel makes the HTTPS requests fail, but only after their targets are noted.
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = async () => {
    server.closeAllConnections();
    server.close();
  };
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked, [Symbol.asyncDispose]: close };
}

test('fetch and the clients of Node leave through the proxy, but for targets that the owner excepts, and only while it is open', async () => {
  await using through = await openProxy();
  await using near = await httpPeer((_request, response) => response.end('near'));
  const transport = await installConnectorProxyTransport({ HTTPS_PROXY: through.url, NO_PROXY: '127.0.0.1' });
  const agentOf = transport.nodeFetchAgent ?? (() => undefined);
  try {
    expect(await (await fetch(near.url)).text()).toBe('near');
    // Names under `.invalid` never resolve, so only the proxy can have learned of these targets.
    await expect(fetch('https://a.invalid/x')).rejects.toThrow('fetch failed');
    const secure = getSecure('https://b.invalid/x', { agent: agentOf('https://b.invalid/x') });
    await expect(once(secure, 'response')).rejects.toThrow(/./);
    const [plain] = await once(get('http://c.invalid/x', { agent: agentOf('http://c.invalid') }), 'response');
    // An unread body would keep the connection busy.
    plain.resume();
    const [direct] = await once(get(near.url, { agent: agentOf(near.url) }), 'response');
    expect(String(await direct.toArray())).toBe('near');
    // The peer's address is absent because both requests to it went directly. Plain HTTP appears
    // although only `HTTPS_PROXY` is set, since installation uses that proxy for both.
    expect(through.asked).toEqual(['CONNECT a.invalid:443', 'CONNECT b.invalid:443', 'GET http://c.invalid/x']);
    expect(agentOf('https://a.invalid')).toBe(agentOf('https://b.invalid'));
  } finally {
    // Two overlapping calls must share one shutdown.
    await Promise.all([transport.close(), transport.close()]);
  }
  await expect(fetch('https://d.invalid')).rejects.toThrow('fetch failed');
  // Still three: the failed request after closing did not reach the proxy.
  expect(through.asked).toHaveLength(3);
});

test('without a proxy nothing is installed', async () => {
  expect(await installConnectorProxyTransport({ NO_PROXY: 'x' })).toBe(DIRECT_CONNECTOR_PROXY_TRANSPORT);
});
