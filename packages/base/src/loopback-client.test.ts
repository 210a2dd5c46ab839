import { execFile } from 'node:child_process';
import type { RequestListener } from 'node:http';
import { promisify } from 'node:util';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { callLoopback } from './loopback-client.ts';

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
