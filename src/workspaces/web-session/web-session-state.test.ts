/*
 * Drives a real `WebSessionState` through its methods and pins three limits: how much of a long
 * conversation is kept, how far back a reader's revision can be compared, and how many requests
 * may wait. Each test builds its own states, so revisions can be counted by hand from the start.
 */
import { expect, test } from 'vitest';
import type { WebSessionMessage } from './web-message.ts';
import { WebSessionState } from './web-session-state.ts';

const noticeMessage = (text: string): WebSessionMessage => ({ role: 'notice', text });

test('a conversation that is too long loses its beginning, and a text that is too long its end', () => {
  const state = new WebSessionState();
  const part = 'x'.repeat(900_000);
  for (let n = 0; n < 100; n += 1) state.append(noticeMessage(`${n} ${part}`));
  const [notice, oldest] = state.messages;
  expect([notice, state.messages.at(-1)]).toEqual([expect.objectContaining({ role: 'notice' }), noticeMessage(`99 ${part}`)]);
  // The JSON of a notice has 25 characters before its text, so the slice starts at the message's
  // number.
  expect([state.messages.length < 40, Number.parseInt(JSON.stringify(oldest).slice(25), 10) > 60]).toEqual([true, true]);
  expect(state.unchangedSince(state.revision - 60)).toBe(0);

  const call = { type: 'toolCall', id: 't', name: 'Write', arguments: { path: 'a', text: 'y'.repeat(5e6), mode: 1 } } as const;
  state.append({ role: 'assistant', content: [call, { type: 'text', text: 'Done' }] });
  const shown = JSON.stringify(state.messages.at(-1));
  expect(shown).toMatch(/"name":"Write","arguments":\{"path":"a","text":"y+…"\}\},\{"type":"text","text":"Done"\}/);
  expect(shown.length).toBeLessThan(1.1e6);
});

test('whoever has seen a revision is told how much of the transcript is still as it was', () => {
  const state = new WebSessionState({ revision: 10 });
  state.append(noticeMessage('a'));
  state.append(noticeMessage('b'));
  state.append(noticeMessage('c'));
  const seen = state.revision;
  state.setPhase('working');
  // The appends made revisions 11, 12 and 13; the phase made 14 without touching the transcript.
  // After 12 only the change at index 2 counts, hence 2.
  expect([seen, state.unchangedSince(seen), state.unchangedSince(seen - 1), state.unchangedSince(10)]).toEqual([13, 3, 2, 0]);
  state.append(noticeMessage('d'));
  expect(state.unchangedSince(seen)).toBe(3);
  state.replaceMessages(state.messages.with(1, noticeMessage('B')));
  state.append(noticeMessage('e'));
  expect([state.unchangedSince(seen), state.unchangedSince(state.revision - 1), state.unchangedSince(state.revision)]).toEqual([1, 4, 5]);
  const parts = [1, 2, 3].map(() => ({ type: 'text', text: 'x'.repeat(900_000) }) as const);
  const long = new WebSessionState();
  long.append({ role: 'assistant', content: parts });
  long.append(noticeMessage('a'));
  // Message 0 goes through `shortenToFit` on append and again here. The result is 1 only if the
  // second pass gives back the same object, since messages are compared by identity.
  long.replaceMessages(long.messages.with(1, noticeMessage('A')));
  expect(long.unchangedSince(long.revision - 1)).toBe(1);
  expect([state.unchangedSince(9), state.unchangedSince(99)]).toEqual([undefined, undefined]);
  for (let more = 0; more < 600; more += 1) state.append(noticeMessage('x'));
  // Of 606 changes the last 500 are remembered, so revisions before 117 are forgotten, 13
  // included. After revision 615 came two appends, at 603 and 604.
  expect([state.unchangedSince(seen), state.unchangedSince(state.revision - 2)]).toEqual([undefined, 603]);
});

test('an agent cannot ask for more than anybody answers', () => {
  const state = new WebSessionState();
  const ask = (id: number) => state.addRequest({ id: `${id}`, kind: 'permission', title: '', description: '', options: [], createdAt: 0 });
  for (let id = 0; id < 100; id += 1) ask(id);
  expect(() => ask(100)).toThrow('100 requests wait for an answer already');
  // Id 0 still waits, so this replaces it and the count stays at 100.
  ask(0);
  state.removeRequest('1');
  ask(100);
  expect(state.requests).toHaveLength(100);
});
