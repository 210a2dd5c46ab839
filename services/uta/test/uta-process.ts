/*
 * Runs the service entry in a child process and hands back a handle to talk to it, read its output
 * and end it. Starting waits until the output reports that the service listens or until the
 * process is gone, whichever comes first. One promise for the end serves the start, the stop and
 * the disposal alike.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';

const entry = resolve(import.meta.dirname, '../src/main.ts');

export type UTAProcess = Awaited<ReturnType<typeof startUTA>>;

/** The trading account service as its own process on a free port, killed at the end of its scope. */
export async function startUTA(home: string, env: Record<string, string> = {}) {
  const [port] = await freePorts(1);
  // The environment of the test run is not inherited, apart from PATH. The caller's values come
  // last and can replace those set here.
  const child = spawn(process.execPath, [entry], {
    env: { PATH: process.env['PATH'], HOME: home, BRIVORA_HOME: home, BRIVORA_UTA_PORT: String(port), ...env },
  });
  let output = '';
  const ready = Promise.withResolvers<void>();
  const collect = (chunk: Buffer) => {
    output += chunk.toString();
    // Searched in all the output so far, since a chunk may end in the middle of the line.
    if (output.includes('[uta] listening')) ready.resolve();
  };
  child.stdout.on('data', collect);
  child.stderr.on('data', collect);
  // Unlike "exit", "close" comes after both streams have ended, so the output is complete once
  // this resolves.
  const ended = once(child, 'close') as Promise<[code: number | null, signal: string | null]>;
  // A service that fails to start does not throw here; the caller sees it in "ended" and the
  // output.
  await Promise.race([ready.promise, ended]);

  const url = `http://127.0.0.1:${port}`;
  const call = async (method: string, path: string, json?: unknown) => {
    const { status, body } = await callLoopback(url + path, { method, ...(json !== undefined && { json }) });
    return { status, body: body as Body };
  };
  return {
    url,
    output: () => output,
    ended,
    get: (path: string) => call('GET', path),
    post: (path: string, json: unknown = {}) => call('POST', path, json),
    delete: (path: string) => call('DELETE', path),
    /** Gives how the process ended. */
    stop(signal: NodeJS.Signals = 'SIGTERM') {
      child.kill(signal);
      return ended;
    },
    async [Symbol.asyncDispose]() {
      // SIGKILL cannot be handled or delayed by the process. Waiting for the end keeps whatever is
      // disposed of next, such as the home, from going while the process still uses it.
      child.kill('SIGKILL');
      await ended;
    },
  };
}

// What the tests look at is compared as a whole.
// oxlint-disable-next-line typescript/no-explicit-any
type Body = any;
