/*
 * Checks when a probe asks a second time and how it reads the text out of an answer. A local
 * server plays a fixed script of answers and records the request bodies, so the tests can compare
 * both the result and what was sent. The order of the script matters, because a retry takes the
 * next answer from it.
 */
import { json } from 'node:stream/consumers';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { probeByWireShape } from './credential-probe.ts';

/** Gives the answers one after another and keeps the bodies of the requests. */
async function scripted(...answers: [status: number, body: unknown][]) {
  const bodies: unknown[] = [];
  const peer = await httpPeer(async (request, response) => {
    bodies.push(await json(request));
    // Once the script is used up a further request gets a 500, which the probe does not retry, so
    // an unplanned request shows as a failure.
    const [status, body] = answers.shift() ?? [500, {}];
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  return { ...peer, bodies };
}

test('a model that insists on thinking is asked once more with thinking', async () => {
  await using peer = await scripted(
    [400, { error: { message: 'Thinking must be enabled' } }],
    [
      200,
      {
        content: [
          { type: 'thinking', thinking: 'hm' },
          { type: 'text', text: 'Hel' },
          { type: 'text', text: 'lo' },
        ],
      },
    ],
    [400, { error: { message: 'unknown model' } }],
  );
  const probe = () => probeByWireShape('anthropic', { baseUrl: peer.url, apiKey: 'k', model: 'm' });
  // The thinking block is left out and the two text blocks are joined without a gap.
  expect(await probe()).toEqual({ text: 'Hello' });
  expect(peer.bodies).toMatchObject([{ max_tokens: 512 }, { max_tokens: 2048, thinking: { type: 'enabled', budget_tokens: 1024 } }]);
  // This 400 does not speak of thinking, so it goes to the caller at once: two requests from the
  // first probe and one from this make three.
  await expect(probe()).rejects.toMatchObject({ status: 400, message: '400: unknown model' });
  expect(peer.bodies).toHaveLength(3);
});

const message = (content: string | null, reasoning_content?: string) => ({ choices: [{ message: { content, reasoning_content } }] });

test('a chat answer may stand in the reasoning, and may be empty', async () => {
  // The content of the first answer is blank once trimmed, so the reasoning takes its place,
  // trimmed as well. The second has neither and still counts as success.
  await using peer = await scripted([200, message(' ', ' thought ')], [200, message(null)]);
  const probe = () => probeByWireShape('openai-chat', { baseUrl: peer.url, apiKey: 'k', model: 'm' });
  expect(await probe()).toEqual({ text: 'thought' });
  expect(await probe()).toEqual({ text: '' });
});

test('a model that wants its limit under another name is asked once more with that', async () => {
  const refusal = "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.";
  await using peer = await scripted(
    [400, { error: { message: refusal } }],
    [200, message('Hello')],
    [400, { error: { message: 'no credit' } }],
  );
  const probe = () => probeByWireShape('openai-chat', { baseUrl: peer.url, apiKey: 'k', model: 'm' });
  expect(await probe()).toEqual({ text: 'Hello' });
  await expect(probe()).rejects.toThrow('no credit');
  // Keeps just the names of the limits, to show that the retry replaces the old name and does not
  // send both. The third entry shows that a new probe begins with the old name again.
  const limits = peer.bodies.map((body) => Object.keys(body as object).filter((key) => key.startsWith('max_')));
  expect(limits).toEqual([['max_tokens'], ['max_completion_tokens'], ['max_tokens']]);
});
