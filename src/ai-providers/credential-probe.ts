// Tells whether a key works with a model at an endpoint: one tiny request, whose answer is shown to the owner.
import { jsonValue } from '@corvask/base/json-value.ts';
import { withoutSecrets } from '@corvask/base/redact.ts';
import * as z from 'zod';
import { credentialWireShapeEnum, type CredentialWireShape } from '#src/core/credential.ts';
import { EndpointRequestError, requestEndpoint, type EndpointAnswer } from './endpoint-request.ts';
import { OFFICIAL_ENDPOINTS, resolveAnthropicAuthMode, type AnthropicAuthMode } from './vendor-endpoints.ts';

/**
 * Counts for one request. A probe that asks a second time starts a new clock, so it may take up to
 * 40 seconds.
 */
const PROBE_TIMEOUT_MS = 20_000;

export interface ProbeInput {
  /** The official endpoint of the wire shape when blank. */
  baseUrl?: string | null | undefined;
  apiKey: string;
  /**
   * Sent as given, except that the Google probe drops a leading "models/".
   */
  model: string;
  /** For the shape "anthropic" alone, where the owner has chosen one. */
  authMode?: AnthropicAuthMode | null | undefined;
  timeoutMs?: number;
}

/** An empty text is fine: the request went through. */
export interface ProbeResult {
  text: string;
}

