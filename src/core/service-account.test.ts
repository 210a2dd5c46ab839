/*
 * Opens loopback connections, brings the client's end into a given state, and checks from the
 * accepted end's ports what `isServiceAccount` makes of it.
 */
import { once } from 'node:events';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { expect, test } from 'vitest';
import { isServiceAccount } from './service-account.ts';

const noMore = (client: Socket) => once(client, 'close');

// A proxy lets go of a request whose sender has: it must not pass for the owner's then.
test.skipIf(process.platform !== 'linux').for([
  ['waits for its answer', undefined, false],
  ['has said all that it has to say', (client: Socket) => new Promise<void>((done) => client.end(done)), false],
  ['has let go', (client: Socket) => noMore(client.destroy()), true],
  ['has broken off', (client: Socket) => noMore(client.resetAndDestroy()), true],
] as const)('a program of the owner that %s', async ([, leave, expected]) => {
  // IPv4 and IPv6 connections stand in separate tables, so both are tried.
  for (const host of ['127.0.0.1', '::1']) {
    // Half-open is allowed at both ends, so `end` closes one direction only and the client still
    // holds its socket.
    const server = createServer({ allowHalfOpen: true, pauseOnConnect: true }).listen(0, host);
    await once(server, 'listening');
    const client = connect({ port: (server.address() as AddressInfo).port, host, allowHalfOpen: true });
    const [[accepted]] = (await Promise.all([once(server, 'connection'), once(client, 'connect')])) as [[Socket], unknown];
    const { remotePort, localPort } = accepted;
    await leave?.(client);
    // A fresh object has no remembered answer, so the ports are really looked up.
    expect(isServiceAccount({ remotePort, localPort }), host).toBe(expected);
    client.destroy();
    accepted.destroy();
    server.close();
  }
});
