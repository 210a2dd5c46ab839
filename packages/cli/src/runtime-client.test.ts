/*
 * Runs `waitForBrivora` against a local HTTP peer, against a port where nothing listens, and with
 * signals that abort before or during the wait.
 */
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { expect, test } from 'vitest';
import { allocateLoopbackPort, waitForBrivora } from './runtime-client.ts';

test('a runtime is waited for until it says how its login is', async () => {
  const login = { authed: true, tokenConfigured: false };
  // Only the last answer ends the wait: an error status, a body that is not JSON and an `authed`
  // that is no boolean are each polled past.
  const answers = [
    { status: 503, body: '{}' },
    { status: 200, body: 'starting' },
    { status: 200, body: JSON.stringify({ authed: 'yes' }) },
    { status: 200, body: JSON.stringify(login) },
  ];
  await using peer = await httpPeer((request, response) => {
    const next = request.url === '/api/auth/status' ? answers.shift() : undefined;
    response.writeHead(next?.status ?? 404).end(next?.body);
  });
  expect(await waitForBrivora(peer, { pollMs: 1 })).toEqual(login);
  expect(answers).toEqual([]);
});

test('whoever waits in vain learns what was there', async () => {
  await using other = await httpPeer((_, response) => response.end('{"hello":1}'));
  const url = `http://127.0.0.1:${await allocateLoopbackPort()}`;
  // With no time at all the loop is never entered, so the initial reason is reported.
  await expect(waitForBrivora({ url }, { timeoutMs: 0 })).rejects.toThrow(`not become ready at ${url} within 0s (connection refused)`);
  // One millisecond is rounded up to a whole second.
  await expect(waitForBrivora({ url }, { timeoutMs: 1 })).rejects.toThrow('within 1s (');
  await expect(waitForBrivora(other, { signal: AbortSignal.abort() })).rejects.toThrow('was cancelled');
  const soon = new AbortController();
  // The pause is so long that only the abort can end it.
  const waiting = waitForBrivora(other, { pollMs: 100_000, signal: soon.signal });
  setTimeout(() => soon.abort(), 50);
  await expect(waiting).rejects.toThrow('was cancelled');
});
