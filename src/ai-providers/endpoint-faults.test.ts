import type { ServerResponse } from 'node:http';
import { inspect } from 'node:util';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { expect, test } from 'vitest';
import { credentialWireShapeEnum } from '#src/core/credential.ts';
import { probeByWireShape } from './credential-probe.ts';
import { discoverModels } from './model-discovery.ts';

/**
 * Taken from the schema, so a new wire shape is tested without a change here.
 */
const shapes = credentialWireShapeEnum.options;
/**
 * The base for "anthropic" has no version, because its probe adds "/v1/messages" itself.
 */
const basePath = { anthropic: '', 'openai-chat': '/v1', 'openai-responses': '/v1', 'google-generative-ai': '/v1beta' };

test.for(shapes)('%s: the right key lists the models and gets an answer, a wrong one is told', async (wireShape) => {
  await using endpoint = await modelEndpoint();
  const baseUrl = endpoint.url + basePath[wireShape];
  expect(await discoverModels({ wireShape, baseUrl, apiKey: endpoint.apiKey })).toEqual([{ id: 'stand-in', label: 'Stand-in' }]);
  // The slash at the end is there on purpose: the probe has to remove it before it adds its path.
  const probe = (apiKey: string) => probeByWireShape(wireShape, { baseUrl: `${baseUrl}/`, apiKey, model: 'stand-in' });
  expect(await probe(endpoint.apiKey)).toEqual({ text: endpoint.text });

  // Listing tells the status alone, while the probe also passes on the endpoint's message.
  await expect(discoverModels({ wireShape, baseUrl, apiKey: 'wrong' })).rejects.toThrow('Model API returned HTTP 401');
  await expect(probe('wrong')).rejects.toThrow('401: invalid API key');
});

const json = { 'content-type': 'application/json' };
/**
 * The listing sentence comes before the probing one. The 10 MB answer is valid JSON with empty
 * lists, so its size is what the probe objects to. The last case sends its headers and then
 * stalls, which shows that the time limit covers reading the body too.
 */
const faults: [name: string, answer: (response: ServerResponse) => unknown, listing: string, probing: string, timeoutMs?: number][] = [
  [
    'HTML instead of JSON',
    (response) => response.writeHead(200, { 'content-type': 'text/html' }).end('<html>Welcome</html>'),
    'Model API returned an invalid model list',
    'The endpoint did not answer as a model API does. Check the base URL.',
  ],
  [
    'an answer of 10 MB',
    (response) => response.writeHead(200, json).end(`{"data":[],"models":[],"x":"${'x'.repeat(10 * 1024 * 1024)}"}`),
    'Model API returned an invalid model list',
    'The endpoint answered with more than 8 MB. Check the base URL.',
  ],
  ['no answer', () => undefined, 'Could not reach the model API (request failed or timed out)', 'Connection timed out after 0.05s', 50],
  [
    'an answer that stops in the middle',
    (response) => response.writeHead(200, json).write('{"data":'),
    'Could not reach the model API (request failed or timed out)',
    'Connection timed out after 0.05s',
    50,
  ],
];

// A minute for the faults that do answer, so that they are judged by their answer and not by the
// clock.
test.for(faults)('%s', async ([, answer, listing, probing, timeoutMs = 60_000]) => {
  await using peer = await httpPeer((_request, response) => answer(response));
  // All shapes can share one server at the same time because its answer does not depend on the
  // request.
  await Promise.all(
    shapes.map(async (wireShape) => {
      const input = { wireShape, baseUrl: peer.url, apiKey: 'key' };
      await expect(discoverModels(input, undefined, { timeoutMs })).rejects.toThrow(listing);
      await expect(probeByWireShape(wireShape, { ...input, model: 'm', timeoutMs })).rejects.toThrow(probing);
    }),
  );
});

test('a redirect is not followed, so no key reaches another address', async () => {
  await using elsewhere = await modelEndpoint();
  // A 307 asks the client to repeat the same method and body at the new address, so a client that
  // followed it would send the whole request there.
  await using peer = await httpPeer((_request, response) => response.writeHead(307, { location: elsewhere.url }).end());
  for (const wireShape of shapes) {
    const input = { wireShape, baseUrl: peer.url, apiKey: 'key' };
    await expect(discoverModels(input)).rejects.toThrow('Could not reach the model API (request failed or timed out)');
    await expect(probeByWireShape(wireShape, { ...input, model: 'm' })).rejects.toThrow('The endpoint redirects to another address');
  }
  // The error alone would not prove this; the empty record shows that no request arrived at the
  // other address.
  expect(elsewhere.requests).toEqual([]);
});

// In the second case 490 characters and the 13 of the key make 503, so a cut at 500 would split
// the key. Masked first, the text is 490 and 10 characters and just fits. In the third case the
// line break lies inside the key, where trimming does not remove it, and a header cannot carry it.
test.for([
  ['repeats it', 'my-secret-key', (key: string) => `no right for ${key} here`, '403: no right for [REDACTED] here'],
  [
    'repeats it where its answer is cut',
    ' my-secret-key\n',
    (key: string) => `${'x'.repeat(490)}${key}`,
    `403: ${'x'.repeat(490)}[REDACTED]`,
  ],
  ['cannot get it', 'my-secret\nkey', () => '', 'The base URL or the key holds something that cannot be sent. Check both.'],
] as const)('no sentence holds the key when the endpoint %s', async ([, apiKey, answer, sentence]) => {
  // Sends back the key as it arrived, without the "Bearer " before it, so the endpoint repeats the
  // trimmed form.
  await using peer = await httpPeer((request, response) =>
    response.writeHead(403).end(answer(request.headers.authorization?.slice('Bearer '.length) ?? '')),
  );
  const probe = probeByWireShape('openai-chat', { baseUrl: peer.url, apiKey, model: 'm' });
  await expect(probe).rejects.toMatchObject({ message: sentence });
  // The rejection is turned into a value so that inspect can print it with its stack and causes,
  // where a key could stand although the message is free of it. Searching for the first part also
  // finds a key that was cut.
  const listing: unknown = await discoverModels({ wireShape: 'openai-chat', baseUrl: peer.url, apiKey }).catch((error: unknown) => error);
  expect(inspect(listing)).not.toContain('my-secret');
});
