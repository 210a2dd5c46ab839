import { once } from 'node:events';
import { connect, type AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { listen } from './listen.ts';

test('one connection has one request at a time in the works, however many it brings', async () => {
  let [working, most] = [0, 0];
  const answer = async (request: Request) => {
    most = Math.max(most, (working += 1));
    await new Promise((done) => setTimeout(done, 1));
    working -= 1;
    if (request.url.endsWith('/3')) throw new Error('broken');
    return new Response(request.url.slice(-1));
  };
  const server = await listen({ fetch: answer }, { host: '127.0.0.1', port: 0 });
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1');
  for (let n = 0; n < 10; n += 1) socket.write(`GET /${n} HTTP/1.1\r\nhost: a\r\n${n === 9 ? 'connection: close\r\n' : ''}\r\n`);
  let answers = '';
  socket.on('data', (data: Buffer) => (answers += data.toString()));
  await once(socket, 'close');
  server.close();
  expect([most, answers.match(/HTTP\/1.1 \d+/g)?.length, answers.at(-1)]).toEqual([1, 10, '9']);
});
