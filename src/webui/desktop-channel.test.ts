/*
 * Drives the channel between the desktop shell and its runtime with a real child process, so that
 * messages cross an actual process boundary. What the child sends gathers in one list, and each
 * caller takes out the first message that fits its request or connection, which lets calls
 * overlap. Most tests share one runtime. The terminal test stops the bridge at its end, so it has
 * to come after the others that share it, and the last test ends a runtime of its own.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import type { Readable } from 'node:stream';
import { afterAll, expect, test } from 'vitest';
import type { PtyIpcMessage, WebIpcRequest, WebIpcResponse } from './parent-channel.ts';

type Told = PtyIpcMessage | WebIpcResponse | 'stopped';

function startRuntime() {
  // Advanced serialization carries buffers as bytes, where the default JSON would turn them into
  // plain objects. The empty execArgv keeps flags of the test process from the child.
  const child = fork(resolve(import.meta.dirname, '../../test/desktop-runtime.ts'), {
    serialization: 'advanced',
    execArgv: [],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (chunk: Buffer) => (output += chunk.toString()));
  const told: Told[] = [];
  const waiting = new Set<() => void>();
  child.on('message', (message) => {
    told.push(message as Told);
    for (const look of waiting) look();
  });
  /** The first message that fits, taken out of those that came. */
  const next = (fits: (message: Told) => boolean) =>
    new Promise<Told>((settle) => {
      const look = () => {
        const at = told.findIndex(fits);
        if (at < 0) return;
        waiting.delete(look);
        settle(told.splice(at, 1)[0] as Told);
      };
      // Added before the first look: if a fitting message is there already, look removes itself
      // again. The other way round it would stay in the set after settling, and later take out a
      // message that nobody gets.
      waiting.add(look);
      look();
    });
  let count = 0;
  return {
    child,
    output: () => output,
    next,
    async ask(request: Partial<Record<keyof WebIpcRequest, unknown>>) {
      const id = `request-${(count += 1)}`;
      child.send({ type: 'brivora:web:request', id, method: 'GET', url: 'app://brivora/echo?q=1', headers: [], ...request });
      // The bare string 'stopped' comes over the same channel, and the in operator throws on a
      // string, hence the typeof check first.
      return (await next((message) => typeof message === 'object' && 'id' in message && message.id === id)) as WebIpcResponse;
    },
    ofTerminal: (connectionId: string) =>
      next((message) => typeof message === 'object' && 'connectionId' in message && message.connectionId === connectionId),
  };
}

const runtime = startRuntime();
afterAll(() => runtime.child.kill());

const text = ({ body }: WebIpcResponse) => Buffer.from(body).toString();

// The part of a buffer is the middle two of four bytes, so 0203 shows that the memory around it is
// not sent. Text arrives as UTF-8, ü as c3bc, and without the content type that a Request adds to
// a string.
test.for<[what: string, request: object, reached: object]>([
  ['a part of a buffer', { body: Buffer.from([1, 2, 3, 4]).subarray(1, 3) }, { body: '0203' }],
  ['a raw buffer', { body: new Uint8Array([0, 255]).buffer }, { body: '00ff' }],
  ['text', { body: 'ü' }, { body: 'c3bc', type: null }],
  ['no text', { body: '' }, { body: '' }],
  ['a number', { body: 5 }, { body: '' }],
  ['a body that GET cannot have', { method: 'GET', body: 'x' }, { body: '', method: 'GET' }],
  ['headers', { headers: [['content-type', 'text/x']] }, { type: 'text/x' }],
  ['headers that are no list', { headers: 'none' }, { query: '1' }],
])('a request reaches the application with %s', async ([, request, reached]) => {
  const answer = await runtime.ask({ method: 'POST', ...request });
  expect(answer.status).toBe(200);
  expect(JSON.parse(text(answer))).toMatchObject(reached);
});

