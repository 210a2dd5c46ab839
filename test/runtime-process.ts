/*
 * Starts the entry program in a child Node process and gathers both of its outputs in one string,
 * where the start is looked for. A caller awaits `ready`, uses `url`, and kills the process by
 * disposing of the result.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { freePorts } from '@corvask/testing/free-ports.ts';

const entry = resolve(import.meta.dirname, '../src/main.ts');

/** The runtime as its own process, with a port that was free just now. */
export async function startRuntime(home: string, { args = [], env = {} }: { args?: string[]; env?: Record<string, string> } = {}) {
  const [port] = await freePorts(1);
  const child = spawn(process.execPath, [entry, ...args], {
    env: { PATH: process.env['PATH'], HOME: home, BRIVORA_HOME: home, BRIVORA_WEB_PORT: String(port), ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
  let output = '';
  const started = Promise.withResolvers<void>();
  const collect = (chunk: Buffer) => {
    output += chunk.toString();
    // The whole text is searched, not the chunk, because a chunk can end within the words.
    // Resolving again does nothing.
    if (output.includes('engine: started')) started.resolve();
  };
  child.stdout?.on('data', collect);
  child.stderr?.on('data', collect);
  // 'close' comes after both pipes have ended, so `output()` is complete by then.
  const ended = once(child, 'close').then(([code]) => code as number | null);
  return {
    url: `http://127.0.0.1:${port}`,
    child,
    ended,
    output: () => output,
    /** Settles when the runtime has started or ended. */
    ready: Promise.race([started.promise, ended]),
    [Symbol.dispose]: () => child.kill('SIGKILL'),
  };
}
