/*
 * Starts the terminal server from its source and as a built file, and checks with two WebSocket
 * clients on one session that a late one gets the current screen. The first client waits until its
 * typing has been echoed, so the second attaches to a settled terminal.
 */
import { once } from 'node:events';
import { resolve } from 'node:path';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { startProgram } from '@corvask/testing/program.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { testProgram } from './test-programs.ts';

test.for<[from: string, program: () => Promise<string>]>([
  ['its sources', () => Promise.resolve(resolve(import.meta.dirname, 'terminal-server.ts'))],
  ['one file', () => testProgram('terminal-server')],
])('a server started from %s shows a browser its terminals', async ([, program]) => {
  await using home = await tempHome();
  const [port] = await freePorts(1);
  await using _ = await startProgram(await program(), {
    env: { PORT: String(port), HOME: home.root },
    readyLine: 'listening',
  });
  const connect = async () => {
    const page = new WebSocket(`ws://127.0.0.1:${port}/api/workspaces/pty?session=one&cols=40&rows=10`);
    let output = '';
    page.on('message', (data: Buffer, binary) => (output += binary ? data.toString() : ''));
    // The first message is taken to be the screen, so the listener above must already be there to
    // count it as output too.
    const [screen] = (await once(page, 'message')) as [Buffer];
    const sees = async (text: string) => {
      while (!output.includes(text)) await once(page, 'message');
    };
    return { page, screen: screen.toString(), sees };
  };

  // `printf` turns `\r` into a carriage return, and "right" overwrites "wrong". A replay of the
  // raw output would begin with "wrong" and fail the match below.
  await fetch(
    `http://127.0.0.1:${port}/start/one?command=${encodeURIComponent(JSON.stringify(['sh', '-c', 'printf "wrong\\rright"; cat']))}`,
  );
  const first = await connect();
  await first.sees('right');
  first.page.send(Buffer.from('typed\r'));
  await first.sees('typed');
  // Drawn anew, and not the output over again.
  const { screen } = await connect();
  expect(screen).toMatch(/^righttyped/);
});
