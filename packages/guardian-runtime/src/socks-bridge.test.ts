import { once } from 'node:events';
import { request, type IncomingMessage } from 'node:http';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { openSocksBridge, withSocksBridges } from './socks-bridge.ts';

/** A SOCKS proxy that lets "me" in with "p@ss", and sends back what it gets; of a request for news its first line. */
async function openSocksProxy() {
  const asked: string[] = [];
  const serve = async (socket: Socket) => {
    socket.on('error', () => undefined);
    const next = async () => (await once(socket, 'data'))[0] as Buffer;
    await next();
    socket.write(Buffer.from([5, 2]));
    const login = (await next()).toString('latin1');
    socket.write(Buffer.from([1, login === '\u0001\u0002me\u0004p@ss' ? 0 : 1]));
    const target = await next();
    asked.push(`${target.subarray(5, -2).toString()}:${target.readUInt16BE(target.length - 2)}`);
    socket.write(Buffer.from([5, asked[0]?.startsWith('lost') ? 4 : 0, 0, 1, 0, 0, 0, 0]));
    socket.write(Buffer.from([0, 0])); // it may come in pieces
    if (asked[0]?.startsWith('news')) socket.end(`HTTP/1.1 200 OK\r\n\r\n${String(await next()).split('\r\n', 1)[0]}`);
    else socket.pipe(socket);
  };
  const server = createServer((socket) => void serve(socket));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { asked, place: `127.0.0.1:${(server.address() as AddressInfo).port}`, [Symbol.asyncDispose]: async () => void server.close() };
}

const loginTo = (name: string, password: string) => ({
  'proxy-authorization': `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`,
});

test.for([
  ['me:p%40ss', 'chat.example:443', true, 200],
  ['me:p%40ss', '[2001:db8::1]:443', true, 200],
  ['me:p%40ss', 'lost.example:443', true, 502],
  ['me:wrong', 'chat.example:443', true, 502],
  ['me:p%40ss', 'chat.example:443', false, 407],
] as const)('as %s to %s, with the own login %s: %i', async ([login, target, isOwn, status]) => {
  await using socks = await openSocksProxy();
  const bridge = await openSocksBridge(`socks5://${login}@${socks.place}`);
  const { hostname, port, username, password } = new URL(bridge.url);
  const headers = loginTo(username, isOwn ? password : 'guess');
  const [answer, way] = (await once(request({ method: 'CONNECT', hostname, port, path: target, headers }).end(), 'connect')) as [
    { statusCode: number },
    Socket,
  ];
  expect(answer.statusCode).toBe(status);
  if (status === 200) {
    way.write('hello');
    expect(String((await once(way, 'data'))[0])).toBe('hello');
    expect(socks.asked).toEqual([target.replace(/^\[(.*)\]/, '$1')]);
  }
  way.destroy();
  bridge.close();
});

test('an address without TLS is asked for by its path, and no other program than ours gets there', async () => {
  await using socks = await openSocksProxy();
  const proxy = `socks5://me:p%40ss@${socks.place}`;
  const bridges = await withSocksBridges({ HTTP_PROXY: proxy, ALL_PROXY: proxy, HTTPS_PROXY: 'http://other:1', https_proxy: undefined });
  expect(bridges.env).toMatchObject({ ALL_PROXY: bridges.env['HTTP_PROXY'], HTTPS_PROXY: 'http://other:1' });
  const { hostname, port, username, password } = new URL(bridges.env['HTTP_PROXY'] ?? '');
  const answerFor = async (login: string) => {
    const asked = request({ hostname, port, headers: loginTo(username, login), path: 'http://news.example:81/a?b=c' });
    const [answer] = (await once(asked.end(), 'response')) as [IncomingMessage];
    return [answer.statusCode, await text(answer)];
  };
  expect([await answerFor('guess'), socks.asked]).toEqual([[407, ''], []]);
  expect([await answerFor(password), socks.asked]).toEqual([[200, 'GET /a?b=c HTTP/1.1'], ['news.example:81']]);
  bridges.close();
});
