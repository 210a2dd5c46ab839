// What a test has started ends with its worker, also when the run is interrupted: this same file runs as the process that ends it.
import { spawn, type ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { createInterface } from 'node:readline';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';

const keeper = Symbol.for('brivora.test.orphans');
const worker = globalThis as { [keeper]?: true };

/** From the first child on, another process has the list of those that run. The pipe between both closes however this process ends. */
export function leaveNoOrphans(): void {
  if (worker[keeper]) return; // each test file calls this
  worker[keeper] = true;
  let tell: ((line: string) => void) | undefined;
  const open = () => {
    tell = () => undefined; // the keeper itself is a child
    const child = spawn(process.execPath, [import.meta.filename], { stdio: ['pipe', 'ignore', 'inherit'], detached: true });
    child.unref();
    (child.stdin as typeof child.stdin & { unref(): void }).unref();
    child.stdin.on('error', () => undefined);
    tell = (line) => void child.stdin.write(`${line}\n`);
  };
  subscribe('child_process', (message) => {
    const { process: child } = message as { process: ChildProcess };
    child.once('spawn', () => {
      if (tell === undefined) open();
      tell?.(`+${child.pid}`);
      child.once('exit', () => tell?.(`-${child.pid}`));
    });
  });
}

if (import.meta.main) {
  const running = new Set<number>();
  for await (const line of createInterface(process.stdin)) {
    if (line.startsWith('+')) running.add(Number(line.slice(1)));
    else running.delete(-Number(line));
  }
  running.delete(process.pid); // its worker has told of this process, too
  await Promise.allSettled([...running].map((pid) => terminateProcessTree(pid)));
}
