import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { ParentChannel } from './parent-channel.ts';
import { IpcPtySocket } from './terminal-ipc.ts';

test('says how much a slow window has still to be sent', () => {
  const sent: (() => void)[] = [];
  const send = (_message: unknown, _handle: unknown, _options: unknown, done: () => void) => sent.push(done) > 0;
  const socket = new IpcPtySocket('c', Object.assign(new EventEmitter(), { connected: true, send }) as unknown as ParentChannel);
  socket.send(Buffer.alloc(1000));
  socket.send('text');
  expect(socket.bufferedAmount).toBe(1004);
  sent.shift()?.();
  expect(socket.bufferedAmount).toBe(4);
});
