// Servers to measure: ours as `npm start` runs them, and bare ones beside them.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { connect, type Socket } from 'node:net';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { childEnvironment, type ServerName } from '@corvask/supervisor/server-environment.ts';
import { cacheDirectory, serverPrograms } from '@corvask/supervisor/program-build.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';

const MAX_CONNECTIONS = 32;
const roundMs = 200;
const appHome = resolve(import.meta.dirname, '..');

export type MeasuredServer = Awaited<ReturnType<typeof startMeasured>>;

/** Starts a server on an empty home, or a script that listens on `process.env.PORT`, and waits for its first answer. */
export async function startMeasured(what: ServerName | { script: string }, path: string) {
  const home = await tempHome({ 'state/.keep': '' }); // without it a server takes its home for a drive that was disconnected
  const [port = 0] = await freePorts(1);
  const env = { PATH: process.env['PATH'], HOME: home.root };
  const [args, childEnv] =
    typeof what === 'string'
      ? [[(await serverPrograms(appHome))(what)], serverEnvironment(what, { ...env, BRIVORA_RUNTIME_PROFILE: 'dev' }, home.root, port)]
      : [['--input-type=module', '--eval', what.script], { ...env, PORT: String(port) }];
  const began = performance.now();
  const child = spawn(process.execPath, args, { env: childEnv, cwd: appHome, stdio: 'ignore' });
  const ended = once(child, 'exit');
  while (!(await answers(port, path))) {
    if (child.exitCode !== null) throw new Error(`${JSON.stringify(what)} ended with status ${child.exitCode} before it answered`);
    await delay(1);
  }
  const startMs = performance.now() - began;
  const workMs = await workOf(child.pid ?? 0);
  const connections: Socket[] = [];
  return {
    port,
    pid: child.pid ?? 0,
    startMs,
    /** Of that, what its main thread has worked. */
    workMs,
    /** Those that ask for answers, open from one measurement to the next. */
    connections,
    async [Symbol.asyncDispose]() {
      for (const socket of connections) socket.destroy();
      child.kill('SIGTERM');
      await ended;
      await home[Symbol.asyncDispose]();
    },
  };
}

const serverEnvironment = (name: ServerName, env: NodeJS.ProcessEnv, home: string, port: number) =>
  childEnvironment(name, {
    env,
    ports: { webPort: port, utaPort: port, connectorPort: port, utaUrl: 'http://127.0.0.1:1', connectorUrl: 'http://127.0.0.1:1' },
    sockets: { tools: socketIn(home, 'tools'), uta: socketIn(home, 'uta'), connector: socketIn(home, 'connector') },
    webTransport: 'http',
    launcher: 'standalone',
    launcherRoot: resolve(home, 'workspaces'),
    guardianStartedAt: currentProcessStartedAt(),
    home,
    appHome,
    cache: cacheDirectory(appHome),
    managedRuntime: {},
    proxy: {},
  });

const socketIn = (home: string, name: string) => ({ path: resolve(home, `${name}.sock`), key: 'key' });

const requestOf = (port: number, path: string): string => `GET ${path} HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\n\r\n`;

/** Whether a server is there yet, and has answered with success. Another answer throws. */
async function answers(port: number, path: string): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  try {
    socket.write(requestOf(port, path));
    for await (const data of socket) {
      const status = (data as Buffer).toString('latin1', 9, 12);
      if (status === '200') return true;
      if (status !== '503') throw new Error(`GET ${path} answered ${status}`);
      // It still opens its records. On a new connection it would first have to find out whose that is, which takes milliseconds.
      await delay(10);
      socket.write(requestOf(port, path));
    }
    return false;
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ECONNREFUSED') return false;
    throw error;
  } finally {
    socket.destroy();
  }
}

export const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** The memory that a server has now. */
export const megabytesOf = ({ pid }: MeasuredServer): number =>
  Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;

/** For how many milliseconds a process's main thread has run. What else the machine does counts little there. */
const workOf = async (pid: number): Promise<number> => Number((await readFile(`/proc/${pid}/schedstat`, 'utf8')).split(' ')[0]) / 1e6;

/**
 * How many requests a server answers in a second of work. Every connection asks again as soon as it has its answer. Its first question,
 * with which the server finds out whose it is, does not count.
 */
export async function requestsPerSecond({ port, pid, connections }: MeasuredServer, path: string): Promise<number> {
  const answer = await lengthOfAnswer(port, path);
  const request = requestOf(port, path);
  while (connections.length < MAX_CONNECTIONS) connections.push(connect(port, '127.0.0.1'));
  let received = 0;
  const askFor = (ms: number) => {
    const until = performance.now() + ms;
    const ask = (socket: Socket) => {
      const over = Promise.withResolvers<void>();
      let left = answer;
      const read = ({ length }: Buffer) => {
        received += length;
        left -= length;
        if (left > 0) return;
        left = answer;
        if (performance.now() < until) socket.write(request);
        else {
          socket.off('data', read);
          over.resolve();
        }
      };
      socket.on('data', read).write(request);
      return over.promise;
    };
    return Promise.all(connections.map(ask));
  };
  await askFor(0);
  received = 0;
  const before = await workOf(pid);
  await askFor(roundMs);
  return received / answer / (((await workOf(pid)) - before) / 1000);
}

/** Every answer of a path has as many bytes as the first. */
async function lengthOfAnswer(port: number, path: string): Promise<number> {
  const socket = connect(port, '127.0.0.1');
  socket.write(requestOf(port, path));
  let text = '';
  for await (const data of socket) {
    text += (data as Buffer).toString('latin1');
    const [head, length] = /^.*?content-length: (\d+).*?\r\n\r\n/is.exec(text) ?? [];
    if (head !== undefined) return head.length + Number(length);
  }
  throw new Error(`GET ${path} has no answer of a known length`);
}
