// What this process is doing, so that its log can name what blocked it: while it is blocked, no page opens and nothing is approved.
// `npm run bench -- reach` tries all that is known to have blocked it.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { StructuredLogger } from './logger.ts';

/** When the process was blocked for so long, that is logged with its cause. */
const BLOCKED_MS = 1000;
const BEAT_MS = 500;
/** The log names only the last ones to begin. The others were most likely waiting, and there can be many. */
const MAX_NAMED_IN_LOG = 3;

interface Work {
  name: string;
  /** Added while the work runs, such as the tool that a request calls. */
  detail?: string;
  began: number;
}

const currentWork = new AsyncLocalStorage<Work>();
const openWork = new Set<Work>();
/** Work that has ended since the last beat, when that beat was long ago. */
const endedSinceBeat: Work[] = [];
let beatAt = Infinity;

/** Runs a request, a tool call or a job under the name that the log will show for it. */
export function trackWork<T>(name: string, task: () => T): T {
  const work = { name, began: performance.now() };
  openWork.add(work);
  const end = () => {
    openWork.delete(work);
    if (performance.now() - beatAt > BLOCKED_MS) endedSinceBeat.push(work);
  };
  let result: T;
  try {
    result = currentWork.run(work, task);
  } catch (error) {
    end();
    throw error;
  }
  if (result instanceof Promise) result.then(end, end);
  else end();
  return result;
}

/** The name of the request, tool call or job that this code runs for. */
export const currentWorkName = (): string => currentWork.getStore()?.name ?? '';

/** Lets the log tell, say, which tool a request has called. */
export function addWorkDetail(detail: string): void {
  const work = currentWork.getStore();
  if (work !== undefined) work.detail = detail.slice(0, 100);
}

/** Logs each time that the process was blocked, with the work that most likely did it. Gives the way to stop. */
export function logBlockedProcess(log: Pick<StructuredLogger, 'warn'>): () => void {
  beatAt = performance.now();
  let cpu = process.cpuUsage();
  const beat = setInterval(() => {
    const now = performance.now();
    const heldMs = Math.round(now - beatAt - BEAT_MS);
    const used = process.cpuUsage(cpu);
    if (heldMs >= BLOCKED_MS) {
      // Work that began during the standstill can't have caused it.
      const suspects = [...endedSinceBeat, ...openWork]
        .filter(({ began }) => began < now - BLOCKED_MS)
        .toSorted((a, b) => b.began - a.began);
      const by = [...new Set(suspects.map(({ name, detail }) => (detail === undefined ? name : `${name} (${detail})`)))].slice(
        0,
        MAX_NAMED_IN_LOG,
      );
      log.warn('process.held', { heldMs, cpuMs: Math.round((used.user + used.system) / 1000), by });
    }
    endedSinceBeat.length = 0;
    beatAt = now;
    cpu = process.cpuUsage();
  }, BEAT_MS).unref();
  return () => clearInterval(beat);
}
