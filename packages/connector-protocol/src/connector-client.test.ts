/*
 * Runs the connector client against a small HTTP peer, so that paths, bodies and status codes are
 * checked as they cross the wire. The peer's answer comes from a function that each test hands to
 * `service`, and a test can record there what it was asked. The cases follow a call from finding
 * the address, through claiming and settling, to the ways it can fail.
 */
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { createConnectorClient, resolveConnectorUrl } from './connector-client.ts';

/**
 * A string goes out as it stands and anything else as JSON, which lets a case answer with text
 * that is no JSON at all.
 */
const service = (answer: (path: string, body: string) => [status: number, body: unknown]) =>
  httpPeer(async (request, response) => {
    const [status, body] = answer(`${request.method} ${request.url}`, Buffer.concat(await request.toArray()).toString());
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });

// A blank variable counts as absent: the URL ' ' trims to an empty string, so the port 8 decides.
// A URL that is set wins over the port.
test.for([
  [{ BRIVORA_CONNECTOR_URL: ' http://127.0.0.1:9/ ', BRIVORA_CONNECTOR_PORT: '8' }, 'http://127.0.0.1:9/'],
  [{ BRIVORA_CONNECTOR_URL: ' ', BRIVORA_CONNECTOR_PORT: '8' }, 'http://127.0.0.1:8'],
  [{}, 'http://127.0.0.1:47334'],
] as const)('%o leads to %s', ([env, url]) => {
  expect(resolveConnectorUrl(env)).toBe(url);
});

test('a claim gives its items, and settling them names both, whatever the ids are made of', async () => {
  const calls: string[] = [];
  const message = { connectorId: 'telegram', userId: 'u', text: 'hi', queueId: 'in-1' };
  await using connector = await service((path, body) => {
    calls.push(path + body);
    // One answer serves both kinds of claim, since the client reads `messages` for inbound and
    // `requests` for actions.
    return [200, path.includes('/claim') ? { claimId: 'a/b', messages: [message], requests: [] } : { ok: true }];
  });
  const client = createConnectorClient({ baseUrl: `${connector.url}/`, project: 'own' });
  expect(await client.claimInbound()).toEqual({ claimId: 'a/b', items: [message] });
  expect(await client.claimActions()).toEqual({ claimId: 'a/b', items: [] });
  await client.ackInbound('a/b', ['in-1']);
  await client.releaseUtaActions('a/b', []);
  // The slash within the claim id must arrive as %2F, or it would split the path. The claims
  // themselves carry no body.
  expect(calls).toEqual([
    expect.stringMatching(/^POST \/v1\/inbound\/claim\?taker=[\w-]+$/),
    'POST /v1/actions/claim',
    'POST /v1/inbound/a%2Fb/ack{"itemIds":["in-1"]}',
    'POST /v1/actions/uta/a%2Fb/release{"itemIds":[]}',
  ]);
});

// 'oops' has no `error` member, so the message falls back to the status.
test.for([
  [400, { error: 'Connector is not running: x' }, { name: 'ConnectorRefusedError', status: 400, message: 'Connector is not running: x' }],
  [500, 'oops', { name: 'ConnectorRefusedError', status: 500, message: 'The connector service answered 500' }],
  [200, '<html>', { name: 'Error', message: 'The connector service gave an answer that is not its own' }],
] as const)('an answer of %i %o is no success', async ([status, body, error]) => {
  await using connector = await service(() => [status, body]);
  const failure = createConnectorClient({ baseUrl: connector.url, project: 'own' }).failUta({
    requestId: 'r',
    connectorId: 'x',
    reason: 'expired',
    message: 'm',
  });
  await expect(failure).rejects.toMatchObject(error);
});

test('a service that is gone or silent is told apart, and a signal ends the wait', async () => {
  await expect(createConnectorClient({ baseUrl: 'http://127.0.0.1:1', project: 'own' }).claimInbound()).rejects.toThrow('is not running');
  await using silent = await httpPeer(() => undefined);
  // The signal fires after 20 ms, long before the client's own 5 s limit, hence 'stopped
  // answering' and not the message that names the limit.
  const waiting = createConnectorClient({ baseUrl: silent.url, project: 'own' }).claimInbound(AbortSignal.timeout(20));
  await expect(waiting).rejects.toThrow('stopped answering');
});
