import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import type { CliStep, Line } from '#test/cli-steps.ts';
import { transcript, webConversation, type WebConversationOptions } from '#test/web-conversation.ts';
import { piContent } from './pi-messages.ts';

const user = (content: unknown, timestamp?: number) => ({ role: 'user', content, ...(timestamp && { timestamp }) });
const assistant = (text: string, more: Line = {}) => ({ role: 'assistant', content: [{ type: 'text', text }], ...more });
const failed = (errorMessage?: string) => assistant('', { content: [], stopReason: 'error', errorMessage });

/** Pi with what it answers to the two questions that are asked again and again. */
const answering = (state: Line, messages: unknown[] = []): CliStep[] => [
  { whenever: { type: 'get_state' }, answer: { type: 'response', id: '$.id', success: true, data: state } },
  { whenever: { type: 'get_messages' }, answer: { type: 'response', id: '$.id', success: true, data: { messages } } },
];
const prompted: CliStep[] = [{ expect: { type: 'prompt' } }, { answer: { type: 'response', id: '$.id', success: true } }];
const events = (...lines: Line[]): CliStep[] => lines.map((answer) => ({ answer }));
const conversationWith = (steps: CliStep[], options: Partial<WebConversationOptions> = {}) =>
  webConversation(steps, { wire: 'pi-rpc', ...options });
const refreshes = (received: readonly Line[]) => received.filter(({ type }) => type === 'get_messages').length;

test.for([
  [{ sessionId: 's', isCompacting: true, isStreaming: true }, 'compacting'],
  [{ session_id: 's', isStreaming: true }, 'working'],
  [{ sessionId: 's' }, 'idle'],
] as const)('a conversation that opens while Pi says %j is %s', async ([state, phase]) => {
  const messages = [
    { role: 'system', content: 'Be kind' },
    user('Go', 5),
    assistant('Yes'),
    { role: 'tool', toolCallId: 'c', content: 'done' },
    failed('Out of credit'),
    { role: 'compactionSummary' },
    failed(),
  ];
  await using conversation = conversationWith(answering(state, messages));
  const snapshot = await conversation.start();
  expect(snapshot).toMatchObject({ phase, nativeSessionId: 's', error: 'The model request failed' });
  expect(snapshot.messages).toEqual([
    { role: 'user', content: 'Go', timestamp: 5 },
    { role: 'assistant', content: [{ type: 'text', text: 'Yes' }] },
    { role: 'toolResult', toolCallId: 'c', toolName: 'tool', content: 'done', isError: false },
    { role: 'unknown', value: { role: 'compactionSummary' } },
  ]);
  await expect(conversation.respond('x', 'allow')).rejects.toThrow('Pi RPC has no pending request x');
});

test('a prompt is sent without the blanks around it, and only up to its limit', async () => {
  await using conversation = conversationWith([...answering({}), ...prompted]);
  await conversation.start();
  await expect(conversation.prompt(' \n')).rejects.toThrow('prompt cannot be empty');
  await expect(conversation.prompt('x'.repeat(16_001))).rejects.toThrow('prompt exceeds 16000 characters');
  const message = 'x'.repeat(16_000);
  await conversation.prompt(`\n ${message} `);
  expect(conversation.received.at(-1)).toEqual({ id: 'web-rpc-3', type: 'prompt', message });
});

test('a turn shows at once, and its end is what Pi has of it', async () => {
  const clock = manualClock();
  const steps = [
    ...answering({}, [user('Go'), assistant('Done')]),
    ...prompted,
    ...events({ type: 'agent_start' }, { type: 'message_end', message: user('Go') }),
    ...events({ type: 'message_update', message: assistant('Do') }, { type: 'message_end', message: user('And') }),
    ...events({ type: 'extension_ui_request', id: 'q', method: 'confirm' }, { type: 'extension_ui_request', id: 'n', method: 'notify' }),
    { expect: { type: 'extension_ui_response' } },
    ...events({ type: 'message_end', message: failed('Overloaded') }, { type: 'agent_end', willRetry: true }),
    { expect: { type: 'abort' } },
    { answer: { type: 'response', id: '$.id', success: true } },
    ...events({ type: 'auto_retry_end' }, { type: 'message_end', message: assistant('Done') }, { type: 'agent_end' }),
  ] satisfies CliStep[];
  await using conversation = conversationWith(steps, { clock });
  await conversation.start();
  await conversation.prompt('Go');
  const shown = await conversation.until(({ phase }) => phase === 'retrying');
  expect(shown).toMatchObject({ error: 'Overloaded', streamingMessage: null });
  expect(transcript(shown).slice(-2)).toEqual([user('Go'), user('And')]);
  expect(conversation.received.filter(({ type }) => type === 'extension_ui_response')).toEqual([
    { type: 'extension_ui_response', id: 'q', cancelled: true },
  ]);
  await conversation.abort();
  await conversation.until(({ phase }) => phase === 'idle');
  expect(refreshes(conversation.received)).toBe(1);
  await clock.advance(0);
  const ended = await conversation.until(({ messages }) => messages.length === 2);
  expect(ended).toMatchObject({ phase: 'idle', error: null });
  expect(transcript(ended)).toEqual([user('Go'), assistant('Done')]);
  await clock.advance(1000);
  expect(refreshes(conversation.received)).toBe(2);
});