/** The endpoint refused the request. */
export class ProbeRefusedError extends Error {
  override name = 'ProbeRefusedError';
  /**
   * Kept apart from the message so that a retry can depend on the status being 400.
   */
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/**
 * The record type demands a probe for every wire shape, so a new shape does not compile until it
 * has one here.
 */
const probes: Record<CredentialWireShape, (input: ProbeInput) => Promise<ProbeResult>> = {
  anthropic: probeAnthropic,
  'google-generative-ai': probeGoogleGenerativeAi,
  'openai-chat': (input) => probeOpenAI(input, 'chat'),
  'openai-responses': (input) => probeOpenAI(input, 'responses'),
};

/** Throws a sentence for the owner when the request fails, also for a shape that does not exist. */
export async function probeByWireShape(wireShape: string, input: ProbeInput): Promise<ProbeResult> {
  const { data: shape } = credentialWireShapeEnum.safeParse(wireShape);
  if (shape === undefined) throw new Error('Unknown wire shape');
  // The probes rely on this trimming: a line break at the end of a pasted key could not stand in a
  // header, and the key is later searched for in error texts in just this form. A base URL of
  // blanks becomes empty and so gives way to the official one.
  return probes[shape]({ ...input, apiKey: input.apiKey.trim(), baseUrl: input.baseUrl?.trim() || OFFICIAL_ENDPOINTS[shape] });
}

/**
 * Joined without a separator, since the parts are pieces of one text: "Hel" and "lo" give "Hello".
 * A part without text adds nothing.
 */
const partsText = (parts: readonly { text?: string | undefined }[]): string => parts.map(({ text }) => text ?? '').join('');

/**
 * Text is optional so that blocks of other types, such as thinking, pass the check. They are
 * dropped afterwards and do not reach the result.
 */
const messageSchema = z.object({
  content: z
    .array(z.object({ type: z.string(), text: z.string().optional() }))
    .transform((blocks) => blocks.filter(({ type }) => type === 'text')),
});

async function probeAnthropic(input: ProbeInput): Promise<ProbeResult> {
  // The key goes into one of two headers, never both.
  const headers = {
    'anthropic-version': '2023-06-01',
    ...(resolveAnthropicAuthMode(input) === 'bearer' ? { authorization: `Bearer ${input.apiKey}` } : { 'x-api-key': input.apiKey }),
  };
  const messages = [{ role: 'user', content: 'Hi' }];
  const send = async (limits: object) => {
    const { content } = await postProbe(input, '/v1/messages', headers, { model: input.model, messages, ...limits }, messageSchema);
    return { text: partsText(content) };
  };
  // The await inside the block is needed: a promise returned without it would reject after the
  // block was left, and the retry would not happen.
  try {
    return await send({ max_tokens: 512 }); // enough for a model that thinks before it speaks
  } catch (error) {
    // Some models answer only when told to think.
    if (!isRefusedOver(error, /thinking/i)) throw error;
    // The budget for thinking has to stay below max_tokens; here 1024 tokens remain for the
    // answer. A failure of this second request goes straight to the caller.
    return send({ max_tokens: 2048, thinking: { type: 'enabled', budget_tokens: 1024 } });
  }
}

/**
 * The message includes the endpoint's own words, which is what the pattern looks for. Any other
 * status is final, even when its text would match.
 */
const isRefusedOver = (error: unknown, field: RegExp): boolean =>
  error instanceof ProbeRefusedError && error.status === 400 && field.test(error.message);

/**
 * Items of the output may come without content, as reasoning items do, and must not fail the
 * check.
 */
const responseSchema = z.object({
  output: z.array(z.object({ content: z.array(z.object({ type: z.string(), text: z.string().optional() })).nullish() })),
});
const completionSchema = z.object({
  choices: z.array(z.object({ message: z.object({ content: z.string().nullish(), reasoning_content: z.string().nullish() }).nullish() })),
});

async function probeOpenAI(input: ProbeInput, form: 'chat' | 'responses'): Promise<ProbeResult> {
  const headers = { authorization: `Bearer ${input.apiKey}` };
  const { model } = input;
  if (form === 'responses') {
    const { output } = await postProbe(input, '/responses', headers, { model, input: 'Hi', max_output_tokens: 512 }, responseSchema);
    // Items without content count as empty, and parts of another type than output_text are left
    // out.
    return { text: partsText(output.flatMap(({ content }) => content ?? []).filter(({ type }) => type === 'output_text')) };
  }
  const messages = [{ role: 'user', content: 'Hi' }];
  const send = (limit: object) => postProbe(input, '/chat/completions', headers, { model, messages, ...limit }, completionSchema);
  // The handler hangs on the first request alone, so a refusal of the second is not caught again
  // and there is no third.
  const { choices } = await send({ max_tokens: 512 }).catch((error: unknown) => {
    // OpenAI's newer models want the limit under another name, which other vendors do not know.
    if (isRefusedOver(error, /max_completion_tokens/)) return send({ max_completion_tokens: 512 });
    throw error;
  });
  // An empty list of choices passes the schema and ends as an empty text.
  const message = choices[0]?.message;
  // Some vendors' reasoning models put the whole answer into their reasoning.
  return { text: message?.content?.trim() || message?.reasoning_content?.trim() || '' };
}

/**
 * Everything is optional, so an answer without candidates or parts counts as success with an empty
 * text.
 */
const generationSchema = z.object({
  candidates: z
    .array(z.object({ content: z.object({ parts: z.array(z.object({ text: z.string().optional() })).optional() }).optional() }))
    .optional(),
});

async function probeGoogleGenerativeAi(input: ProbeInput): Promise<ProbeResult> {
  // The prefix is removed because the path already has it: "models/abc" and "abc" both give
  // "/models/abc:generateContent". Encoding keeps a slash within the name from adding a path
  // segment.
  const path = `/models/${encodeURIComponent(input.model.replace(/^models\//, ''))}:generateContent`;
  const body = { contents: [{ parts: [{ text: 'Hi' }] }], generationConfig: { maxOutputTokens: 64 } };
  const { candidates } = await postProbe(input, path, { 'x-goog-api-key': input.apiKey }, body, generationSchema, 'Google Gemini ');
  return { text: partsText(candidates?.[0]?.content?.parts ?? []) };
}

/**
 * Common to all probes: sends the request, turns a timeout, a refusal or an unfitting answer into
 * an error of its own, and returns what the schema makes of the body.
 */
async function postProbe<S extends z.ZodType>(
  { baseUrl, apiKey, timeoutMs = PROBE_TIMEOUT_MS }: ProbeInput,
  path: string,
  headers: Record<string, string>,
  body: object,
  schema: S,
  refusedBy = '',
): Promise<z.output<S>> {
  // Each path begins with a slash, so those at the end of the base go: "/v1/" and "/responses"
  // give "/v1/responses".
  const url = `${(baseUrl ?? '').replace(/\/+$/, '')}${path}`;
  let answer: EndpointAnswer;
  try {
    answer = await requestEndpoint(url, { headers, body, signal: AbortSignal.timeout(timeoutMs) });
  } catch (error) {
    // Other errors of the request pass unchanged. A timeout alone is reworded, to name the limit:
    // 50 ms reads as "0.05s".
    if (!(error instanceof EndpointRequestError) || error.code !== 'timeout') throw error;
    throw new Error(`Connection timed out after ${timeoutMs / 1000}s`, { cause: error });
  }
  // Comes before the schema check, since an error body would not fit the schema and its reason
  // would be lost.
  if (!answer.ok) throw new ProbeRefusedError(answer.status, `${refusedBy}${answer.status}: ${errorDetail(answer, apiKey)}`);
  const parsed = schema.safeParse(jsonValue(answer.text));
  if (!parsed.success) throw new Error('The endpoint did not answer as a model API does. Check the base URL.');
  return parsed.data;
}

/**
 * Trimming comes before the length check, so a blank message counts as missing.
 */
const errorSchema = z.object({ error: z.object({ message: z.string().trim().min(1) }) });

function errorDetail({ text, statusText }: EndpointAnswer, apiKey: string): string {
  // The endpoint's structured message comes first, then the raw body, then the status text when
  // the body is blank.
  const message = errorSchema.safeParse(jsonValue(text)).data?.error.message;
  const detail = message ?? (text.trim() || statusText);
  // Some endpoints repeat the key that they refuse.
  const shown = apiKey.length < 8 ? detail : withoutSecrets(detail, [apiKey]);
  // Cut after the key is masked: the other way round, a key lying across the cut would keep its
  // first half and no longer be recognised. A raw body, which may be a whole page, gets 500
  // characters, a proper message 2000.
  return shown.slice(0, message === undefined ? 500 : 2000);
}
