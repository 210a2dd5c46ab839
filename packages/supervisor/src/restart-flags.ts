import { mkdir, watch } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { UTA_RESTART_FLAG } from '@corvask/uta-protocol/uta-service.ts';

const settleMs = 100;

/** Calls a service's handler once its restart flag has been left alone for a moment. Ends with `signal`, or when the watch fails. */
export async function startFlagWatcher(
  home: string,
  handlers: { uta: () => void; connector: () => void },
  signal: AbortSignal,
  log: (message: string, error: unknown) => void = console.error,
): Promise<void> {
  const directory = resolve(home, dirname(UTA_RESTART_FLAG));
  const byName = new Map([
    [basename(UTA_RESTART_FLAG), handlers.uta],
    ['restart-connector.flag', handlers.connector],
  ]);
  const timers = new Map<string, NodeJS.Timeout>();
  try {
    await mkdir(directory, { recursive: true });
    for await (const { filename } of watch(directory, { signal })) {
      const handler = byName.get(filename ?? '');
      if (filename === null || handler === undefined) continue;
      clearTimeout(timers.get(filename));
      timers.set(
        filename,
        setTimeout(() => {
          timers.delete(filename);
          handler();
        }, settleMs),
      );
    }
  } catch (error) {
    if (!signal.aborted) log('[guardian] flag watcher errored:', error);
  } finally {
    for (const timer of timers.values()) clearTimeout(timer);
  }
}
