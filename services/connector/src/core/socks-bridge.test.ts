import { once } from 'node:events';
import { request } from 'node:http';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { expect, test } from 'vitest';
import { openSocksBridge } from './socks-bridge.ts';

/** A SOCKS proxy that lets "me" in with "p@ss", and sends back what it gets. */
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
    socket.pipe(socket);
  };
  const server = createServer((socket) => void serve(socket));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { asked, place: `127.0.0.1:${(server.address() as AddressInfo).port}`, [Symbol.asyncDispose]: async () => void server.close() };
}

test.for([
  ['me:p%40ss', 'chat.example:443', true, 200],
  ['me:p%40ss', 'lost.example:443', true, 502],
  ['me:wrong', 'chat.example:443', true, 502],
  ['me:p%40ss', 'chat.example:443', false, 407],
] as const)('as %s to %s, with the own login %s: %i', async ([login, target, isOwn, status]) => {
  await using socks = await openSocksProxy();
  const bridge = await openSocksBridge(`socks5://${login}@${socks.place}`);
  const { hostname, port, username, password } = new URL(bridge.url);
  const headers = { 'proxy-authorization': `Basic ${Buffer.from(`${username}:${isOwn ? password : 'guess'}`).toString('base64')}` };
  const [answer, way] = (await once(request({ method: 'CONNECT', hostname, port, path: target, headers }).end(), 'connect')) as [
    { statusCode: number },
    Socket,
  ];
  expect(answer.statusCode).toBe(status);
  if (status === 200) {
    way.write('hello');
    expect(String((await once(way, 'data'))[0])).toBe('hello');
    expect(socks.asked).toEqual([target]);
  }
  way.destroy();
  bridge.close();
});
