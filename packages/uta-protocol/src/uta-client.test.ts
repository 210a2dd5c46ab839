import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { BrokerError } from './broker-error.ts';
import { createUTAClient } from './uta-client.ts';

const service = (answer: (path: string, body: string) => [status: number, body: string]) =>
  httpPeer(async (request, response) => {
    const [status, body] = answer(request.url ?? '', Buffer.concat(await request.toArray()).toString());
    response.writeHead(status).end(body);
  });

test('absent query values are not sent, and bodies travel as JSON', async () => {
  await using uta = await service((path, body) => [200, JSON.stringify({ path, body })]);
  expect(await createUTAClient({ baseUrl: uta.url, project: 'own' }).get('/a/b%7C', { limit: 5, source: undefined, q: 'a&b' })).toEqual({
    path: '/a/b%7C?limit=5&q=a%26b',
    body: '',
  });
  expect(await createUTAClient({ baseUrl: uta.url, project: 'own' }).post('/p', { x: '1' })).toEqual({ path: '/p', body: '{"x":"1"}' });
});

const disabled = 'The account is disabled due to configuration error';

test.for([
  [503, '{"error":"still connecting","code":"CONNECTING","transient":true}', 'still connecting', 'CONNECTING', false],
  [500, '{"error":"bad key","code":"CONFIG","transient":false}', 'bad key', 'CONFIG', true],
  [503, '{"error":"Try later","health":{"disabled":false}}', 'Try later', 'UNKNOWN', false],
  [503, '{"error":"Try later","health":{"disabled":true,"lastError":"bad key"}}', `${disabled}: bad key`, 'CONFIG', true],
  [404, '{"error":"Commit not found"}', 'Commit not found', 'UNKNOWN', true],
  [409, '{"error":"In progress","code":"PENDING_HASH_CONFLICT","busy":true}', 'In progress', 'PENDING_HASH_CONFLICT', false],
  [409, '{"error":"Too late","code":"WRITE_TOO_LATE"}', 'Too late', 'WRITE_TOO_LATE', false],
  [500, 'Internal Server Error', 'Internal Server Error', 'UNKNOWN', false],
] as const)('an answer of %i %s keeps its text, code and chance of recovery', async ([status, body, message, code, permanent]) => {
  await using uta = await service(() => [status, body]);
  const error: unknown = await createUTAClient({ baseUrl: uta.url, project: 'own' })
    .post('/')
    .catch((thrown: unknown) => thrown);
  expect(error).toMatchObject({ name: 'UTAHttpError', status, message });
  expect(BrokerError.from(error)).toMatchObject({ message, code, permanent });
});

test('a service that is not there, or is not this service, is a failure', async () => {
  const gone = createUTAClient({ baseUrl: 'http://127.0.0.1:1', project: 'own' });
  const error: unknown = await gone.get('/').catch((thrown: unknown) => thrown);
  expect(error).toMatchObject({ message: 'The trading service is not running', code: 'ECONNREFUSED' });
  expect(BrokerError.from(error)).toMatchObject({ code: 'NETWORK', permanent: false });
  await using other = await service(() => [200, '<html>']);
  await expect(createUTAClient({ baseUrl: other.url, project: 'own' }).get('/')).rejects.toThrow('not JSON');
});
