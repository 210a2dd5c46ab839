import Anthropic from '@anthropic-ai/sdk';
import OpenAI from 'openai';
import { expect, test } from 'vitest';
import { modelEndpoint } from './model-endpoint.ts';

// The vendors' own clients tell whether the stand-in speaks as their endpoints do.
const schema = {
  type: 'object' as const,
  properties: { command: { type: 'string' }, why: { type: 'string' } },
  required: ['command', 'why'],
};

test('streamed Anthropic messages: a tool call, then the text', async () => {
  await using endpoint = await modelEndpoint();
  const client = new Anthropic({ apiKey: endpoint.apiKey, baseURL: endpoint.url, maxRetries: 0 });
  const tools = [{ name: 'Bash', input_schema: schema }];
  const prompt = { role: 'user' as const, content: 'Hi' };
  const first = await client.messages.stream({ model: 'm', max_tokens: 9, tools, messages: [prompt] }).finalMessage();
  const call = first.content[0];
  if (call?.type !== 'tool_use') throw new Error('no tool call');
  expect(call.input).toEqual({ command: endpoint.command, why: 'Say hello' });
  const result = { role: 'user' as const, content: [{ type: 'tool_result' as const, tool_use_id: call.id, content: 'ok' }] };
  const messages = [prompt, { role: 'assistant' as const, content: first.content }, result];
  const second = await client.messages.stream({ model: 'm', max_tokens: 9, tools, messages }).finalText();
  expect(second).toBe(endpoint.text);
});

test('streamed OpenAI chat: a tool call, then the text', async () => {
  await using endpoint = await modelEndpoint();
  const client = new OpenAI({ apiKey: endpoint.apiKey, baseURL: `${endpoint.url}/v1`, maxRetries: 0 });
  const tools = [{ type: 'function' as const, function: { name: 'bash', parameters: schema } }];
  const prompt = { role: 'user' as const, content: 'Hi' };
  const first = await client.chat.completions.stream({ model: 'm', tools, messages: [prompt] }).finalMessage();
  const call = first.tool_calls?.[0];
  if (call?.type !== 'function') throw new Error('no tool call');
  expect(JSON.parse(call.function.arguments)).toMatchObject({ command: endpoint.command });
  const messages = [prompt, first, { role: 'tool' as const, tool_call_id: call.id, content: 'ok' }];
  expect(await client.chat.completions.stream({ model: 'm', tools, messages }).finalContent()).toBe(endpoint.text);
});

test('streamed OpenAI responses: a tool call, then the text', async () => {
  await using endpoint = await modelEndpoint();
  const client = new OpenAI({ apiKey: endpoint.apiKey, baseURL: `${endpoint.url}/v1`, maxRetries: 0 });
  const tools = [{ type: 'function' as const, name: 'shell', parameters: schema, strict: false }];
  const prompt = { role: 'user' as const, content: 'Hi' };
  const first = await client.responses.stream({ model: 'm', tools, input: [prompt] }).finalResponse();
  const call = first.output[0];
  if (call?.type !== 'function_call') throw new Error('no tool call');
  expect(JSON.parse(call.arguments)).toMatchObject({ command: endpoint.command });
  const input = [prompt, call, { type: 'function_call_output' as const, call_id: call.call_id, output: 'ok' }];
  const second = await client.responses.stream({ model: 'm', tools, input }).finalResponse();
  expect(second.output_text).toBe(endpoint.text);
});
