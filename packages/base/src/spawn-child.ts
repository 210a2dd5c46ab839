// On Linux a child inherits the terminals that this process holds open, and could read them or type into them.
import { spawn, type SpawnOptions, type StdioOptions } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import { isatty } from 'node:tty';

const terminals = new Set<number>();

/** Like `spawn` of `node:child_process`, but the child has no hold on the open terminals, and on Windows no window of its own. */
export const spawnChild = ((command: string, args?: readonly string[] | SpawnOptions, options?: SpawnOptions) => {
  const list = Array.isArray(args) ? args : [];
  const spawnOptions = options ?? (Array.isArray(args) ? {} : (args as SpawnOptions | undefined));
  const all = { windowsHide: true, ...spawnOptions };
  const open = openTerminals();
  if (open.length === 0) return spawn(command, list, all);
  const nullDevice = openSync('/dev/null', 'r+');
  try {
    return spawn(command, list, { ...all, stdio: withTerminalsCovered(open, all.stdio, nullDevice) });
  } finally {
    closeSync(nullDevice);
  }
}) as typeof spawn;

/**
 * Calls what starts a terminal and gives its result, whose `fd` is kept from all later children. Its own child gets none of the
 * other terminals either: node-pty closes every number in it above the first free one, so none below theirs may be free.
 */
export function spawnTerminal<Terminal extends object>(start: () => Terminal): Terminal {
  const highest = Math.max(-1, ...openTerminals());
  const fillers: number[] = [];
  try {
    for (let fd = -1; fd < highest; fillers.push(fd)) fd = openSync('/dev/null', 'r');
    const terminal = start();
    if (process.platform === 'linux' && 'fd' in terminal && typeof terminal.fd === 'number') terminals.add(terminal.fd);
    return terminal;
  } finally {
    fillers.forEach(closeSync);
  }
}

/** A closed terminal's number is free for anything else, which must not be covered. */
function openTerminals(): number[] {
  for (const fd of terminals) if (!isatty(fd)) terminals.delete(fd);
  return [...terminals];
}

function withTerminalsCovered(open: number[], stdio: StdioOptions | undefined, nullDevice: number): StdioOptions {
  const all = Array.isArray(stdio) ? [...stdio] : [stdio, stdio, stdio];
  for (const fd of open) {
    while (all.length <= fd) all.push(all.length < 3 ? 'pipe' : 'ignore');
    if (all[fd] === 'ignore' || all[fd] === undefined || all[fd] === null) all[fd] = nullDevice;
  }
  return all;
}
