// Asks a vendor's endpoint for its models and for what it tells about them.
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { credentialWireShapeEnum, type CredentialWireShape } from '#src/core/credential.ts';
import { EndpointRequestError, requestEndpoint, type EndpointAnswer } from './endpoint-request.ts';
import { discoverModelSemantics, type SemanticsProtocol } from './discovered-semantics.ts';
import type { DiscoveredModel } from './model-semantics.ts';
import { OFFICIAL_ENDPOINTS, resolveAnthropicAuthMode } from './vendor-endpoints.ts';

/**
 * Trimming comes before the length checks, so a key of blanks is refused. Unknown fields are
 * refused as well. discoverModels does not run this schema itself; a caller with raw input has to
 * parse it first.
 */
export const modelDiscoveryInput = z.strictObject({
  wireShape: credentialWireShapeEnum,
  baseUrl: z.string().trim().max(2048).optional(),
  apiKey: z.string().trim().min(1),
});
export type ModelDiscoveryInput = z.infer<typeof modelDiscoveryInput>;

/**
 * An id outside 1 to 512 characters makes the whole page invalid, not just its item.
 */
const modelId = z.string().min(1).max(512);
/**
 * One schema serves all protocols, so each list is optional here and discoverModels checks for the
 * one it needs. The items are loose objects because discoverModelSemantics reads further fields
 * from them, such as max_input_tokens; a strict or plain object would lose these.
 */
const pageSchema = z.object({
  data: z.array(z.looseObject({ id: modelId, display_name: z.string().optional(), name: z.string().optional() })).optional(),
  models: z
    .array(
      z.looseObject({
        name: modelId,
        displayName: z.string().optional(),
        supportedGenerationMethods: z.array(z.string()).optional(),
      }),
    )
    .optional(),
  has_more: z.boolean().optional(),
  last_id: z.string().optional(),
  nextPageToken: z.string().optional(),
});
type Page = z.infer<typeof pageSchema>;

const MAX_PAGES = 20;

const protocolOf = (shape: CredentialWireShape): SemanticsProtocol =>
  shape === 'anthropic' ? 'anthropic' : shape === 'google-generative-ai' ? 'google' : 'openai';

/** The models of an endpoint in its own order. Every failure is a sentence for the owner. */
export async function discoverModels(
  input: ModelDiscoveryInput,
  semanticsProtocol: SemanticsProtocol = protocolOf(input.wireShape),
  { timeoutMs = 15_000 }: { timeoutMs?: number } = {},
): Promise<DiscoveredModel[]> {
  // The wire shape decides the address, the headers, the list and the paging. The
  // semanticsProtocol argument affects only how the facts of an item are read, so the two may
  // differ.
  const protocol = protocolOf(input.wireShape);
  // With || a blank base URL also leads to the official endpoint, not just a missing one.
  const base = input.baseUrl || OFFICIAL_ENDPOINTS[input.wireShape];
  const url = listingUrl(base, protocol);
  const headers = listingHeaders(base, protocol, input.apiKey);
  const signal = AbortSignal.timeout(timeoutMs); // one for all pages
  // Setting an id again replaces the whole entry but keeps its first position in the Map, which
  // gives the order of the result.
  const models = new Map<string, DiscoveredModel>();
  const cursors = new Set<string>();
  for (let pages = 1; ; pages += 1) {
    const page = parsePage(await requestPage(url, headers, signal));
    const items = protocol === 'google' ? googleModels(page) : otherModels(page);
    // An empty list passes; this is for an answer that is not a valid page or lacks the list of
    // its protocol.
    if (items === undefined) throw new Error('Model API returned an invalid model list');
    for (const { id, label, item } of items) {
      const semantics = discoverModelSemantics(item, semanticsProtocol);
      models.set(id, { id, label, ...(semantics && { semantics }) });
    }
    const more = protocol === 'anthropic' && page?.has_more === true;
    // The OpenAI shape never has a cursor, so its first page is also its last.
    const cursor = protocol === 'google' ? page?.nextPageToken : more ? page?.last_id : undefined;
    if (!cursor) {
      // Ending quietly here would pass off a partial list as complete.
      if (more) throw new Error('Model API returned an invalid page cursor');
      return [...models.values()];
    }
    if (cursors.has(cursor)) throw new Error('Model API repeated a page cursor');
    // Reached only if yet another page is announced, so a list that ends on page 20 is still
    // returned.
    if (pages === MAX_PAGES) throw new Error('Model API exceeded the page limit');
    cursors.add(cursor);
    // The same URL object is used for each page: set replaces the previous cursor and keeps the
    // page size.
    url.searchParams.set(protocol === 'google' ? 'pageToken' : 'after_id', cursor);
  }
}

function listingUrl(base: string, protocol: SemanticsProtocol): URL {
  const url = URL.parse(base);
  // Only a scheme, host, port and path may remain, as the listing path and its query are added
  // below. URL.parse gives null instead of throwing for text that is no URL.
  const plain = url !== null && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password && !url.hash && !url.search;
  if (!plain) throw new Error('Invalid model API endpoint');
  // /openai/v1// becomes /openai/v1, and a bare host becomes an empty path, so no double slash
  // arises when the rest is appended.
  const path = url.pathname.replace(/\/+$/, '');
  url.pathname = protocol === 'anthropic' && !path.endsWith('/v1') ? `${path}/v1/models` : `${path}/models`;
  if (protocol === 'google') url.searchParams.set('pageSize', '1000');
  if (protocol === 'anthropic') url.searchParams.set('limit', '1000');
  return url;
}

function listingHeaders(base: string, protocol: SemanticsProtocol, apiKey: string): Record<string, string> {
  if (protocol === 'google') return { 'x-goog-api-key': apiKey };
  if (protocol === 'openai') return { authorization: `Bearer ${apiKey}` };
  // The base URL decides between a bearer token and x-api-key; the key goes out in one of them,
  // not both.
  return {
    'anthropic-version': '2023-06-01',
    ...(resolveAnthropicAuthMode({ baseUrl: base }) === 'bearer' ? { authorization: `Bearer ${apiKey}` } : { 'x-api-key': apiKey }),
  };
}

async function requestPage(url: URL, headers: Record<string, string>, signal: AbortSignal): Promise<string> {
  let answer: EndpointAnswer;
  try {
    answer = await requestEndpoint(url, { headers, signal });
  } catch (cause) {
    // An oversized answer counts as a bad list, since the endpoint was reached. Timeouts,
    // redirects and the other failures share the second sentence, with the original error kept as
    // the cause.
    const tooLarge = cause instanceof EndpointRequestError && cause.code === 'too_large';
    throw new Error(tooLarge ? 'Model API returned an invalid model list' : 'Could not reach the model API (request failed or timed out)', {
      cause,
    });
  }
  // requestEndpoint returns error statuses as ordinary answers, so they have to be caught here
  // before the text is parsed.
  if (!answer.ok) throw new Error(`Model API returned HTTP ${answer.status}`);
  return answer.text;
}

const parsePage = (text: string): Page | undefined => pageSchema.safeParse(jsonValue(text)).data;

const googleModels = (page: Page | undefined) =>
  page?.models
    ?.filter(({ supportedGenerationMethods: methods }) => methods === undefined || methods.includes('generateContent'))
    .map((item) => {
      const id = item.name.replace(/^models\//, '');
      return { id, label: item.displayName || id, item };
    });

const otherModels = (page: Page | undefined) =>
  page?.data?.map((item) => ({ id: item.id, label: item.display_name || item.name || item.id, item }));
