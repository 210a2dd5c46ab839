// Answers at a home's control endpoint: one line of JSON is asked, one is answered.
import { once } from 'node:events';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { keepTemporary } from '@corvask/base/keep-temporary.ts';
import { GUARDIAN_CONTROL_PROTOCOL, guardianControlEndpoints, isOwnEndpoint } from './control-endpoint.ts';
import { readLine } from './control-line.ts';

/**
 * A named pipe has no directory to make, no leftover file to remove and no mode to set, so those
 * steps are skipped for it.
 */
const isPipe = process.platform === 'win32';
/**
 * A longer request gets no refusal: `readLine` hands over undefined and the connection is dropped.
 */
const maxRequestBytes = 65_536;
/**
 * Counted from the connection and not renewed by data, so it covers the wait for the line, the
 * method's work and the sending of the answer.
 */
const requestLimitMs = 10_000;

interface ControlServerOptions {
  home: string;
  /** By the name of what is asked. */
  methods: Readonly<Record<string, () => unknown>>;
  log: (line: string) => void;
}

/** Only the owner of the home can connect. Without an endpoint the system runs all the same. Gives the way to stop. */
export async function startControlServer({ home, methods, log }: ControlServerOptions): Promise<() => Promise<void>> {
  // `server.close` waits for open connections, so stopping needs them at hand to end those that
  // linger.
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    // Without a listener, an 'error' event on a socket would be thrown and could end the whole
    // process.
    socket.on('close', () => sockets.delete(socket)).on('error', () => socket.destroy());
    const limit = setTimeout(() => socket.destroy(), requestLimitMs);
    socket.on('close', () => clearTimeout(limit));
    readLine(socket, maxRequestBytes, (line) => {
      if (line === undefined) socket.destroy();
      else
        answer(line, methods).then(
          (text) => socket.end(`${text}\n`),
          () => socket.destroy(),
        );
    });
  });
  const endpoint = await listen(server, guardianControlEndpoints(home)).catch((error: unknown) => {
    log(`[guardian] no launcher can ask this system how it is: ${errorMessage(error)}`);
  });
  // The caller gets a function to stop in this case too, and need not know that nothing listens.
  if (endpoint === undefined) return async () => undefined;
  server.on('error', (error) => log(`[guardian] the control endpoint failed: ${error.message}`));
  const stopKeeping = isPipe ? undefined : keepTemporary(endpoint);
  return async () => {
    stopKeeping?.();
    // New connections are refused from here on. A client that stays silent could otherwise hold up
    // the stop until its ten seconds are over; now it is cut after 200 ms.
    const closed = new Promise((done) => server.close(done));
    // Time for an answer that is on its way.
    const cut = setTimeout(() => sockets.forEach((socket) => socket.destroy()), 200);
    await closed;
    clearTimeout(cut);
  };
}

/** At the first of these places that takes a socket. Gives the place. */
async function listen(server: Server, [endpoint = '', ...others]: string[]): Promise<string> {
  try {
    if (!isPipe) {
      // Has to come before the `mkdir` below, because it makes the shared directory with mode 0700
      // and then checks it.
      if (!(await isOwnEndpoint(endpoint, { make: true }))) throw new Error(`somebody else could answer at ${endpoint}`);
      await mkdir(dirname(endpoint), { recursive: true });
      // A socket file left behind would make `listen` fail with EADDRINUSE.
      await rm(endpoint, { force: true }); // of a supervisor that was killed: this one owns the home
    }
    // `once` rejects if the server emits 'error' first, which leads to the next place.
    await once(server.listen(endpoint), 'listening');
    if (!isPipe) await chmod(endpoint, 0o600);
    return endpoint;
  } catch (error) {
    // When `chmod` fails the server is already listening, and it must be closed before it can
    // listen elsewhere.
    if (server.listening) await new Promise((done) => server.close(done));
    if (others.length === 0) throw error;
    return listen(server, others);
  }
}

async function answer(line: string, methods: ControlServerOptions['methods']): Promise<string> {
  // `refusal` reads this when it is called: a line that is not a JSON object is answered with
  // null, later refusals with the id that was sent.
  let id: unknown = null;
  const refusal = (code: string, message: string) =>
    JSON.stringify({ protocol: GUARDIAN_CONTROL_PROTOCOL, id, ok: false, error: { code, message } });
  const request = jsonValue(line);
  if (request === undefined) return refusal('invalid_request', 'The request is not JSON.');
  if (!isRecord(request)) return refusal('invalid_request', 'The request is not an object.');
  id = request['id'] ?? null;
  if (request['protocol'] !== GUARDIAN_CONTROL_PROTOCOL) {
    return refusal('incompatible_protocol', `This system speaks protocol ${GUARDIAN_CONTROL_PROTOCOL}.`);
  }
  const name = request['method'];
  // Without `hasOwn`, a name such as "toString" would find a function inherited from Object.
  const method = typeof name === 'string' && Object.hasOwn(methods, name) ? methods[name] : undefined;
  if (method === undefined) return refusal('unknown_method', 'There is no such method.');
  try {
    // `JSON.stringify` leaves out undefined, so null keeps `result` in the answer. The `await`
    // stands inside the `try`, so a rejected promise becomes a "failed" refusal just as a throw
    // does.
    return JSON.stringify({ protocol: GUARDIAN_CONTROL_PROTOCOL, id, ok: true, result: (await method()) ?? null });
  } catch (error) {
    return refusal('failed', errorMessage(error));
  }
}
