/*
 * Checks `JsonRpcPeer` against a fake in-memory channel, without a process or pipes. Messages the
 * peer sends collect in an array, and a test plays the agent by calling `channel.receive`. Time
 * moves only through the manual clock, so the time limit is reached without waiting.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { JsonRpcPeer, notImplemented, type JsonRpcOptions } from './json-rpc-peer.ts';

type Message = Record<string, unknown>;

function connected(options: JsonRpcOptions = {}) {
  const clock = manualClock();
  const { logger, taken } = recordedLogger();
  const sent: object[] = [];
  const notified: unknown[] = [];
  const channel = {
    closed: false,
    broken: false,
    // A placeholder until the peer's constructor calls `onMessage`, which puts the peer's own
    // receiver here.
    receive: (_message: Message) => undefined as void,
    send: async (message: object) => {
      if (channel.broken) throw new Error('EPIPE');
      sent.push(message);
    },
    onMessage: (handler: (message: Message) => void) => {
      channel.receive = handler;
    },
  };
  const peer = new JsonRpcPeer(
    channel,
    logger,
    {
      onNotification: (method) => notified.push(method),
      onRequest: async (method) => {
        if (method === 'fails') throw new Error('no luck');
        // `nothing` falls through and gives undefined, which the peer has to send as an empty
        // object.
        if (method !== 'nothing') throw notImplemented(method);
      },
    },
    { clock, ...options },
  );
  return { peer, channel, clock, sent, notified, logged: taken };
}

test('a request gets the answer with its id, or a reason', async () => {
  const { peer, channel, clock, sent } = connected();
  // Each failure is caught into a value at once, so `Promise.all` below gives results and errors
  // side by side.
  const calls = ['a', 'b', 'c', 'd', 'e'].map((method) => peer.request(method).catch((error: unknown) => error));
  expect(sent.slice(0, 2)).toEqual([
    { jsonrpc: '2.0', id: 'web-rpc-1', method: 'a', params: {} },
    { jsonrpc: '2.0', id: 'web-rpc-2', method: 'b', params: {} },
  ]);
  // Without a limit it outlives the 15 seconds below, and only `dispose` ends it.
  const turn = peer.request('turn', {}, { limitMs: null });
  channel.receive({ id: 1, result: 'a number is none of our ids' });
  channel.receive({ id: 'web-rpc-1', result: 'A' });
  channel.receive({ id: 'web-rpc-2', error: 'refused' });
  channel.receive({ id: 'web-rpc-3', error: { code: 7, data: { why: 'x' } } });
  // A null error counts as success, so `d` resolves with the missing result, undefined.
  channel.receive({ id: 'web-rpc-4', error: null });
  await clock.advance(15_000);
  channel.receive({ id: 'web-rpc-5', result: 'too late' });
  const [a, b, c, d, e] = await Promise.all(calls);
  expect([a, d]).toEqual(['A', undefined]);
  expect(b).toMatchObject({ message: 'b failed: refused', code: -32000 });
  expect(c).toMatchObject({ message: 'c failed: unknown error', code: 7, data: { why: 'x' } });
  expect(e).toMatchObject({ message: 'e timed out' });
  peer.dispose(new Error('session stopped'));
  await expect(turn).rejects.toThrow('session stopped');
});

test('what the agent asks is answered once, also under the id 0', async () => {
  const { channel, sent, notified } = connected({ header: false });
  for (const [id, method] of [
    [0, 'nothing'],
    ['x', 'fails'],
    [2, 'fs/read'],
    [null, 'told'],
  ] as const)
    channel.receive({ id, method });
  // The answers are sent from promise callbacks, which have all run by the time an immediate
  // fires.
  await settled();
  expect(sent).toEqual([
    { id: 0, result: {} },
    { id: 'x', error: { code: -32603, message: 'no luck' } },
    { id: 2, error: { code: -32601, message: 'Brivora does not implement fs/read' } },
  ]);
  expect(notified).toEqual(['told']);
});

test('an answer can be taken in before the line that follows it', () => {
  const { peer, channel, notified } = connected();
  // `answered` has to run inside `receive`: a `then` on the promise would run only after the next
  // line had been received, and the order would be reversed.
  void peer.request('turn/start', {}, { answered: (turn) => notified.push(turn) });
  channel.receive({ id: 'web-rpc-1', result: 'turn 1' });
  channel.receive({ method: 'turn/completed' });
  expect(notified).toEqual(['turn 1', 'turn/completed']);
});

test('an agent that is gone fails what needs it, and nothing else', async () => {
  const { peer, channel, sent, logged } = connected();
  channel.broken = true;
  await expect(peer.request('initialize')).rejects.toThrow('EPIPE');
  await peer.notify('initialized');
  // Reading the log also empties it, on which the last expectation relies.
  expect(logged()).toMatchObject([{ msg: 'web_session.notify_failed', method: 'initialized' }]);
  // `broken` stays set, so a notification that was still sent would leave a warning in the log.
  channel.closed = true;
  await peer.notify('cancel');
  await expect(peer.request('prompt')).rejects.toThrow('prompt: process exited');
  expect([sent, logged()]).toEqual([[], []]);
});
