// What an owner reads who starts the system in a terminal: the rest of what its servers say is in a file.
import { createWriteStream, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';

const MOST_BYTES = 10 << 20;

/** The runtime frames what its owner has to read himself, such as his first token, which belongs into no file. */
const frame = /^nerith +\| ═+$/;

const serverLog = (home: string): string => join(home, 'logs', 'server.log');

/** Gives the file that the servers' output goes to. One that has grown too large is kept once, beside the new one. */
export function makeRoomForServerLog(home: string): string {
  const path = serverLog(home);
  mkdirSync(dirname(path), { recursive: true });
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > MOST_BYTES) renameSync(path, `${path}.1`);
  return path;
}

export function terminalOutput(home: string, show: (line: string) => void = console.log) {
  const path = serverLog(home);
  try {
    makeRoomForServerLog(home);
  } catch {
    // a home that cannot be used is told where it is taken
  }
  const file = createWriteStream(path, { flags: 'a', mode: 0o600 });
  file.on('error', () => undefined); // a full disk keeps no system from running
  let isFramed = false;
  return {
    path,
    write(text: string): boolean {
      const isEdge = frame.test(text.trimEnd());
      if (isFramed || isEdge) show(text.replace(/^nerith +\| /, '').trimEnd());
      else file.write(text);
      if (isEdge) isFramed = !isFramed;
      return true;
    },
  };
}
