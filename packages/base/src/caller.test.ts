/*
 * Checks whom `identifyCaller` takes a request to come from: the owner, a foreign page or a
 * stranger. The first table varies headers and addresses alone. The tests after it, on Linux only,
 * open real connections, because there the answer depends on which program and user hold the other
 * end at the moment of asking. The last one measures how long `refusalOfChange` waits for a
 * process that seems to be ending.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { expect, test } from 'vitest';
import { refusalOfChange } from './agents-program.ts';
import { identifyCaller, type Caller } from './caller.ts';
import { parentProcess } from './connection-user.ts';

const own = { host: '127.0.0.1:47331' };
const image = { 'sec-fetch-mode': 'no-cors', 'sec-fetch-dest': 'image' };
const link = { 'sec-fetch-mode': 'navigate', 'sec-fetch-dest': 'document' };

// The optional fourth member replaces parts of the request, such as its socket. Within a row the
// later key wins: the frame spreads `link` and then sets 'iframe' over its 'document', which turns
// an allowed navigation into a 'foreign page'.
test.for<[what: string, headers: Record<string, string>, caller: Caller, asked?: object]>([
  ['a program of this machine', own, 'owner'],
  ['our page', { ...own, origin: 'http://127.0.0.1:47331' }, 'owner'],
  ['a program that uses the name', { host: 'localhost:47331' }, 'owner'],
  ['the desktop window', { origin: 'app://brivora' }, 'owner'],
  ['a listed page', { ...own, origin: 'https://listed.example' }, 'owner'],
  ['a link on a foreign page', { ...own, ...link, 'sec-fetch-site': 'cross-site' }, 'owner'],
  ['a picture on our page', { ...own, ...image, 'sec-fetch-site': 'same-origin' }, 'owner'],
  ['a picture on a foreign page', { ...own, ...image, 'sec-fetch-site': 'cross-site' }, 'foreign page'],
  ['a picture on a page of another port', { ...own, ...image, 'sec-fetch-site': 'same-site' }, 'foreign page'],
  ['a frame on a foreign page', { ...own, ...link, 'sec-fetch-dest': 'iframe', 'sec-fetch-site': 'cross-site' }, 'foreign page'],
  ['a foreign page', { ...own, origin: 'https://evil.example' }, 'foreign page'],
  ['a sandboxed page', { ...own, origin: 'null' }, 'foreign page'],
  ['a page of another port', { ...own, origin: 'http://127.0.0.1:5173' }, 'foreign page'],
  ['a page of a workspace surface', { ...own, origin: 'http://bv-surface-0.localhost:47331' }, 'foreign page'],
  ['another page of the window', { origin: 'app://other' }, 'foreign page'],
  ['a site that points its name here', { host: 'evil.example:47331', origin: 'http://evil.example:47331' }, 'stranger'],
  ['a page that another user may have served at that name', { host: 'LOCALHOST', origin: 'http://localhost' }, 'stranger'],
  ['what it reads', { host: 'localhost:47331', 'sec-fetch-site': 'same-origin' }, 'stranger'],
  ['one whose name looks local', { host: '127.0.0.1.evil.example' }, 'stranger'],
  ['a reverse proxy', { ...own, 'x-forwarded-for': '1.2.3.4' }, 'stranger'],
  ['one that names only the scheme', { ...own, 'x-forwarded-proto': 'https' }, 'stranger'],
  ['one that adds nothing and speaks an older HTTP', own, 'stranger', { httpVersion: '1.0' }],
  ['another machine', own, 'stranger', { socket: { remoteAddress: '192.168.0.7' } }],
  ['one without an address', own, 'stranger', { socket: {} }],
])('%s', async ([, headers, caller, asked]) => {
  // `asked` is spread last, so that a row's own socket takes the place of the usual one.
  const request = { headers, socket: parentProcess, ...asked };
  expect(await identifyCaller(request, { trustedOrigins: ['https://listed.example'] })).toBe(caller);
  // Once a proxy is configured, even the rows that were the owner's above must not be.
  expect(await identifyCaller(request, { trustedProxies: ['10.0.0.1'] })).not.toBe('owner');
});

/**
 * Resolves when the socket has closed, not merely when closing was asked for.
 */
const noMore = (client: Socket) => once(client, 'close');

/** The next program gets the port, as it does when the system gives ports in order. */
async function leavePort(client: Socket): Promise<void> {
  // Taken before the reset, since a destroyed socket no longer tells its addresses.
  const { localPort = 0, remoteAddress: host = '', remotePort: port = 0 } = client;
  // A reset leaves no waiting state behind, so the same port can be bound again at once.
  await noMore(client.resetAndDestroy());
  // With `unref` this connection, which nothing closes, does not keep the test process alive.
  const next = connect({ localPort, host, port }).unref();
  await once(next, 'connect');
}