test('during a turn Pi gets nothing to keep for later, which "Stop" would not end', async () => {
  await using conversation = conversationWith(answering({ isStreaming: true }));
  await conversation.start();
  await expect(conversation.prompt('Buy five more')).rejects.toThrow('agent is still working on the previous prompt');
  expect(conversation.received.filter(({ type }) => type === 'prompt')).toEqual([]);
});

test('a prompt that is stopped before Pi has begun with it is called off once it has', async () => {
  const done: CliStep = { answer: { type: 'response', id: '$.id', success: true } };
  const begun: CliStep = { answer: { type: 'response', id: 'web-rpc-3', success: true } };
  // The first one finds nothing to call off, and is answered like the second.
  const steps = [{ expect: { type: 'prompt' } }, { expect: { type: 'abort' } }, done, begun, { expect: { type: 'abort' } }, done];
  await using conversation = conversationWith([...answering({}), ...steps]);
  await conversation.start();
  await Promise.all([conversation.prompt('Buy two'), conversation.abort()]);
  expect(conversation.received.filter(({ type }) => type === 'abort')).toHaveLength(2);
});

test.for<[name: string, steps: CliStep[], refused: boolean]>([
  ['it was done without a turn', prompted, false],
  ['Pi refuses it', [{ expect: { type: 'prompt' } }, { answer: { type: 'response', id: '$.id', success: false, error: 'Busy' } }], true],
  ['Pi was compacting between two turns', [...prompted, ...events({ type: 'compaction_start' }, { type: 'compaction_end' })], false],
])('after a prompt, the phase is Pi’s own when %s', async ([, steps, refused]) => {
  const clock = manualClock();
  await using conversation = conversationWith([...answering({}), ...steps], { clock });
  await conversation.start();
  const outcome = await conversation.prompt('/hello').then(
    () => null,
    (error: Error) => error.message,
  );
  expect(outcome).toBe(refused ? 'Busy' : null);
  await clock.advance(50);
  expect(await conversation.until(({ phase }) => phase === 'idle')).toMatchObject({ error: outcome });
});

test('a transcript that Pi does not hand over ends no conversation', async () => {
  const clock = manualClock();
  const [state] = answering({});
  const refusal = { type: 'response', id: '$.id', success: false, error: 'Too long' };
  const steps = [
    state!,
    { whenever: { type: 'get_messages' }, answer: refusal },
    ...prompted,
    ...events({ type: 'message_end', message: user('Go') }),
  ];
  await using conversation = conversationWith(steps, { clock });
  await conversation.start();
  await conversation.prompt('Go');
  await clock.advance(50);
  const { messages } = await conversation.until((snapshot) => snapshot.phase === 'idle');
  expect(transcript({ messages })).toEqual([{ role: 'notice', text: 'What was said before cannot be shown: Too long' }, user('Go')]);
});

test('a silent Pi fails the start after a minute, and counts as at work in an open conversation until it tells', async () => {
  const clock = manualClock();
  const silent = conversationWith([], { clock }).start();
  silent.catch(() => undefined);
  await clock.advance(60_000);
  await expect(silent).rejects.toThrow('Pi RPC get_state timed out');

  const once = ['get_state', 'get_messages'].flatMap((type): CliStep[] => [
    { expect: { type } },
    { answer: { type: 'response', id: '$.id', success: true } },
  ]);
  const steps = [...once, ...prompted, ...['get_state', 'get_messages'].map((type) => ({ expect: { type } })), ...answering({})];
  await using conversation = conversationWith(steps, { clock });
  await conversation.start();
  await conversation.prompt('Go');
  await clock.advance(50 + 15_000);
  expect(conversation.host.get('row')).toMatchObject({ phase: 'working', error: null });
  await clock.advance(5000);
  await conversation.until(({ phase }) => phase === 'idle');
});

test('a prompt that Pi has not answered for a minute is none that has failed', async () => {
  const clock = manualClock();
  await using conversation = conversationWith([...answering({}), { expect: { type: 'prompt' } }], { clock });
  await conversation.start();
  conversation.prompt('Sell half').catch(() => undefined);
  await clock.advance(60_000);
  expect(conversation.host.get('row')).toMatchObject({ phase: 'working', error: null });
});

test.for([
  [undefined, ''],
  [7, [{ type: 'data', value: 7 }]],
  [
    [{ type: 'thinking', text: 'a' }, { type: 'thinking' }, { type: 'toolCall', toolCallId: 'c' }, { type: 'image' }, 3],
    [
      { type: 'thinking', thinking: 'a' },
      { type: 'thinking', thinking: '' },
      { type: 'toolCall', id: 'c', name: 'tool', arguments: {} },
      { type: 'data', value: { type: 'image' } },
      { type: 'data', value: 3 },
    ],
  ],
])('content %j', ([content, shown]) => {
  expect(piContent(content)).toEqual(shown);
});
