import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { accountServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';

const entry = resolve(import.meta.dirname, '../packages/supervisor/src/start.ts');

/** All processes of a home, started as `npm start` does, on free ports. Settles once the owner can open the interface. */
export async function startSystem(home: string) {
  const [web, uta, connector] = await freePorts(3);
  const child = spawn(process.execPath, [entry], {
    env: {
      PATH: process.env['PATH'],
      HOME: home,
      BRIVORA_HOME: home,
      BRIVORA_WEB_PORT: String(web),
      BRIVORA_UTA_PORT: String(uta),
      BRIVORA_CONNECTOR_PORT: String(connector),
    },
  });
  let output = '';
  const ready = Promise.withResolvers<void>();
  const collect = (chunk: Buffer) => {
    output += chunk.toString();
    if (output.includes('Brivora is running')) ready.resolve();
  };
  child.stdout.on('data', collect);
  child.stderr.on('data', collect);
  const ended = once(child, 'exit');
  await Promise.race([
    ready.promise,
    ended.then(() => {
      throw new Error(`The system did not start:\n${output}`);
    }),
  ]);

  const call = async (method: string, path: string, json?: unknown) => {
    const { status, body } = await callLoopback(`http://127.0.0.1:${web}${path}`, { method, ...(json !== undefined && { json }) });
    return { status, body: body as Body };
  };
  return {
    utaUrl: `http://127.0.0.1:${uta}`,
    pid: child.pid,
    ended,
    output: () => output,
    /** As if the terminal were gone. */
    closeOutput() {
      child.stdout.destroy();
      child.stderr.destroy();
    },
    get: (path: string) => call('GET', path),
    post: (path: string, json: unknown = {}) => call('POST', path, json),
    /** kill -9 for the supervisor and the trading service; the runtime is left behind with nobody to look after it. */
    async kill() {
      const service = await lockHolder(accountServiceLock(home));
      child.kill('SIGKILL');
      if (service !== undefined) process.kill(service.pid, 'SIGKILL');
      await ended;
    },
    async [Symbol.asyncDispose]() {
      child.kill('SIGTERM');
      await ended;
    },
  };
}

// What the tests look at is compared as a whole.
// oxlint-disable-next-line typescript/no-explicit-any
type Body = any;