// A proxy lets go of a request whose sender has: it must not pass for the owner's then.
test.skipIf(process.platform !== 'linux').for([
  ['waits for its answer', undefined, 'owner'],
  ['has said all that it has to say', (client: Socket) => new Promise<void>((done) => client.end(done)), 'owner'],
  ['has let go', (client: Socket) => noMore(client.destroy()), 'stranger'],
  ['has broken off', (client: Socket) => noMore(client.resetAndDestroy()), 'stranger'],
  ['has left its port to another', leavePort, 'stranger'],
] as const)('a program of the owner that %s', async ([, leave, expected]) => {
  for (const [listening, called] of [
    ['127.0.0.1', '127.0.0.1'],
    ['::', '127.0.0.1'],
    ['::', '::ffff:127.0.0.1'],
    ['::1', '::1'],
  ]) {
    // With `allowHalfOpen` the server does not answer the client's end with its own, which the
    // second row needs. With `pauseOnConnect` it reads nothing, so the accepted socket does not
    // notice by itself that the client has gone.
    const server = createServer({ allowHalfOpen: true, pauseOnConnect: true }).listen(0, listening);
    await once(server, 'listening');
    const [localPort] = await freePorts(1); // no other program gets it meanwhile
    const { port } = server.address() as AddressInfo;
    const client = connect({ port, host: called ?? '', localPort, allowHalfOpen: true });
    // Both listeners are set before anything is awaited, since either event may come first.
    const [[socket]] = (await Promise.all([once(server, 'connection'), once(client, 'connect')])) as [[Socket], unknown];
    expect(socket.remotePort).toBe(client.localPort); // from now on, the socket itself says no other
    // The first row has no `leave`: its client simply stays connected.
    await leave?.(client);
    expect(await identifyCaller({ headers: own, socket }), `${called} at ${listening}`).toBe(expected);
    client.destroy();
    socket.destroy();
    server.close();
  }
});

// Another connection can have the same port at another address: only both together name the owner's.
test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)('only this user and root are the owner', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // The system records a socket's owner when the socket is made, so the effective user is changed
  // before `connect`. That user holds for the whole process, which is why it is set back even
  // after a failure and why the calls below run one after another.
  const open = async (uid: number, from: object = {}) => {
    process.seteuid?.(uid);
    const client = connect({ port, host: '127.0.0.1', ...from });
    // Listened for before the client's 'connect' is awaited, or the event could pass unseen.
    const accepted = once(server, 'connection');
    await once(client, 'connect').finally(() => process.seteuid?.(0));
    const [socket] = (await accepted) as [Socket];
    return { client, caller: await identifyCaller({ headers: own, socket }) };
  };
  const owner = await open(0);
  const { localPort } = owner.client;
  // The second takes the owner's port number at 127.0.0.2. A search by port alone would find the
  // owner's connection and let user 33 pass for him.
  const others = [await open(1001), await open(33, { localAddress: '127.0.0.2', localPort }), await open(65_534)];
  expect([owner, ...others].map(({ caller }) => caller)).toEqual(['owner', 'stranger', 'stranger', 'stranger']);
  for (const { client } of [owner, ...others]) client.destroy();
  server.close();
});

test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
  'where a container shows all users as one, none is the owner',
  async () => {
    // The server runs in a process of its own, as the user mapping must apply to the one that
    // judges. It prints its port and answers with the caller that it found.
    const script = `
    import { createServer } from 'node:http';
    import { identifyCaller } from ${JSON.stringify(import.meta.resolve('./caller.ts'))};
    createServer(async (request, response) => response.end(await identifyCaller(request)))
      .listen(0, '127.0.0.1', function () { console.log(this.address().port) });`;
    // Linux shows users without a mapping as 65534, too. The server's own id then looks like that
    // of any such user and proves nothing.
    const asNobody = ['--user', '--map-user=65534', '--map-group=65534'];
    const server = spawn('unshare', [...asNobody, process.execPath, '--input-type=module', '--eval', script]);
    try {
      // `Number` accepts the printed line with its line break.
      const [port] = (await once(server.stdout, 'data')) as [Buffer];
      expect(await (await fetch(`http://127.0.0.1:${Number(port)}`)).text()).toBe('stranger');
    } finally {
      server.kill();
    }
  },
);

/**
 * Without python3 the status is null, so the test is skipped instead of failing.
 */
const hasPython = spawnSync('python3', ['--version']).status === 0;

test.skipIf(process.platform !== 'linux' || !hasPython)(
  'a process whose first thread has ended holds up one change, not each',
  async () => {
    // The raw system call ends only the calling thread, and the sleeping one keeps the process
    // alive. The empty line printed just before tells the test that it has come this far.
    const endFirstThread = `
import ctypes, threading, time
threading.Thread(target=lambda: time.sleep(60)).start()
print(flush=True)
ctypes.CDLL(None).syscall({'x86_64': 60}.get(__import__('platform').machine(), 93), 0)`;
    const odd = spawn('python3', ['-c', endFirstThread]);
    const server = createServer().listen(0, '127.0.0.1');
    try {
      await Promise.all([once(odd.stdout, 'data'), once(server, 'listening')]);
      const waits: number[] = [];
      // Each round opens a new connection, since one already found free of agents would be
      // answered without looking at processes again.
      for (let change = 0; change < 4; change += 1) {
        const client = connect((server.address() as AddressInfo).port, '127.0.0.1');
        const [socket] = (await once(server, 'connection')) as [Socket];
        const began = performance.now();
        expect(await refusalOfChange({ headers: own, socket })).toBeUndefined();
        waits.push(performance.now() - began);
        client.destroy();
      }
      // The first change may wait the full 500 ms in vain; after that the process is remembered as
      // lingering. The quickest of the other three counts, so that one slow round for another
      // reason does not fail the test.
      expect(Math.min(...waits.slice(1))).toBeLessThan(500);
    } finally {
      odd.kill('SIGKILL');
      server.close();
    }
  },
);
