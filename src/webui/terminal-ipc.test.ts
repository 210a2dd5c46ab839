import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { ParentChannel } from './parent-channel.ts';
import { IpcPtySocket } from './terminal-ipc.ts';

test('what the page has not told to have got still counts as under way', () => {
  const channel = Object.assign(new EventEmitter(), { connected: true, send: () => true }) as unknown as ParentChannel;
  const socket = new IpcPtySocket('c', channel);
  const arrived: unknown[] = [];
  for (const data of [Buffer.alloc(1000), 'text', Buffer.alloc(500)]) {
    socket.send(data, {}, () => arrived.push([data.length, socket.bufferedAmount]));
  }
  expect(socket.bufferedAmount).toBe(1504);
  for (const length of [999, Number.NaN, -5000, '1000', 5]) socket.received(length);
  expect(arrived).toEqual([
    [1000, 500],
    [4, 500],
  ]);
  socket.received(1e9);
  expect(socket.bufferedAmount).toBe(0);
  socket.send('more');
  expect(socket.bufferedAmount).toBe(4);
});
