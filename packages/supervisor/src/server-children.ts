// How the servers of a home are started, under `npm start` and under the desktop shell alike.
import { spawn, type ChildProcess } from 'node:child_process';
import type { Writable } from 'node:stream';
import { childEnvironment, type ServerName, type SharedEnvironment } from './server-environment.ts';
import { prefixLines } from './line-prefix.ts';

/** Some sources of market data answer with 34 KB of headers, and `fetch` refuses more than 16 unless it is told. */
const largeHeaders = '--max-http-header-size=65536';

export interface ServerChildrenOptions {
  programOf: (name: ServerName) => string;
  /** The same for all, but for what each one needs. */
  shared: SharedEnvironment;
  /** Where all that the servers print goes, line by line; to this process's own two outputs without it. */
  output?: Pick<Writable, 'write'>;
  /** Called with each line of the runtime's two outputs. */
  onRuntimeLine?: (line: string) => void;
  onRuntimeError?: (line: string) => void;
  /** Called with what the runtime sends where it is reached over a message channel. */
  onRuntimeMessage?: (message: unknown) => void;
}

export interface ServerChildren {
  spawn: Record<ServerName, () => ChildProcess>;
  /** What a server said last on its error output. */
  lastLines: (name: ServerName) => readonly string[];
}

export function serverChildren({
  programOf,
  shared,
  output,
  onRuntimeLine,
  onRuntimeError,
  onRuntimeMessage,
}: ServerChildrenOptions): ServerChildren {
  const last: Record<ServerName, string[]> = { uta: [], connector: [], nerith: [] };
  const spawnServer = (name: ServerName) => () => {
    last[name].length = 0;
    const hasChannel = name === 'nerith' && shared.webTransport === 'ipc';
    const child = spawn(process.execPath, [largeHeaders, programOf(name)], {
      cwd: shared.appHome,
      env: childEnvironment(name, shared),
      stdio: ['ignore', 'pipe', 'pipe', ...(hasChannel ? (['ipc'] as const) : [])],
      serialization: 'advanced', // bytes arrive as bytes
      // Ctrl-C reaches the whole foreground group; the servers are to be told in order, by this process.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    const prefix = `${name.padEnd(9)} | `;
    const isRuntime = name === 'nerith';
    const { stdout, stderr } = child;
    if (stdout) prefixLines(stdout, output ?? process.stdout, prefix, { ...(isRuntime && onRuntimeLine && { onLine: onRuntimeLine }) });
    if (stderr) {
      prefixLines(stderr, output ?? process.stderr, prefix, {
        last: last[name],
        ...(isRuntime && onRuntimeError && { onLine: onRuntimeError }),
      });
    }
    if (hasChannel && onRuntimeMessage) child.on('message', onRuntimeMessage);
    return child;
  };
  return {
    spawn: { uta: spawnServer('uta'), connector: spawnServer('connector'), nerith: spawnServer('nerith') },
    lastLines: (name) => last[name],
  };
}
