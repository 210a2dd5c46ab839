import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { httpPeer } from './http-peer.ts';
import { MODEL_WIRES, type Fields, type ModelWire, type OfferedTool, type Turn } from './model-endpoint-wires.ts';

export interface ModelEndpointOptions {
  /** The only key it takes, in any of the vendors' headers. */
  apiKey?: string;
  /** What the model says in the end. */
  text?: string;
  /** The command that it runs first with a tool of the agent. */
  command?: string;
  /** Settles when the model begins to answer. */
  thinking?: () => Promise<unknown>;
  /** Answered in place of everything else, as by a vendor whose plan is used up. */
  refusal?: { status: number; body: Fields; headers?: Record<string, string> };
}

interface RecordedRequest {
  method: string;
  path: string;
  headers: IncomingMessage['headers'];
  body: Fields;
}

/**
 * A stand-in for a model's endpoint on loopback: Anthropic messages, OpenAI chat and OpenAI responses, streamed or whole, and
 * Google's answers in one piece. To each prompt the model first runs `command` when the agent offers a tool for that, then it
 * says `text`. As base URL take `url` for Anthropic clients, `url` with "/v1" for OpenAI's and with "/v1beta" for Google's.
 */
export async function modelEndpoint(options: ModelEndpointOptions = {}) {
  const { apiKey = 'stand-in-key', text = 'This is the stand-in speaking.', command = 'echo stand-in' } = options;
  const requests: RecordedRequest[] = [];
  const peer = await httpPeer(async (request, response) => {
    const { method = 'GET', headers } = request;
    const path = new URL(request.url ?? '/', 'http://endpoint').pathname;
    const body = method === 'POST' ? ((await json(request).catch(() => ({}))) as Fields) : {};
    requests.push({ method, path, headers, body });
    const { refusal } = options;
    if (refusal !== undefined && method === 'POST') return send(response, refusal.status, refusal.body, refusal.headers);
    const given = headers['x-api-key'] ?? headers['x-goog-api-key'] ?? headers.authorization?.replace(/^Bearer /, '');
    if (given !== apiKey)
      return send(response, 401, { type: 'error', error: { type: 'authentication_error', message: 'invalid API key' } });
    if (method === 'GET' && path.endsWith('/models')) return send(response, 200, modelList(path));
    if (path.endsWith('/count_tokens')) return send(response, 200, { input_tokens: 10 });
    if (path.endsWith(':generateContent')) return send(response, 200, { candidates: [{ content: { role: 'model', parts: [{ text }] } }] });

    const wire = wireOf(path);
    if (wire === undefined) return send(response, 404, { error: { message: `no ${method} ${path} here` } });
    await options.thinking?.();
    const turn = (!wire.hasCalledTool(body) && toolCall(wire.tools(body), command)) || { text };
    const model = String(body['model']);
    if (body['stream'] !== true) return send(response, 200, wire.answer(turn, model));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (const event of wire.stream(turn, model)) {
      const named = typeof event !== 'string' && typeof event['type'] === 'string' ? `event: ${event['type']}\n` : '';
      response.write(`${named}data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
    }
    return response.end();
  });
  return { url: peer.url, apiKey, text, command, requests, [Symbol.asyncDispose]: () => peer[Symbol.asyncDispose]() };
}

function wireOf(path: string): ModelWire | undefined {
  if (path.endsWith('/messages')) return MODEL_WIRES.anthropic;
  if (path.endsWith('/chat/completions')) return MODEL_WIRES.chat;
  return path.endsWith('/responses') ? MODEL_WIRES.responses : undefined;
}

const modelList = (path: string): Fields =>
  path.startsWith('/v1beta')
    ? { models: [{ name: 'models/stand-in', displayName: 'Stand-in', supportedGenerationMethods: ['generateContent'] }] }
    : { object: 'list', data: [{ id: 'stand-in', object: 'model', type: 'model', display_name: 'Stand-in' }], has_more: false };

/** Calls the first tool that takes a command line, whatever the agent calls it. */
function toolCall(tools: OfferedTool[], command: string): Turn | undefined {
  for (const { name, schema } of tools) {
    const properties = (schema['properties'] ?? {}) as Record<string, Fields>;
    const field = ['command', 'cmd'].find((key) => properties[key] !== undefined);
    if (field === undefined) continue;
    const required = ((schema['required'] ?? []) as string[]).filter((key) => properties[key]?.['type'] === 'string');
    const others = Object.fromEntries(required.map((key) => [key, 'Say hello']));
    const value = properties[field]?.['type'] === 'array' ? ['bash', '-c', command] : command;
    return { tool: name, input: { ...others, [field]: value } };
  }
  return undefined;
}

function send(response: ServerResponse, status: number, body: Fields, headers: Record<string, string> = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}
