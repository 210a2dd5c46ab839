// How the servers of a home are started, under `npm start` and under the desktop shell alike.
import { spawn, type ChildProcess, type StdioOptions } from 'node:child_process';
import type { Writable } from 'node:stream';
import { PAGE_LISTENER_VARIABLE } from '@corvask/base/web-port.ts';
import { inheritedListener } from './page-port.ts';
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
  /** Called with each line of the runtime's error output. */
  onRuntimeError?: (line: string) => void;
  /** Called with what the runtime sends where it is reached over a message channel. */
  onRuntimeMessage?: (message: unknown) => void;
}

export interface ServerChildren {
  spawn: Record<ServerName, () => ChildProcess>;
  /** What a server said last on its error output. */
  lastLines: (name: ServerName) => readonly string[];
}

export function serverChildren({ programOf, shared, output, onRuntimeError, onRuntimeMessage }: ServerChildrenOptions): ServerChildren {
  const last: Record<ServerName, string[]> = { uta: [], connector: [], nerith: [] };
  const spawnServer = (name: ServerName) => () => {
    last[name].length = 0;
    const page = name === 'nerith' ? shared.ports.page : undefined;
    const listener = page && inheritedListener(page);
    if (listener === undefined) page?.close();
    const stdio: StdioOptions = ['ignore', 'pipe', 'pipe', 'ipc']; // by the message channel a server knows that this process is there
    if (listener !== undefined) stdio.push(listener);
    const child: ChildProcess = spawn(process.execPath, [largeHeaders, programOf(name)], {
      cwd: shared.appHome,
      env: { ...childEnvironment(name, shared), [PAGE_LISTENER_VARIABLE]: listener === undefined ? undefined : String(stdio.length - 1) },
      stdio,
      serialization: 'advanced', // bytes arrive as bytes
      // Ctrl-C reaches the whole foreground group; the servers are to be told in order, by this process.
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    const prefix = `${name.padEnd(9)} | `;
    const { stdout, stderr } = child;
    const onLine = name === 'nerith' && onRuntimeError;
    if (stdout) prefixLines(stdout, output ?? process.stdout, prefix);
    if (stderr) prefixLines(stderr, output ?? process.stderr, prefix, { last: last[name], ...(onLine && { onLine }) });
    if (name === 'nerith' && onRuntimeMessage) child.on('message', onRuntimeMessage);
    return child;
  };
  return {
    spawn: { uta: spawnServer('uta'), connector: spawnServer('connector'), nerith: spawnServer('nerith') },
    lastLines: (name) => last[name],
  };
}
