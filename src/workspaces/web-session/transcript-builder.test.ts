import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { TranscriptBuilder } from './transcript-builder.ts';
import { partsFromUnknownContent } from './web-message.ts';
import { WebSessionState } from './web-session-state.ts';

const text = (value: string) => ({ type: 'text', text: value });
const call = (id: string, name: string, args: unknown) => ({ type: 'toolCall', id, name, arguments: args });
const unfinished = 'No result: the turn ended before this call finished.';

/** Who said what, without the times. */
function transcriptOf(work: (builder: TranscriptBuilder) => void): unknown[] {
  const state = new WebSessionState();
  work(new TranscriptBuilder(state, manualClock()));
  expect(state.streamingMessage).toBeNull();
  return state.messages.map((message) => [
    message.role === 'toolResult' ? `${message.toolName}${message.isError ? ' failed' : ''}` : message.role,
    'content' in message ? message.content : 'text' in message && message.text,
  ]);
}

test.for<[string, (builder: TranscriptBuilder) => void, unknown[]]>([
  [
    'text and thoughts as they come',
    (b) => {
      b.user('hello');
      b.text('a');
      b.text('b');
      b.thinking('hm');
      b.text('');
      b.text('c');
      b.notice('done');
    },
    [
      ['user', 'hello'],
      ['assistant', [text('ab'), { type: 'thinking', thinking: 'hm' }, text('c')]],
      ['notice', 'done'],
    ],
  ],
  [
    'a result below its call, which is shown if need be',
    (b) => b.toolResult('1', 'out', false),
    [
      ['assistant', [call('1', 'tool', {})]],
      ['tool', 'out'],
    ],
  ],
  [
    'more about a parallel call after the first result',
    (b) => {
      b.toolCall('1', 'read', { path: 'a' });
      b.toolCall('2', 'read', {});
      b.toolResult('1', 'A', false);
      b.toolCallUpdate('2', { name: 'write', args: { path: 'b' } });
      b.toolResult('2', 'B', true);
    },
    [
      ['assistant', [call('1', 'read', { path: 'a' }), call('2', 'write', { path: 'b' })]],
      ['read', 'A'],
      ['write failed', 'B'],
    ],
  ],
  [
    'calls that the end of the turn cut off',
    (b) => {
      b.toolCall('1', 'read', {});
      b.text('then');
      b.toolCall('2', 'run', {});
      b.endTurn();
      b.endTurn();
    },
    [
      ['assistant', [call('1', 'read', {}), text('then'), call('2', 'run', {})]],
      ['read failed', unfinished],
      ['run failed', unfinished],
    ],
  ],
])('a transcript shows %s', ([, work, messages]) => {
  expect(transcriptOf(work)).toEqual(messages);
});

test('every change counts once, and a view keeps the lists that it was given', () => {
  const seen: string[] = [];
  const state = new WebSessionState({ revision: 10, onChange: () => seen.push(`${state.revision} ${state.phase}`) });
  const request = { id: 'a', kind: 'question', title: '', description: '', options: [], createdAt: 0 } as const;
  state.setPhase('working');
  state.addRequest({ ...request, options: [] });
  const { requests } = state;
  state.addRequest({ ...request, options: [], title: 'again' });
  expect(state.removeRequest('b')).toBeNull();
  expect(state.removeRequest('a')).toMatchObject({ title: 'again' });
  state.clearRequests();
  state.setNativeSessionId('');
  state.setNativeSessionId('n');
  state.setNativeSessionId('n');
  state.setStreaming({ role: 'assistant', content: [] });
  state.commitStreaming(); // nothing was said
  state.commitStreaming();
  state.fail('gone');
  expect(seen).toEqual([
    '11 working',
    '12 awaiting-input',
    '13 awaiting-input',
    '14 working',
    '15 working',
    '16 working',
    '17 working',
    '18 failed',
  ]);
  expect([requests.length, state.messages, state.error]).toEqual([1, [], 'gone']);
});

test('a conversation of years is told again at once, and a view of it stays as it was', () => {
  const state = new WebSessionState();
  const builder = new TranscriptBuilder(state);
  builder.user('first');
  const { messages } = state;
  for (let count = 0; count < 20_000; count += 1) builder.toolResult(`t${count}`, 'done', false);
  expect([messages.length, state.messages.length, state.messages === state.messages]).toEqual([1, 40_001, true]);
});

test.for([
  ['as it is', 'as it is'],
  [7, [{ type: 'data', value: 7 }]],
  [
    ['plain', { text: 'no type' }, { type: 'image', text: 'x' }, null],
    [text('plain'), text('no type'), { type: 'data', value: { type: 'image', text: 'x' } }, { type: 'data', value: null }],
  ],
])('content %j becomes %j', ([value, content]) => {
  expect(partsFromUnknownContent(value)).toEqual(content);
});