test('answers come back whole, each under its id, as they are ready', async () => {
  // Not awaited yet, so the requests below are sent and answered while this one is open.
  const slow = runtime.ask({ url: 'app://brivora/slow' });
  const bytes = await runtime.ask({ url: 'app://brivora/bytes' });
  expect([...bytes.body]).toEqual([0, 255, 10]);
  expect(bytes.headers).toContainEqual(['set-cookie', 'a=1']);
  expect(await runtime.ask({ url: 'app://brivora/empty' })).toMatchObject({ status: 204, body: new Uint8Array() });
  expect((await runtime.ask({ url: 'app://brivora/none' })).status).toBe(404);
  expect(text(await slow)).toBe('slow');
});

test.for([
  ['url', { url: 'nowhere' }],
  ['method', { method: 'TRACE' }],
  ['headers', { headers: [['only a name']] }],
])('a request with a %s that cannot be is answered with the reason', async ([, request]) => {
  const answer = await runtime.ask(request as object);
  expect(answer).toMatchObject({
    status: 500,
    statusText: 'Internal Server Error',
    headers: [['content-type', 'text/plain; charset=utf-8']],
  });
  expect(text(answer)).not.toBe('');
});

test('terminals are found, driven and closed over the channel', async () => {
  const { child, ofTerminal } = runtime;
  const connect = (connectionId: string, fields: object = {}) =>
    child.send({ type: 'brivora:pty:connect', connectionId, sessionId: 'live', ...fields });
  const write = (connectionId: string, data: unknown, binary = true) =>
    child.send({ type: 'brivora:pty:client-message', connectionId, data, binary });

  connect('a', { sessionId: '' });
  expect(await ofTerminal('a')).toMatchObject({ type: 'brivora:pty:server-close', code: 4000, reason: 'session id required' });
  connect('a', { sessionId: 'gone' });
  expect(await ofTerminal('a')).toMatchObject({ code: 4404, reason: 'session not found' });

  // Here 120.9 is cut to 120, the text '30' gives way to 24, and since 0 is kept. For b, cols 0 is
  // raised to 1 and since -1 becomes null. The id a can be used again after each refusal.
  connect('a', { cols: 120.9, rows: '30', since: 0, controllerId: 'window' });
  const claim = { controllerId: 'window', controllerKind: 'desktop', takeover: false };
  expect(await ofTerminal('a')).toMatchObject({ binary: false, data: JSON.stringify([120, 24, 0, claim]) });
  connect('b', { cols: 0, since: -1 });
  expect(await ofTerminal('b')).toMatchObject({ data: '[1,24,null,null]' });

  write('nobody', 'x');
  write('a', Buffer.from([0, 255]));
  write('a', '{"type":"resize"}', false);
  expect(await ofTerminal('a')).toMatchObject({ binary: true, data: Buffer.from([0, 255]) });
  expect(await ofTerminal('a')).toMatchObject({ binary: false, data: Buffer.from('{"type":"resize"}') });
  write('a', 'close');
  expect(await ofTerminal('a')).toMatchObject({ type: 'brivora:pty:server-close', code: 4409, reason: 'locked' });
  child.send({ type: 'brivora:pty:client-close', connectionId: 'b' });

  connect('c');
  await ofTerminal('c');
  child.send('stop');
  expect(await ofTerminal('c')).toMatchObject({ code: 1000, reason: 'ipc bridge disposed' });
  await runtime.next((message) => message === 'stopped');
  // Output takes another pipe than the messages and may come later, so it is polled. The endings
  // stand in the order a, b, c.
  await expect.poll(runtime.output).toMatch(/closed 4409 locked\n.*closed 1000 client closed\n.*closed 1000 ipc bridge disposed/s);
});

test('a shell that goes away in the middle of a request ends nothing but its terminals', async () => {
  const { child, output, ofTerminal } = startRuntime();
  child.send({ type: 'brivora:pty:connect', connectionId: 'a', sessionId: 'live' });
  await ofTerminal('a');
  child.send({ type: 'brivora:web:request', id: 'a', method: 'GET', url: 'app://brivora/slow' });
  child.disconnect();
  // Both listeners are set before waiting, as output can still arrive after the exit. Code 0
  // without a signal means that the runtime ended by itself, though a request was open.
  const [ended] = await Promise.all([once(child, 'exit'), once(child.stdout as Readable, 'end')]);
  expect(ended).toEqual([0, null]);
  expect(output()).toContain('closed 1000 client closed');
});
