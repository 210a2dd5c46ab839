/*
 * Tests how requests travel to the runtime and how its answers come back, with a runtime that
 * stays silent until a test calls `answer`. Requests are noted in `asked`, and their ids tie each
 * answer to its promise. The cases cover order, odd answers, time limits and a runtime that can't
 * be reached.
 */
import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { WebIpcRequest } from '#src/webui/parent-channel.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { cancelBrivoraWebRequests, fetchNerithWebRequest } from './web-channel.ts';

/** A runtime that answers only when the test does. */
function silentRuntime({ connected = true, sendError }: { connected?: boolean; sendError?: Error } = {}) {
  const asked: WebIpcRequest[] = [];
  const send = (message: WebIpcRequest, done: (error: Error | null) => void) => {
    asked.push(message);
    // Reports only that the message was sent or not; the answer is a separate message.
    done(sendError ?? null);
  };
  return { asked, child: { connected, send } as unknown as ChildProcess };
}

const page = 'app://brivora/api/things?x=1';
/**
 * The bytes 0 and 255 would not survive a trip through UTF-8 text, so they show that the body
 * stays binary.
 */
const order = () => new Request(page, { method: 'post', body: new Uint8Array([0, 255]), headers: { 'x-a': 'b' } });
const answer = (id: unknown, fields: object) => handleBrivoraIpcMessage({ type: 'brivora:web:response', id, ...fields });

test('requests go out whole, and each answer finds its own', async () => {
  const { asked, child } = silentRuntime();
  const answers = [fetchNerithWebRequest(new Request(page), child), fetchNerithWebRequest(order(), child)];
  // The POST reads its body before it is sent, so it goes out a little later than the GET. That
  // also fixes the order in `asked`.
  await expect.poll(() => asked.length).toBe(2);
  const [read, write] = asked;
  expect(read).toMatchObject({ method: 'GET', url: page });
  expect(read).not.toHaveProperty('body');
  expect(write).toMatchObject({ method: 'POST', headers: [['x-a', 'b']], body: new Uint8Array([0, 255]) });
  // The later request is answered first, so the ids must do the matching. The body is a view of
  // the last two of three bytes.
  answer(write?.id, { status: 201, headers: [['x-c', 'd']], body: new Uint8Array([9, 1, 2]).subarray(1) });
  // A Response with status 204 refuses any body, even an empty one, so the channel has to pass
  // null.
  answer(read?.id, { status: 204, body: new Uint8Array() });
  const [empty, made] = await Promise.all(answers);
  expect([empty?.status, empty?.body]).toEqual([204, null]);
  expect([made?.status, made?.headers.get('x-c'), await made?.bytes()]).toEqual([201, 'd', new Uint8Array([1, 2])]);
});

// A missing status becomes 500, headers that aren't a list are left out, and a body of an unknown
// type becomes empty.
test.for([
  [{ body: 'text' }, 500, 'text'],
  [{ status: 200, headers: 'none', body: 5 }, 200, ''],
  [{ status: 200, body: new TextEncoder().encode('bytes').buffer }, 200, 'bytes'],
] as const)('an answer of another form, %j, reaches the page as well as it can', async ([fields, status, text]) => {
  const { asked, child } = silentRuntime();
  const answered = fetchNerithWebRequest(new Request(page), child);
  // A GET is sent before the first await, so its id is already there.
  answer(asked[0]?.id, fields);
  const response = await answered;
  expect([response.status, await response.text()]).toEqual([status, text]);
});

test('what only reads is given up in time; an order waits for its answer, and never counts as refused', async () => {
  const { child, asked } = silentRuntime();
  await expect(fetchNerithWebRequest(new Request(page), child, 10)).rejects.toThrow(`Nerith IPC request timed out: GET ${page}`);
  answer(asked[0]?.id, { status: 200 }); // too late: the request was given up
  const ordered = fetchNerithWebRequest(order(), child, 10);
  // Attached before the delay, so that the rejection has a handler when it comes.
  const failed = expect(ordered).rejects.toThrow('It is gone. Outcome unknown: check before you repeat it.');
  // Three times the limit of 10 ms: the order is still open, because only GET and HEAD get a
  // timer.
  await delay(30);
  cancelBrivoraWebRequests('It is gone.');
  await failed;
});

test('a runtime that is not there is told at once', async () => {
  for (const child of [undefined, silentRuntime({ connected: false }).child]) {
    const response = await fetchNerithWebRequest(order(), child);
    expect([response.status, await response.text()]).toEqual([503, 'Nerith IPC unavailable']);
  }
  const { child } = silentRuntime({ sendError: new Error('channel closed') });
  // The pattern is anchored at both ends: an order that was never sent had no effect, so no
  // "Outcome unknown" may follow.
  await expect(fetchNerithWebRequest(order(), child)).rejects.toThrow(/^channel closed$/);
});
