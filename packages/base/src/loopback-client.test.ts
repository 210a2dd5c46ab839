import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { RequestListener } from 'node:http';
import { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { callLoopback, releaseHeldPort, requestLoopback, SERVICE_DOWN_HEADER } from './loopback-client.ts';
import { projectHeaders } from './project-header.ts';

const echo: RequestListener = (request, response) => {
  response.statusCode = 418;
  response.setHeader('content-type', 'application/json');
  response.write(`{"method":"${request.method}","type":"${request.headers['content-type']}","body":`);
  request.pipe(response, { end: false });
  request.on('end', () => response.end('}'));
};

test('a value goes out as JSON, and an answer of any status comes back', async () => {
  await using server = await httpPeer(echo);
  expect(await callLoopback(server.url, { method: 'POST', json: { a: 1 } })).toEqual({
    status: 418,
    body: { method: 'POST', type: 'application/json', body: { a: 1 } },
  });
  const streamed = await requestLoopback(server.url, { method: 'PUT', body: Readable.from(['[1', ',2]']) });
  expect(await streamed.toArray().then((parts) => Buffer.concat(parts).toString())).toContain('"body":[1,2]');
});

test('an answer that is cut off, or does not come in time, is a failure', async () => {
  await using cut = await httpPeer((_request, response) => {
    response.writeHead(200, { 'content-length': 100 });
    response.write('{"half":', () => response.destroy());
  });
  await expect(callLoopback(cut.url)).rejects.toThrow('aborted');
  await using silent = await httpPeer(() => undefined);
  await expect(callLoopback(silent.url, { signal: AbortSignal.timeout(20) })).rejects.toThrow('aborted');
});

test('a service asks for its port until the supervisor has found out whose program that is', async () => {
  let asked = 0;
  await using supervisor = await httpPeer((_request, response) => {
    asked += 1;
    response.writeHead(asked < 3 ? 503 : 204, asked < 3 ? { [SERVICE_DOWN_HEADER]: 'starting' } : {}).end();
  });
  await releaseHeldPort(Number(new URL(supervisor.url).port), 'own');
  expect(asked).toBe(3);
});

test('a proxy named in the environment sees nothing', async () => {
  let proxied = 0;
  await using proxy = await httpPeer((_request, response) => {
    proxied += 1;
    response.end('"proxy"');
  });
  await using server = await httpPeer((_request, response) => response.end('"server"'));
  const script = `
    import { once } from 'node:events';
    import { get } from 'node:http';
    import { callLoopback } from ${JSON.stringify(import.meta.resolve('./loopback-client.ts'))};
    const { body } = await callLoopback(${JSON.stringify(server.url)}, { method: 'POST', json: { key: 'broker key' } });
    const [plain] = await once(get(${JSON.stringify(server.url)}), 'response');
    console.log(body, String(await plain.toArray()));`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script], {
    env: { ...process.env, NODE_USE_ENV_PROXY: '1', http_proxy: proxy.url, HTTP_PROXY: proxy.url, no_proxy: '', NO_PROXY: '' },
  });
  // The plain request shows that the proxy was really in force.
  expect([stdout.trim(), proxied]).toEqual(['server "proxy"', 1]);
});

test('what only reads goes over a kept connection, also when the server lets go of it; nothing else is sent twice', async () => {
  const seen: string[] = [];
  const known = new Set<unknown>();
  await using server = await httpPeer(({ method = '', socket }, response) => {
    seen.push(method);
    if (known.has(socket)) socket.destroy();
    else response.end('1');
    known.add(socket);
  });
  for (let round = 0; round < 2; round += 1) expect((await callLoopback(server.url)).body).toBe(1);
  expect([seen, known.size]).toEqual([['GET', 'GET', 'GET'], 2]);
  await callLoopback(server.url, { method: 'POST', json: {} });
  expect([seen.length, known.size]).toEqual([4, 3]);
});

const asRoot = process.platform === 'linux' && process.getuid?.() === 0;
const impostors = [
  ['another user', { uid: 1001 }, asRoot],
  ['an agent', { env: { BRIVORA_HOME: '/', BRIVORA_RESUME_ID: 'resume-agent' } }, process.platform === 'linux'],
] as const;

test.for(impostors)('a program of %s that has got the port of a service is asked nothing', async ([, options, isTold]) => {
  if (!isTold) return;
  const script = `require('http').createServer(({ url }, response) => response.end('"' + url + '"'))
    .on('request', ({ url }) => console.log(url)).listen(0, '127.0.0.1', function () { console.log(this.address().port) })`;
  const impostor = spawn(process.execPath, ['-e', script], options);
  try {
    const [port] = (await once(impostor.stdout, 'data')) as [Buffer];
    const url = `http://127.0.0.1:${Number(port)}`;
    const asked = once(impostor.stdout, 'data');
    const headers = projectHeaders('own');
    const claim = callLoopback(`${url}/claim`, { method: 'POST', headers });
    await expect(claim).rejects.toMatchObject({ code: 'ECONNREFUSED' });
    await callLoopback(`${url}/open`); // asked of whoever is there
    expect(String((await asked)[0]).trim()).toBe('/open');
  } finally {
    impostor.kill();
  }
});

test('who answers a short question without end is broken off', async () => {
  let written = 0;
  const closed = Promise.withResolvers<void>();
  await using server = await httpPeer((_request, response) => {
    const more = () => {
      while (response.write('['.repeat(10_000))) written += 10_000;
      response.once('drain', more);
    };
    response.once('close', closed.resolve);
    more();
  });
  await expect(callLoopback(server.url, { isShort: true })).rejects.toThrow('is no system of ours');
  await closed.promise;
  expect(written).toBeLessThan(20_000_000);
});
