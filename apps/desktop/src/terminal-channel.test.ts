/*
 * Tests the terminal channel from both of its ends. Scripts in a page call `brivora.pty`, and a
 * fake runtime notes the messages that reach it; `fromRuntime` plays the other direction through
 * the handler for the runtime's messages. `told()` and `heard()` both empty what they return, so
 * an expectation covers just what came since the last look, and a bare `shell.told()` throws away
 * what the test doesn't look at.
 */
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { BrowserWindow, protocol } from 'electron';
import { expect, test } from 'vitest';
import { useToolkit } from '#test/desktop/toolkit.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { registerTerminalChannel } from './terminal-channel.ts';

/** A runtime that notes what it is told. */
function useWindow() {
  const toolkit = useToolkit();
  protocol.handle('app', () => new Response(''));
  const told: Record<string, unknown>[] = [];
  const runtime = {
    connected: true,
    failure: null as Error | null,
    // `done` runs before `send` returns, with `failure` as it is at that moment. A test sets
    // `failure` to make the next send fail while the runtime still counts as connected.
    send: (message: (typeof told)[number], done: (error: Error | null) => void) => {
      told.push(message);
      done(runtime.failure);
    },
  };
  registerTerminalChannel(() => runtime as unknown as ChildProcess);
  return {
    runtime,
    /** What the runtime was told since the last look. */
    told: () => told.splice(0).map(({ type, ...message }) => [String(type).replace('brivora:pty:', ''), message]),
    async open() {
      const window = new BrowserWindow({ webPreferences: { preload: join(import.meta.dirname, 'bridge.ts') } });
      const run = (script: string) => window.webContents.executeJavaScript(script) as Promise<unknown>;
      const load = async () => {
        await window.loadURL('app://brivora/');
        // `heard` is assigned without a declaration, so it is a global of the page that later
        // scripts can read and empty. Loading again starts with a fresh list.
        await run(`heard = []; function connect(request) {
          const id = brivora.pty.connect(request);
          brivora.pty.onMessage(id, (message) => heard.push(message));
          brivora.pty.onClose(id, (closing) => heard.push(closing));
          return id;
        }`);
      };
      await load();
      return {
        window,
        load,
        run,
        connect: (request: object) => run(`connect(${JSON.stringify(request)})`) as Promise<string>,
        heard: () => run('heard.splice(0)'),
      };
    },
    [Symbol.dispose]: () => toolkit[Symbol.dispose](),
  };
}

const fromRuntime = (type: string, message: object) => handleBrivoraIpcMessage({ type: `brivora:pty:server-${type}`, ...message });

test('a page drives its own terminals, and no other page does', async () => {
  using shell = useWindow();
  const [page, other] = [await shell.open(), await shell.open()];
  // `takeover` is a string here, and the channel takes nothing but the boolean true, so the
  // runtime is told false. The missing size becomes 80 by 24.
  const connectionId = await page.connect({ sessionId: 's', since: 7, controllerId: 'p', takeover: 'true' });
  const request = { sessionId: 's', cols: 80, rows: 24, since: 7, controllerId: 'p', controllerKind: 'desktop', takeover: false };
  expect(shell.told()).toEqual([['connect', { connectionId, ...request }]]);

  const id = JSON.stringify(connectionId);
  // A string typed by the user stays a string but still goes out as binary. The size isn't checked
  // on the way: 'many' reaches the runtime as it was given.
  await page.run(`brivora.pty.send(${id}, new Uint8Array([3])); brivora.pty.send(${id}, 'ü'); brivora.pty.resize(${id}, 100, 'many')`);
  await page.run(`brivora.pty.control(${id}, '{}')`);
  const typed = [
    { binary: true, data: new Uint8Array([3]) },
    { binary: true, data: 'ü' },
    { binary: false, data: '{"type":"resize","cols":100,"rows":"many"}' },
    { binary: false, data: '{}' },
  ];
  expect(shell.told()).toEqual(typed.map((frame) => ['client-message', { connectionId, ...frame }]));

  // The id is right but the page isn't its owner, so both the input and the close are dropped.
  await other.run(`brivora.pty.send(${id}, 'rm'); brivora.pty.close(${id})`);
  expect(shell.told()).toEqual([]);
  // The runtime's frames lie in what the channel has read at once, with others' before and after them.
  const read = new Uint8Array([1, 2, 3, 4]);
  // The view covers bytes 2 and 3 of a buffer of four. The page must get these two and not their
  // neighbours.
  fromRuntime('message', { connectionId, binary: true, data: read.subarray(1, 3) });
  fromRuntime('message', { connectionId, binary: false, data: '{"type":"attached"}' });
  expect([await page.heard(), await other.heard()]).toEqual([
    [
      { type: 'data', data: new Uint8Array([2, 3]) },
      { type: 'control', data: '{"type":"attached"}' },
    ],
    [],
  ]);
  // No script of the test sends this. The page's side reports by itself that the 2 bytes of the
  // data frame were drawn, and it reports nothing for the control frame.
  expect(shell.told()).toEqual([['client-message', { connectionId, binary: false, data: '{"type":"drawn","bytes":2}' }]]);
});

test('a terminal ends once, for its page and for the runtime', async () => {
  using shell = useWindow();
  const page = await shell.open();
  await page.connect({ sessionId: '' });
  expect([await page.heard(), shell.told()]).toEqual([[{ code: 4000, reason: 'session id required' }], []]);

  const ended = await page.connect({ sessionId: 's' });
  // Neither a number nor null is a frame, so both are dropped and the connection stays open.
  for (const data of [5e9, null]) fromRuntime('message', { connectionId: ended, binary: true, data });
  // The first close removes the connection, so the second finds no page and code 1000 is never
  // heard.
  for (const code of [4001, 1000]) fromRuntime('close', { connectionId: ended, code, reason: 'kicked by new attach' });
  expect(await page.heard()).toEqual([{ code: 4001, reason: 'kicked by new attach' }]);

  const closed = await page.connect({ sessionId: 's' });
  shell.told();
  await page.run(`brivora.pty.close(${JSON.stringify(closed)})`);
  // The page has closed this one itself. The runtime's late close finds no owner, so the page
  // hears nothing and the runtime isn't told a second time.
  fromRuntime('close', { connectionId: closed, code: 1000 });
  expect([await page.heard(), shell.told()]).toEqual([[], [['client-close', { connectionId: closed }]]]);

  const left = [await page.connect({ sessionId: 's' }), await page.connect({ sessionId: 't' })];
  shell.told();
  page.window.destroy();
  // Just the two open connections are closed, in the order they were made; the two that ended
  // earlier are gone from the map.
  expect(shell.told()).toEqual(left.map((connectionId) => ['client-close', { connectionId }]));
  // A frame that comes after its page is gone must not throw.
  fromRuntime('message', { connectionId: left[0], binary: true, data: new Uint8Array(1) });
});

test('without a runtime a terminal says so', async () => {
  using shell = useWindow();
  const page = await shell.open();
  const unavailable = { code: 1011, reason: 'Nerith IPC unavailable' };
  shell.runtime.failure = new Error('EPIPE');
  await page.connect({ sessionId: 's' });
  expect(await page.heard()).toEqual([unavailable]);
  // Now the message isn't sent at all, where before the send itself failed. The page sees the same
  // close in both cases, and once each.
  shell.runtime.connected = false;
  await page.connect({ sessionId: 's' });
  expect(await page.heard()).toEqual([unavailable]);
});
