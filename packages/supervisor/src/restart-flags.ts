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
  let watched: number | undefined;
  let trouble = '';

  const touched = (name: string) => {
    const handler = byName.get(name);
    if (handler === undefined) return;
    clearTimeout(timers.get(name));
    timers.set(name, setTimeout(handler, settleMs));
  };
  const look = (isFirst = false) => {
    try {
      if (isFirst) mkdirSync(directory, { recursive: true });
      const found = statSync(directory, { throwIfNoEntry: false })?.ino;
      if (found === watched) return;
      watcher?.close();
      watched = undefined;
      if (found === undefined) return;
      watcher = watch(directory, (_event, name) => {
        if (name === null || name === basename(directory)) watched = undefined; // the directory itself has gone
        else touched(name);
      });
      watcher.on('error', () => (watched = undefined));
      watched = found;
      // The owner may have put a backup in the place of his data. What lies there by now may have been meant for us.
      if (!isFirst) for (const name of readdirSync(directory)) touched(name);
      trouble = '';
    } catch (error) {
      if (trouble !== errorMessage(error)) log(`[guardian] restart flags cannot be watched: ${errorMessage(error)}`);
      trouble = errorMessage(error);
    }
  };

  look(true);
  const timer = setInterval(() => look(), lookMs);
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    watcher?.close();
    for (const pending of timers.values()) clearTimeout(pending);
  });
}
