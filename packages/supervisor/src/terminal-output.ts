// What an owner reads who starts the system in a terminal: the rest of what its servers say is in a file.
import { copyFileSync, mkdirSync, openSync, renameSync, statSync, truncateSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Writable } from 'node:stream';
import { ifPossible } from '@corvask/base/error-code.ts';
import { makeDataHome } from '@corvask/guardian-runtime/data-home.ts';

const MAX_BYTES = 10 << 20;
/** The size of the log is looked at after so much of it. */
const CHECKED_BYTES = 1 << 20;

/** The runtime frames what its owner has to read himself, such as his first token, which belongs into no file. */
const secretFrame = /^nerith +\| ═+$/;

export const serverLog = (home: string): string => join(home, 'logs', 'server.log');

/** Gives the file that the servers' output goes to. One that has grown too large is kept once, beside the new one. */
export function makeRoomForServerLog(home: string): string {
  const path = serverLog(home);
  makeDataHome(home);
  mkdirSync(dirname(path), { recursive: true });
  if (isFull(path)) renameSync(path, `${path}.1`);
  return path;
}

const isFull = (path: string): boolean => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > MAX_BYTES;

/** Makes room also while the system runs. The file stays the same one, since a system in the background was started with it open. */
export function limitedServerLog(home: string, log: Pick<Writable, 'write'>): Pick<Writable, 'write'> {
  const path = serverLog(home);
  let unchecked = 0;
  return {
    write(text: string): boolean {
      unchecked += text.length;
      if (unchecked > CHECKED_BYTES) {
        unchecked = 0;
        ifPossible(() => {
          if (!isFull(path)) return;
          copyFileSync(path, `${path}.1`);
          truncateSync(path);
        });
      }
      return log.write(text);
    },
  };
}

/** Opens the log for a system that runs in a terminal. A home or disk that takes nothing keeps no system from running. */
export function openServerLog(home: string): Pick<Writable, 'write'> {
  const file = ifPossible(() => openSync(makeRoomForServerLog(home), 'a', 0o600));
  return {
    write(text: string): boolean {
      if (file !== undefined) ifPossible(() => writeSync(file, text));
      return true;
    },
  };
}

/** Takes what the servers print: shows what is framed, and writes the rest to the log. */
export function terminalOutput(log: Pick<Writable, 'write'>, show: (line: string) => void): Pick<Writable, 'write'> {
  let isFramed = false;
  return {
    write(text: string): boolean {
      const isEdge = secretFrame.test(text.trimEnd());
      if (isFramed || isEdge) show(text.replace(/^nerith +\| /, '').trimEnd());
      else log.write(text);
      if (isEdge) isFramed = !isFramed;
      return true;
    },
  };
}
