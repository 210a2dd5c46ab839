import { createServer } from 'node:http';
import { once } from 'node:events';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createRuntimeClient, mediaType } from './runtime-client.ts';

const toolResult = (value: unknown, more = {}) => ({
  content: [{ type: 'image' }, { type: 'text', text: JSON.stringify(value) }],
  ...more,
});
const series = (volume: unknown) => ({
  bars: [{ date: '2030-01-01', open: 1, high: 2, low: 1, close: 2, volume }],
  meta: { barId: 'y|A', sourceId: 'y' },
});

async function runtime(status: number, answer: unknown) {
  const calls: string[] = [];
  const peer = await httpPeer(async (request, response) => {
    calls.push(`${request.method} ${request.url} ${Buffer.concat(await request.toArray()).toString()}`.trim());
    response.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer));
  });
  const client = createRuntimeClient({ baseUrl: peer.url, project: 'own' });
  return Object.assign(client, { calls, [Symbol.asyncDispose]: peer[Symbol.asyncDispose] });
}

test('a file of a workspace comes with what an upload needs to know', async () => {
  await using client = await runtime(200, { filename: 'REPORT.PDF', contentBase64: 'YWJj' });
  expect(await client.fetchWorkspaceAttachment('w/1', 'a b/REPORT.PDF')).toEqual({
    filename: 'REPORT.PDF',
    mediaType: 'application/pdf',
    sizeBytes: 3,
    contentSha256: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
    contentBase64: 'YWJj',
  });
  expect(client.calls).toEqual(['GET /cli/workspace-files/w%2F1?path=a+b%2FREPORT.PDF']);
});

test('the model panel is asked for with a body in any case', async () => {
  await using client = await runtime(200, { resumeId: 'r' });
  expect(await client.sessionModel('telegram')).toEqual({ resumeId: 'r' });
  expect(client.calls).toEqual(['POST /cli/connector-model/telegram {}']);
});

type Call = 'file' | 'chart' | 'model';
test.for<[Call, number, unknown, string]>([
  ['file', 404, { error: 'workspace_unavailable' }, 'Nerith resource unavailable (404)'],
  ['file', 400, { error: 'invalid_path' }, 'Nerith resource unavailable (400)'],
  ['file', 200, `"${'x'.repeat(1_499_999)}"`, 'Nerith response too large'],
  ['model', 400, { error: 'Reopen /model.' }, 'Reopen /model.'],
  ['model', 400, 'oops', 'Nerith resource unavailable (400)'],
  ['model', 500, { error: 'secret' }, 'Nerith resource unavailable (500)'],
  ['chart', 200, toolResult({}, { isError: true }), 'Market data unavailable'],
  ['chart', 200, { content: [] }, 'Market data missing'],
  ['chart', 200, toolResult(series(undefined)), 'volume'],
])('%s: an answer of %i %o fails with "%s"', async ([what, status, answer, message]) => {
  await using client = await runtime(status, answer);
  const calls: Record<Call, () => Promise<unknown>> = {
    file: () => client.fetchWorkspaceAttachment('w', 'a.md'),
    chart: () => client.readMarketSeries('market/y|A/1d'),
    model: () => client.sessionModel('telegram'),
  };
  await expect(calls[what]()).rejects.toThrow(message);
});

test.skipIf(process.platform === 'win32')('the tool socket is taken where there is one', async () => {
  await using home = await tempHome();
  const server = createServer((_, response) => response.end(JSON.stringify(toolResult(series(null))))).listen(home.path('tools.sock'));
  await once(server, 'listening');
  const client = createRuntimeClient({
    baseUrl: 'http://127.0.0.1:1',
    project: 'own',
    socket: { path: home.path('tools.sock'), key: 'key' },
  });
  expect(await client.readMarketSeries('market/y|A/1d')).toEqual(series(null));
  server.close();
});

test.for([
  ['png', 'image/png'],
  ['a.tar.JPG', 'image/jpeg'],
  ['a.constructor', 'application/octet-stream'],
] as const)('%s is %s', ([name, type]) => {
  expect(mediaType(name)).toBe(type);
});
