// What this process is at, so that its log can say who held it up: while it stands still, no page opens and nothing is approved.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { StructuredLogger } from './logger.ts';

/** Whoever waits for so long is to learn why. */
const HELD_MS = 1000;
const BEAT_MS = 500;
/** Requests that merely wait for others are many; what began last is what most likely ran. */
const MOST_NAMED = 3;

interface Work {
  name: string;
  /** What became known on the way. */
  detail?: string;
  began: number;
}

const current = new AsyncLocalStorage<Work>();
const open = new Set<Work>();
/** What has ended since the last beat when that was long ago. */
const endedLate: Work[] = [];
let beatAt = Infinity;

/** Does a request, a tool's call or a job under the name that the log gives it. */
export function atWork<T>(name: string, task: () => T): T {
  const work = { name, began: performance.now() };
  open.add(work);
  const end = () => {
    open.delete(work);
    if (performance.now() - beatAt > HELD_MS) endedLate.push(work);
  };
  let result: T;
  try {
    result = current.run(work, task);
  } catch (error) {
    end();
    throw error;
  }
  if (result instanceof Promise) result.then(end, end);
  else end();
  return result;
}

/** Of whatever this is done for. */
export const nameOfWork = (): string => current.getStore()?.name ?? '';

/** Lets the log tell, say, which tool a request has called. */
export function tellOfWork(detail: string): void {
  const work = current.getStore();
  if (work !== undefined) work.detail = detail.slice(0, 100);
}

/** Logs each time that the process was held, with what it was at. Gives the way to stop. */
export function watchForHolds(log: Pick<StructuredLogger, 'warn'>): () => void {
  beatAt = performance.now();
  let cpu = process.cpuUsage();
  const beat = setInterval(() => {
    const now = performance.now();
    const heldMs = Math.round(now - beatAt - BEAT_MS);
    const used = process.cpuUsage(cpu);
    if (heldMs >= HELD_MS) {
      // What began later has only waited for the end of it.
      const suspects = [...endedLate, ...open].filter(({ began }) => began < now - HELD_MS).toSorted((a, b) => b.began - a.began);
      const by = [...new Set(suspects.map(({ name, detail }) => (detail === undefined ? name : `${name} (${detail})`)))].slice(
        0,
        MOST_NAMED,
      );
      log.warn('process.held', { heldMs, cpuMs: Math.round((used.user + used.system) / 1000), by });
    }
    endedLate.length = 0;
    beatAt = now;
    cpu = process.cpuUsage();
  }, BEAT_MS).unref();
  return () => clearInterval(beat);
}
