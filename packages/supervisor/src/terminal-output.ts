// What an owner reads who starts the system in a terminal: the rest of what its servers say is in a file.
import { createWriteStream, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Writable } from 'node:stream';
import { makeDataHome } from '@corvask/guardian-runtime/data-home.ts';

const MOST_BYTES = 10 << 20;

/** The runtime frames what its owner has to read himself, such as his first token, which belongs into no file. */
const frame = /^nerith +\| ═+$/;

export const serverLog = (home: string): string => join(home, 'logs', 'server.log');

/** Gives the file that the servers' output goes to. One that has grown too large is kept once, beside the new one. */
export function makeRoomForServerLog(home: string): string {
  const path = serverLog(home);
  makeDataHome(home);
  mkdirSync(dirname(path), { recursive: true });
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > MOST_BYTES) renameSync(path, `${path}.1`);
  return path;
}

/** Opens the log for a system that runs in a terminal. */
export function openServerLog(home: string): Writable {
  try {
    makeRoomForServerLog(home);
  } catch {
    // a home that cannot be used is told where it is taken
  }
  const file = createWriteStream(serverLog(home), { flags: 'a', mode: 0o600 });
  return file.on('error', () => undefined); // a full disk keeps no system from running
}

/** Takes what the servers print: shows what is framed, and writes the rest to the log. */
export function terminalOutput(log: Pick<Writable, 'write'>, show: (line: string) => void): Pick<Writable, 'write'> {
  let isFramed = false;
  return {
    write(text: string): boolean {
      const isEdge = frame.test(text.trimEnd());
      if (isFramed || isEdge) show(text.replace(/^nerith +\| /, '').trimEnd());
      else log.write(text);
      if (isEdge) isFramed = !isFramed;
      return true;
    },
  };
}
