/*
 * Lets model discovery talk to a local HTTP peer that serves prepared JSON pages, then checks the
 * addresses asked for, the merged list or the error. The recorded URLs also serve as a count of
 * requests, which shows where paging stops. The last table needs no server: it hands single items
 * straight to the function that reads their facts.
 */
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { discoverModelSemantics } from './discovered-semantics.ts';
import { discoverModels } from './model-discovery.ts';

/** An endpoint with these pages: the answer to the nth request. */
async function pages(...answers: unknown[]) {
  const urls: string[] = [];
  const peer = await httpPeer((request, response) => {
    urls.push(request.url ?? '');
    // The URL is recorded first, so the nth request finds answer n - 1. Past the end the last
    // answer is repeated, which lets one prepared page stand for an endpoint that repeats its
    // cursor.
    response.end(JSON.stringify(answers[urls.length - 1] ?? answers.at(-1)));
  });
  // Object spread copies symbol keys too, so the disposer that await using needs comes along.
  return { ...peer, urls };
}

// Trailing slashes go first. Then only the Anthropic shape adds /v1, and only if the path does not
// end in it: /anthropic gains it, /api/v1/ does not.
test.for([
  ['anthropic', '/anthropic', '/anthropic/v1/models?limit=1000'],
  ['anthropic', '/api/v1/', '/api/v1/models?limit=1000'],
  ['openai-chat', '/openai/v1//', '/openai/v1/models'],
  ['google-generative-ai', '/v1beta', '/v1beta/models?pageSize=1000'],
] as const)('%s at %s lists at %s', async ([wireShape, path, expected]) => {
  // With both lists present and empty, the page is valid for each protocol and ends the listing at
  // once.
  await using peer = await pages({ data: [], models: [] });
  await discoverModels({ wireShape, baseUrl: peer.url + path, apiKey: 'k' });
  expect(peer.urls).toEqual([expected]);
});

test('an Anthropic list goes on from page to page; a repeated model keeps its place and is described anew', async () => {
  await using peer = await pages(
    { data: [{ id: 'a' }, { id: 'b', name: 'B' }], has_more: true, last_id: 'b' },
    { data: [{ id: 'a', display_name: 'A', max_input_tokens: 5 }], has_more: false, last_id: 'a' },
  );
  // Model a moves from label a to A but stays ahead of b. The second page says has_more: false, so
  // its last_id is not followed.
  expect(await discoverModels({ wireShape: 'anthropic', baseUrl: peer.url, apiKey: 'k' })).toEqual([
    { id: 'a', label: 'A', semantics: { contextWindow: 5 } },
    { id: 'b', label: 'B' },
  ]);
  expect(peer.urls[1]).toBe('/v1/models?limit=1000&after_id=b');
});

test('a Google list holds the models that generate text', async () => {
  // The embedding model is dropped for its methods, and the models/ prefix is cut from the id that
  // remains.
  await using peer = await pages({
    models: [
      { name: 'models/embed', supportedGenerationMethods: ['embedContent'] },
      { name: 'models/gemini', displayName: 'Gemini', supportedGenerationMethods: ['generateContent'], thinking: false },
    ],
  });
  expect(await discoverModels({ wireShape: 'google-generative-ai', baseUrl: peer.url, apiKey: 'k' })).toEqual([
    { id: 'gemini', label: 'Gemini', semantics: { reasoning: { supported: false, mode: 'none' } } },
  ]);
});

// The number is how many requests are made before the refusal. A cursor x is followed once and
// refused when the second page brings it again; 30 distinct tokens stop after page 20. An OpenAI
// answer with models but no data fits the page schema and is still no list.
test.for([
  ['anthropic', [{ data: [], has_more: true }], 'Model API returned an invalid page cursor', 1],
  ['anthropic', [{ data: [], has_more: true, last_id: 'x' }], 'Model API repeated a page cursor', 2],
  [
    'google-generative-ai',
    Array.from({ length: 30 }, (_, page) => ({ models: [], nextPageToken: `p${page}` })),
    'Model API exceeded the page limit',
    20,
  ],
  ['openai-chat', [{ models: [] }], 'Model API returned an invalid model list', 1],
] as const)('%s refuses a list without a sound end: %o', async ([wireShape, answers, message, requests]) => {
  await using peer = await pages(...answers);
  await expect(discoverModels({ wireShape, baseUrl: peer.url, apiKey: 'k' })).rejects.toThrow(message);
  expect(peer.urls).toHaveLength(requests);
});

test.for(['ftp://host', 'nonsense', 'https://host/v1?key=1', 'https://host/#x', 'https://me:pw@host'])(
  'the address %s is refused',
  async (baseUrl) => {
    // No peer is needed, since the address is checked before anything is sent.
    await expect(discoverModels({ wireShape: 'openai-chat', baseUrl, apiKey: 'k' })).rejects.toThrow('Invalid model API endpoint');
  },
);

// A value that does not fit is left out without spoiling the rest: the effort extreme and the
// length -1 vanish while the default effort stays. Anthropic efforts come out from low to max,
// though max is given first here; the OpenAI ones keep the order of the endpoint.
test.for([
  [
    'openai',
    { supported_parameters: ['reasoning'], supported_efforts: ['high', 'low'], context_length: 9 },
    { contextWindow: 9, reasoning: { supported: true, efforts: ['high', 'low'] } },
  ],
  [
    'openai',
    { supported_efforts: ['extreme'], default_parameters: { reasoning_effort: 'low' }, context_length: -1 },
    { reasoning: { defaultEffort: 'low' } },
  ],
  ['openai', 'nothing', undefined],
  [
    'anthropic',
    {
      capabilities: {
        thinking: { supported: true },
        effort: { supported: true, max: { supported: true }, low: { supported: true }, high: { supported: false } },
      },
    },
    { reasoning: { supported: true, efforts: ['low', 'max'] } },
  ],
  [
    'anthropic',
    { capabilities: { thinking: { supported: false }, effort: { supported: false } } },
    { reasoning: { supported: false, mode: 'none', efforts: [] } },
  ],
  [
    'google',
    { inputTokenLimit: 9, outputTokenLimit: 4, thinking: true },
    { contextWindow: 9, maxOutputTokens: 4, reasoning: { supported: true } },
  ],
] as const)('the %s facts of %o', ([protocol, item, expected]) => {
  expect(discoverModelSemantics(item, protocol)).toEqual(expected);
});
