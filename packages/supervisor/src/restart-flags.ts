import { mkdirSync, readdirSync, statSync, watch, type FSWatcher } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { CONNECTOR_RESTART_FLAG } from '@corvask/connector-protocol/connector-service.ts';
import { UTA_RESTART_FLAG } from '@corvask/uta-protocol/uta-service.ts';

const settleMs = 100;
/** How often to see whether the directory is still the one that is watched. */
const lookMs = 1000;

/** Calls a service's handler once its restart flag has been left alone for a moment, until `signal`. */
export function watchRestartFlags(
  home: string,
  handlers: { uta: () => void; connector: () => void },
  signal: AbortSignal,
  log: (message: string) => void = console.error,
): void {
  const directory = resolve(home, dirname(UTA_RESTART_FLAG));
  const byName = new Map([
    [basename(UTA_RESTART_FLAG), handlers.uta],
    [basename(CONNECTOR_RESTART_FLAG), handlers.connector],
  ]);
  const timers = new Map<string, NodeJS.Timeout>();
  let watcher: FSWatcher | undefined;
  /** The directory that is watched; none while there is none. */
  let watchedInode: number | undefined;
  let trouble = '';

  const onFlagTouched = (name: string) => {
    const handler = byName.get(name);
    if (handler === undefined) return;
    clearTimeout(timers.get(name));
    timers.set(name, setTimeout(handler, settleMs));
  };
  const watchDirectory = (isFirst = false) => {
    try {
      if (isFirst) mkdirSync(directory, { recursive: true });
      const inode = statSync(directory, { throwIfNoEntry: false })?.ino;
      if (inode === watchedInode) return;
      watcher?.close();
      watchedInode = undefined;
      if (inode === undefined) return;
      watcher = watch(directory, (_event, name) => {
        if (name === null || name === basename(directory)) watchedInode = undefined; // the directory itself has gone
        else onFlagTouched(name);
      });
      watcher.on('error', () => (watchedInode = undefined));
      watchedInode = inode;
      // The owner may have put a backup in the place of his data. A restart flag may already lie in the new directory.
      if (!isFirst) for (const name of readdirSync(directory)) onFlagTouched(name);
      trouble = '';
    } catch (error) {
      if (trouble !== errorMessage(error)) log(`[guardian] restart flags cannot be watched: ${errorMessage(error)}`);
      trouble = errorMessage(error);
    }
  };

  watchDirectory(true);
  const timer = setInterval(() => watchDirectory(), lookMs);
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    watcher?.close();
    for (const pending of timers.values()) clearTimeout(pending);
  });
}
